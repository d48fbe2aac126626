/// The drivers with which zeb_kiv_vortane improves a solution. They trust their caller.
#pragma once

#include "zeb/direct_solver/solve.h"

/// zeb_kiv_amuxy_vortane: y := op(A) x for a one-based CSR or BSR matrix of a solver's type. With
/// `zero_based` 1 the blocks are row-major, and ia and ja are lowered for the length of the call.
/// With options[2] above 0 even one column goes to the driver for several.
#define ZEB_KIV_AMUXY(name, T, R)                                                                \
  void name(const int* trans, const int* n, const int* nrhs, const int* mtype,                   \
            const int* zero_based, const int* options, int* ia, int* ja, const T* a, const T* x, \
            T* y, const void* unused, const int* block_size)
ZEB_KIV_DECLARE_PREFIXED(ZEB_KIV_AMUXY, amuxy_vortane)

/// zeb_kiv_kiv_refinement: forms the residual, has the entry solve for a correction and subtracts
/// it, until parameter 7 is reached; the entry may lower that. Returns 0, or -2 when memory is
/// refused.
ZEB_KIV_DECLARE_SUFFIXED(ZEB_KIV_CONTEXT_STEP, kiv_refinement)

/// zeb_kiv_cgs_i, _a, _b: the start of a real CGS iteration, its new search direction p, and its
/// step from v = solve(A p) to the increment, which replaces v and is added to x. Each column has
/// seven scalars. The error is 0, or 1 to 4 for a breakdown.
#define ZEB_KIV_CGS_STEP(name, T, R)                                                            \
  void name(const int* nrhs, const int* n, const T* r, T* x, T* q, T* p, T* v, const T* shadow, \
            int* error, int* iteration, T* scalars)
ZEB_DECLARE(ZEB_KIV_CGS_STEP(zeb_kiv_cgs_i, double, double))
ZEB_DECLARE(ZEB_KIV_CGS_STEP(zeb_kiv_cgs_a, double, double))
ZEB_DECLARE(ZEB_KIV_CGS_STEP(zeb_kiv_cgs_b, double, double))
ZEB_DECLARE(ZEB_KIV_CGS_STEP(zeb_kiv_sp_cgs_i, float, float))
ZEB_DECLARE(ZEB_KIV_CGS_STEP(zeb_kiv_sp_cgs_a, float, float))
ZEB_DECLARE(ZEB_KIV_CGS_STEP(zeb_kiv_sp_cgs_b, float, float))

/// Arguments that only travel to the entry's solve.
#define ZEB_KIV_PASSED_FIRST                                                                \
  void *handle, void *u9, void *u10, void *u11, void *u12, void *u13, void *u14, void *u15, \
      void *u16, void *u17, void *u18, void *u19
#define ZEB_KIV_PASSED_LAST \
  void *u28, void *u29, void *u30, void *u31, void *u32, void *u33, void *u34

/// zeb_kiv_c_pre_cgs_vortane: replaces c in x by the solution of solve(A x) = c, to the tolerance
/// real_params[12]. `work` holds exactly 2 nrhs (5 n + 9 + 2 threads) reals. The error is 0, a
/// breakdown, -1 for divergence, -2 for stagnation, -3 for too many iterations or -4 for another
/// length. Every failure sets control[42]; a failed solve leaves the error at 0 and control[49] at
/// -3.
#define ZEB_KIV_PRE_CGS(name, T, R)                                                               \
  void name(const int* n, const int* nrhs, const T* a, int* ia, int* ja, T* shadow, T* x,         \
            ZEB_KIV_PASSED_FIRST, int* error, int* control, const double* real_params, void* u23, \
            R* work, const zeb_kiv_offset* work_length, int* iteration, const int* copy_out,      \
            ZEB_KIV_PASSED_LAST)
ZEB_DECLARE(ZEB_KIV_PRE_CGS(zeb_kiv_c_pre_cgs_vortane, zeb_complex_double, double))
ZEB_DECLARE(ZEB_KIV_PRE_CGS(zeb_kiv_sp_c_pre_cgs_vortane, zeb_complex_float, float))
