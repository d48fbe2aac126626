/// A small graph is ordered by minimum degree as a whole, and the order is cut afterwards.

#include <algorithm>
#include <ranges>

#include "core/direct_solver/ordering/dissection.hpp"
#include "zeb_core/direct_solver/ordering.hpp"

namespace zeb::direct_solver {
namespace {

/// Up to this size, minimum degree takes a fifth of the time of a dissection, and its order is as
/// good unless the factor has far more entries than the graph has edges. On a cube with 12 times as
/// many, the sparse QR took a seventh longer than after a dissection; with 17 times, twice as long.
constexpr int most_vertices = 3000, most_fill = 12;

/// Cuts an order along its elimination tree. It moves only vertices that do not depend on each
/// other, so the fill stays as it is.
class order_cutter {
 public:
  order_cutter(const graph_view& graph, float imbalance, dissection& tree)
      : graph_(graph),
        imbalance_(imbalance),
        tree_(tree),
        parent_(graph.n, -1),
        side_(graph.n, side::first),
        subtree_(graph.n) {
    build_elimination_tree();
  }

  void cut(dissection_node& node) {
    const share positions = node.positions;
    if (positions.count <= largest_leaf && !node.must_be_cut) return;
    const auto [first, second] =
        bisect({tree_.vertex.data() + positions.first, static_cast<std::size_t>(positions.count)});
    node.first = make_owned<dissection_node>(dissection_node{{positions.first, first}});
    node.second = make_owned<dissection_node>(dissection_node{{positions.first + first, second}});
    cut(*node.first);
    cut(*node.second);
  }

 private:
  void build_elimination_tree() {
    array<int> place(graph_.n, graph_.n), ancestor(graph_.n, -1);
    for (int k = 0; k < graph_.n; ++k) {
      const int last = tree_.vertex[k];
      place[last] = k;
      for (int vertex : graph_.neighbours(last)) {
        while (place[vertex] < k) {
          const int above = std::exchange(ancestor[vertex], last);
          if (above < 0) parent_[vertex] = last;
          vertex = above < 0 ? last : above;
        }
      }
    }
  }

  /// Sorts the vertices by their sides, and returns the sizes of the two parts.
  std::pair<int, int> bisect(std::span<int> vertices) {
    const float most = imbalance_ / 2 * weigh_subtrees(vertices);
    int weight[] = {0, 0};
    for (const int vertex : vertices | std::views::reverse) {
      if (!is_root(vertex)) {
        side_[vertex] = side_[parent_[vertex]];
      } else if (subtree_[vertex] > most) {
        side_[vertex] = side::separator;
      } else {
        side_[vertex] = weight[side::first] <= weight[side::second] ? side::first : side::second;
        weight[side_[vertex]] += subtree_[vertex];
      }
    }
    const auto is_in = [&](int part) { return [=, this](int v) { return side_[v] == part; }; };
    const auto others = std::ranges::stable_partition(vertices, is_in(side::first));
    const auto separator = std::ranges::stable_partition(others, is_in(side::second));
    return {vertices.size() - others.size(), others.size() - separator.size()};
  }

  /// Whether nothing is above the vertex but separators.
  bool is_root(int vertex) const {
    return parent_[vertex] < 0 || side_[parent_[vertex]] == side::separator;
  }

  /// Returns the weight of all.
  int weigh_subtrees(std::span<const int> vertices) {
    int total = 0;
    for (const int vertex : vertices) subtree_[vertex] = graph_.weight[vertex];
    for (const int vertex : vertices) {
      total += graph_.weight[vertex];
      if (!is_root(vertex)) subtree_[parent_[vertex]] += subtree_[vertex];
    }
    return total;
  }

  const graph_view graph_;
  const float imbalance_;
  dissection& tree_;
  array<int> parent_, side_, subtree_;
};

}  // namespace

bool order_as_a_whole(const graph_view& graph, float imbalance, dissection& tree) {
  if (graph.n > most_vertices) return false;
  array<int> order(std::span<const int>(tree.vertex));
  double factor_entries = 0;
  for (const dissection_node& root : tree.roots) {
    factor_entries += order_by_minimum_degree(
        graph, std::span<int>(order).subspan(root.positions.first, root.positions.count));
  }
  if (factor_entries > most_fill * (graph.entries() / 2.0)) return false;

  tree.vertex = std::move(order);
  order_cutter cutter(graph, imbalance, tree);
  for (dissection_node& root : tree.roots) cutter.cut(root);
  return true;
}

}  // namespace zeb::direct_solver
