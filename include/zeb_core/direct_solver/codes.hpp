/// The words by which the solver's records and drivers name types, phases and control entries.
#pragma once

#include <array>

#include "zeb/direct_solver.h"
#include "zeb_core/scalar.hpp"

/// Expands MACRO(prefix, suffix, element type, its real type) for the four element types; a name is
/// zeb_kiv_##prefix##stem##suffix.
#define ZEB_KIV_FOR_ALL_TYPES(MACRO)          \
  MACRO(, _real, double, double)              \
  MACRO(, _cmplx, zeb_complex_double, double) \
  MACRO(sp_, _real, float, float)             \
  MACRO(sp_, _cmplx, zeb_complex_float, float)

namespace zeb::direct_solver {

using offset = zeb_kiv_offset;

/// Whether the type is factorized as L U, with U apart from L.
constexpr bool is_unsymmetric(int type) {
  return type == ZEB_KIV_REAL_UNSYMMETRIC || type == ZEB_KIV_COMPLEX_UNSYMMETRIC;
}
constexpr bool is_positive_definite(int type) {
  return type == ZEB_KIV_REAL_POSITIVE_DEFINITE || type == ZEB_KIV_HERMITIAN_POSITIVE_DEFINITE;
}
constexpr bool is_hermitian(int type) {
  return type == ZEB_KIV_HERMITIAN_POSITIVE_DEFINITE || type == ZEB_KIV_HERMITIAN_INDEFINITE;
}
/// Whether the type is factorized with a block diagonal D.
constexpr bool is_indefinite(int type) {
  return type == ZEB_KIV_REAL_INDEFINITE || type == ZEB_KIV_HERMITIAN_INDEFINITE ||
         type == ZEB_KIV_COMPLEX_SYMMETRIC;
}
constexpr bool is_complex_type(int type) {
  return is_hermitian(type) || type == ZEB_KIV_COMPLEX_SYMMETRIC ||
         type == ZEB_KIV_COMPLEX_UNSYMMETRIC;
}
/// Whether the eigenvalues are real, so that the pivots count their signs.
constexpr bool has_inertia(int type) {
  return !is_unsymmetric(type) && type != ZEB_KIV_COMPLEX_SYMMETRIC;
}
constexpr bool is_matrix_type(int type) {
  return is_unsymmetric(type) || is_positive_definite(type) || is_indefinite(type);
}

/// The three words by which the drivers named after Cholesky know all types.
constexpr int has_u_of(int type) { return is_unsymmetric(type) ? 1 : 0; }
constexpr int factor_kind_of(int type) { return is_positive_definite(type) ? 0 : 2; }
constexpr int conj_sign_of(int type) { return is_hermitian(type) ? -1 : 1; }

/// What parameter 20 or control entry 50 asks for; the alternative is Bunch-Kaufman.
constexpr bool pivots_on_diagonal(int pivoting) { return (pivoting & ~2) == 0; }

/// The drivers' word `diagonal_pivoting`: 0 for Bunch-Kaufman, else 1.
constexpr int diagonal_pivoting_of(int type, int pivoting) {
  return is_indefinite(type) && !pivots_on_diagonal(pivoting) ? 0 : 1;
}

constexpr bool phase_analyses(int phase) {
  return phase >= ZEB_KIV_ANALYSE && phase <= ZEB_KIV_ANALYSE_TO_SOLVE;
}
constexpr bool phase_factorizes(int phase) {
  return phase == ZEB_KIV_ANALYSE_AND_FACTORIZE || phase == ZEB_KIV_ANALYSE_TO_SOLVE ||
         phase == ZEB_KIV_FACTORIZE || phase == ZEB_KIV_FACTORIZE_AND_SOLVE;
}
constexpr bool is_whole_solve(int phase) {
  return phase == ZEB_KIV_ANALYSE_TO_SOLVE || phase == ZEB_KIV_FACTORIZE_AND_SOLVE ||
         phase == ZEB_KIV_SOLVE;
}
constexpr bool is_solve_step(int phase) {
  return phase >= ZEB_KIV_FORWARD_STEP && phase <= ZEB_KIV_BACKWARD_STEP;
}
constexpr bool phase_solves(int phase) { return is_whole_solve(phase) || is_solve_step(phase); }

/// 0 for a whole solve; 1, 2, 3 for the forward, diagonal and backward step alone.
constexpr int solve_mode_of(int phase) {
  return is_solve_step(phase) ? phase - ZEB_KIV_FORWARD_STEP + 1 : 0;
}

/// The values are the codes of ZEB_KIV_FACTOR_PATH; those that it has no code for are below 0.
enum class factor_route { diagonal = -2, panel_store, none, task_queue, many_core, context, fused };

/// The same for ZEB_KIV_SOLVE_PATH.
enum class solve_route {
  diagonal = -2,
  panel_store,
  none,
  serial,
  levels,
  threaded,
  context,
  fused,
  chunks
};

using solver_params = std::array<int, ZEB_KIV_PARAMETER_COUNT>;

/// What the threaded solve, CGS and the fused routines are told. Unnamed entries are 0.
using solver_control = std::array<int, 107>;

namespace control_entry {
enum : int {
  n = 0,            ///< In blocks.
  reals = 4,        ///< In an element: 1 or 2.
  destination = 7,  ///< Of the solution: 0 x, 1 b.
  msglvl = 10,
  type = 11,
  threads = 14,
  panel_height = 22,  ///< Of the tallest panel: in blocks if these are fixed, else in rows.
  nsuper = 30,
  dwork_length = 36,  ///< The same as panel_height.
  cgs_bound = 39,
  cgs_limit = 40,
  cgs_stagnation = 41,
  cgs_failed = 42,
  failed = 47,    ///< Set to -1 by a failure, and never cleared by the layer.
  status = 49,    ///< Written by every threaded solve.
  pivoting = 50,  ///< Parameter 20.
  solve_mode = 54,
  parts = 59,
  matched = 66,    ///< Always equal to `scaled`.
  transpose = 67,  ///< 1 transposed, 2 conjugate-transposed: the reverse of parameter 11.
  scaled = 68,
  split = 91,  ///< 1 in a single step round a Schur complement.
  schur_rows = 95,
  block_size = 104,  ///< 1 with variable blocks.
  variable_blocks = 106
};
}  // namespace control_entry

/// Parameter 11 as control entry 67 and the `trans` arguments have it, or the other way.
constexpr int other_transpose_coding(int code) { return code == 0 ? 0 : 3 - code; }

}  // namespace zeb::direct_solver
