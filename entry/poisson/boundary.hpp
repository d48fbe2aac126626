/// What the ends of the axes ask of a grid, before the sweeps and after them.
#pragma once

#include "entry/poisson/plan.hpp"

namespace zeb::poisson {

/// Turns f, in the block's grid, into the right-hand side of the sweeps. Returns the values of the
/// faces, none if they are null. Throws if memory is refused.
template <class T>
array<T> form_right_hand_side(const layout& shape, const pl_params& block, const T* const* faces);

/// The sweeps leave rubbish on the Dirichlet faces, so they get their values back.
template <class T>
void complete_solution(const layout& shape, const pl_params& block, const T* values);

}  // namespace zeb::poisson
