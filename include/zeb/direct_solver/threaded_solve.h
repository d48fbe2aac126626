/// The threaded solve, by which zeb_kiv_vortane usually solves for one right-hand side with a
/// factor in memory. It trusts its caller. Indices count from 1.
#pragma once

#include "zeb/direct_solver.h"

/// The places in `partial_solve_params` of the code of ZEB_KIV_PARTIAL and of the count of marked
/// rows, and its length.
enum { ZEB_KIV_PARTIAL_KIND = 59, ZEB_KIV_PARTIAL_ROWS = 60, ZEB_KIV_PARTIAL_PARAMS_LENGTH = 61 };

/// A system of fewer rows, or block rows, has one thread.
enum { ZEB_KIV_LEAST_THREADED_ORDER = 2000 };

/// zeb_kiv_[sp_]sssslv_thr_vortane: gathers b into x, solves there, and scatters the result into b
/// or, through the N values of `scatter_work`, into x. The solver's control array says which, and
/// tells sizes, type, system, mode and storage; the values are real or complex by its entry 4. One
/// column of a large real system is solved along the tree `ddist`, if that has several leaves and
/// there is a thread for each, and unless rows are left out; everything else on the calling thread.
///
/// `perm` lists blocks. `marks` is scratch of nsuper entries and at least two. With variable blocks
/// `u_value_start` counts values, and the blocks begin at `vbsr_starts` in the factor's order and
/// at `row_block_start` in the caller's. control[49] becomes 0, or 1 when memory is refused;
/// control[47] is then -1 and b as it was. For the conjugate of a system, a Bunch-Kaufman factor is
/// changed in place during the call.
#define ZEB_KIV_THREADED_SOLVE(name, R)                                                     \
  void name(const int* nrhs, void* x, void* b, const int* perm, const void* unused,         \
            const int* super_start, const int* index_start, const int* row_index,           \
            const zeb_kiv_offset* value_start, void* factor_values,                         \
            const zeb_kiv_offset* u_value_start, void* u_values, const int* column_super,   \
            int* pivots, int* column_pivots, int* control, const int* partial_solve_params, \
            void* scatter_work, const int* match_perm, const R* scale, const int* ddist,    \
            int* marks, const zeb_kiv_offset* vbsr_xlnz, const int* vbsr_row_offset,        \
            const int* vbsr_starts, const int* row_block_start)
ZEB_DECLARE(ZEB_KIV_THREADED_SOLVE(zeb_kiv_sssslv_thr_vortane, double))
ZEB_DECLARE(ZEB_KIV_THREADED_SOLVE(zeb_kiv_sp_sssslv_thr_vortane, float))
