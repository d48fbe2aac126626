/// The routines of the fused route, which factorize and solve in one call, in double precision.
/// They trust their caller, start no thread, and leave all speed to the core's kernels.
/// zeb_kiv_vortane calls them once it has given the handle their work arrays, without which their
/// error is ZEB_KIV_WRONG_PHASE; a user asks for them with ZEB_KIV_FACTOR_FUSED or
/// ZEB_KIV_SOLVE_FUSED.
#pragma once

#include "zeb/direct_solver.h"

/// What all routines here take. The matrix is CSR with row_ptr[0] as its base, in the order of the
/// entry's clean copy: its rows are sorted, and no place comes twice. `fct_value` is what replaces
/// a small pivot, and the change list is that of ZEB_KIV_CHANGED_ROWS. The columns of x and b lie
/// one after another; a name with _nrhs takes their number from the handle's state.
#define ZEB_KIV_FUSED(name, T)                                                                    \
  void name(const int* matrix_number, const int* phase, int* params, const int* row_ptr,          \
            const int* col_idx, const T* values, const double* fct_value, const int* change_list, \
            T* x, const T* b, void* const* handle, const int* msg_level, int* error)

/// The rows of the family: MACRO(kind, system, field, element type, matrix type, ZEB_KIV_PIVOTING,
/// ZEB_KIV_SYSTEM, row rule, twin). The plain rule applies the matching to b, the exchanged one to
/// x. The twin, with _seq, ignores the tree, unless it is only a second name.
// clang-format off
#define ZEB_KIV_FOR_REAL_FUSED_ROWS(MACRO)                                        \
  MACRO(sym_pos,        ,   _real,  double,              2, 0, 0, plain,     OWN) \
  MACRO(sym_indef_diag, ,   _real,  double,             -2, 0, 0, plain,     OWN) \
  MACRO(sym_indef_bk,   ,   _real,  double,             -2, 1, 0, plain,     OWN) \
  MACRO(unsym,          ,   _real,  double,             11, 0, 0, plain,     OWN) \
  MACRO(unsym,          _t, _real,  double,             11, 0, 2, exchanged, OWN)
#define ZEB_KIV_FOR_COMPLEX_FUSED_ROWS(MACRO)                                     \
  MACRO(her_pos,        ,   _cmplx, zeb_complex_double,  4, 0, 0, plain,     OWN) \
  MACRO(her_pos,        _t, _cmplx, zeb_complex_double,  4, 0, 2, exchanged, OWN) \
  MACRO(her_indef_diag, ,   _cmplx, zeb_complex_double, -4, 0, 0, plain,     OWN) \
  MACRO(her_indef_diag, _t, _cmplx, zeb_complex_double, -4, 0, 2, plain,     OWN) \
  MACRO(her_indef_bk,   ,   _cmplx, zeb_complex_double, -4, 1, 0, plain,     OWN) \
  MACRO(her_indef_bk,   _t, _cmplx, zeb_complex_double, -4, 1, 2, exchanged, OWN) \
  MACRO(sym_indef_diag, ,   _cmplx, zeb_complex_double,  6, 0, 0, plain,     OWN) \
  MACRO(sym_indef_diag, _c, _cmplx, zeb_complex_double,  6, 0, 1, exchanged, OWN) \
  MACRO(sym_indef_bk,   ,   _cmplx, zeb_complex_double,  6, 1, 0, plain,     OWN) \
  MACRO(sym_indef_bk,   _c, _cmplx, zeb_complex_double,  6, 1, 1, exchanged, OWN) \
  MACRO(unsym,          ,   _cmplx, zeb_complex_double, 13, 0, 0, plain,     OWN) \
  MACRO(unsym,          _c, _cmplx, zeb_complex_double, 13, 0, 1, exchanged, OWN) \
  MACRO(unsym,          _t, _cmplx, zeb_complex_double, 13, 0, 2, exchanged, SECOND_NAME)
// clang-format on
#define ZEB_KIV_FOR_FUSED_ROWS(MACRO) \
  ZEB_KIV_FOR_REAL_FUSED_ROWS(MACRO)  \
  ZEB_KIV_FOR_COMPLEX_FUSED_ROWS(MACRO)

/// zeb_kiv_kiv_<kind>_fct_slv[_t|_c][_seq][_nrhs]_{real,cmplx}. What a phase does:
///
///   12, 22     factorize, add the perturbed pivots to parameter 13, and save the values
///   13, 23     the same, and solve; that happens even after a failure
///   33         solve
///   331        the forward step; x is left in the factor's order
///   332, 333   the diagonal and the backward step, on such a vector as b
///   any other  factorize, and save nothing
///
/// With parameter 38 at 1, only what the listed rows reach is factorized; phase 22 with an empty
/// list returns at once and leaves `error` alone. The error is 0, ZEB_KIV_NO_MEMORY, ZEB_KIV_NAN,
/// the column at which Cholesky failed, or -1 for any other pivot. Message level 1 prints times.
#define ZEB_KIV_FUSED_NAME(kind, system, form, field) \
  zeb_kiv_kiv_##kind##_fct_slv##system##form##field
#define ZEB_KIV_DECLARE_FUSED_ROW(kind, system, field, T, ...)                  \
  ZEB_DECLARE(ZEB_KIV_FUSED(ZEB_KIV_FUSED_NAME(kind, system, , field), T))      \
  ZEB_DECLARE(ZEB_KIV_FUSED(ZEB_KIV_FUSED_NAME(kind, system, _seq, field), T))  \
  ZEB_DECLARE(ZEB_KIV_FUSED(ZEB_KIV_FUSED_NAME(kind, system, _nrhs, field), T)) \
  ZEB_DECLARE(ZEB_KIV_FUSED(ZEB_KIV_FUSED_NAME(kind, system, _seq_nrhs, field), T))
ZEB_KIV_FOR_FUSED_ROWS(ZEB_KIV_DECLARE_FUSED_ROW)

#define ZEB_KIV_DECLARE_FUSED(stem)                         \
  ZEB_DECLARE(ZEB_KIV_FUSED(zeb_kiv_##stem##_real, double)) \
  ZEB_DECLARE(ZEB_KIV_FUSED(zeb_kiv_##stem##_cmplx, zeb_complex_double))

/// Solve with the stored factor, in as many chunks of columns as there are threads, one chunk after
/// another. They ignore the phase and the CSR arrays. The error is 0 or ZEB_KIV_NO_MEMORY.
ZEB_KIV_DECLARE_FUSED(kiv_slv_nrhs_par)
ZEB_KIV_DECLARE_FUSED(kiv_slv_nrhs_seq)

/// Refine x by at most ZEB_KIV_MOST_STEPS corrections, and store their number in
/// ZEB_KIV_STEPS_DONE. After two of them they stop at a residual of 1e-9 times b, in the norm of
/// the whole block. A correction that fails ends the call with its error. The names with seq call
/// the twins.
ZEB_KIV_DECLARE_FUSED(iter_ref_par)
ZEB_KIV_DECLARE_FUSED(iter_ref_seq)
ZEB_KIV_DECLARE_FUSED(iter_ref_par_nrhs)
ZEB_KIV_DECLARE_FUSED(iter_ref_seq_nrhs)
