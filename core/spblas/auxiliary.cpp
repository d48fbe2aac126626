/// The small helpers of the sparse drivers.

#include "zeb_core/spblas/auxiliary.hpp"

#include <algorithm>

#include "core/spblas/dense.hpp"
#include "zeb_core/define.hpp"

namespace zeb::core::spblas {
namespace {

template <class T>
void clear(T* x, int n) {
  std::fill_n(x, n, T{0});
}

template <class T>
void set_to_one(T& scalar) {
  scalar = T{1};
}

template <class T>
void negate(T& scalar) {
  scalar = -scalar;
}

// A NaN counts as nonzero because it compares unequal to zero, while a negative zero counts as
// zero.
template <class T>
void test_for_zero(T scalar, int& nonzero) {
  nonzero = scalar != T{0};
}

template <class T>
void add_to_scaled(int m, int n, T* c, int ldc, const T* a, int lda, T beta) {
  const auto result = laid_out(false, c, ldc);
  // Scaling comes before the addition, or beta would multiply A as well: with beta 2, an element 3
  // of C and 4 of A, the result is 2 * 3 + 4 = 10, not 14.
  scale(beta, result, {0, m}, {0, n});
  for_each_element(result, {0, m}, {0, n},
                   [=](int i, int j) { result(i, j) += *at(a, lda, i, j); });
}

}  // namespace
}  // namespace zeb::core::spblas

// The number in each line is the parameter count of the function it exports, so the two have to
// change together.
#define ZEB_EXPORT_HELPERS(p, T, R)                                             \
  ZEB_DEFINE(zeb_spblas_##p##zeros, 2, zeb::core::spblas::clear<T>)             \
  ZEB_DEFINE(zeb_spblas_##p##ones, 1, zeb::core::spblas::set_to_one<T>)         \
  ZEB_DEFINE(zeb_spblas_##p##neones, 1, zeb::core::spblas::negate<T>)           \
  ZEB_DEFINE(zeb_spblas_##p##zerocheck, 2, zeb::core::spblas::test_for_zero<T>) \
  ZEB_DEFINE(zeb_spblas_##p##matcopy, 7, zeb::core::spblas::add_to_scaled<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_HELPERS)
