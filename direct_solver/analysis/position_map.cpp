/// The position map of a symmetric matrix: its permuted pattern with both triangles, sorted, and
/// from that the place of every stored entry in the factor. All that the arrays hold counts from 1.

#include "zeb/direct_solver/position_map.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/position_map.hpp"
#include "zeb_core/direct_solver/supernode.hpp"

namespace zeb::direct_solver {
namespace {

struct stored_triangle {
  int n;
  const int *ia, *ja, *perm, *invp;
};

/// Both triangles in the factor's order. A link is the entry's position in the stored triangle,
/// negative off the diagonal if it is stored in this row.
struct full_pattern {
  int *start, *col, *link;

  int length_of(int row) const { return start[row] - start[row - 1]; }
  int* columns_of(int row) const { return col + (start[row - 1] - 1); }
  int* links_of(int row) const { return link + (start[row - 1] - 1); }
};

struct work_arrays {
  int *mark, *scatter, *sort_work;
};

struct position_lists {
  int* factor_col_start;
  offset* factor_position;
  int* entry_position;
  int* entry_row;  ///< Null if not wanted.
};

void count_rows(const stored_triangle& a, const full_pattern& full) {
  std::fill_n(full.start, a.n + 1, 0);
  for (int row = 1; row <= a.n; ++row) {
    for (int k = a.ia[row - 1]; k < a.ia[row]; ++k) ++full.start[a.invp[a.ja[k - 1] - 1]];
    full.start[a.invp[row - 1]] += a.ia[row] - a.ia[row - 1] - 1;
  }
  full.start[0] = 1;
  std::partial_sum(full.start, full.start + a.n + 1, full.start);
}

/// What a row stores itself takes its last places; what other rows store arrives at its cursor.
void fill_rows(const stored_triangle& a, const full_pattern& full, int* cursor) {
  std::copy_n(full.start, a.n, cursor);
  const auto put = [&](int position, int column, int link) {
    full.col[position - 1] = column;
    full.link[position - 1] = link;
  };
  for (int i = 1; i <= a.n; ++i) {
    const int first = a.ia[a.perm[i - 1] - 1], end = a.ia[a.perm[i - 1]];
    int own = full.start[i] - (end - first);
    put(own++, a.invp[a.ja[first - 1] - 1], first);
    for (int k = first + 1; k < end; ++k) {
      const int j = a.invp[a.ja[k - 1] - 1];
      put(cursor[j - 1]++, i, k);
      put(own++, j, -k);
    }
  }
}

int fraction_of(int count, float fraction) {
  return static_cast<int>(fraction * static_cast<float>(count));
}

/// The length from which a pass over all n columns is cheaper than comparisons. n is at least 1.
int shortest_bucket_row(int n) {
  int k = n;
  double length;
  do {
    length = k;
    k = fraction_of(k, 0.8f);
  } while (3 * length * std::log(length) + 1 > 5.0 * n);
  return std::min(n, k + fraction_of(k, 0.25f));
}

class row_sorter {
 public:
  row_sorter(int n, const full_pattern& full, const work_arrays& work)
      : n_(n), full_(full), work_(work), shortest_bucket_row_(shortest_bucket_row(n)) {}

  void sort(int row) {
    if (full_.length_of(row) < shortest_bucket_row_) {
      by_comparison(row);
    } else if (full_.length_of(row) == n_) {
      place_directly(row);
    } else {
      by_buckets(row);
    }
  }

 private:
  void by_comparison(int row) {
    const int length = full_.length_of(row);
    int* const positions = work_.mark;
    std::iota(positions, positions + length, full_.start[row - 1]);
    zeb_kiv_kgiqsort_vortane(&length, full_.columns_of(row), positions, work_.scatter,
                             work_.sort_work);
    // The links are permuted in place, so all are read before the first is written.
    for (int t = 0; t < length; ++t) positions[t] = full_.link[positions[t] - 1];
    std::copy_n(positions, length, full_.links_of(row));
    marks_are_clear_ = false;
  }

  void scatter_links(int row) const {
    for (int t = 0; t < full_.length_of(row); ++t) {
      work_.scatter[full_.columns_of(row)[t] - 1] = full_.links_of(row)[t];
    }
  }

  void place_directly(int row) const {
    scatter_links(row);
    std::iota(full_.columns_of(row), full_.columns_of(row) + n_, 1);
    std::copy_n(work_.scatter, n_, full_.links_of(row));
  }

  void by_buckets(int row) {
    const int length = full_.length_of(row);
    int* const columns = full_.columns_of(row);
    if (!marks_are_clear_) std::fill_n(work_.mark, n_, 0);
    for (int t = 0; t < length; ++t) work_.mark[columns[t] - 1] = columns[t];
    scatter_links(row);
    for (int column = 1, t = 0; column <= n_; ++column) {
      if (work_.mark[column - 1] == 0) continue;
      columns[t] = column;
      full_.links_of(row)[t++] = work_.scatter[column - 1];
    }

    marks_are_clear_ = length < fraction_of(n_, 0.25f) && row < n_ &&
                       full_.length_of(row + 1) >= shortest_bucket_row_;
    if (!marks_are_clear_) return;
    for (int t = 0; t < length; ++t) work_.mark[columns[t] - 1] = 0;
  }

  int n_;
  full_pattern full_;
  work_arrays work_;
  int shortest_bucket_row_;
  bool marks_are_clear_ = false;
};

/// The rows of a column often follow each other in the list too.
const int* find_row(const int* place, const int* end, int row) {
  return place + 1 < end && place[1] == row ? place + 1 : std::lower_bound(place, end, row);
}

/// A pair of entries is listed once, in the column of its smaller index.
void list_supernode(int supernode, const factor_layout& layout, const full_pattern& full,
                    const int* perm, const position_lists& out) {
  const int first = layout.super_start[supernode - 1];
  const offset height = layout.index_start[supernode] - layout.index_start[supernode - 1];
  const int* const list = layout.rows_of(supernode);
  for (int column = first; column < layout.super_start[supernode]; ++column) {
    const offset column_start = layout.value_start[first - 1] + (column - first) * height;
    int slot = out.factor_col_start[column - 1] - 1;
    const int* place = list + (column - first);
    for (int t = 0; t < full.length_of(column); ++t) {
      const int row = full.columns_of(column)[t], link = full.links_of(column)[t];
      if (row < column) continue;
      place = find_row(place, list + height, row);
      const offset position = column_start + (place - list);
      out.factor_position[slot] = link < 0 ? -position : position;
      out.entry_position[slot] = std::abs(link);
      if (out.entry_row != nullptr) out.entry_row[slot] = perm[row - 1];
      ++slot;
    }
    out.factor_col_start[column] = slot + 1;
  }
}

void map_positions(const stored_triangle& a, int nsuper, const factor_layout& layout,
                   const full_pattern& full, const work_arrays& work, const position_lists& out) {
  full.start[0] = out.factor_col_start[0] = 1;
  if (a.n < 1) return;
  count_rows(a, full);
  fill_rows(a, full, work.mark);
  row_sorter sorter(a.n, full, work);
  for (int row = 1; row <= a.n; ++row) sorter.sort(row);
  for (int s = 1; s <= nsuper; ++s) list_supernode(s, layout, full, a.perm, out);
}

}  // namespace
}  // namespace zeb::direct_solver

ZEB_DEFINE_LONG(ZEB_KIV_INVS_PERM_MOD(zeb_kiv_invs_perm_mod_vortane),
                zeb::direct_solver::map_positions(
                    {.n = *n, .ia = ia, .ja = ja, .perm = perm, .invp = invp}, *supernode_count,
                    {.super_start = super_first,
                     .index_start = index_start,
                     .row_index = row_index,
                     .value_start = column_position},
                    {.start = full_start, .col = full_col, .link = full_link},
                    {.mark = mark, .scatter = scatter, .sort_work = sort_work},
                    {.factor_col_start = factor_col_start,
                     .factor_position = factor_position,
                     .entry_position = entry_position,
                     .entry_row = *row_flag != 0 ? entry_row : nullptr}))
