/// Partners for the cells of a flow, and for what is like them.
#pragma once

#include "core/direct_solver/matching/matching.hpp"

namespace zeb::direct_solver {

/// A cell has next to nothing on its diagonal, so its partner is one of the fluxes through its
/// sides. Where cells and partners form a ring, the last pair may have nothing left when the others
/// have been eliminated. So they are paired anew, in trees. If a partner enters more than two
/// cells, it is no flux, and all stays as it is. `diagonal` has been scaled by `factor` from both
/// sides.
void pair_fluxes_in_trees(const matrix_magnitudes& a, const array<double>& factor,
                          const array<double>& diagonal, array<int>& partner);

}  // namespace zeb::direct_solver
