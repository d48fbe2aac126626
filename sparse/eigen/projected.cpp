#include "sparse/eigen/projected.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "zeb/lapack.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/potrf.hpp"
#include "zeb_core/lapack/small_eigen.hpp"

namespace zeb::sparse::eigen {
namespace {

/// Leaves Q^T T Q in d and e.
template <class T>
void reduce_to_tridiagonal(int m, T* t, bool is_tridiagonal, T* d, T* e, T* q) {
  if (is_tridiagonal) {
    std::fill_n(q, elements(m, m), T{0});
    for (int i = 0; i < m; ++i) {
      *at(q, m, i, i) = 1;
      d[i] = *at(t, m, i, i);
      if (i > 0) e[i - 1] = *at(t, m, i - 1, i);
    }
    return;
  }
  const array<T> tau(m);
  require(0 == with_queried_work<T>([&](T* work, int lwork, int* info) {
            layer::hetrd('U', m, t, m, d, e, tau.data(), work, lwork, info);
          }));
  require(0 == with_queried_work<T>([&](T* work, int lwork, int* info) {
            core::orgtr('U', m, t, m, tau.data(), work, lwork, info);
          }));
  std::copy_n(t, elements(m, m), q);
}

/// T with the Schur vectors Q.
template <class T>
class schur_form {
 public:
  schur_form(int m, T* t, T* q, spectrum_end end)
      : m_(m),
        t_(t),
        q_(q),
        end_(end),
        wr_(m),
        wi_(m),
        select_(m),
        iwork_(m),
        work_(elements(m, 3)) {}

  /// Of any T, and whatever Q holds.
  void compute() {
    int sorted = 0;
    require(0 == with_queried_work<T>([&](T* work, int lwork, int* info) {
              core::gees('V', 'N', nullptr, m_, t_, m_, &sorted, wr_.data(), wi_.data(), q_, m_,
                         work, lwork, select_.data(), info);
            }));
  }

  /// Moves the `count` best values to the front. Those that equal the last of them come along, but
  /// never before a better one.
  void bring_forward(int count) {
    T last = rank_of_last(count);
    if (reorder([=](T value) { return value <= last; }) <= count) return;
    // The first reordering has moved the values by their rounding.
    last = rank_of_last(count);
    reorder([=](T value) { return value < last; });
  }

  /// Of the values in their present order; that of the first of a pair is positive.
  const array<T>& imaginary_parts() const { return wi_; }

  void eigenvectors(T* y) {
    std::copy_n(q_, elements(m_, m_), y);
    int formed = 0, info = 0;
    core::trevc('R', 'B', select_.data(), m_, t_, m_, y, 1, y, m_, m_, &formed, work_.data(),
                &info);
  }

 private:
  /// Lower is better.
  T rank(int j) const {
    return end_ == spectrum_end::smallest ? *at(t_, m_, j, j) : -*at(t_, m_, j, j);
  }

  /// Of the `count` best ones.
  T rank_of_last(int count) {
    for (int j = 0; j < m_; ++j) wr_[j] = rank(j);
    std::nth_element(wr_.begin(), wr_.begin() + count - 1, wr_.end());
    return wr_[count - 1];
  }

  /// Returns the order of the leading block.
  template <class Predicate>
  int reorder(Predicate is_selected) {
    for (int j = 0; j < m_; ++j) select_[j] = is_selected(rank(j));
    int leading = 0, info = 0;
    T conditions[2];
    core::trsen('N', 'V', select_.data(), m_, t_, m_, q_, m_, wr_.data(), wi_.data(), &leading,
                &conditions[0], &conditions[1], work_.data(), m_, iwork_.data(), m_, &info);
    require(info == 0);
    return leading;
  }

  int m_;
  T *t_, *q_;
  spectrum_end end_;
  array<T> wr_, wi_;
  array<int> select_, iwork_;
  array<T> work_;
};

/// A skew part moves two values by its square over their distance, so half the digits of the larger
/// one suffice. More is left where double values were computed in single precision; that may pass
/// unless it moves a far smaller value by more than 1e-10 of it. It is judged here, beside the
/// wanted values: beside the diagonal of A it might be all that soft parts have.
template <class T>
bool is_nearly_symmetric(int m, const T* a, double allowed_skew) {
  constexpr double single_precision = 10 * double{std::numeric_limits<float>::epsilon()};
  const double half_the_digits = std::sqrt(std::numeric_limits<T>::epsilon());
  const auto value = [=](int i) { return std::abs(double{*at(a, m, i, i)}); };
  for (int j = 0; j < m; ++j) {
    for (int i = 0; i < j; ++i) {
      const double skew = std::abs(double{*at(a, m, i, j)} - *at(a, m, j, i)),
                   larger = std::max(value(i), value(j)),
                   harmless = std::sqrt(1e-10 * value(i) * value(j)),
                   rounding = std::min(single_precision * larger, harmless);
      if (skew > std::max(half_the_digits * larger, rounding) + allowed_skew) return false;
    }
  }
  return true;
}

/// From the upper triangle, which is all that is read. There it would move equal values apart.
template <class T>
void drop_skew_part(int m, T* a) {
  for (int j = 0; j < m; ++j) {
    for (int i = 0; i < j; ++i) *at(a, m, i, j) = (*at(a, m, i, j) + *at(a, m, j, i)) / 2;
  }
}

}  // namespace

template <class T>
void solve_symmetric_projection(int m, T* t, bool is_tridiagonal, spectrum_end end, T* q) {
  const array<T> d(m), e(m), work(elements(m, 2));
  reduce_to_tridiagonal(m, t, is_tridiagonal, d.data(), e.data(), q);
  int info = 0;
  core::steqr('V', m, d.data(), e.data(), q, m, work.data(), &info);
  require(info == 0);

  if (end == spectrum_end::largest) {
    std::reverse(d.begin(), d.end());
    for (int j = 0; j < m / 2; ++j) {
      std::swap_ranges(at(q, m, 0, j), at(q, m, m, j), at(q, m, 0, m - 1 - j));
    }
  }
  std::fill_n(t, elements(m, m), T{0});
  for (int i = 0; i < m; ++i) *at(t, m, i, i) = d[i];
}

template <class T>
void solve_general_projection(int m, T* t, int k0, spectrum_end end, T* q, T* y, T* imaginary) {
  schur_form<T> schur(m, t, q, end);
  schur.compute();
  schur.bring_forward(std::min(k0, m));
  std::copy_n(schur.imaginary_parts().data(), m, imaginary);
  schur.eigenvectors(y);
}

template <class T>
void bring_forward(int m, T* t, int count, spectrum_end end, T* q) {
  schur_form<T>(m, t, q, end).bring_forward(count);
}

template <class T>
bool solve_symmetric_pencil(int m, T* a, T* b, double allowed_skew, spectrum_end end, T* z) {
  int info = 0;
  core::potrf('U', m, b, m, &info);
  // A NaN reaches the last pivot.
  if (info != 0 || std::isnan(*at(b, m, m - 1, m - 1))) return false;
  core::trsm('L', 'U', 'T', 'N', m, m, T{1}, b, m, a, m);
  core::trsm('R', 'U', 'N', 'N', m, m, T{1}, b, m, a, m);
  if (!is_nearly_symmetric(m, a, allowed_skew)) return false;
  // Where it is all rounding, the upper triangle alone has less of it.
  if (std::isfinite(allowed_skew)) drop_skew_part(m, a);
  solve_symmetric_projection(m, a, false, end, z);
  core::trsm('L', 'U', 'N', 'N', m, m, T{1}, b, m, z, m);
  return true;
}

#define ZEB_INSTANTIATE_PROJECTED(p, T, R)                                        \
  template void solve_symmetric_projection(int, T*, bool, spectrum_end, T*);      \
  template void solve_general_projection(int, T*, int, spectrum_end, T*, T*, T*); \
  template void bring_forward(int, T*, int, spectrum_end, T*);                    \
  template bool solve_symmetric_pencil(int, T*, T*, double, spectrum_end, T*);
ZEB_FOR_REAL_TYPES(ZEB_INSTANTIATE_PROJECTED)

}  // namespace zeb::sparse::eigen
