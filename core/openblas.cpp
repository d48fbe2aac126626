/// What the core's private copy of OpenBLAS is told. These definitions take the place of the
/// archive's own, and stay as hidden as the archive.

#include <sched.h>

#include <atomic>

#include "zeb_core/serv.hpp"

namespace {

/// A work buffer of OpenBLAS that waits for the next call on the same processor.
struct alignas(128) parked_buffer {
  std::atomic<void*> address;
};

// Half of OpenBLAS's table of buffers; the rest is left to the calls in flight.
constexpr unsigned parking_places = 64;
parked_buffer parked[parking_places];

std::atomic<void*>& parked_here() {
  return parked[static_cast<unsigned>(sched_getcpu()) % parking_places].address;
}

}  // namespace

extern "C" {

// One thread, whatever the environment says. Setting the count later would leave idle threads.
int openblas_num_threads_env() { return 1; }
int openblas_goto_num_threads_env() { return 1; }
int openblas_omp_num_threads_env() { return 1; }
int openblas_omp_adaptive_env() { return 0; }
int openblas_block_factor() { return 0; }
int openblas_verbose() { return 0; }
unsigned openblas_thread_timeout() { return 0; }
void openblas_read_env() {}

// Nearly every kernel takes a work buffer from one table behind one lock, for which threads on
// small blocks would queue. The linker sends those requests here, and only the first one on each
// processor goes on to the table.
void* __real_blas_memory_alloc(int position);
void __real_blas_memory_free(void* buffer);

void* __wrap_blas_memory_alloc(int position) {
  void* const buffer = parked_here().exchange(nullptr, std::memory_order_acquire);
  return buffer != nullptr ? buffer : __real_blas_memory_alloc(position);
}

void __wrap_blas_memory_free(void* buffer) {
  void* const displaced = parked_here().exchange(buffer, std::memory_order_acq_rel);
  if (displaced != nullptr) __real_blas_memory_free(displaced);
}

// Wrong arguments that BLAS and LAPACK find are reported like our own.
void xerbla_(const char* routine, const int* position, int length) {
  while (length > 0 && (routine[length - 1] == ' ' || routine[length - 1] == '\0')) --length;
  zeb_serv_xerbla(routine, position, length);
}

}  // extern "C"
