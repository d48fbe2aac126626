/// The ways in which a count of rows or columns is cut into consecutive shares.
#pragma once

#include <algorithm>
#include <cstdint>

#include "zeb_core/serv.hpp"

namespace zeb {

/// The items [first, first + count).
struct share {
  int first;
  int count;

  constexpr int end() const { return first + count; }
  constexpr bool empty() const { return count <= 0; }
};

/// The number of blocks of `size` that cover `count` items.
template <class Integer>
constexpr Integer blocks_for(Integer count, std::type_identity_t<Integer> size) {
  return count / size + (count % size > 0);
}

template <class Integer>
constexpr Integer round_up(Integer count, std::type_identity_t<Integer> multiple) {
  return blocks_for(count, multiple) * multiple;
}

/// Block `index` when `total` items are cut into blocks of `size`; the last one may be shorter.
constexpr share nth_block(int index, int size, int total) {
  return {index * size, std::min(size, total - index * size)};
}

/// Equal shares of at least one item, as long as there are any; the last one takes the rest.
constexpr share static_share(int index, int shares, int total) {
  const int size = std::max(1, total / shares);
  const int first = std::min(index * size, total);
  return {first, index == shares - 1 ? total - first : std::min(size, total - first)};
}

/// Shares that differ by at most one item, the longer ones first.
constexpr share balanced_share(int index, int shares, int total) {
  const int size = total / shares;
  const int longer = total % shares;
  return {index * size + std::min(index, longer), size + (index < longer)};
}

/// Shares that differ by at most one item, the longer ones spread among the shorter.
constexpr share even_share(int index, int shares, int total) {
  const auto bound = [=](std::int64_t i) { return static_cast<int>(i * total / shares); };
  return {bound(index), bound(index + 1) - bound(index)};
}

/// The entries of some rows of a sparse matrix, counting the gaps between them.
inline std::int64_t entries_in(const int* starts, const int* ends, share rows) {
  return rows.empty() ? 0 : std::int64_t{ends[rows.end() - 1]} - starts[rows.first];
}

/// The first row of a piece, when the rows are cut into `pieces` with equally many entries. Rows
/// need not be stored in order; bisection then balances badly, but its answers still never fall.
inline int first_row_of(int piece, int pieces, const int* starts, const int* ends, share rows) {
  if (piece == 0 || rows.empty()) return rows.first;
  if (piece == pieces) return rows.end();
  const std::int64_t start = starts[rows.first] + entries_in(starts, ends, rows) * piece / pieces;
  int low = rows.first, high = rows.end();
  while (low < high) {
    const int middle = low + (high - low) / 2;
    if (starts[middle] < start) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

/// All rows of such a piece.
inline share share_by_entries(int piece, int pieces, const int* starts, const int* ends,
                              share rows) {
  const int first = first_row_of(piece, pieces, starts, ends, rows);
  return {first, first_row_of(piece + 1, pieces, starts, ends, rows) - first};
}

/// Calls body(share) for the consecutive blocks of `size` that cover `length`.
template <class Body>
void for_each_block(int length, int size, Body body) {
  for (int first = 0; first < length;) {
    const share block{first, std::min(size, length - first)};
    body(block);
    first = block.end();
  }
}

namespace core {

/// The core's own split, which stored factors rely on.
inline share divbythreads(int index, int shares, int total) {
  share part;
  part.first = zeb_serv_divbythreads(&index, &shares, &total, &part.count);
  return part;
}

inline share divbythreadsnb(int index, int shares, int total, int multiple) {
  share part;
  part.first = zeb_serv_divbythreadsnb(&index, &shares, &total, &multiple, &part.count);
  return part;
}

}  // namespace core
}  // namespace zeb
