/// The arrays of the state's current factor. They are kept from one factorization to the next.
#pragma once

#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {

/// Panels and pivots, for a factor in memory. Throws if they are refused.
template <class T>
void obtain_factor(solver_state<T>& state);

/// An array of interchanges that says "none" for every row; throws like any other.
array<int> no_interchanges(const factor_structure& structure);

/// Makes such an array of one that is there.
void forget_interchanges(const factor_structure& structure, const array<int>& pivots);

}  // namespace zeb::direct_solver
