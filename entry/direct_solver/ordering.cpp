/*
 * Computes the elimination order by nested dissection, on the graph itself or, if there are marks
 * or partners, on a contracted graph whose vertices are the free pairs and single vertices. The
 * order of the groups is then expanded to their members, which keeps partners side by side, and
 * the marked vertices are appended. With partners, the graph's lists are replaced last, because
 * the ordering still reads the old ones.
 */
#include "entry/direct_solver/ordering.hpp"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>

#include "core/direct_solver/ordering/graphs.hpp"
#include "zeb_core/direct_solver/ordering.hpp"

namespace zeb::direct_solver {
namespace {

/// The pruning option that leaves out the dense vertices, or -1 if there are none. A separator
/// cannot help with those, and they make every bisection slow.
int pruning_for(const graph_view& graph) {
  // Also keeps the mean below from being 0, by which the result is divided.
  if (graph.entries() == 0) return -1;
  const double mean = static_cast<double>(graph.entries()) / graph.n;
  const double dense = std::max(20 * mean, 10 * std::sqrt(graph.n));
  for (int vertex = 0; vertex < graph.n; ++vertex) {
    // The option is the bound in tenths of the mean degree. With 10000 vertices and 50000 entries
    // the mean is 5, the bound max(100, 1000) = 1000 and the option 2000. The cap keeps the cast
    // within an int.
    if (graph.degree(vertex) >= dense) return static_cast<int>(std::min(10 * dense / mean, 1e9));
  }
  return -1;
}

/// The vertex at each position.
array<int> dissection_order(const graph_view& graph) {
  const int pruning = pruning_for(graph);
  // Without its dense vertices a connected graph may fall apart, so pruning sets the flag without
  // counting components.
  const bool may_fall_apart = pruning > 0 || connected_components(graph).count() > 1;
  const int flags = ZEB_KIV_ORDERING_COMPRESS | keep_threads_busy |
                    (may_fall_apart ? ZEB_KIV_ORDERING_COMPONENTS : 0);
  const int options[ZEB_KIV_ORDERING_OPTION_COUNT] = {1, 3, 1, 2, 0, flags, pruning, 1};

  array<int> perm(graph.n), iperm(graph.n);
  const int zero_based = 0, spare = 0;
  int parts = 1, tree[4], error = 0;
  // A graph that counts from 0 is only read.
  zeb_kiv_metis_nodend_vortane_vyn(&graph.n, const_cast<int*>(graph.xadj),
                                   const_cast<int*>(graph.adjncy), &zero_based, options,
                                   perm.data(), iperm.data(), &spare, tree, &parts, &error);
  if (error != 0) throw std::bad_alloc();
  return perm;
}

/// The pairs, and each other vertex alone, among those for which keeps(vertex) holds.
template <class Predicate>
vertex_groups pivot_groups(int n, std::span<const int> partner, Predicate keeps) {
  vertex_groups groups(n);
  for (int vertex = 0; vertex < n; ++vertex) {
    if (groups.holds(vertex) || !keeps(vertex)) continue;
    groups.add(vertex);
    // The partner joins without being asked for `keeps`, so both of a pair should get the same
    // answer from it. `holds` skips it when its own turn comes.
    if (!partner.empty() && partner[vertex] >= 0) groups.add(partner[vertex]);
    groups.end_group();
  }
  return groups;
}

/// The graph in which partners are alike. Its lists ascend.
graph_lists with_pairs_joined(const graph_view& graph, std::span<const int> partner) {
  const vertex_groups groups = pivot_groups(graph.n, partner, [](int) { return true; });
  const graph_lists between_groups = contracted(graph, groups);
  graph_lists joined;
  joined.adjncy.reserve(graph.entries());
  for (int vertex = 0; vertex < graph.n; ++vertex) {
    // With the pair 0, 1 and the edges 0-2 and 1-3, vertex 0 gets 1, 2, 3 and vertex 1 gets 0, 2,
    // 3. The contracted graph knows nothing of the edge inside a pair, so it is added here.
    if (partner[vertex] >= 0) joined.adjncy.push_back(partner[vertex]);
    for (const int group : between_groups.view().neighbours(groups.group_of(vertex))) {
      for (const int member : groups[group]) joined.adjncy.push_back(member);
    }
    if (joined.adjncy.size() >= INT_MAX) throw std::bad_alloc();
    std::sort(joined.adjncy.begin() + joined.xadj.back(), joined.adjncy.end());
    joined.end_list();
  }
  return joined;
}

array<int> order_with_constraints(const graph_view& graph, const int* marks,
                                  std::span<const int> partner) {
  const auto is_free = [&](int vertex) { return marks == nullptr || marks[vertex] != 1; };
  const vertex_groups groups = pivot_groups(graph.n, partner, is_free);
  array<int> perm;
  perm.reserve(graph.n);
  for (const int group : dissection_order(contracted(graph, groups).view())) {
    for (const int member : groups[group]) perm.push_back(member);
  }
  for (int vertex = 0; vertex < graph.n; ++vertex) {
    if (!is_free(vertex)) perm.push_back(vertex);
  }
  return perm;
}

void replace_lists(graph_context& graph, graph_lists lists) {
  // The new lists are counted before the old ones are released, since both exist at this moment.
  graph.add_bytes(lists.xadj.bytes() + lists.adjncy.bytes());
  graph.release(graph.xadj);
  graph.release(graph.adjncy);
  graph.xadj = std::move(lists.xadj);
  graph.adjncy = std::move(lists.adjncy);
}

}  // namespace

void order_graph(graph_context& graph, const int* marks, std::span<const int> partner) {
  const graph_view lists = {graph.n, graph.xadj.data(), graph.adjncy.data()};
  graph.perm = marks == nullptr && partner.empty() ? dissection_order(lists)
                                                   : order_with_constraints(lists, marks, partner);
  // The joined lists are complete before `replace_lists` starts, which releases the arrays that
  // `lists` points into.
  if (!partner.empty()) replace_lists(graph, with_pairs_joined(lists, partner));
}

}  // namespace zeb::direct_solver
