/// What the context drivers of the layer and their kernels in the core both read off a context.
#pragma once

#include "zeb_core/direct_solver/records.hpp"
#include "zeb_core/direct_solver/substitution.hpp"

namespace zeb::direct_solver {

inline bool is_on_disk(const context_base& context) {
  return context.params[ZEB_KIV_OUT_OF_CORE] == ZEB_KIV_PANEL_RANGES;
}

inline bool goes_round_complement(const context_base& context) {
  return context.params[ZEB_KIV_SCHUR] == 2;
}

/// nsuper + 1 if no row is marked.
inline int first_marked_supernode(const context_base& context) {
  return context.ns > 0 ? context.column_super[context.n - context.ns] : context.nsuper + 1;
}

/// `system` is coded as parameter 11.
template <class T>
solve_kind kind_of(const solver_context<T>& context, int system) {
  return solve_kind::of_type<T>(context.mtype, context.params[ZEB_KIV_PIVOTING],
                                transposition_of_parameter(system));
}

/// Whether the driver for several columns conjugates all diagonal blocks for the length of its
/// call.
template <class T>
bool conjugates_all_blocks(const solver_context<T>& context) {
  return context.params[ZEB_KIV_OUT_OF_CORE] == ZEB_KIV_IN_MEMORY &&
         (context.params[ZEB_KIV_PIVOTING] & ~2) == 1 && is_indefinite(context.mtype) &&
         kind_of(context, context.transpose).conjugated;
}

/// On disk it has no values, only layout and pivots.
template <class T>
factor_view<T> factor_of(const solver_context<T>& context) {
  const numeric_factor<T>& factor = context.factor();
  return {context.layout, factor.factor_values.data(), factor.u_values.data(), factor.pivots.data(),
          factor.column_pivots.data()};
}

}  // namespace zeb::direct_solver
