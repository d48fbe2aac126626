/// What the factorization's drivers ask of the core besides arithmetic.

#include <cstdio>

#include "zeb_core/direct_solver/factor_kernels.hpp"
#include "zeb_core/direct_solver/tree.hpp"
#include "zeb_core/verbose.hpp"

void zeb_kiv_new_pdist_calc(const int*, const int*, const int*, const int* parts, int* level_ranges,
                            const int*, const int* levels, const int*, int*, const zeb_kiv_offset*,
                            const int*, const int* tree_table, const int*, int* part_bounds,
                            const int*, const int*, const int*, const int*, const int*, const int*,
                            const int*) noexcept {
  using namespace zeb::direct_solver;
  for (int pair = 0; pair < *parts * *levels; ++pair) {
    level_ranges[2 * pair] = 1;
    level_ranges[2 * pair + 1] = 0;
  }
  // The leaves come first in the numbering, and the inner nodes begin even if they are empty.
  level_ranges[1] =
      *parts == 1 ? tree_node(tree_table, 1, 0).last : pair_at(tree_table, 2).first - 1;
  std::fill_n(part_bounds, 4 * *parts, 0);
}

void zeb_kiv_prints_per_cent(const int* mode, const int* percent) noexcept {
  zeb_serv_printf_s(*mode < 0 ? "Factorization: %3d %%\n" : "               %3d %%\n", *percent);
  std::fflush(stdout);
}

void zeb_kiv_sp_prints_per_cent(const int* mode, const int* percent) noexcept {
  zeb_kiv_prints_per_cent(mode, percent);
}
