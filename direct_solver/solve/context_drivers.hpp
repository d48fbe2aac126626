/// The barrier of the context drivers.
#pragma once

#include "zeb_core/direct_solver/solve_kernels.hpp"

namespace zeb::direct_solver {

/// The first member's half: waits until the other members of the team have raised `arrivals`.
void slv_spin_wait(slv_sync_record& barrier, int team);

}  // namespace zeb::direct_solver
