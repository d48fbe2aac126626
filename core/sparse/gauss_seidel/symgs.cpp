/// The Gauss-Seidel step on a matrix as it is stored: rows in any order, entries that add up.
///
/// It needs one work vector. The first pass over the matrix checks the diagonal and writes only
/// that vector, so a step that fails has not touched x.

#include <algorithm>
#include <functional>

#include "core/spblas/access.hpp"
#include "core/spblas/pivot.hpp"
#include "zeb/sparse/gauss_seidel.h"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/gauss_seidel.hpp"

namespace zeb::sparse {
namespace {

using core::spblas::divided_by_pivot;
using core::spblas::matrix_form;

matrix_form form_of(int type, int fill, int diag) {
  const char triangle = fill == fill_mode::lower ? 'l' : 'u';
  const char diagonal = type != matrix_type::general && diag == diag_type::unit ? 'u' : 'n';
  switch (type) {
    case matrix_type::symmetric:
    case matrix_type::hermitian:
      if (!is_one_triangle(fill)) break;
      return {'n', type == matrix_type::symmetric ? 's' : 'h', triangle, diagonal};
    case matrix_type::triangular:
    case matrix_type::block_triangular:
      return {'n', 't', triangle, diagonal};
    case matrix_type::diagonal:
    case matrix_type::block_diagonal:
      return {'n', 'd', '_', diagonal};
  }
  return {'n', 'g', '_', diagonal};
}

template <class T>
struct stored_step {
  bool is_mirrored() const { return form.where == core::spblas::placement::mirrored; }

  /// Calls left(column, value) and right(column, value) for the stored entries of row i that count
  /// on either side of the diagonal, and returns the diagonal element. A sorted row takes one turn
  /// of the outer loop, and its entries come in the order in which a sweep finds their unknowns.
  template <direction way = direction::forward, class Left, class Right>
  T walk(int i, Left left, Right right) const {
    constexpr bool forward = way == direction::forward;
    std::ptrdiff_t e = forward ? pattern.begin(i) : pattern.end(i) - 1;
    const std::ptrdiff_t end = forward ? pattern.end(i) : pattern.begin(i) - 1;
    const int own_index = i + pattern.base;
    const auto take_while = [&](auto lies, bool counts, auto visit) {
      for (; e != end && lies(pattern.indices[e], own_index); e += forward ? 1 : -1) {
        if (counts) visit(std::ptrdiff_t{pattern.indices[e]} - pattern.base, values[e]);
      }
    };
    T diagonal{0};
    while (e != end) {
      if (forward) take_while(std::less(), form.takes(-1), left);
      if (!forward) take_while(std::greater(), form.takes(1), right);
      take_while(std::equal_to(), true, [&](std::ptrdiff_t, T value) { diagonal += value; });
      if (forward) take_while(std::greater(), form.takes(1), right);
      if (!forward) take_while(std::less(), form.takes(-1), left);
    }
    return form.unit ? T{1} : form.diagonal_value(diagonal);
  }

  static constexpr auto skip = [](std::ptrdiff_t, T) {};

  /// Takes the mirror image of row i, times `factor`, off the work vector.
  T scatter(int i, T factor) const {
    const auto subtract = [&](std::ptrdiff_t j, T value) {
      work[j] -= form.mirror_value(value) * factor;
    };
    return walk(i, subtract, subtract);
  }

  T start_value(std::ptrdiff_t j) const { return alpha == T{0} ? T{0} : alpha * x[j]; }
  /// The entries beyond the rows are never written.
  T final_value(std::ptrdiff_t j) const { return j < rows ? x[j] : start_value(j); }

  /// Finds the unknown of row i from `rest`, the work vector left of the diagonal, and the start
  /// values or the final ones right of it. False if the diagonal element is 0.
  template <direction way>
  bool solve_row(int i, T rest, T& unknown) const {
    T left{0}, right{0};
    const auto add_left = [&](std::ptrdiff_t j, T value) { left += value * work[j]; };
    const auto add_right = [&](std::ptrdiff_t j, T value) {
      if (way == direction::backward) right += value * final_value(j);
      if (way == direction::forward && alpha != T{0}) right += value * x[j];
    };
    const T diagonal = walk<way>(i, add_left, add_right);
    // The side with the newest unknown comes last.
    rest = way == direction::forward ? rest - alpha * right - left : rest - left - right;
    unknown = divided_by_pivot(rest, diagonal);
    return diagonal != T{0};
  }

  /// Without a mirror image. The work vector takes the values of the forward sweep.
  bool step_by_rows() const {
    for (int i = 0; i < rows; ++i) {
      if (!solve_row<direction::forward>(i, b[i], work[i])) return false;
    }
    for (int i = rows - 1; i >= 0; --i) solve_row<direction::backward>(i, b[i], x[i]);
    return true;
  }

  /// A stored row of the upper triangle is a column of L. The work vector becomes b - L x'.
  bool step_from_upper() const {
    std::copy_n(b, rows, work);
    for (int i = 0; i < rows; ++i) {
      T unknown;
      if (!solve_row<direction::forward>(i, work[i], unknown)) return false;
      scatter(i, unknown);
    }
    for (int i = rows - 1; i >= 0; --i) solve_row<direction::backward>(i, work[i], x[i]);
    return true;
  }

  /// A stored row of the lower triangle is a column of U. The work vector becomes b - U x, and then
  /// b - L x'.
  bool step_from_lower() const {
    std::copy_n(b, rows, work);
    for (int i = 0; i < rows; ++i) {
      if (scatter(i, start_value(i)) == T{0}) return false;
    }
    for (int i = 0; i < rows; ++i) {
      T left{0};
      const auto add_left = [&](std::ptrdiff_t j, T value) { left += value * x[j]; };
      const T diagonal = walk(i, add_left, skip);
      x[i] = divided_by_pivot(work[i] - left, diagonal);
      work[i] = b[i] - left;
    }
    for (int i = rows - 1; i >= 0; --i) {
      x[i] = divided_by_pivot(work[i], walk(i, skip, skip));
      scatter(i, x[i]);
    }
    return true;
  }

  /// False if a diagonal element is missing or zero.
  bool step() const {
    return !is_mirrored() ? step_by_rows() : form.lower() ? step_from_lower() : step_from_upper();
  }

  void multiply(T* y) const {
    std::fill_n(y, rows, T{0});
    for (int i = 0; i < rows; ++i) {
      T sum{0};
      const auto add = [&](std::ptrdiff_t j, T value) {
        sum += value * final_value(j);
        if (is_mirrored()) y[j] += form.mirror_value(value) * x[i];
      };
      const T diagonal = walk(i, add, add);
      y[i] += sum + diagonal * x[i];
    }
  }

  matrix_form form;
  int rows;
  row_pattern pattern;
  const T* values;
  T alpha;
  const T* b;
  T* x;
  T* work;
};

/// A null y is not computed.
template <class T>
[[gnu::flatten, gnu::noinline]] int symgs_mv_def(ZEB_SYMGS_OPERANDS(T), T* y, int type, int fill,
                                                 int diag) {
  const auto work = array<T>::if_granted(rows);
  if (!work) return status::no_memory;
  const row_pattern pattern{index_base, rows_start, rows_end, col_indx};
  const stored_step<T> matrix{
      form_of(type, fill, diag), rows, pattern, values, alpha, b, x, work.data()};
  if (!matrix.step()) return status::invalid;
  if (y != nullptr) matrix.multiply(y);
  return status::ok;
}

template <class T>
int symgs_def(ZEB_SYMGS_OPERANDS(T), int type, int fill, int diag) {
  return symgs_mv_def<T>(rows, index_base, values, rows_start, rows_end, col_indx, alpha, b, x,
                         nullptr, type, fill, diag);
}

}  // namespace
}  // namespace zeb::sparse

#define ZEB_EXPORT_SYMGS(p, T, R)                                                   \
  ZEB_DEFINE(zeb_sparse_##p##_csr__g_n_symgs_def_i4, 12, zeb::sparse::symgs_def<T>) \
  ZEB_DEFINE(zeb_sparse_##p##_csr__g_n_symgs_mv_def_i4, 13, zeb::sparse::symgs_mv_def<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SYMGS)
