/// The cut of the supernodes into a complete binary tree with P leaves, a power of two.
///
/// Each node is one range of supernodes and may be empty; a supernode's parent lies in the same
/// node or above it. The leaves are numbered first, then the inner nodes in postorder. The table
/// `ddist` holds pairs (first, last), an empty node as (k, k - 1) with k the next supernode:
///
///   the front            the P leaves; all inner nodes together; the inner nodes one by one
///   from level_table on  pair q (log2 P + 1) + l is the node of level l above leaf q
///
/// For P = 1 the front is (1, nsuper - 1), (nsuper, nsuper), by which the threaded solve knows that
/// there is nothing to distribute; the one node is (1, nsuper) all the same.
#pragma once

#include <bit>
#include <span>

#include "zeb_core/array.hpp"

/// Stores the node of a level (0: the leaves) that begins with leaf `first_leaf` (from 0), and
/// returns 0. It reads only the front of the table.
ZEB_DECLARE(int zeb_kiv_get_ddist_bounds(int* first, int* last, const int* ddist,
                                         const int* first_leaf, const int* parts, const int* level,
                                         const int* levels))

namespace zeb::direct_solver {

/// The supernodes from `first` to `last`, counted from 1.
struct supernode_range {
  int first, last;

  constexpr bool empty() const { return first > last; }
  constexpr bool holds(int supernode) const { return first <= supernode && supernode <= last; }
  constexpr bool operator==(const supernode_range&) const = default;
};

constexpr int most_tree_parts = 2048;

/// The int of `ddist` at which the table by leaf and level begins.
constexpr int level_table = 16383;

constexpr bool is_power_of_two(int parts) {
  return parts > 0 && std::has_single_bit(static_cast<unsigned>(parts));
}

constexpr int tree_levels_of(int parts) {
  return std::countr_zero(static_cast<unsigned>(parts)) + 1;
}

/// The place, from 0 to 2 P - 2, that the node of a level above a leaf has in the numbering.
constexpr int node_number(int parts, int leaf, int level) {
  if (level == 0) return leaf;
  // Inner nodes over the leaves before `end`, less the ancestors that end there too.
  const unsigned end = ((leaf >> level) + 1u) << level;
  const int finished = static_cast<int>(end) - std::popcount(end);
  return parts + finished - (std::countr_zero(end) - level) - 1;
}

constexpr supernode_range pair_at(const int* table, int index) {
  return {table[2 * index], table[2 * index + 1]};
}

/// A node by its place in the numbering.
constexpr supernode_range tree_node(const int* ddist, int parts, int number) {
  if (parts == 1) return {ddist[0], ddist[3]};
  return pair_at(ddist, number < parts ? number : number + 1);
}

constexpr supernode_range tree_node(const int* ddist, int parts, int leaf, int level) {
  return tree_node(ddist, parts, node_number(parts, leaf, level));
}

/// The table for 2 P - 1 nodes, given the first supernode of each and nsuper + 1 behind them.
inline array<int> make_ddist(std::span<const int> node_start) {
  const int parts = static_cast<int>(node_start.size()) / 2, levels = tree_levels_of(parts);
  const int nsuper = node_start.back() - 1;
  array<int> ddist(level_table + 2 * parts * levels, 0);
  const auto store = [](int* table, int index, supernode_range range) {
    table[2 * index] = range.first;
    table[2 * index + 1] = range.last;
  };
  const auto node = [&](int number) {
    return supernode_range{node_start[number], node_start[number + 1] - 1};
  };

  if (parts == 1) {
    store(ddist.data(), 0, {1, nsuper - 1});
    store(ddist.data(), 1, {nsuper, nsuper});
  } else {
    for (int number = 0; number < 2 * parts - 1; ++number) {
      store(ddist.data(), number < parts ? number : number + 1, node(number));
    }
    store(ddist.data(), parts, {node_start[parts], nsuper});
  }
  for (int leaf = 0; leaf < parts; ++leaf) {
    for (int level = 0; level < levels; ++level) {
      store(&ddist[level_table], leaf * levels + level, node(node_number(parts, leaf, level)));
    }
  }
  return ddist;
}

}  // namespace zeb::direct_solver
