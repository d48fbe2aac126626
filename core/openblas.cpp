/// What the core changes in its private copy of OpenBLAS. These definitions take the place of the
/// archive's own, and stay as hidden as the archive.

#include <cstdio>
#include <cstdlib>

#include "core/buffer_pool.hpp"
#include "core/work_buffer.hpp"
#include "zeb_core/serv.hpp"

namespace {

constinit zeb::core::buffer_pool work_buffers(zeb::core::work_buffer::bytes);

__attribute__((destructor)) void on_unload() { work_buffers.unmap_idle(); }

/// A kernel has no way to fail. Only the first thread to arrive here speaks and ends the process,
/// at once: what an orderly exit destroys is still in use by the other threads. Only the standard
/// output is flushed, since one of them may hold another stream for as long as it waits for input.
[[noreturn]] void end_for_want_of_a_buffer() {
  static int first_to_arrive = 0;
  zeb_serv_lock(&first_to_arrive);
  std::fputs("zeb: there is no memory for even one work buffer of 128 MiB.\n", stderr);
  std::fflush(stdout);
  std::_Exit(1);
}

void* take_work_buffer() {
  void* const buffer = work_buffers.take();
  if (buffer == nullptr) end_for_want_of_a_buffer();
  return buffer;
}

}  // namespace

zeb::core::work_buffer::work_buffer() : memory_(take_work_buffer()) {}
zeb::core::work_buffer::~work_buffer() { work_buffers.give_back(memory_); }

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
// small blocks would queue. That table also holds only 640, and retries a refusal without end. So
// the linker sends the requests here.
void* __wrap_blas_memory_alloc(int) { return take_work_buffer(); }
void __wrap_blas_memory_free(void* buffer) { work_buffers.give_back(buffer); }

// The archive would forget its kernels when the process ends, under the feet of threads that are
// still computing.
void __wrap_gotoblas_dynamic_quit() {}

// One thread needs no server. The start of a newer one keeps a work buffer for good, and a thread
// that finds no memory would wait for it.
int __wrap_blas_thread_init() { return 0; }

// A copy on one thread never calls these. The archive's own bring 60 KB of thread-local storage,
// which every thread of the application would have to find on its stack.
#define ZEB_NEVER_CALLED(name) \
  int name() { std::abort(); }
ZEB_NEVER_CALLED(sgemv_thread_n)
ZEB_NEVER_CALLED(dgemv_thread_n)
ZEB_NEVER_CALLED(cgemv_thread_n)
ZEB_NEVER_CALLED(cgemv_thread_r)
ZEB_NEVER_CALLED(cgemv_thread_o)
ZEB_NEVER_CALLED(cgemv_thread_s)
ZEB_NEVER_CALLED(zgemv_thread_n)
ZEB_NEVER_CALLED(zgemv_thread_r)
ZEB_NEVER_CALLED(zgemv_thread_o)
ZEB_NEVER_CALLED(zgemv_thread_s)

// Wrong arguments that BLAS and LAPACK find are reported like our own.
void xerbla_(const char* routine, const int* position, int length) {
  while (length > 0 && (routine[length - 1] == ' ' || routine[length - 1] == '\0')) --length;
  zeb_serv_xerbla(routine, position, length);
}

}  // extern "C"
