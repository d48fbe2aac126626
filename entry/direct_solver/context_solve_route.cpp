/// The route of the context drivers, for a factor in memory or in panel ranges on disk.

#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"

namespace zeb::direct_solver {

template <class T>
int solve_by_context(const solve_pass<T>& pass) {
  solver_context<T>& context = pass.state().context;
  context.work_rhs = pass.x;
  context.solve_mode = extent_of(pass.state()).mode;

  gather_columns(pass);
  const int status = (context.nrhs == 1 ? slv_omp_driver<T> : slv_omp_driver_nrhs<T>)(&context);
  // The drivers say -2 for every failure of a kernel, and miss a failed read.
  if (context.failure != 0) return context.failure;
  if (status != 0) return ZEB_KIV_NO_MEMORY;
  scatter_columns(pass);
  return ZEB_KIV_SUCCESS;
}

ZEB_SOLVE_ROUTE_INSTANCES(solve_by_context)

}  // namespace zeb::direct_solver
