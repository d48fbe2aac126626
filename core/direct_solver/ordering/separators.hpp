/// Cuts one graph in two. All functions stay on the calling thread, give the same answer for the
/// same seed, and write the side of each vertex.
#pragma once

#include "core/direct_solver/ordering/graphs.hpp"

namespace zeb::direct_solver {

namespace side {
enum : int { first, second, separator };
}

struct bisection_options {
  bool coarsens_at_random, grows_separator, refines_both_sides;
  int tries;
  float imbalance;  ///< The heavier part may have so many times half the weight.
  int seed;         ///< -1 is the default one.
};

/// A small separator between two parts of about equal weight. A graph of two or more vertices is
/// larger than either part; any of the three may be empty.
void find_vertex_separator(const graph_view& graph, const bisection_options& options, int* sides);

/// The same for a large graph in a fraction of the time: first between groups of neighbours, then
/// vertex by vertex near the separator. Each level groups all vertices, or all groups of the last.
void find_vertex_separator(const graph_view& graph, std::span<const vertex_groups> levels,
                           const bisection_options& options, int* sides);

/// Two parts with few edges between them, the first with about this share of the weight. Neither
/// is empty if there are two vertices.
void find_edge_cut(const graph_view& graph, float first_share, const bisection_options& options,
                   int* sides);

/// Moves the fewest vertices into the separator that leave no edge between the two parts.
void cover_cut_edges(const graph_view& graph, int* sides);

}  // namespace zeb::direct_solver
