/// Two loops by which a CSR kernel goes parallel. Both give every element of the result to one
/// thread, which sums it up as a serial kernel would.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "core/parallel.hpp"
#include "core/shares.hpp"
#include "core/spblas/access.hpp"
#include "core/spblas/dense.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/spblas/small_work.hpp"

namespace zeb::core::spblas {

inline constexpr int cache_line = 64;

/// The entries of some rows, which may lie in any order and with gaps.
template <class T>
std::int64_t entries_of(const csr_rows<T>& a, share rows) {
  if (a.pntre == a.pntrb + 1) return entries_in(a.pntrb, a.pntre, rows);
  std::int64_t sum = 0;
  for (int i = rows.first; i < rows.end(); ++i) sum += a.entries(i).count;
  return sum;
}

/// An entry that is a block counts as the `area` of elements in it.
template <class T>
int threads_for(const csr_rows<T>& a, share rows, std::int64_t area = 1) {
  const bool is_small = entries_of(a, rows) * area < fewest_entries_for_threads;
  return is_small ? 1 : zeb_serv_get_max_threads();
}

/// How to cut some rows of A into pieces with about equally many entries: share_of(piece, pieces).
/// Rows that do not lie in their order are counted instead.
template <class T>
auto cut_by_entries(const csr_rows<T>& a, share rows) {
  const int* const starts = a.pntrb + rows.first;
  const bool in_order = a.pntre == a.pntrb + 1 || std::is_sorted(starts, starts + rows.count);
  return [=](int piece, int pieces) {
    if (in_order) return share_by_entries(piece, pieces, a.pntrb, a.pntre, rows);
    const share own = balanced_share(piece, pieces, rows.count);
    return share{rows.first + own.first, own.count};
  };
}

/// Calls body(piece) for pieces that cover these rows of A.
template <class T, class Body>
void share_out_rows(const csr_rows<T>& a, share rows, Body body, std::int64_t area = 1) {
  constexpr int pieces_per_thread = 4;
  const int threads = threads_for(a, rows, area);
  if (threads == 1) return body(rows);

  const int pieces = pieces_per_thread * threads;
  const auto share_of = cut_by_entries(a, rows);
  share_out_pieces(threads, pieces, [&](int piece) { body(share_of(piece, pieces)); });
}

/// A result whose columns can be computed apart from each other.
template <class T>
struct result_columns {
  bool row_major() const { return c.column_step == 1; }

  /// Whether threads that share out the columns would get only a few cache lines of each row.
  bool has_narrow_parts(int threads) const {
    return row_major() && columns.count / threads * sizeof(T) < 4 * cache_line;
  }

  /// Some of the columns, as a matrix that begins with them.
  view<T> from(share part) const { return c.from(0, part.first); }

  view<T> c;
  int rows;
  share columns;
};

/// Lets each of `parts` work in a compact copy of its columns of a row-major result, and then puts
/// the result together by rows. `copies` has room for all of it.
template <class T, class Body>
void share_out_copies(int parts, const result_columns<T>& result, bool is_read, T* copies,
                      Body body) {
  const auto part_of = [&](int index) {
    const share own = balanced_share(index, parts, result.columns.count);
    return std::pair{share{result.columns.first + own.first, own.count},
                     laid_out(true, at(copies, result.rows, 0, own.first), own.count)};
  };
  run_sections(parts, [&](int section, int sections) {
    for (int index = section; index < parts; index += sections) {
      const auto [part, copy] = part_of(index);
      if (is_read) copy_block(result.from(part), copy, {0, result.rows}, {0, part.count});
      body(part, copy);
    }
  });
  run_sections(parts, [&](int section, int sections) {
    constexpr int rows_in_cache = 128;
    const share rows = balanced_share(section, sections, result.rows);
    for_each_block_of(rows, rows_in_cache, [&](share block) {
      for (int index = 0; index < parts; ++index) {
        const auto [part, copy] = part_of(index);
        copy_block(copy, result.from(part), block, {0, part.count});
      }
    });
  });
}

/// Lets each thread work in the result itself; of a row-major one it gets a cache line or more.
template <class T, class Body>
void share_out_in_place(int threads, const result_columns<T>& result, Body body) {
  const share columns = result.columns;
  const int group_size = result.row_major() ? cache_line / sizeof(T) : 1;
  const int groups = blocks_for(columns.count, group_size);
  if (threads <= 1 || groups <= 1) return body(columns, result.from(columns));

  run_sections(std::min(threads, groups), [&](int index, int sections) {
    const share own = balanced_share(index, sections, groups);
    const share part =
        below({columns.first + own.first * group_size, own.count * group_size}, columns.end());
    body(part, result.from(part));
  });
}

/// Calls body(part, c) for parts that cover the columns of a result, A having m rows; c begins with
/// the columns of the part. Unless the result `is_read`, c may arrive undefined.
template <class T, class Body>
void share_out_columns(matrix_form form, const csr_rows<T>& a, int m,
                       const result_columns<T>& result, bool is_read, Body body) {
  const int threads = std::min(threads_for(a, {0, m}), result.columns.count);
  // Threads that add into narrow parts of the same rows again and again fight over the cache lines:
  // in copies, a transposed product or solve with 32 columns took half the time. Symmetric products
  // and solves by rows gained little or nothing.
  if (threads > 1 && form.where == placement::transposed && result.has_narrow_parts(threads)) {
    const scratch<T> copies(elements(result.rows, result.columns.count));
    if (copies) return share_out_copies(threads, result, is_read, copies.data(), body);
  }
  share_out_in_place(threads, result, body);
}

}  // namespace zeb::core::spblas
