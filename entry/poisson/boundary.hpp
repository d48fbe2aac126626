/// What the ends of the axes ask of a grid, before the sweeps and after them.
#pragma once

#include "entry/poisson/plan.hpp"

namespace zeb::poisson {

/// Turns f, in the block's grid, into the right-hand side of the sweeps.
template <class T>
void form_right_hand_side(const layout& shape, const pl_params& block, const T* const* faces);

/// The sweeps leave rubbish on the Dirichlet faces.
template <class T>
void complete_solution(const layout& shape, const pl_params& block, const T* const* faces);

}  // namespace zeb::poisson
