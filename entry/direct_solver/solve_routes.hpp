/// The routes by which a solve reaches its drivers. Each is a file of its own with one function,
/// which fills the drivers' arguments and returns 0 or an error; plain_solve chooses among them.
#pragma once

#include "entry/direct_solver/phases.hpp"
#include "zeb_core/direct_solver/solve_kind.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::direct_solver {

/// One pass with the factor, from b to x: the step of the call's phase, or a whole solve.
/// Refinement and CGS make further ones, on blocks of their own.
template <class T>
struct solve_pass {
  solver_call<T>& call;
  T* b;
  T* x;
  bool overwrites_b = false;  ///< The result goes to b, and x is work space.
  /// N x nrhs values for a route that needs them, if the caller has any to spare.
  T* spare = nullptr;

  solver_state<T>& state() const { return call.state; }
  T* result() const { return overwrites_b ? b : x; }
};

/// Brings the private parameters and the control array in line with the pass, and takes the route.
/// After an error b is as it was.
template <class T>
int plain_solve(const solve_pass<T>& pass);

/// A route file ends with ZEB_SOLVE_ROUTE_INSTANCES(its function).
template <class T>
int solve_by_blocks(const solve_pass<T>& pass);  ///< The serial and the level solves.
template <class T>
int solve_by_threaded(const solve_pass<T>& pass);
template <class T>
int solve_by_context(const solve_pass<T>& pass);
template <class T>
int solve_by_fused(const solve_pass<T>& pass);  ///< The fused routines and the chunks.
template <class T>
int solve_from_store(const solve_pass<T>& pass);
template <class T>
int solve_by_diagonal(const solve_pass<T>& pass);

#define ZEB_SOLVE_ROUTE_INSTANCES(function)                    \
  template int function(const solve_pass<float>&);             \
  template int function(const solve_pass<double>&);            \
  template int function(const solve_pass<zeb_complex_float>&); \
  template int function(const solve_pass<zeb_complex_double>&);

solve_extent extent_of(const solver_state_base& state);

/// How right-hand sides enter the factor's order in this pass, or how the result leaves it.
struct transfer_rule {
  int first_row;  ///< From 0; a gather clears the rows before it, and a scatter leaves them out.
  bool scales;    ///< And matches, on the side of the rows.
  bool divides;
};

transfer_rule gather_rule(const solver_state_base& state);
transfer_rule scatter_rule(const solver_state_base& state);

/// For drivers that solve in place in the factor's order: from b to x, and from x to the result.
/// Several columns go in groups, in parallel. The scatter may throw std::bad_alloc.
template <class T>
void gather_columns(const solve_pass<T>& pass);
template <class T>
void scatter_columns(const solve_pass<T>& pass);

/// The factorization of a diagonal matrix. False if an entry does not allow it; the matrix then
/// goes the ordinary way.
template <class T>
bool factor_diagonal_matrix(solver_call<T>& call);

}  // namespace zeb::direct_solver
