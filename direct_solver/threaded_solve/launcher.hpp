/// The launchers of the threaded solve: they obtain its scratch and run its phases. Each returns 0,
/// or 1 with x untouched.
#pragma once

#include "direct_solver/threaded_solve/record.hpp"

namespace zeb::direct_solver {

/// Every phase as one part, on the calling thread. It fails only for want of memory.
template <class T>
int launch_plain(const sssslv_record<T>& record);

/// All supernodes, level by level through a tree of `parts` leaves: forward from the leaves to the
/// root, and backward down again. Fewer parts than one are an error; any other count that is no
/// power of two has no tree, and takes the plain schedule. For real types only.
template <class T>
int launch_distributed(const sssslv_record<T>& record, int threads, int parts, const int* ddist);

}  // namespace zeb::direct_solver
