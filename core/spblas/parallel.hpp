/// The two loops by which a CSR kernel goes parallel. Both give every element of the result to one
/// thread, which sums it up as a serial kernel would.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "core/parallel.hpp"
#include "core/spblas/access.hpp"

namespace zeb::core::spblas {

/// The entries of some rows, counting the gaps between them.
template <class T>
std::int64_t entries_in(const csr_rows<T>& a, share rows) {
  return rows.empty() ? 0 : std::int64_t{a.pntre[rows.end() - 1]} - a.pntrb[rows.first];
}

template <class T>
int threads_for(const csr_rows<T>& a, share rows) {
  constexpr int fewest_entries_for_threads = 30'000;
  return entries_in(a, rows) < fewest_entries_for_threads ? 1 : zeb_serv_get_max_threads();
}

/// The first row of a piece, when the rows are cut into `pieces` with equally many entries. Rows
/// need not be stored in order; bisection then balances badly, but its answers still never fall.
template <class T>
int first_row_of(int piece, int pieces, const csr_rows<T>& a, share rows) {
  if (piece == 0) return rows.first;
  if (piece == pieces) return rows.end();
  const std::int64_t start = a.pntrb[rows.first] + entries_in(a, rows) * piece / pieces;
  int low = rows.first, high = rows.end();
  while (low < high) {
    const int middle = low + (high - low) / 2;
    if (a.pntrb[middle] < start) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

/// Calls body(piece) for pieces that cover these rows of A.
template <class T, class Body>
void share_out_rows(const csr_rows<T>& a, share rows, Body body) {
  constexpr int pieces_per_thread = 4;
  const int threads = threads_for(a, rows);
  if (threads == 1) return body(rows);

  std::atomic<int> next_piece = 0;
  run_sections(threads, [&](int, int sections) {
    const int pieces = pieces_per_thread * sections;
    for (int piece = next_piece++; piece < pieces; piece = next_piece++) {
      const int first = first_row_of(piece, pieces, a, rows);
      body(share{first, first_row_of(piece + 1, pieces, a, rows) - first});
    }
  });
}

/// Calls body(part) for parts that cover these columns of a result, A having m rows. Threads do not
/// split the cache lines of a row-major one.
template <class T, class Body>
void share_out_columns(const csr_rows<T>& a, int m, share columns, bool row_major, Body body) {
  constexpr int cache_line = 64;
  const int group_size = row_major ? cache_line / sizeof(T) : 1;
  const int groups = blocks_for(columns.count, group_size);
  const int threads = std::min(threads_for(a, {0, m}), groups);
  if (threads <= 1) return body(columns);

  run_sections(threads, [&](int index, int sections) {
    const share own = balanced_share(index, sections, groups);
    body(below({columns.first + own.first * group_size, own.count * group_size}, columns.end()));
  });
}

}  // namespace zeb::core::spblas
