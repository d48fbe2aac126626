/// Eigenvectors of a real symmetric tridiagonal matrix by inverse iteration, on the calling thread.
/// Vectors whose eigenvalues form a cluster are kept orthogonal by modified Gram-Schmidt.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>

#include "zeb/blas.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/argument_checks.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/tridiagonal_eigen.hpp"
#include "zeb_core/split.hpp"

namespace zeb::lapack {
namespace {

constexpr int most_iterations = 5;

/// How often the iterate must have grown large: once, and in two further iterations.
constexpr int passes_needed = 3;

/// A diagonal block of the matrix, of order 2 at least.
template <class T>
struct tridiagonal_block {
  int order;
  const T* d;
  const T* e;

  T largest_row_sum() const {
    const int last = order - 1;
    T norm = std::max(std::abs(d[0]) + std::abs(e[0]), std::abs(d[last]) + std::abs(e[last - 1]));
    for (int i = 1; i < last; ++i) {
      norm = std::max(norm, std::abs(d[i]) + std::abs(e[i - 1]) + std::abs(e[i]));
    }
    return norm;
  }
};

/// The LU factors of a block less a shift. They live in the last four fifths of the workspace.
template <class T>
class shifted_factors {
 public:
  shifted_factors(std::ptrdiff_t n, T* work, int* iwork)
      : above_(work + n + 1),
        below_(work + 2 * n),
        diagonal_(work + 3 * n),
        second_above_(work + 4 * n),
        pivots_(iwork) {}

  void factor(const tridiagonal_block<T>& block, T shift) {
    order_ = block.order;
    tolerance_ = 0;
    core::copy(order_, block.d, 1, diagonal_, 1);
    core::copy(order_ - 1, block.e, 1, above_, 1);
    core::copy(order_ - 1, block.e, 1, below_, 1);
    int ignored = 0;
    core::lagtf(order_, diagonal_, shift, above_, below_, tolerance_, second_above_, pivots_,
                &ignored);
  }

  /// The matrix is singular on purpose, so pivots that are too small are perturbed.
  void solve(T* x) {
    constexpr int perturbing = -1;
    int ignored = 0;
    core::lagts(perturbing, order_, diagonal_, above_, below_, second_above_, pivots_, x,
                &tolerance_, &ignored);
  }

  T last_pivot() const { return diagonal_[order_ - 1]; }

 private:
  T *above_, *below_, *diagonal_, *second_above_;
  int* pivots_;
  int order_ = 0;
  T tolerance_ = 0;
};

/// What lasts from block to block of one call.
template <class T>
class inverse_iteration {
 public:
  inverse_iteration(int n, T* work, int* iwork, int* ifail)
      : x_(work), factors_(n, work, iwork), ifail_(ifail) {}

  int failures() const { return failures_; }

  /// Computes the vectors of the eigenvalues w(wanted); z begins at the block's first row.
  void find_vectors(const tridiagonal_block<T>& block, const T* w, share wanted, T* z, int ldz) {
    const T onenrm = block.largest_row_sum(), ortol = T(0.001) * onenrm;
    int cluster_start = wanted.first;
    T previous_shift = 0;
    for (int j = wanted.first; j < wanted.end(); ++j) {
      const T shift = j == wanted.first ? w[j] : kept_apart(w[j], previous_shift);
      if (std::abs(shift - previous_shift) > ortol) cluster_start = j;
      const cluster earlier{at(z, ldz, 0, cluster_start), ldz, j - cluster_start};

      if (!converges(block, onenrm, shift, earlier)) ifail_[failures_++] = j + 1;
      normalise(block.order);
      core::copy(block.order, x_, 1, at(z, ldz, 0, j), 1);
      previous_shift = shift;
    }
  }

 private:
  /// The finished vectors whose eigenvalues are close to the present one.
  struct cluster {
    const T* vectors;
    int ld, count;
  };

  /// Equal shifts would lead to the same vector.
  T kept_apart(T eigenvalue, T previous_shift) const {
    const T pertol = 10 * std::abs(eps_ * eigenvalue);
    return eigenvalue - previous_shift < pertol ? previous_shift + pertol : eigenvalue;
  }

  /// Iterates from a random vector, and leaves the last iterate in x either way.
  bool converges(const tridiagonal_block<T>& block, T onenrm, T shift, const cluster& earlier) {
    constexpr int uniform_around_zero = 2;
    const int order = block.order;
    const T dtpcrt = std::sqrt(T(0.1) / order);
    core::larnv(uniform_around_zero, seed_.data(), order, x_);
    factors_.factor(block, shift);

    // So small that only a shift near an eigenvalue lets the solution grow to dtpcrt.
    const T start_size = order * onenrm * std::max(eps_, std::abs(factors_.last_pivot()));
    int passes = 0;
    for (int iteration = 0; iteration < most_iterations; ++iteration) {
      layer::scal(order, start_size / std::abs(largest_element(order)), x_, 1);
      factors_.solve(x_);
      orthogonalise(order, earlier);
      if (std::abs(largest_element(order)) >= dtpcrt && ++passes == passes_needed) return true;
    }
    return false;
  }

  void orthogonalise(int order, const cluster& earlier) {
    for (int i = 0; i < earlier.count; ++i) {
      const T* const vector = at(earlier.vectors, earlier.ld, 0, i);
      core::axpy(order, -core::dot(order, x_, 1, vector, 1), vector, 1, x_, 1);
    }
  }

  /// To norm 1, with a positive largest element.
  void normalise(int order) {
    const T scale = 1 / core::nrm2(order, x_, 1);
    layer::scal(order, largest_element(order) < 0 ? -scale : scale, x_, 1);
  }

  T largest_element(int order) const { return x_[layer::iamax(order, x_, 1) - 1]; }

  T* x_;
  shifted_factors<T> factors_;
  T eps_ = core::lamch<T>('P');
  std::array<int, 4> seed_{1, 1, 1, 1};
  int* ifail_;
  int failures_ = 0;
};

/// The position of the first wrong argument, or 0.
template <class T>
int wrong_argument(int n, int m, const T* w, const int* iblock, int ldz) {
  int position = first_wrong({{1, n < 0}, {4, m < 0 || m > n}, {9, ldz < std::max(1, n)}});
  for (int j = 1; j < m && position == 0; ++j) {
    position = first_wrong(
        {{6, iblock[j] < iblock[j - 1]}, {5, iblock[j] == iblock[j - 1] && w[j] < w[j - 1]}});
  }
  return position;
}

template <class T>
void stein(int n, const T* d, const T* e, int m, const T* w, const int* iblock, const int* isplit,
           T* z, int ldz, T* work, int* iwork, int* ifail, int& info) {
  std::fill_n(ifail, m, 0);
  const int wrong = wrong_argument(n, m, w, iblock, ldz);
  info = wrong == 0 ? 0 : core::bad_argument(routine_name<T>("STEIN"), wrong);
  if (info != 0 || m == 0) return;
  if (n == 1) {
    z[0] = 1;
    return;
  }

  layer::laset('F', n, m, T{0}, T{0}, z, ldz);
  inverse_iteration<T> iteration(n, work, iwork, ifail);
  share rows{0, 0}, wanted{0, 0};
  for (int block = 0; block < iblock[m - 1]; ++block) {
    rows = {rows.end(), isplit[block] - rows.end()};
    wanted = {wanted.end(), 0};
    while (wanted.end() < m && iblock[wanted.end()] == block + 1) ++wanted.count;

    if (rows.count == 1) {
      for (int j = wanted.first; j < wanted.end(); ++j) *at(z, ldz, rows.first, j) = 1;
    } else if (rows.count > 1) {
      iteration.find_vectors({rows.count, d + rows.first, e + rows.first}, w, wanted,
                             z + rows.first, ldz);
    }
  }
  info = iteration.failures();
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_STEIN(p, T, R) ZEB_DEFINE(zeb_lapack_##p##stein, 13, zeb::lapack::stein<T>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_STEIN)
