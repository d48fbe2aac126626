/// What the core changes in its private copy of OpenBLAS. These definitions take the place of the
/// archive's own, and stay as hidden as the archive.

#include "core/buffer_pool.hpp"
#include "zeb_core/serv.hpp"

namespace {

constinit zeb::core::buffer_pool work_buffers;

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
// small blocks would queue; and of more than 128 buffers, the table loses those it gets back until
// it has none left. So the linker sends the requests here, and the table only supplies new ones.
void* __real_blas_memory_alloc(int position);

void* __wrap_blas_memory_alloc(int position) {
  void* const buffer = work_buffers.take();
  return buffer != nullptr ? buffer : __real_blas_memory_alloc(position);
}

void __wrap_blas_memory_free(void* buffer) { work_buffers.give_back(buffer); }

// Wrong arguments that BLAS and LAPACK find are reported like our own.
void xerbla_(const char* routine, const int* position, int length) {
  while (length > 0 && (routine[length - 1] == ' ' || routine[length - 1] == '\0')) --length;
  zeb_serv_xerbla(routine, position, length);
}

}  // extern "C"
