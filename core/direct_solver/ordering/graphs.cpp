#include "core/direct_solver/ordering/graphs.hpp"

#include <algorithm>
#include <cstdint>

namespace zeb::direct_solver {
namespace {

/// Sums of these rarely agree by chance, as sums of the numbers themselves do on a grid.
std::uint32_t scrambled(int vertex) {
  const std::uint64_t product = (vertex + std::uint64_t{1}) * 0x9e3779b97f4a7c15;
  return static_cast<std::uint32_t>((product ^ product >> 29) * 0xbf58476d1ce4e5b9 >> 32);
}

/// For each vertex, a hash of the set of it and its neighbours.
array<std::uint32_t> neighbourhood_keys(const graph_view& graph) {
  array<std::uint32_t> key(graph.n);
  for (int vertex = 0; vertex < graph.n; ++vertex) {
    std::uint32_t sum = scrambled(vertex);
    for (const int neighbour : graph.neighbours(vertex)) sum += scrambled(neighbour);
    key[vertex] = sum;
  }
  return key;
}

}  // namespace

graph_lists contracted(const graph_view& graph, const vertex_groups& groups) {
  graph_lists result;
  std::size_t most_entries = 0;
  for (const int member : groups.members()) most_entries += graph.degree(member);
  result.xadj.reserve(groups.count() + 1);
  result.adjncy.reserve(most_entries);
  result.weight = array<int>(groups.count(), 0);

  array<int> listed_for(groups.count(), -1);
  for (int group = 0; group < groups.count(); ++group) {
    listed_for[group] = group;
    for (const int member : groups[group]) {
      result.weight[group] += graph.weight != nullptr ? graph.weight[member] : 1;
      for (const int neighbour : graph.neighbours(member)) {
        const int other = groups.group_of(neighbour);
        if (other < 0 || std::exchange(listed_for[other], group) == group) continue;
        result.adjncy.push_back(other);
      }
    }
    result.end_list();
  }
  return result;
}

vertex_groups alike_vertices(const graph_view& graph) {
  const array<std::uint32_t> key = neighbourhood_keys(graph);
  array<int> near_to(graph.n, -1);
  const auto is_alike = [&](int vertex, int other) {
    if (key[other] != key[vertex] || graph.degree(other) != graph.degree(vertex)) return false;
    if (std::exchange(near_to[vertex], vertex) != vertex) {
      for (const int neighbour : graph.neighbours(vertex)) near_to[neighbour] = vertex;
    }
    return std::ranges::all_of(graph.neighbours(other),
                               [&](int neighbour) { return near_to[neighbour] == vertex; });
  };

  vertex_groups groups(graph.n);
  for (int vertex = 0; vertex < graph.n; ++vertex) {
    if (groups.holds(vertex)) continue;
    groups.add(vertex);
    for (const int other : graph.neighbours(vertex)) {
      if (!groups.holds(other) && is_alike(vertex, other)) groups.add(other);
    }
    groups.end_group();
  }
  return groups;
}

vertex_groups connected_components(const graph_view& graph) {
  vertex_groups components(graph.n);
  std::size_t visited = 0;
  for (int seed = 0; seed < graph.n; ++seed) {
    if (components.holds(seed)) continue;
    for (components.add(seed); visited < components.members().size(); ++visited) {
      for (const int neighbour : graph.neighbours(components.members()[visited])) {
        if (!components.holds(neighbour)) components.add(neighbour);
      }
    }
    components.end_group();
  }
  return components;
}

vertex_groups compact_groups(const graph_view& graph) {
  constexpr int largest_group = 4;
  vertex_groups groups(graph.n);
  array<int> edges_into_group(graph.n, 0), reached;
  const auto add = [&](int vertex) {
    groups.add(vertex);
    edges_into_group[vertex] = 0;
    for (const int neighbour : graph.neighbours(vertex)) {
      if (!groups.holds(neighbour) && edges_into_group[neighbour]++ == 0) {
        reached.push_back(neighbour);
      }
    }
  };
  const auto edges_of = [&](int vertex) { return edges_into_group[vertex]; };

  for (int seed = 0; seed < graph.n; ++seed) {
    if (groups.holds(seed)) continue;
    add(seed);
    for (int size = 1; size < largest_group; ++size) {
      // Among equals the first: the seed's neighbours close a square, later ones make a line.
      const auto next = std::ranges::max_element(reached, {}, edges_of);
      if (next == reached.end() || edges_of(*next) == 0) break;
      add(*next);
    }
    groups.end_group();
    for (const int vertex : reached) edges_into_group[vertex] = 0;
    reached.clear();
  }
  return groups;
}

}  // namespace zeb::direct_solver
