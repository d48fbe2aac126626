/// The whole nested dissection of a graph, found in parallel. It does not depend on the number of
/// threads or on their timing.
#pragma once

#include "core/direct_solver/ordering/separators.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {

/// A range of positions: two parts and behind them their separator, or a leaf.
struct dissection_node {
  share positions;
  bool must_be_cut = false;                        ///< Even if it is no larger than a leaf.
  owned<dissection_node> first = {}, second = {};  ///< Null in a leaf.

  bool is_leaf() const { return first == nullptr; }
};

struct dissection {
  /// The vertex at each position, and its label and weight.
  array<int> vertex, label, weight;
  array<dissection_node> roots;
};

/// Orders the vertices within the range of each root, between which no edge may run. Ranges are cut
/// down to leaves, which are ordered by minimum degree. Fills neither labels nor weights.
void dissect(const graph_view& graph, const bisection_options& options, dissection& tree);

/// Does the same for a small graph in a fifth of the time, with about the same fill, but the parts
/// may differ in size. False if the graph had better be dissected; then nothing has changed.
bool order_as_a_whole(const graph_view& graph, float imbalance, dissection& tree);

/// Sorts some vertices of a graph into an order of minimum degree, given that their neighbours
/// outside come later. Returns about how many entries their factor has below its diagonal.
double order_by_minimum_degree(const graph_view& graph, std::span<int> vertices);

}  // namespace zeb::direct_solver
