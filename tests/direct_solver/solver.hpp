/// A solver handle for tests, problems of all seven types, and the measure of a solution.
#pragma once

#include <array>
#include <utility>
#include <vector>

#include "tests/support/problems.hpp"
#include "zeb/direct_solver.h"
#include "zeb_core/direct_solver/records.hpp"

namespace zeb::test {

/// The matrix types of an element type.
template <class T>
std::vector<int> matrix_types() {
  return is_complex<T> ? std::vector{4, -4, 6, 13} : std::vector{2, -2, 11};
}

/// A number from -1 to 1 that depends only on its place.
inline double scatter_at(int row, int column) { return random_numbers(row * 40503ull + column)(); }

/// A well conditioned matrix of this type, both triangles, on a symmetric pattern that has its
/// diagonal. Its diagonal dominates, every third entry of it negative if the type is indefinite.
/// A, its transpose and its conjugate transpose differ wherever the type allows.
template <class T, class U>
csr_matrix<T> matrix_of_type(int type, const csr_matrix<U>& pattern) {
  csr_matrix<T> a{pattern.rows, pattern.columns, 1};
  const bool hermitian = direct_solver::is_hermitian(type);
  for (int i = 0; i < pattern.rows; ++i) {
    const double sign = direct_solver::is_indefinite(type) && i % 3 == 1 ? -1 : 1;
    const double diagonal = sign * 1.5 * (pattern.ia[i + 1] - pattern.ia[i]);
    pattern.for_each_in_row(i, [&](int j, U) {
      const bool mirrors = i > j && !direct_solver::is_unsymmetric(type);
      const int row = mirrors ? j : i, column = mirrors ? i : j;
      const double re = scatter_at(row, column), im = scatter_at(row, column + 7777);
      a.append(j, i == j ? number<T>(diagonal, hermitian ? 0 : im)
                         : number<T>(re, mirrors && hermitian ? -im : im));
    });
    a.end_row();
  }
  return a;
}

template <class T>
csr_matrix<T> matrix_of_type(int type, const grid& shape) {
  return matrix_of_type<T>(type, grid_matrix(shape));
}

/// Random columns that lie one after another, as the solver wants them.
template <class T>
matrix<T> right_hand_sides(int rows, int columns = 1, int seed = 5) {
  return random_matrix<T>(rows, columns, seed, 0);
}

/// The largest |b - op(A) x| / (|op(A)| |x| + |b|) of a column, in the maximum norm; NaN if there
/// is one. `whole` has both triangles and no blocks, and `system` is ZEB_KIV_SYSTEM.
template <class T>
double backward_error(const csr_matrix<T>& whole, const matrix<T>& x, const matrix<T>& b,
                      int system = 0) {
  using wide = std::complex<long double>;
  double worst = 0;
  for (int k = 0; k < b.columns(); ++k) {
    std::vector<wide> residual(&b(0, k), &b(0, k) + b.rows());
    std::vector<long double> row_sum(b.rows());
    for (int i = 0; i < whole.rows; ++i) {
      whole.for_each_in_row(i, [&](int j, T value) {
        const int row = system == 0 ? i : j, column = system == 0 ? j : i;
        residual[row] -= wide(system == 1 ? conjugate(value) : value) * wide(x(column, k));
        row_sum[row] += std::abs(value);
      });
    }
    long double of_r = 0, of_a = 0, of_x = 0, of_b = 0;
    for (int i = 0; i < b.rows(); ++i) {
      if (std::isnan(std::abs(residual[i]))) return NAN;
      of_r = std::max(of_r, std::abs(residual[i]));
      of_a = std::max(of_a, row_sum[i]);
      of_x = std::max<long double>(of_x, std::abs(x(i, k)));
      of_b = std::max<long double>(of_b, std::abs(b(i, k)));
    }
    if (of_r > 0) worst = std::max(worst, static_cast<double>(of_r / (of_a * of_x + of_b)));
  }
  return worst;
}

/// Pairs of a parameter entry and its value.
using solver_settings = std::vector<std::pair<int, int>>;

/// One handle with its arguments, all of which a test may change between calls.
template <class T>
class solver {
 public:
  /// All settings are 0 but for the precision and those given. The solver gets what the type
  /// stores of `whole`, in the base and the fixed blocks that the settings name.
  solver(int matrix_type, const csr_matrix<T>& whole, const solver_settings& settings = {})
      : type(matrix_type) {
    parameters[ZEB_KIV_SINGLE] = std::is_same_v<real_t<T>, float>;
    set(settings);
    set_matrix(whole);
  }

  solver(const solver&) = delete;
  ~solver() { run(ZEB_KIV_RELEASE); }

  solver& set(const solver_settings& settings) {
    for (const auto& setting : settings) parameters[setting.first] = setting.second;
    return *this;
  }

  void set_matrix(const csr_matrix<T>& whole) {
    const bool is_zero_based = parameters[ZEB_KIV_ZERO_BASED] != 0;
    a = direct_solver::is_unsymmetric(type) ? whole : upper_triangle(whole);
    if (parameters[ZEB_KIV_BLOCKS] > 1) a = in_blocks(a, parameters[ZEB_KIV_BLOCKS], is_zero_based);
    const int shift = (is_zero_based ? 0 : 1) - a.base;
    for (int& start : a.ia) start += shift;
    for (int& column : a.ja) column += shift;
    a.base += shift;
  }

  /// Marks these rows, counted from 0, in the permutation argument.
  solver& mark(const std::vector<int>& rows) {
    permutation.assign(a.rows, 0);
    for (const int row : rows) permutation[row] = 1;
    return *this;
  }

  /// Returns the error. A dense Schur complement goes to x.
  int run(int phase, T* b = nullptr, T* x = nullptr, int nrhs = 0) {
    int error = 12345;
    zeb_kiv_vortane(handle.data(), &most_factors, &matrix_number, &type, &phase, &a.rows,
                    a.a.empty() ? nullptr : a.a.data(), a.ia.data(), a.ja.data(),
                    permutation.empty() ? nullptr : permutation.data(), &nrhs, parameters.data(),
                    &message_level, b, x, &error);
    return error;
  }

  /// A phase that solves. x is made anew, and full of NaN before the call.
  int run(int phase, matrix<T>& b, matrix<T>& x) {
    x = matrix<T>(b.rows(), b.columns(), not_a_number<T>, 0);
    return run(phase, b.data(), x.data(), b.columns());
  }

  /// The backward error of a phase that solves `whole` for random columns; infinite after an error.
  double error_of(int phase, const csr_matrix<T>& whole, int nrhs = 1) {
    const matrix<T> given = right_hand_sides<T>(whole.rows, nrhs);
    matrix<T> b = given, x = given;
    last_error = run(phase, b, x);
    if (last_error != 0) return INFINITY;
    return backward_error(whole, parameters[ZEB_KIV_OVERWRITE_RHS] != 0 ? b : x, given,
                          parameters[ZEB_KIV_SYSTEM]);
  }

  zeb_kiv_report report() const {
    zeb_kiv_report result = {};
    zeb_kiv_vortane_report(handle.data(), &result);
    return result;
  }

  /// What a successful analysis has left.
  direct_solver::solver_state<T>& state() const {
    return direct_solver::state_of<T>(handle.data());
  }

  std::array<void*, ZEB_KIV_HANDLE_LENGTH> handle = {};
  std::array<int, ZEB_KIV_PARAMETER_COUNT> parameters = {};
  int type, most_factors = 1, matrix_number = 1, message_level = 0;
  csr_matrix<T> a;  ///< As the solver gets it; without values they are passed as null.
  std::vector<int> permutation;
  int last_error = 0;  ///< Of error_of.
};

}  // namespace zeb::test
