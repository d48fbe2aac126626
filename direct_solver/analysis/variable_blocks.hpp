/// What the two ways to variable blocks share. Everything counts from 0.
#pragma once

#include <algorithm>
#include <cstdint>

#include "zeb_core/array.hpp"
#include "zeb_core/direct_solver/index_lists.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {

/// Gives each row the number of its block, and returns the number of blocks. joins(row) says
/// whether a row belongs with the one before it. The rows are scanned in chunks, whose borders are
/// looked at afterwards; the labels do not depend on how many there are.
template <class Joins>
int label_blocks(int rows, int chunks, int* label, Joins joins) {
  if (rows < 1) return 1;
  chunks = std::clamp(chunks, 1, rows);
  const auto first_of = [=](int chunk) { return even_share(chunk, chunks, rows).first; };
  for (int chunk = 0; chunk < chunks; ++chunk) {
    label[first_of(chunk)] = 0;
    for (int row = first_of(chunk) + 1; row < first_of(chunk + 1); ++row) {
      label[row] = label[row - 1] + !joins(row);
    }
  }
  for (int chunk = 1; chunk < chunks; ++chunk) {
    const int first = first_of(chunk), shift = label[first - 1] + !joins(first);
    for (int row = first; row < first_of(chunk + 1); ++row) label[row] += shift;
  }
  return label[rows - 1] + 1;
}

/// Stores the first row of each block, and `rows` behind them.
inline void find_block_starts(int rows, const int* label, int blocks, int* start) {
  start[0] = 0;
  for (int row = rows - 1; row > 0; --row) start[label[row]] = label[row] > 0 ? row : 0;
  start[blocks] = rows;
}

/// The pattern of some lists in blocks.
struct block_pattern {
  index_lists lists;
  const int *label, *block_start;
  int blocks;
  bool keeps_own_block;
  int* marker;  ///< Scratch, an int for each block.

  /// Fills the starts of the block lists, from 0, and returns the number of their entries.
  int count(int* start) const {
    std::fill_n(marker, blocks, -1);
    start[0] = 0;
    for (int block = 0; block < blocks; ++block) {
      start[block + 1] = start[block];
      for_each_listed(block, [&](int) { ++start[block + 1]; });
    }
    return start[blocks];
  }

  /// Fills the lists, each ascending.
  void fill(int* index) const {
    std::fill_n(marker, blocks, -1);
    for (int block = 0; block < blocks; ++block) {
      int* const first = index;
      for_each_listed(block, [&](int other) { *index++ = other; });
      std::sort(first, index);
    }
  }

 private:
  template <class Body>
  void for_each_listed(int block, Body body) const {
    if (!keeps_own_block) marker[block] = block;
    for (int row = block_start[block]; row < block_start[block + 1]; ++row) {
      for (const int column : lists[row]) {
        const int other = label[column - lists.base];
        if (std::exchange(marker[other], block) != block) body(other);
      }
    }
  }
};

}  // namespace zeb::direct_solver
