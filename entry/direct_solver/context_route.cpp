/// The factorization by the context drivers, which keep to the thread count that they are given.

#include <climits>

#include "core/direct_solver/factorization/memory.hpp"
#include "core/direct_solver/factorization/panel_ranges.hpp"
#include "entry/direct_solver/factor_routes.hpp"
#include "zeb/direct_solver/factorization.h"

namespace zeb::direct_solver {
namespace {

template <class T>
constexpr auto fct_omp_driver = member_for<T, ZEB_KIV_SUFFIXED(kiv_fct_omp_driver)>;

/// The marked rows are dense among themselves.
template <class T>
void obtain_sparse_schur(solver_state<T>& state) {
  solver_context<T>& context = state.context;
  const offset order = state.ns;
  // An unsymmetric complement is stored in full, otherwise one triangle with its diagonal: order 4
  // gives 16 or 10 entries.
  const offset entries = is_unsymmetric(state.type) ? order * order : order * (order + 1) / 2;
  // The entry count must fit an int. That allows an order up to 46340 in full storage, or 65535 as
  // a triangle.
  if (entries > INT_MAX) throw std::bad_alloc();
  // Only a missing array is obtained; a pointer that is already set in the context is kept.
  if (!context.schur_ia) context.schur_ia = context.template obtain<int>(order + 1);
  if (!context.schur_ja) context.schur_ja = context.template obtain<int>(entries);
  if (!context.schur_values) context.schur_values = context.template obtain<T>(entries);
  state.report.schur_entries = entries;
}

}  // namespace

template <class T>
int factor_by_context(solver_call<T>& call, pivot_counts& counts) {
  solver_state<T>& state = call.state;
  solver_context<T>& context = state.context;
  state.settings.out_of_core == ZEB_KIV_IN_MEMORY ? obtain_factor(state)
                                                  : obtain_factor_on_disk(state);
  context.matrix_values = call.values();
  if (state.has_variable_blocks()) values_in_variable_blocks(call);
  context.fill_counts.resize(state.nsuper);
  // A dense complement goes straight into the caller's x, which check_factorization has required
  // for that case.
  context.schur_dense = call.x;
  if (context.schur_sparse == 1) obtain_sparse_schur(state);

  // The pivot counts are added only if the driver returns 0. A failure that it has merely noted in
  // the context is still returned at the end, after the counting.
  if (const int error = fct_omp_driver<T>(&context); error != 0) return error;
  counts += {state.params[ZEB_KIV_PERTURBED], state.params[ZEB_KIV_POSITIVE],
             state.params[ZEB_KIV_NEGATIVE]};
  return context.failure;
}

ZEB_INSTANTIATE_FACTOR_ROUTE(factor_by_context)

}  // namespace zeb::direct_solver
