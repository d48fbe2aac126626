/// The core's kernels of the solves.
#pragma once

#include <cstdint>

#include "zeb/direct_solver/refinement.h"
#include "zeb_core/direct_solver/names.hpp"

/// The three steps of a solve with the Bunch-Kaufman factor of one diagonal block, in its lower
/// triangle whatever `uplo` says. They allocate nothing, and store 0 in `info`.
///
///   bklfw_noscal  the interchanges, then L
///   bkl_scal      D. It reads only (j, j) and (j + 1, j), so with lda 1 these lie side by side
///   bklbw         the transpose of L, for zhetrs its adjoint; then the interchanges undone
#define ZEB_KIV_BUNCH_KAUFMAN(name, T, R)                                                \
  void name(const char* uplo, const int* n, const int* nrhs, const T* a, const int* lda, \
            const int* pivots, T* b, const int* ldb, int* info)

/// Expands MACRO(name, element type, whether Hermitian) for the six members of a step.
#define ZEB_KIV_FOR_BUNCH_KAUFMAN(MACRO, step)                        \
  MACRO(zeb_kiv_dsytrs_##step##_vortane, double, false)               \
  MACRO(zeb_kiv_sp_dsytrs_##step##_vortane, float, false)             \
  MACRO(zeb_kiv_zsytrs_##step##_vortane, zeb_complex_double, false)   \
  MACRO(zeb_kiv_sp_zsytrs_##step##_vortane, zeb_complex_float, false) \
  MACRO(zeb_kiv_zhetrs_##step##_vortane, zeb_complex_double, true)    \
  MACRO(zeb_kiv_sp_zhetrs_##step##_vortane, zeb_complex_float, true)

#define ZEB_KIV_DECLARE_BUNCH_KAUFMAN(name, T, hermitian) \
  ZEB_DECLARE(ZEB_KIV_BUNCH_KAUFMAN(name, T, ))
ZEB_KIV_FOR_BUNCH_KAUFMAN(ZEB_KIV_DECLARE_BUNCH_KAUFMAN, bklfw_noscal)
ZEB_KIV_FOR_BUNCH_KAUFMAN(ZEB_KIV_DECLARE_BUNCH_KAUFMAN, bkl_scal)
ZEB_KIV_FOR_BUNCH_KAUFMAN(ZEB_KIV_DECLARE_BUNCH_KAUFMAN, bklbw)

/// Undoes the plain interchanges of a block of n rows, from entry n - 1 down.
#define ZEB_KIV_LUSPXM(name, T, R) \
  void name(const int* nrhs, const int* n, T* b, const int* ldb, const int* pivots)
ZEB_KIV_DECLARE_PREFIXED(ZEB_KIV_LUSPXM, luspxm_vortane)

/// Is called between the passes of an L D L' solve from the panel store, and does nothing: it knows
/// neither the element type nor the columns of b. The solve phase moves the interchanges instead.
#define ZEB_KIV_FDB_PERMUTATIONS(name)                                                   \
  void name(const int* diagonal_pivoting, const int* last_pass_ran, int* next_pass_runs, \
            const int* nsuper, const int* super_start, const int* pivots, void* b)
ZEB_DECLARE(ZEB_KIV_FDB_PERMUTATIONS(zeb_kiv_fdb_permutations))
ZEB_DECLARE(ZEB_KIV_FDB_PERMUTATIONS(zeb_kiv_sp_fdb_permutations))

/// A barrier of the context drivers: its two counts lie in cache lines of their own.
struct slv_sync_record {
  alignas(64) std::uint64_t arrivals;
  alignas(64) std::uint64_t target;
};

/// zeb_kiv_kiv_slv_{fwd,bwd}_single[_nrhs]: one substitution in the context's work vectors. They
/// may go parallel, on the library's thread count whatever `team` is. Of the supernodes from
/// `first` to `last` they take those that a partial solve or a step round a Schur complement
/// concerns. Forward leaves the interchanges applied, and backward undoes them. A failure goes to
/// `error` and to the context's `failure`.
#define ZEB_KIV_CONTEXT_SWEEP(name, T, R)                                              \
  void name(zeb_kiv_context* context, int member, int team, slv_sync_record* barriers, \
            int unused5, int first, int last, int unused8, int* error)
ZEB_KIV_DECLARE_SUFFIXED(ZEB_KIV_CONTEXT_SWEEP, kiv_slv_fwd_single)
ZEB_KIV_DECLARE_SUFFIXED(ZEB_KIV_CONTEXT_SWEEP, kiv_slv_bwd_single)
ZEB_KIV_DECLARE_SUFFIXED(ZEB_KIV_CONTEXT_SWEEP, kiv_slv_fwd_single_nrhs)
ZEB_KIV_DECLARE_SUFFIXED(ZEB_KIV_CONTEXT_SWEEP, kiv_slv_bwd_single_nrhs)

/// One correction of a refinement that the entry has started: it finds the residual in `rhs` and
/// the solution in `work_rhs`, and solves into `sol`. After a failure the correction is zero. It
/// may go parallel.
ZEB_DECLARE(int zeb_kiv_kiv_solving(zeb_kiv_context* context))
ZEB_DECLARE(int zeb_kiv_sp_kiv_solving(zeb_kiv_context* context))

/// The preconditioner of a CGS iteration that the entry has started: a plain solve from `rhs` to
/// `result`, with its status in control[49]. It may go parallel.
#define ZEB_KIV_PLAIN_SOLVE(name)                                           \
  void name(const int* nrhs, void* result, void* rhs, ZEB_KIV_PASSED_FIRST, \
            const double* real_params, int* control, void* u23, ZEB_KIV_PASSED_LAST, int unused)
ZEB_DECLARE(ZEB_KIV_PLAIN_SOLVE(zeb_kiv_solve_vortane))
ZEB_DECLARE(ZEB_KIV_PLAIN_SOLVE(zeb_kiv_sp_solve_vortane))

namespace zeb::direct_solver {

/// One step of the Bunch-Kaufman solve, for a symmetric and for a Hermitian block.
template <class T>
struct bunch_kaufman_step {
  using kernel = ZEB_KIV_BUNCH_KAUFMAN((*), T, );
  kernel symmetric, hermitian;
};

#define ZEB_KIV_BUNCH_KAUFMAN_STEP(step)                         \
  template <class T>                                             \
  inline constexpr bunch_kaufman_step<T> step{                   \
      member_for<T, ZEB_KIV_PRECISIONS(dsytrs_##step##_vortane), \
                 ZEB_KIV_PRECISIONS(zsytrs_##step##_vortane)>,   \
      member_for<T, ZEB_KIV_PRECISIONS(dsytrs_##step##_vortane), \
                 ZEB_KIV_PRECISIONS(zhetrs_##step##_vortane)>};
ZEB_KIV_BUNCH_KAUFMAN_STEP(bklfw_noscal)
ZEB_KIV_BUNCH_KAUFMAN_STEP(bkl_scal)
ZEB_KIV_BUNCH_KAUFMAN_STEP(bklbw)

inline constexpr overloads<ZEB_KIV_PREFIXED(luspxm_vortane)> luspxm;

template <class T>
inline constexpr auto fdb_permutations = member_for<T, ZEB_KIV_PRECISIONS(fdb_permutations)>;

template <class T>
inline constexpr auto kiv_solving = member_for<T, ZEB_KIV_PRECISIONS(kiv_solving)>;

}  // namespace zeb::direct_solver
