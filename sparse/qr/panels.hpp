/// The shape of a front's factorization, and where its parts are kept.
///
/// The rows of a front are sorted by their first column. Each column that is not dead gets a
/// reflector, whose head lies in its live row: its own index less the dead columns before it. The
/// reflectors of a panel of neighbouring columns are combined into I - V T V'. The pivots come
/// first; a front with rows to spare goes on through its other columns, the contribution phase, so
/// that its parent gets a triangle.
///
///   r_block  has a column of `col_count + 1` values for each pivot. Column j holds row j of R from
///            place j + 1 on. In the triangle above lie the T of the pivot panels, each from the
///            top of the column that its first live row names.
///   v_block  holds the scalars tau by live row, then the V of the pivot panels, then the panels
///            of the contribution phase: each T on top of its V, which lies one row lower.
#pragma once

#include <algorithm>

#include "zeb_core/sparse/qr.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse::qr {

constexpr int pivot_panel_width = 24, contribution_panel_width = 32;

/// The entries of its staircase that a front with so many rows can need.
inline int staircase_length(const sparse_qr_front& front, int rows, bool rank_detect) {
  if (rank_detect) return front.pivots + std::min(rows, front.col_count - front.pivots);
  return rows > front.col_count ? front.col_count : front.pivots;
}

/// These two hold once the pivots are factorized.
inline int contribution_rows(const sparse_qr_front& front) {
  return std::min(front.col_count - front.pivots, front.row_count - front.r_rows);
}

inline bool is_triangular(const sparse_qr_front& front) {
  return front.row_count - front.r_rows > front.col_count - front.pivots;
}

/// The local column in which contribution row t begins.
inline int contribution_start(const sparse_qr_front& front, int t) {
  return front.pivots + (is_triangular(front) ? t : 0);
}

inline int r_block_ld(const sparse_qr_front& front) { return front.col_count + 1; }

/// R's element in the row of a pivot and a local column; the rest of its row follows it.
template <class T>
T* r_element(const sparse_qr_front& front, int pivot, int column) {
  return at(front.r_block.as<T>(), r_block_ld(front), column + 1, pivot);
}

/// It is 0 or less where no row reaches the column from its live row on.
inline int reflector_length(const sparse_qr_front& front, int column, int dead) {
  return front.col_row_count[column] - (column - dead);
}

/// The rows that the reflectors of these columns touch.
inline int panel_rows(const sparse_qr_front& front, share columns, int dead) {
  return columns.count + std::max(reflector_length(front, columns.end() - 1, dead) - 1, 0);
}

template <class T>
struct panel {
  share columns;
  int first_row, nrows;
  T* t;
  int ldt;
  /// Known only to the walk.
  T* v = nullptr;
  int ldv = 0;
};

/// The panel of these live pivots, which come after `dead` dead ones.
template <class T>
panel<T> pivot_panel(const sparse_qr_front& front, share columns, int dead) {
  const int first_row = columns.first - dead, ldt = r_block_ld(front);
  T* const t = at(front.r_block.as<T>(), ldt, 0, first_row);
  return {columns, first_row, panel_rows(front, columns, dead), t, ldt};
}

/// The columns that a panel which opens at this pivot takes, unless one of them is dead.
inline share pivot_window(const sparse_qr_front& front, int first) {
  return {first, std::min(pivot_panel_width, front.pivots - first)};
}

/// Calls body(columns) for the panels that a contribution phase has.
template <class Body>
void for_each_contribution_run(const sparse_qr_front& front, Body body) {
  for_each_block(front.col_count - front.pivots, contribution_panel_width, [&](share run) {
    body(share{front.pivots + run.first, run.count});
  });
}

/// Calls body(panel) for the panels of both phases, in their order. The pivots must be factorized.
template <class T, class Body>
void for_each_panel(const sparse_qr_front& front, Body body) {
  T* next = front.v_block.as<T>() + front.pivots + contribution_rows(front);
  int dead = 0;
  for (int j = 0; j < front.pivots;) {
    const int* const flags = front.dead_pivot + j;
    const int width = std::find(flags, flags + pivot_window(front, j).count, 1) - flags;
    if (width == 0) {
      ++dead, ++j;
      continue;
    }
    panel<T> p = pivot_panel<T>(front, {j, width}, dead);
    p.v = next;
    p.ldv = p.nrows;
    body(p);
    next = at(next, p.ldv, 0, width);
    j += width;
  }
  if (!is_triangular(front)) return;

  for_each_contribution_run(front, [&](share columns) {
    const int nrows = panel_rows(front, columns, dead), ld = nrows + 1;
    body(panel<T>{columns, columns.first - dead, nrows, next, ld, next + 1, ld});
    next = at(next, ld, 0, columns.count);
  });
}

}  // namespace zeb::sparse::qr
