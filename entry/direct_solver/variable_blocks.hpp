/// The two ways in which the analysis comes to variable blocks. Each leaves in the state the number
/// of blocks, their first rows, their pattern and where each one's values start.
#pragma once

#include "entry/direct_solver/phases.hpp"

namespace zeb::direct_solver {

/// From the clean copy, before there is a graph.
template <class T>
void convert_to_variable_blocks(solver_call<T>& call);

/// From the graph of the context, which becomes that of the blocks. `marks` may be null.
void create_variable_blocks(const int* marks, solver_state_base& state, context_base& context);

}  // namespace zeb::direct_solver
