/// A transposed or mirrored product, shared out by the rows of its result. The owner of some rows
/// goes through all stored rows that reach them, in order, and so sums up as a serial kernel would.
#pragma once

#include <algorithm>
#include <array>
#include <climits>

#include "core/shares.hpp"
#include "core/spblas/kernels.hpp"
#include "core/spblas/parallel.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core::spblas {

/// The first and the last column that some stored rows name.
struct reach {
  int lowest, highest;

  bool misses(share columns) const { return highest < columns.first || lowest >= columns.end(); }
  bool lies_in(share columns) const { return lowest >= columns.first && highest < columns.end(); }
};

/// Rows that are stored without a gap are searched in one go, by a vector loop.
template <class T>
reach reach_of(const csr_rows<T>& a, share rows) {
  return with_widest_vectors([&](auto) {
    int lowest = INT_MAX, highest = 0;
    for (int i = rows.first; i < rows.end();) {
      share run = a.entries(i++);
      while (i < rows.end() && a.entries(i).first == run.end()) run.count += a.entries(i++).count;
      for (std::ptrdiff_t e = run.first; e < run.end(); ++e) {
        lowest = std::min(lowest, a.indx[e]);
        highest = std::max(highest, a.indx[e]);
      }
    }
    return reach{lowest - a.base, highest - a.base};
  });
}

/// An access that passes over the entries outside some columns.
template <class T>
struct entries_within : whole_rows {
  template <class Visit>
  void walk(int i, Visit visit) const {
    all.walk(i, [&](int j, const T& stored) {
      if (contains(columns, j)) visit(j, stored);
    });
  }

  csr_rows<T> all;
  share columns;
};

/// Stands in for a form: what it puts across the diagonal from the stored entries.
struct turned_entries {
  bool takes(int distance) const { return form.takes(distance); }
  auto value(auto stored) const {
    return form.where == placement::mirrored ? form.mirror_value(stored) : form.value(stored);
  }

  matrix_form form;
};

/// One thread's part of C += alpha M B: the `owned` rows of C.
template <class T>
struct row_owner {
  matrix_form form;
  csr_rows<T> a;
  product<T> operands;
  share owned;

  void add_rows(share rows, reach of_rows) const {
    if (form.where == placement::transposed) {
      return of_rows.lies_in(owned) ? add_product(form, a, rows, operands) : spread(rows, of_rows);
    }
    spread(below(rows, owned.first), of_rows);
    detail::in_tiles(overlap(rows, owned), operands, [&](share part, auto b, auto c) {
      detail::mirror(form, a, part, operands.alpha, b, c,
                     [rows = owned](int j) { return contains(rows, j); });
    });
    spread(overlap(rows, {owned.end(), rows.end() - owned.end()}), of_rows);
  }

 private:
  /// Adds those entries of the rows that stand in owned rows when turned.
  void spread(share rows, reach of_rows) const {
    if (of_rows.misses(owned)) return;
    detail::in_tiles(rows, operands, [&](share part, auto b, auto c) {
      detail::scatter(turned_entries{form}, entries_within<T>{{}, a, owned}, part, operands.alpha,
                      b, c);
    });
  }
};

/// The stored rows are looked at in so many blocks.
inline constexpr int reach_blocks = 256;

/// Whether to share out rows instead of columns. A few columns for each thread make no panel, and
/// of a row-major result they make the threads fight over cache lines; owned rows then gain 1.3
/// to 4. But where the entries are scattered, every owner goes through all of them.
template <class T>
bool owned_rows_pay(matrix_form form, const csr_rows<T>& a, int m,
                    const result_columns<T>& result) {
  const int threads = threads_for(a, {0, m}), columns = result.columns.count;
  if (form.where == placement::as_stored || threads == 1 || columns == 1) return false;
  if (result.row_major() ? !result.has_narrow_parts(threads) : columns >= 4 * threads) return false;
  if (result.row_major() && form.where == placement::mirrored) return true;
  const int blocks = std::min(reach_blocks, m);
  const reach sample = reach_of(a, balanced_share(blocks / 2, blocks, m));
  return sample.highest - sample.lowest < result.rows / 4;
}

/// C := alpha M B + beta C, for an m x k matrix A whose entries are turned or mirrored in M.
template <class T>
void multiply_by_owned_rows(matrix_form form, int m, int k, const csr_rows<T>& a,
                            const product<T>& operands, T beta) {
  const int threads = zeb_serv_get_max_threads();
  std::array<reach, reach_blocks> reaches;
  run_sections(threads, [&](int section, int sections) {
    const share own = balanced_share(section, sections, reach_blocks);
    for (int block = own.first; block < own.end(); ++block)
      reaches[block] = reach_of(a, balanced_share(block, reach_blocks, m));
  });
  run_sections(threads, [&](int section, int sections) {
    const share owned =
        balanced_share(section, sections, form.where == placement::transposed ? k : m);
    // A general matrix may name columns beyond its count.
    const share answered_for =
        section == sections - 1 ? share{owned.first, INT_MAX - owned.first} : owned;
    const row_owner<T> owner{form, a, operands, answered_for};
    scale(beta, operands.c, owned, operands.columns);
    for (int block = 0; block < reach_blocks; ++block)
      owner.add_rows(balanced_share(block, reach_blocks, m), reaches[block]);
    add_unit_diagonal(form, below(owned, std::min(m, k)), operands);
  });
}

}  // namespace zeb::core::spblas
