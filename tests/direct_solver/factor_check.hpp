/// What a factor in memory multiplies out to, by code that knows only its layout.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "tests/direct_solver/solver.hpp"
#include "tests/support/entries.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {

/// The sum over all supernodes of their columns of L times their rows of U, or of D L'.
template <class T>
class multiplied_factor {
 public:
  explicit multiplied_factor(const solver<T>& s)
      : state_(s.state()),
        product_(state_.nrows, state_.nrows, T{}, 0),
        bound_(state_.nrows, state_.nrows, 0, 0) {
    const auto factor = state_.view_of(state_.factors[s.matrix_number - 1]);
    for (int number = 1; number <= state_.nsuper; ++number) add(factor.supernode(number));
  }

  /// Whether it is the scaled, matched and permuted matrix, to the roundings of each entry's sum.
  testing::AssertionResult equals(const csr_matrix<T>& whole) const {
    const matrix<T> a = dense_of(whole);
    const bool is_scaled = state_.is_scaled();
    for (int i = 0; i < a.rows(); ++i) {
      const int own = state_.row_perm()[i] - 1, row = is_scaled ? state_.match_perm[own] - 1 : own;
      for (int j = 0; j < a.rows(); ++j) {
        const int column = state_.row_perm()[j] - 1;
        const real_t<T> scale = is_scaled ? state_.scale[a.rows() + row] * state_.scale[column] : 1;
        const T expected = a(row, column) * scale;
        if (std::abs(product_(i, j) - expected) <= 200 * epsilon<T> * bound_(i, j)) continue;
        return testing::AssertionFailure() << describe(i, j, "is", product_(i, j), "not", expected);
      }
    }
    return testing::AssertionSuccess();
  }

  int interchanges = 0, column_interchanges = 0, pairs = 0;

 private:
  using view = direct_solver::supernode_view<T>;

  T mirror(T x) const { return direct_solver::is_hermitian(state_.type) ? conjugate(x) : x; }

  /// Moves the first rows back to where they were before the interchanges; returns their number.
  static int undo(const int* pivots, matrix<T>& a) {
    int count = 0;
    for (int k = a.columns() - 1; k >= 0; k -= pivots[k] < 0 ? 2 : 1) {
      const int other = std::abs(pivots[k]) - 1;
      for (int j = 0; j < a.columns(); ++j) std::swap(a(k, j), a(other, j));
      count += other != k;
    }
    return count;
  }

  void add(const view& s) {
    const bool is_cholesky = direct_solver::is_positive_definite(state_.type);
    const auto stored = [&](int i, int j) { return *at(s.l, s.height, i, j); };
    matrix<T> left(s.height, s.width), d(s.width, s.width), right(s.height, s.width);
    left.fill([&](int i, int j) { return i < j ? 0 : i > j || is_cholesky ? stored(i, j) : 1; });
    d.fill([&](int i, int j) {
      return i != j ? 0 : direct_solver::is_indefinite(state_.type) ? stored(j, j) : 1;
    });
    for (int k = 0; k < s.width; ++k) {
      if (s.pivots[k] > 0) continue;
      d(k + 1, k) = std::exchange(left(k + 1, k), T{0});
      d(k, k + 1) = mirror(d(k + 1, k));
      ++pairs, ++k;
    }
    interchanges += undo(s.pivots, left);
    if (s.u == nullptr) {
      right.fill([&](int i, int j) { return mirror(left(i, j)); });
    } else {
      right.fill([&](int i, int j) {
        return i >= s.width ? *at(s.u, s.below(), i - s.width, j) : i >= j ? stored(j, i) : 0;
      });
      column_interchanges += undo(s.column_pivots, right);
    }
    add_product(rows_of(s), left, d, right);
  }

  std::vector<int> rows_of(const view& s) const {
    const direct_solver::factor_layout layout = state_.layout();
    std::vector<int> rows;
    for (const int* block = s.rows; block < s.rows + s.list_length; ++block) {
      for (int i = 0; i < layout.rows_in(*block); ++i)
        rows.push_back(layout.first_row_of(*block) + i);
    }
    return rows;
  }

  void add_product(const std::vector<int>& rows, const matrix<T>& left, const matrix<T>& d,
                   const matrix<T>& right) {
    const auto size = [](T x) { return std::abs(std::real(x)) + std::abs(std::imag(x)); };
    for (int k = 0; k < d.rows(); ++k) {
      for (int l = std::max(k - 1, 0); l < std::min(k + 2, d.rows()); ++l) {
        for (int j = 0; j < left.rows() && d(k, l) != T{0}; ++j) {
          const T factor = d(k, l) * right(j, l);
          for (int i = 0; i < left.rows(); ++i) {
            product_(rows[i], rows[j]) += left(i, k) * factor;
            bound_(rows[i], rows[j]) += size(left(i, k)) * size(factor);
          }
        }
      }
    }
  }

  const direct_solver::solver_state<T>& state_;
  matrix<T> product_;
  matrix<real_t<T>> bound_;
};

/// The solver's matrix of a type, with a diagonal so weak that pivots are needed if the type has
/// any.
template <class T>
csr_matrix<T> matrix_needing_pivots(int type, const csr_matrix<>& pattern) {
  const csr_matrix<T> dominant = matrix_of_type<T>(type, pattern);
  if (direct_solver::is_positive_definite(type)) return dominant;
  return with_values(
      dominant, [](int i, int j, T x) { return i == j && i % 2 == 0 ? x * real_t<T>(0.001) : x; });
}

/// The settings that choose among the methods of a type.
inline std::vector<solver_settings> methods_of(int type) {
  if (direct_solver::is_positive_definite(type)) return {{}};
  return {{},
          {{direct_solver::is_indefinite(type) ? ZEB_KIV_PIVOTING : ZEB_KIV_ROW_PIVOTS_ONLY, 1}}};
}

/// A box of 324 rows whose points have two or three unknowns.
inline csr_matrix<> uneven_box() {
  const csr_matrix<> box = grid_matrix({.nx = 7, .ny = 6, .nz = 3, .unknowns = 3});
  csr_matrix<> result{324, 324};
  for (int row = 0; row < box.rows; ++row) {
    if (row % 7 == 0) continue;
    box.for_each_in_row(row, [&](int j, double x) {
      if (j % 7 != 0) result.append(j - j / 7 - 1, x);
    });
    result.end_row();
  }
  return result;
}

constexpr int routes_in_memory[] = {ZEB_KIV_FACTOR_TASK_QUEUE, ZEB_KIV_FACTOR_MANY_CORE,
                                    ZEB_KIV_FACTOR_CONTEXT};

/// For a factor of matrix_needing_pivots; a matching may leave it no need of them.
template <class T>
void expect_pivots_of_its_kind(const solver<T>& s, const multiplied_factor<T>& factor) {
  if (s.parameters[ZEB_KIV_MATCHING] != 0) return;
  EXPECT_EQ(factor.interchanges > 0, !direct_solver::is_positive_definite(s.type));
  EXPECT_EQ(factor.pairs > 0, s.parameters[ZEB_KIV_PIVOTING] == 1);
  EXPECT_EQ(factor.column_interchanges > 0,
            direct_solver::is_unsymmetric(s.type) && s.parameters[ZEB_KIV_ROW_PIVOTS_ONLY] == 0);
}

}  // namespace zeb::test
