/// Undirected graphs as lists from 0, and the smaller graphs that the ordering makes of them.
#pragma once

#include <span>

#include "zeb_core/array.hpp"

namespace zeb::direct_solver {

struct graph_view {
  int n;
  const int *xadj, *adjncy;
  const int* weight = nullptr;  ///< Of each vertex, where it matters.

  int entries() const { return xadj[n]; }
  int degree(int vertex) const { return xadj[vertex + 1] - xadj[vertex]; }

  std::span<const int> neighbours(int vertex) const {
    return {adjncy + xadj[vertex], adjncy + xadj[vertex + 1]};
  }
};

/// A graph that is written one list after another.
struct graph_lists {
  array<int> xadj{1, 0}, adjncy, weight;

  void end_list() { xadj.push_back(static_cast<int>(adjncy.size())); }

  graph_view view() const {
    return {static_cast<int>(xadj.size()) - 1, xadj.data(), adjncy.data(), weight.data()};
  }
};

/// Disjoint groups of vertices, written one after another. A vertex need not belong to any.
class vertex_groups {
 public:
  explicit vertex_groups(int n) : group_of_(n, -1) {
    start_.reserve(n + 1);
    members_.reserve(n);
  }

  /// Adds a vertex to the group that is being written.
  void add(int vertex) {
    group_of_[vertex] = count();
    members_.push_back(vertex);
  }

  void end_group() { start_.push_back(static_cast<int>(members_.size())); }

  int count() const { return static_cast<int>(start_.size()) - 1; }
  bool holds(int vertex) const { return group_of_[vertex] >= 0; }
  int group_of(int vertex) const { return group_of_[vertex]; }

  std::span<const int> operator[](int group) const {
    return {members_.data() + start_[group], members_.data() + start_[group + 1]};
  }

  /// The members of one group after another, and where each group begins among them.
  std::span<const int> members() const { return members_; }
  std::span<const int> starts() const { return start_; }

 private:
  array<int> group_of_, start_{1, 0}, members_;
};

/// One vertex for each group, with the weight of its members, or their number in a graph without
/// weights. Vertices outside all groups are left out.
graph_lists contracted(const graph_view& graph, const vertex_groups& groups);

/// A group of its own for each vertex for which keeps(vertex) holds.
template <class Predicate>
vertex_groups single_vertices(int n, Predicate keeps) {
  vertex_groups groups(n);
  for (int vertex = 0; vertex < n; ++vertex) {
    if (!keeps(vertex)) continue;
    groups.add(vertex);
    groups.end_group();
  }
  return groups;
}

/// The groups of vertices that are neighbours and share all other neighbours.
vertex_groups alike_vertices(const graph_view& graph);

vertex_groups connected_components(const graph_view& graph);

/// All vertices in connected groups of up to four, with many edges inside: the squares of a grid.
vertex_groups compact_groups(const graph_view& graph);

}  // namespace zeb::direct_solver
