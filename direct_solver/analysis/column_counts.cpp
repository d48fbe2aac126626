/// The number of entries in each column of a Cholesky factor. The entries of a row lie on the paths
/// that lead up the elimination tree from the entries of the same row of the matrix.

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>

#include "common/region.hpp"
#include "zeb/direct_solver/graph.h"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/records.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {
namespace {

/// A pattern, its ordering and its tree; what the arrays hold counts from `base`.
template <int base>
struct ordered_pattern {
  const int *starts, *columns;
  const int *perm, *iperm, *parent;

  /// Adds row `row` of the factor, left of the diagonal, to `counts`, and returns its length.
  /// `list` is the row's list in the pattern. `marker` holds no value of `row` or more.
  int walk_row(int row, int list, int* marker, int* counts) const {
    int length = 0;
    for (int e = starts[list] - base; e < starts[list + 1] - base; ++e) {
      int column = iperm[columns[e] - base] - base;
      while (column < row && marker[column] < row) {
        // Most parents are the next column. A loop that expects this need not wait for each.
        do {
          marker[column] = row;
          ++counts[column];
          ++length;
          ++column;
        } while (parent[column - 1] - base == column && column < row && marker[column] < row);
        column = parent[column - 1] - base;
      }
    }
    return length;
  }
};

constexpr int most_threads = 16;

/// Each thread holds two private arrays of n ints.
int threads_for(int n) {
  constexpr offset most_private_bytes = 512'000'000;
  int threads = zeb_serv_get_ncpus() * zeb_serv_get_ncorespercpu();
  while (threads > 1 && offset{8} * n * threads > most_private_bytes) threads /= 2;
  return std::min({threads, most_threads, n});
}

/// What is left of a range of rows when it is halved until no piece exceeds the grain.
struct row_ranges {
  void add(share rows, int grain) {
    if (rows.count <= grain) {
      pieces[count++] = rows;
      return;
    }
    const int half = rows.count / 2;
    add({rows.first, half}, grain);
    add({rows.first + half, rows.count - half}, grain);
  }

  std::array<share, 2 * most_threads> pieces;
  int count = 0;
};

constinit std::mutex merge_mutex;

/// Counts some rows in arrays of its own, and adds these to the shared counts.
struct lnnt_range_task {
  int n;
  ordered_pattern<1> pattern;
  int *rowcnt, *colcnt;

  /// Whether it got its arrays.
  bool execute(share rows) const {
    auto marker = array<int>::if_granted(n, 64), counts = array<int>::if_granted(n + 1, 64);
    if (!marker || !counts) return false;
    marker.fill(0);
    counts.fill(0);
    for (int row = rows.first; row < rows.end(); ++row) {
      rowcnt[row] = pattern.walk_row(row, pattern.perm[row] - 1, marker.data(), counts.data());
    }
    const std::lock_guard lock(merge_mutex);
    for (int column = 0; column < rows.end(); ++column) colcnt[column] += counts[column];
    return true;
  }
};

void lnnt(const lnnt_range_task& task, int* out, int* error) {
  const int n = task.n;
  if (n <= 0) return;
  const int grain = blocks_for(n, threads_for(n));
  std::fill_n(task.rowcnt, n, 0);
  if (n == 1) {
    task.colcnt[0] = 1;
    return;
  }

  row_ranges ranges;
  ranges.add({1, n - 1}, grain);
  std::atomic<bool> failed = false;
  run_region(ranges.count, [&](int index, int count) {
    // The last rows are the longest, and the calling thread starts at once.
    if (!task.execute(ranges.pieces[count - 1 - index])) failed = true;
  });
  *error = failed ? 1 : 0;
  for (int column = 0; column < n; ++column) ++task.colcnt[column];
  *out = n;
}

void count_held_rows(const graph_context& context, int* marker, int* counts) {
  const ordered_pattern<0> pattern = {context.xadj.data(), context.adjncy.data(),
                                      context.perm.data(), context.iperm.data(),
                                      context.tree_parent.data()};
  const int n = context.n;
  std::fill_n(marker, n, 0);
  std::fill_n(counts, n, 0);
  counts[0] = 1;
  for (int row = 1; row < n; ++row) {
    const int vertex = context.perm[row];
    if (vertex < context.row_first || vertex > context.row_last) continue;
    pattern.walk_row(row, vertex - context.row_first, marker, counts);
    ++counts[row];
  }
  std::copy_n(counts, n, context.column_count.data());
}

int nnz_count(zeb_kiv_context* given) {
  auto& context = static_cast<graph_context&>(*given);
  const offset length = offset{context.thread_parts} * context.n + 1;
  array<int> marker, counts;
  const int status = unless_refused(ZEB_KIV_NO_MEMORY, [&] {
    marker = context.obtain<int>(length);
    counts = context.obtain<int>(length);
    count_held_rows(context, marker.data(), counts.data());
    return 0;
  });
  context.release(marker);
  context.release(counts);
  return status;
}

}  // namespace
}  // namespace zeb::direct_solver

ZEB_DEFINE_LONG(ZEB_KIV_LNNT(zeb_kiv_lnnt_vortane),
                zeb::direct_solver::lnnt({*n, {ia, ja, perm, invp, parent}, rowcnt, colcnt}, out,
                                         error))
ZEB_DEFINE(zeb_kiv_kiv_nnz_count_omp, 1, zeb::direct_solver::nnz_count)
ZEB_DEFINE(zeb_kiv_sp_kiv_nnz_count_omp, 1, zeb::direct_solver::nnz_count)
