/// What the core changes in its private copy of OpenBLAS. These definitions take the place of the
/// archive's own, and stay as hidden as the archive.

#include <sched.h>

#include <atomic>

#include "zeb/blas.h"
#include "zeb/overloads.hpp"
#include "zeb_core/define.hpp"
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

/// For two rows left over from groups of four, the complex kernels read one step beyond the end of
/// x, where there may be no memory. The last row is then computed by itself.
template <class T, auto faulty_gemv>
void gemv_within_x(char trans, int m, int n, T alpha, const T* a, int lda, const T* x, int incx,
                   T beta, T* y, int incy) {
  constexpr zeb::overloads<faulty_gemv> gemv;
  if (trans != 'N' || m % 4 != 2) return gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
  T* const leading = incy < 0 ? y - incy : y;
  T* const last = incy < 0 ? y : y + std::ptrdiff_t{m - 1} * incy;
  gemv(trans, m - 1, n, alpha, a, lda, x, incx, beta, leading, incy);
  gemv(trans, 1, n, alpha, a + m - 1, lda, x, incx, beta, last, incy);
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

// The linker sends every complex gemv here, LAPACK's own among them.
#define ZEB_MEND_GEMV(p, T, R)                                                               \
  extern "C" ZEB_GEMV(__real_##p##gemv_, T, R) noexcept;                                     \
  extern "C" ZEB_GEMV(__wrap_##p##gemv_, T, R) noexcept {                                    \
    gemv_within_x<T, __real_##p##gemv_>(zeb::upper_case(*trans), *m, *n, *alpha, a, *lda, x, \
                                        *incx, *beta, y, *incy);                             \
  }
ZEB_FOR_COMPLEX_TYPES(ZEB_MEND_GEMV)
