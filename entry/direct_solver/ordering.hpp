/// The fill-reducing ordering of the analysis.
#pragma once

#include <span>

#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {

/// Reads `n`, `xadj` and `adjncy`, and fills `perm`, all from 0. The vertices that `marks` marks
/// with 1 come last, in their own order; it may be null.
///
/// Where `partner` is not empty, it gives for each vertex a neighbour or -1. Partners get
/// consecutive positions, and the graph is replaced by one in which both have the neighbours of
/// either. Throws if memory is refused.
void order_graph(graph_context& graph, const int* marks, std::span<const int> partner);

}  // namespace zeb::direct_solver
