/// The solves on a handle that has not been prepared for them, by its format.
#pragma once

#include "sparse/calls.hpp"

namespace zeb::sparse {

/// Both take a call that has passed the checks of its entry.
template <class T>
int trsv_by_format(const solve_call<T>& call);
template <class T>
int trsm_by_format(const solve_call<T>& call);

}  // namespace zeb::sparse
