/// The matrix-vector operations. gemv goes parallel over pieces of its result; the others are one
/// call of the serial kernel.

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "common/region.hpp"
#include "zeb/serv.h"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::blas {
namespace {

template <class T>
struct gemv_region_args {
  char trans;
  int m, n;
  T alpha, beta;
  const T* a;
  int lda, incx, incy;
  const T* x;
  T* y;

  int result_length() const { return trans == 'N' ? m : n; }
};

/// Computes one piece of y from its rows of op(A) and the whole of x.
template <class T>
void gemv_part(int ithr, int nthr, const gemv_region_args<T>& args) {
  const int length = args.result_length();
  const share piece = balanced_share(ithr, nthr, length);
  // A vector is given by its lowest address, which under a negative increment is its last element.
  const std::ptrdiff_t steps = args.incy >= 0 ? piece.first : piece.end() - length;
  const bool by_rows = args.trans == 'N';
  core::gemv(args.trans, by_rows ? piece.count : args.m, by_rows ? args.n : piece.count, args.alpha,
             at(args.trans, args.a, args.lda, piece.first, 0), args.lda, args.x, args.incx,
             args.beta, args.y + steps * args.incy, args.incy);
}

/// As many physical cores as get enough of the matrix. The override is deliberately not asked.
int gemv_parts_for(int m, int n) {
  constexpr int least_elements = 2500;
  const int cores = zeb_serv_get_ncpus() * zeb_serv_get_ncorespercpu();
  return static_cast<int>(std::clamp<std::int64_t>(std::int64_t{m} * n / least_elements, 1, cores));
}

/// y := alpha op(A) x + beta y.
template <class T>
void gemv(char trans, int m, int n, T alpha, const T* a, int lda, const T* x, int incx, T beta,
          T* y, int incy) {
  constexpr int shortest_shared_result = 200;
  const gemv_region_args<T> args{trans, m, n, alpha, beta, a, lda, incx, incy, x, y};
  if (args.result_length() < shortest_shared_result) {
    return core::gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
  }
  run_region(gemv_parts_for(m, n), gemv_part<T>, args);
}

/// y := alpha A x + beta y. A strided x is gathered first, unless it is short or memory is refused.
template <class T>
void symv(char uplo, int n, T alpha, const T* a, int lda, const T* x, int incx, T beta, T* y,
          int incy) {
  constexpr int shortest_gathered = 8, longest_on_stack = 64;
  const auto multiply_by = [&](const T* vector, int increment) {
    core::hemv(uplo, n, alpha, a, lda, vector, increment, beta, y, incy);
  };
  if (incx == 1 || n < shortest_gathered) return multiply_by(x, incx);

  T on_stack[longest_on_stack] = {};
  const auto on_heap = n > longest_on_stack ? scratch<T>(n) : scratch<T>();
  T* const gathered = n > longest_on_stack ? on_heap.data() : on_stack;
  if (zeb_serv_check_ptr_and_warn(gathered, routine_name<T>("SYMV")) != 0) {
    return multiply_by(x, incx);
  }
  core::copy(n, x, incx, gathered, 1);
  multiply_by(gathered, 1);
}

}  // namespace
}  // namespace zeb::blas

#define ZEB_EXPORT_LEVEL2(p, T, R)                       \
  ZEB_DEFINE(zeb_blas_##p##gemv, 11, zeb::blas::gemv<T>) \
  ZEB_DEFINE(zeb_blas_##p##trmv, 8, zeb_blas_x##p##trmv) \
  ZEB_DEFINE(zeb_blas_##p##trsv, 8, zeb_blas_x##p##trsv)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_LEVEL2)

#define ZEB_EXPORT_REAL_LEVEL2(p, T, R)                  \
  ZEB_DEFINE(zeb_blas_##p##symv, 10, zeb::blas::symv<T>) \
  ZEB_DEFINE(zeb_blas_##p##ger, 9, zeb_blas_x##p##ger)   \
  ZEB_DEFINE(zeb_blas_##p##syr, 7, zeb_blas_x##p##syr)   \
  ZEB_DEFINE(zeb_blas_##p##syr2, 9, zeb_blas_x##p##syr2)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_REAL_LEVEL2)

#define ZEB_EXPORT_COMPLEX_LEVEL2(p, T, R)               \
  ZEB_DEFINE(zeb_blas_##p##gerc, 9, zeb_blas_x##p##gerc) \
  ZEB_DEFINE(zeb_blas_##p##geru, 9, zeb_blas_x##p##geru)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_COMPLEX_LEVEL2)
