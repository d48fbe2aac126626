/// The ways of keeping a factor on disk, and such a factor brought back into memory.
#pragma once

#include "core/direct_solver/store/panel_store.hpp"
#include "tests/direct_solver/factor_check.hpp"
#include "zeb_core/direct_solver/factor_kernels.hpp"

namespace zeb::test {

/// The three storage modes of the panel store, and the context's panel ranges.
enum class disk_way { resident = 0, one_panel = 2, branches = 3, ranges };

constexpr disk_way panel_store_ways[] = {disk_way::resident, disk_way::one_panel,
                                         disk_way::branches};
constexpr disk_way disk_ways[] = {disk_way::resident, disk_way::one_panel, disk_way::branches,
                                  disk_way::ranges};

/// Its factor has some 5000 values in L, and the largest node of its tree a quarter of them.
constexpr grid disk_grid = {24, 13};

/// A budget that leads to this way for a matrix like that of `disk_grid`.
template <class T>
solver_settings settings_for(disk_way way, int type) {
  const int streams = direct_solver::is_unsymmetric(type) ? 2 : 1;
  constexpr int values_by_way[] = {1 << 20, 0, 0, 1536, 1024};
  const int values = values_by_way[static_cast<int>(way)];
  return {
      {ZEB_KIV_OUT_OF_CORE, way == disk_way::ranges ? ZEB_KIV_PANEL_RANGES : ZEB_KIV_PANEL_STORE},
      {ZEB_KIV_MEMORY_KIB, std::max<int>(streams * values * sizeof(T) / 1024, 1)},
      {ZEB_KIV_PANEL_WIDTH, 5},
      {ZEB_KIV_TREE_PARTS, 4}};
}

template <class T>
direct_solver::panel_store& store_of(const solver<T>& s) {
  return direct_solver::panel_store_of(s.state().factors[s.matrix_number - 1]);
}

template <class T>
disk_way way_taken(const solver<T>& s) {
  if (s.report().factor_route == ZEB_KIV_FACTOR_CONTEXT) return disk_way::ranges;
  return disk_way{store_of(s).control.storage_mode};
}

/// Multiplies out the last factor, which it reads from its files.
template <class T>
multiplied_factor<T> multiplied_from_disk(const solver<T>& s) {
  const disk_way way = way_taken(s);
  if (way == disk_way::resident) return multiplied_factor<T>(s);

  auto& state = s.state();
  const auto read = [&](int stream, zeb_kiv_offset size) {
    array<T> values(size, not_a_number<T>);
    const int selector = direct_solver::panel_selector::l_panel + stream, first = 1;
    int aux = 0, status = 0;
    if (way == disk_way::ranges) {
      zeb_kiv_kiv_ooc_read(&state.context, stream, values.data(), 0, size, sizeof(T));
    } else {
      zeb_kiv_vortane_read_npanels_ooc(&store_of(s), &selector, &state.nsuper, &first,
                                       &state.nsuper, nullptr, nullptr, values.data(), nullptr,
                                       &aux, &status);
    }
    return values;
  };
  array<T> l = read(0, state.l_size());
  array<T> u = direct_solver::is_unsymmetric(s.type) ? read(1, state.u_size()) : array<T>();
  const auto exchange = [&] {
    state.fact_cur->factor_values.swap(l);
    state.fact_cur->u_values.swap(u);
  };
  exchange();
  const multiplied_factor<T> product(s);
  exchange();
  return product;
}

}  // namespace zeb::test
