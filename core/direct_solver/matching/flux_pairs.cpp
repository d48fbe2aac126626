#include "core/direct_solver/matching/flux_pairs.hpp"

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

namespace zeb::direct_solver {
namespace {

/// The cells on both sides of each flux, and the fluxes of each cell as a list.
struct flux_graph {
  struct flux_end {
    int cell, next_flux;
    double ease;  ///< What the flux would add to the diagonal of the cell if it stayed alone.
  };
  array<std::array<flux_end, 2>> ends;
  array<int> end_count, first_flux;

  explicit flux_graph(int n) : ends(n), end_count(n, 0), first_flux(n, -1) {}

  /// Further ends are only counted.
  void add_end(int flux, int cell, double ease) {
    const int end = end_count[flux]++;
    if (end < 2) ends[flux][end] = {cell, std::exchange(first_flux[cell], flux), ease};
  }
};

/// Gives each cell a flux of its own, and each of these its cell; the others get -1. The trees
/// start where a flux has a single end, and grow through those that meet the least resistance: the
/// fluxes that stay alone need good diagonals. A closed flow has no such end: there one cell keeps
/// its former partner. No tree has taken that, since it would have come from this cell.
array<int> pairs_in_trees(const flux_graph& graph, const array<int>& former) {
  struct candidate {
    double ease;
    int flux, cell;
    auto operator<=>(const candidate&) const = default;
  };
  const int n = static_cast<int>(former.size());
  array<int> partner(n, -1);
  array<candidate> heap;
  auto cells_left = std::ranges::count_if(graph.first_flux, [](int flux) { return flux >= 0; });
  const auto offer = [&](int flux, int end) {
    const auto& [cell, next, ease] = graph.ends[flux][end];
    heap.push_back({ease, flux, cell});
    std::ranges::push_heap(heap);
  };
  const auto grow = [&] {
    while (cells_left > 0 && !heap.empty()) {
      std::ranges::pop_heap(heap);
      const auto [ease, flux, cell] = heap.back();
      heap.pop_back();
      if (partner[flux] >= 0 || partner[cell] >= 0) continue;
      partner[flux] = cell;
      partner[cell] = flux;
      --cells_left;
      for (int near = graph.first_flux[cell]; near >= 0;) {
        const int end = graph.ends[near][0].cell == cell ? 0 : 1;
        if (graph.end_count[near] == 2) offer(near, 1 - end);
        near = graph.ends[near][end].next_flux;
      }
    }
  };
  for (int flux = 0; flux < n; ++flux) {
    if (graph.end_count[flux] == 1) offer(flux, 0);
  }
  grow();
  for (int cell = 0; cell < n; ++cell) {
    if (graph.first_flux[cell] < 0 || partner[cell] >= 0) continue;
    heap.push_back({0, former[cell], cell});
    grow();
  }
  return partner;
}

}  // namespace

void pair_fluxes_in_trees(const matrix_magnitudes& a, const array<double>& factor,
                          const array<double>& diagonal, array<int>& partner) {
  // Beside that of its partner. From 2^-20 to 2^-5 flows fared alike.
  constexpr double next_to_nothing = 0x1p-10;
  const auto is_cell = [&](int i) {
    return partner[i] >= 0 && diagonal[i] < next_to_nothing * diagonal[partner[i]];
  };
  const auto is_flux = [&](int i) { return partner[i] < 0 || is_cell(partner[i]); };
  flux_graph graph(a.n);
  a.for_each_entry([&](int row, int column, double magnitude) {
    const double size = factor[row] * magnitude * factor[column];
    const auto ease = [&](int flux) {  // Some fluxes meet no resistance at all.
      return size * size / (diagonal[flux] + std::numeric_limits<double>::min());
    };
    if (is_cell(row) && is_flux(column)) graph.add_end(column, row, ease(column));
    if (is_cell(column) && is_flux(row)) graph.add_end(row, column, ease(row));
  });
  for (int i = 0; i < a.n; ++i) {
    if (is_cell(i) && graph.end_count[partner[i]] > 2) return;
  }
  array<int> in_trees = pairs_in_trees(graph, partner);
  for (int i = 0; i < a.n; ++i) {
    if (!is_cell(i) && !is_flux(i)) in_trees[i] = partner[i];
  }
  partner = std::move(in_trees);
}

}  // namespace zeb::direct_solver
