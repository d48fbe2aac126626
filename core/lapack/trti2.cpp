/// The inverse of a triangle, by halves: nearly all the work is done by triangular products and
/// solves.

#include "core/openblas.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/trtri.hpp"
#include "zeb_core/split.hpp"

ZEB_OPENBLAS_ALL(ZEB_TRTRI, trti2)

namespace zeb::core {
namespace {

/// The largest order that is inverted column by column.
constexpr int small_order = 16;

/// From here on the products and solves are the layer's. Threads draw level at orders of 400 to
/// 600, or at 200 for complex elements.
template <class T>
constexpr int least_parallel_order = is_complex<T> ? 200 : 400;

template <class T>
void invert_by_halves(char uplo, char diag, int n, T* a, int lda) {
  if (n <= small_order) {
    int info = 0;
    return openblas::trti2(uplo, diag, n, a, lda, &info);
  }
  const int half = round_up(n / 2, small_order);
  const share leading{0, half}, trailing{half, n - half};
  const share rows = uplo == 'U' ? leading : trailing, columns = uplo == 'U' ? trailing : leading;
  const auto diagonal = [&](share part) { return at(a, lda, part.first, part.first); };

  // One half multiplies the block between them by its inverse, the other divides it. Divisions from
  // both sides would leave neither residual small.
  T* const coupling = at(a, lda, rows.first, columns.first);
  const auto couple = [&](auto multiply, auto solve) {
    multiply('L', uplo, 'N', diag, rows.count, columns.count, T{-1}, diagonal(rows), lda, coupling,
             lda);
    solve('R', uplo, 'N', diag, rows.count, columns.count, T{1}, diagonal(columns), lda, coupling,
          lda);
  };
  invert_by_halves(uplo, diag, rows.count, diagonal(rows), lda);
  if (n >= least_parallel_order<T>) {
    couple(layer::trmm, layer::trsm);
  } else {
    couple(trmm, trsm);
  }
  invert_by_halves(uplo, diag, columns.count, diagonal(columns), lda);
}

template <class T>
void invert(char uplo, char diag, int n, T* a, int lda, int& info) {
  info = check_triangle(routine_name<T>("TRTI2"), uplo, diag, n, lda);
  if (info == 0) invert_by_halves(uplo, diag, n, a, lda);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_TRTI2(p, T, R) ZEB_DEFINE(zeb_lapack_##p##trti2, 6, zeb::core::invert<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_TRTI2)
