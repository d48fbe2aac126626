/// The skyline kernels. The profiles are always walked as a lower triangle L: an upper triangle is
/// the transpose of L.

#include "zeb_core/spblas/sky.hpp"

#include "core/spblas/kernels.hpp"
#include "zeb_core/define.hpp"

namespace zeb::core::spblas {
namespace {

/// The operation that turns L into op(A).
constexpr char operation_on_profiles(int notrans, int lower) {
  // Transposing and storing the upper triangle each turn L over once, so two turns cancel: notrans
  // = 0 with lower = 0 compares false with false and gives 'n', while an untransposed upper
  // triangle gives 't'.
  return (notrans != 0) == (lower != 0) ? 'n' : 't';
}

template <class T>
void multiply(matrix_form form, share profiles, int n, T alpha, const T* val, const int* pntr,
              const T* b, int ldb, T* c, int ldc) {
  // No beta arrives here: the product is added to what C already holds.
  add_product(form, sky_rows<T>{{}, val, pntr}, profiles,
              product<T>{alpha, laid_out(false, b, ldb), laid_out(false, c, ldc), {0, n}});
}

template <class T>
void triangular_product(int notrans, int first, int dim, int n, int lower, int nonunit,
                        ZEB_SKY_PRODUCT_OPERANDS(T)) {
  const matrix_form form(operation_on_profiles(notrans, lower), 't', 'l', nonunit != 0 ? 'n' : '_');
  multiply(form, range_of(first, dim), n, *alpha, val, pntr, b, *ldb, c, *ldc);
}

template <class T>
void symmetric_product(int first, int dim, int n, int nonunit, ZEB_SKY_PRODUCT_OPERANDS(T)) {
  // Neither notrans nor lower is needed: a symmetric matrix equals its transpose, so L describes
  // it whichever triangle was stored.
  const matrix_form form('n', 's', 'l', nonunit != 0 ? 'n' : '_');
  multiply(form, range_of(first, dim), n, *alpha, val, pntr, b, *ldb, c, *ldc);
}

template <class T>
void antisymmetric_product(int notrans, int first, int dim, int n, int lower,
                           ZEB_SKY_PRODUCT_OPERANDS(T)) {
  // The transpose of an antisymmetric matrix is its negative, so the form stays 'n' and only the
  // sign of alpha changes. With alpha = 2, an untransposed upper triangle gives -2, a transposed
  // one 2 again.
  const T factor = operation_on_profiles(notrans, lower) == 'n' ? *alpha : -*alpha;
  multiply({'n', 'a', 'l', '_'}, range_of(first, dim), n, factor, val, pntr, b, *ldb, c, *ldc);
}

template <class T>
void triangular_solve(int notrans, int first, int lower, int nonunit, int dim, const T* val,
                      const int* pntr, T* y) {
  const matrix_form form(operation_on_profiles(notrans, lower), 't', 'l', nonunit != 0 ? 'n' : 'u');
  solve(form, sky_rows<T>{{}, val, pntr}, range_of(first, dim), as_column(y), one_column);
}

}  // namespace
}  // namespace zeb::core::spblas

// Each number counts the parameters of the function beside it: triangular_product has 6 of its own
// and 7 operands, hence 13.
#define ZEB_EXPORT_SKYLINE(p, T, R)                                                    \
  ZEB_DEFINE(zeb_spblas_##p##skymmgk, 13, zeb::core::spblas::triangular_product<T>)    \
  ZEB_DEFINE(zeb_spblas_##p##skymmsk, 11, zeb::core::spblas::symmetric_product<T>)     \
  ZEB_DEFINE(zeb_spblas_##p##skymmkk, 12, zeb::core::spblas::antisymmetric_product<T>) \
  ZEB_DEFINE(zeb_spblas_##p##skysvk, 8, zeb::core::spblas::triangular_solve<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SKYLINE)
