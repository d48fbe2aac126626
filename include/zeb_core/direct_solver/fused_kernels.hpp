/// The core's kernels of the fused routines: eight for each row of their table, and eight more with
/// _nrhs. All work on the state's current factor; the rows of a kind store the same one, that of A.
///
/// ker_loop and the sweeps with par go parallel on the library's thread count, at most the state's
/// `thread_slots`; ker_sngl on the count that it is given. The others stay on the calling thread.
#pragma once

#include "zeb/direct_solver/fused.h"

namespace zeb::direct_solver {
struct solver_state_base;
}

/// ker_seq and ker_loop factor the supernodes from `supernode` to `other_end`.
///
/// ker_sngl is called for one supernode after another, with the first of the pass as `other_end`.
/// Since a pass always ends with the last supernode, it works ahead: the first call factors the
/// whole pass, with all the parallelism of the tree, and the others find their work done.
///
/// In `mode` 1 a supernode that the work array does not mark keeps its panels and pivots. Without
/// _nrhs, pass 0 of phases 13 and 23 also does the forward sweep on x. The kernels add to the count
/// of perturbed pivots and to the operations. The error becomes the column at which Cholesky fails,
/// -1 for any other pivot or -2 for memory; the pivot entries are then valid, and later calls
/// return at once.
#define ZEB_KIV_FUSED_FACTOR_KERNEL(name, T)                                               \
  void name(int member, int mode, int threads, int top_col0, int supernode, int other_end, \
            int levels, int pass, int* fact_iwork, int* second_iwork, T* fact_dwork,       \
            T* solve_base, double fct_value, T* solve_area, const int* row_ptr,            \
            const int* col_idx, const T* values, T* x, const T* b,                         \
            zeb::direct_solver::solver_state_base* state, int* perturbed,                  \
            zeb_kiv_offset* operations, int* error)

/// The sweeps do not divide by D. `scratch` holds the tallest panel's height for each column. The
/// forward sweep subtracts its product for a row r beyond the range from solve_base[r - top_col0].
/// While the state's `fused_flag` is 0, those with _nrhs expect the Bunch-Kaufman blocks of a
/// conjugate system conjugated.
#define ZEB_KIV_FUSED_FORWARD_KERNEL(name, T)                                               \
  void name(int first, int last, int top_col0, int levels, T* scratch, T* x, T* solve_base, \
            zeb::direct_solver::solver_state_base* state, int nrhs)
#define ZEB_KIV_FUSED_BACKWARD_KERNEL(name, T)                                                   \
  void name(int first, int last, T* scratch, T* x, zeb::direct_solver::solver_state_base* state, \
            int nrhs)

/// `ending` is the field, with or without _nrhs before it.
#define ZEB_KIV_FUSED_KERNEL(kind, role, system, form, ending) \
  zeb_kiv_kiv_##kind##_##role##system##_##form##ending

#define ZEB_DECLARE_FUSED_PAIR(SIGNATURE, kind, role, system, large_form, ending, T) \
  ZEB_DECLARE(SIGNATURE(ZEB_KIV_FUSED_KERNEL(kind, role, system, seq, ending), T))   \
  ZEB_DECLARE(SIGNATURE(ZEB_KIV_FUSED_KERNEL(kind, role, system, large_form, ending), T))
#define ZEB_DECLARE_FUSED_KERNELS(kind, system, ending, T)                                    \
  ZEB_DECLARE_FUSED_PAIR(ZEB_KIV_FUSED_FACTOR_KERNEL, kind, ker, system, loop, ending, T)     \
  ZEB_DECLARE_FUSED_PAIR(ZEB_KIV_FUSED_FACTOR_KERNEL, kind, ker_sngl, system, par, ending, T) \
  ZEB_DECLARE_FUSED_PAIR(ZEB_KIV_FUSED_FORWARD_KERNEL, kind, fwd_ker, system, par, ending, T) \
  ZEB_DECLARE_FUSED_PAIR(ZEB_KIV_FUSED_BACKWARD_KERNEL, kind, bwd_ker, system, par, ending, T)
#define ZEB_DECLARE_KERNELS_OF_ROW(kind, system, field, T, ...) \
  ZEB_DECLARE_FUSED_KERNELS(kind, system, field, T)             \
  ZEB_DECLARE_FUSED_KERNELS(kind, system, _nrhs##field, T)
ZEB_KIV_FOR_FUSED_ROWS(ZEB_DECLARE_KERNELS_OF_ROW)
