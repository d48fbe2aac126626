/// The elimination tree of an ordered graph, and its postorder.

#include "core/direct_solver/structure/structure.hpp"

namespace zeb::direct_solver {
namespace {

/// Each row adopts the roots of the trees that hold its entries; the paths to them are shortened
/// on the way.
array<int> parents_of(const graph_context& graph) {
  const int n = graph.n;
  array<int> parent(n, n), ancestor(n, n);
  for (int row = 0; row < n; ++row) {
    const int vertex = graph.perm[row];
    for (int e = graph.xadj[vertex]; e < graph.xadj[vertex + 1]; ++e) {
      for (int column = graph.iperm[graph.adjncy[e]]; column < row;) {
        const int next = std::exchange(ancestor[column], row);
        if (next == n) parent[column] = row;
        column = next;
      }
    }
  }
  return parent;
}

/// The new position of each of the first `count` columns. Children keep their order. Since they
/// precede their parent, two passes do what a search would.
array<int> postorder_of(const array<int>& parent, int count) {
  array<int> size(count + 1, 1);
  for (int column = 0; column < count; ++column) {
    size[std::min(parent[column], count)] += size[column];
  }
  array<int> position(parent.size());
  array<int>& free_end = size;  // Of a placed column: where the room for its children ends.
  free_end[count] = count;
  for (int column = count - 1; column >= 0; --column) {
    int& end = free_end[std::min(parent[column], count)];
    position[column] = end - 1;
    end -= size[column];
    free_end[column] = position[column];
  }
  for (int column = count; column < std::ssize(parent); ++column) position[column] = column;
  return position;
}

}  // namespace

void build_elimination_tree(graph_context& graph, int marked) {
  const int n = graph.n;
  graph.iperm = inverse_of(graph.perm, 0);
  array<int> parent = parents_of(graph);
  for (int column = n - marked; column < n; ++column) parent[column] = column + 1;

  const array<int> position = postorder_of(parent, n - marked);
  graph.tree_parent.resize(n);
  for (int column = 0; column < n; ++column) {
    graph.tree_parent[position[column]] = parent[column] == n ? n : position[parent[column]];
  }
  for (int& column : graph.iperm) column = position[column];
  graph.perm = inverse_of(graph.iperm, 0);
}

}  // namespace zeb::direct_solver
