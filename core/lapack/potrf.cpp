/// The serial Cholesky factorization: halves the order until a block is small enough for plain
/// loops. Each function returns the order of the first minor that is not positive definite, or 0.

#include "zeb_core/lapack/potrf.hpp"

#include <algorithm>
#include <cmath>

#include "core/lapack/strip_update.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core {
namespace {

/// The largest order that goes through plain loops.
constexpr int small_order = 32;

/// Room on the stack; an array of complex numbers would be zeroed first.
template <class T, int count>
class uninitialized {
 public:
  T* data() { return reinterpret_cast<T*>(reals_); }

 private:
  alignas(64) real_t<T> reals_[count * reals_in<T>];
};

template <class T>
int factor_small_lower(auto width, int n, T* a, int lda) {
  uninitialized<T, small_order> row;
  for (int j = 0; j < n; ++j) {
    T* const column = at(a, lda, j, j);
    for (int k = 0; k < j; ++k) row.data()[k] = conjugate(*at(a, lda, j, k));
    subtract_columns(width, n - j, j, a + j, lda, row.data(), column);
    const real_t<T> square = std::real(column[0]);
    if (!(square > 0)) {
      column[0] = square;
      return j + 1;
    }
    const real_t<T> root = std::sqrt(square), reciprocal = 1 / root;
    column[0] = root;
    for (int i = 1; i < n - j; ++i) column[i] *= reciprocal;
  }
  return 0;
}

/// An upper triangle is factored as its transpose, whose columns suit the vector loops.
template <class T>
int factor_small(char uplo, int n, T* a, int lda) {
  const auto factor_lower = [n](T* lower, int ld) {
    return with_widest_vectors([&](auto width) { return factor_small_lower(width, n, lower, ld); });
  };
  if (uplo != 'U') return factor_lower(a, lda);

  uninitialized<T, small_order * small_order> transpose;
  const auto for_each_pair = [&](auto visit) {
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i <= j; ++i)
        visit(*at(a, lda, i, j), *at(transpose.data(), small_order, j, i));
    }
  };
  for_each_pair([](T upper, T& lower) { lower = upper; });
  const int info = factor_lower(transpose.data(), small_order);
  for_each_pair([](T& upper, T lower) { upper = lower; });
  return info;
}

template <class T>
int factor(char uplo, int n, T* a, int lda) {
  if (n <= small_order) return factor_small(uplo, n, a, lda);

  const int k = round_up(n / 2, small_order / 2), rest = n - k;
  if (const int info = factor(uplo, k, a, lda); info != 0) return info;

  constexpr real_t<T> one = 1;
  T* const corner = at(a, lda, k, k);
  if (uplo == 'U') {
    T* const right = at(a, lda, 0, k);
    trsm('L', 'U', 'C', 'N', k, rest, T{1}, a, lda, right, lda);
    herk('U', 'C', rest, k, -one, right, lda, one, corner, lda);
  } else {
    trsm('R', 'L', 'C', 'N', rest, k, T{1}, a, lda, a + k, lda);
    herk('L', 'N', rest, k, -one, a + k, lda, one, corner, lda);
  }
  const int info = factor(uplo, rest, corner, lda);
  return info == 0 ? 0 : k + info;
}

int first_wrong_argument(char uplo, int n, int lda) {
  if (uplo != 'U' && uplo != 'L') return 1;
  if (n < 0) return 2;
  return lda < std::max(1, n) ? 4 : 0;
}

template <class T>
void factor_matrix(char uplo, int n, T* a, int lda, int& info) {
  const int wrong = first_wrong_argument(uplo, n, lda);
  info = wrong != 0 ? bad_argument(routine_name<T>("POTRF"), wrong) : factor(uplo, n, a, lda);
}

template <class T>
int factor_block(char uplo, int n, T* a, int lda, int& info, const int* /*threads*/,
                 const int* /*previous*/) {
  info = factor(uplo, n, a, lda);
  return 0;
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_POTRF(p, T, R)                                    \
  ZEB_DEFINE(zeb_lapack_x##p##potrf, 5, zeb::core::factor_matrix<T>) \
  ZEB_DEFINE(zeb_lapack_##p##potrf_local, 7, zeb::core::factor_block<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_POTRF)
