/// The route of the context drivers, for a factor in memory or in panel ranges on disk. Their
/// permutations neither scale nor match, so the route does that round them.

#include <utility>

#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

/// One end of a pass. On the side of the matrix's rows, the context has the permutation composed
/// with the matching for as long as this lives.
template <class T>
class context_transfer {
 public:
  context_transfer(solver_state<T>& state, transfer_rule rule, bool is_gather)
      : state_(state),
        rule_(rule),
        of_the_rows_(rule.scales && is_unsymmetric(state.type) &&
                     is_gather == (state.params[ZEB_KIV_SYSTEM] == 0)) {
    if (!of_the_rows_) return;
    perm_ = array<int>(state.nrows);
    iperm_ = array<int>(state.nrows);
    for (int i = 0; i < state.nrows; ++i) {
      perm_[i] = row_at(i);
      iperm_[perm_[i]] = i;
    }
    exchange_permutations();
  }

  ~context_transfer() {
    if (of_the_rows_) exchange_permutations();
  }

  void scale_work_vectors() const {
    if (!rule_.scales) return;
    const int n = state_.nrows;
    const real_t<T>* const factors = state_.scale.data() + (of_the_rows_ ? n : 0);
    for (int j = 0; j < state_.context.nrhs; ++j) {
      T* const column = at(state_.context.work_rhs, n, 0, j);
      for (int i = rule_.first_row; i < n; ++i) {
        column[i] = rule_.divides ? column[i] / factors[row_at(i)] : column[i] * factors[row_at(i)];
      }
    }
  }

 private:
  /// The caller's row at a position of the factor; both count from 0.
  int row_at(int position) const {
    const int row = state_.row_perm()[position] - 1;
    return of_the_rows_ ? state_.match_perm[row] - 1 : row;
  }

  /// Only point storage is ever matched.
  void exchange_permutations() {
    state_.context.perm.swap(perm_);
    state_.context.iperm.swap(iperm_);
  }

  solver_state<T>& state_;
  transfer_rule rule_;
  bool of_the_rows_;
  array<int> perm_, iperm_;
};

template <class T>
void gather_into_context(solver_state<T>& state) {
  const context_transfer<T> transfer(state, gather_rule(state), true);
  fwd_perm_sol<T>(&state.context);
  transfer.scale_work_vectors();
}

template <class T>
void scatter_from_context(solver_state<T>& state) {
  const context_transfer<T> transfer(state, scatter_rule(state), false);
  transfer.scale_work_vectors();
  bwd_perm_sol<T>(&state.context);
}

}  // namespace

template <class T>
int solve_by_context(const solve_pass<T>& pass) {
  solver_state<T>& state = pass.state();
  solver_context<T>& context = state.context;
  T* const work = pass.overwrites_b ? pass.x : pass.spare;
  const array<T> own_work =
      work == nullptr ? array<T>(elements(state.nrows, context.nrhs)) : array<T>();
  context.rhs = pass.b;
  context.sol = pass.x;
  context.work_rhs = work != nullptr ? work : own_work.data();
  context.solve_mode = extent_of(state).mode;

  gather_into_context(state);
  const int status = (context.nrhs == 1 ? slv_omp_driver<T> : slv_omp_driver_nrhs<T>)(&context);
  // The drivers say -2 for every failure of a kernel, and miss a failed read.
  if (context.failure != 0) return context.failure;
  if (status != 0) return ZEB_KIV_NO_MEMORY;
  scatter_from_context(state);
  return ZEB_KIV_SUCCESS;
}

ZEB_SOLVE_ROUTE_INSTANCES(solve_by_context)

}  // namespace zeb::direct_solver
