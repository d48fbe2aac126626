/// The layer's solve drivers as overloads by element type.
#pragma once

#include "zeb/direct_solver/out_of_core_solve.h"
#include "zeb/direct_solver/refinement.h"
#include "zeb/direct_solver/solve.h"
#include "zeb_core/direct_solver/names.hpp"

namespace zeb::direct_solver {

// An overload object lets templated code call one name and have the arguments' element type pick
// the exported routine, so it works only for routines whose parameters show that type.
inline constexpr overloads<ZEB_KIV_SUFFIXED(blkslv_ll)> blkslv_ll;
inline constexpr overloads<ZEB_KIV_SUFFIXED(blkslv_ll_vbsr)> blkslv_ll_vbsr;
inline constexpr overloads<ZEB_KIV_SUFFIXED(blkslv_omp_vyn)> blkslv_omp_vyn;
inline constexpr overloads<ZEB_KIV_SUFFIXED(blkslv_omp_vyn_vbsr)> blkslv_omp_vyn_vbsr;

inline constexpr overloads<ZEB_KIV_PREFIXED(psol_fwgath_vortane)> psol_fwgath;
inline constexpr overloads<ZEB_KIV_PREFIXED(psol_fwgath_vortane_vyn)> psol_fwgath_vyn;
inline constexpr overloads<ZEB_KIV_PREFIXED(psol_bwscat_vortane)> psol_bwscat;
inline constexpr overloads<ZEB_KIV_PREFIXED(psol_bwscat_vortane_vyn)> psol_bwscat_vyn;

inline constexpr overloads<ZEB_KIV_PREFIXED(diag_vortane)> diag_vortane;
inline constexpr overloads<ZEB_KIV_PREFIXED(amuxy_vortane)> amuxy;

// These take T explicitly because their argument, a zeb_kiv_context*, is the same for every
// element type. T must match the solver_context<T> behind that pointer, since the compiler cannot
// detect a mismatch.
template <class T>
inline constexpr auto fwd_perm_sol = member_for<T, ZEB_KIV_SUFFIXED(kiv_fwd_perm_sol)>;
template <class T>
inline constexpr auto bwd_perm_sol = member_for<T, ZEB_KIV_SUFFIXED(kiv_bwd_perm_sol)>;
template <class T>
inline constexpr auto slv_omp_driver = member_for<T, ZEB_KIV_SUFFIXED(kiv_slv_omp_driver)>;
template <class T>
inline constexpr auto slv_omp_driver_nrhs =
    member_for<T, ZEB_KIV_SUFFIXED(kiv_slv_omp_driver_nrhs)>;
template <class T>
inline constexpr auto kiv_refinement = member_for<T, ZEB_KIV_SUFFIXED(kiv_refinement)>;

// Lists the real routine's precisions before the complex one's, and uses whatever T is in scope
// where it expands, so it belongs inside a template over T.
#define ZEB_KIV_OOC_MEMBER(real, complex) \
  member_for<T, ZEB_KIV_PRECISIONS(real##_ooc_vortane), ZEB_KIV_PRECISIONS(complex##_ooc_vortane)>

/// The solves from the panel store.
template <class T>
struct ooc_solves {
  static constexpr auto cholesky = ZEB_KIV_OOC_MEMBER(blkslvs, ch_blkslvs);
  // For real T this is the same routine as symmetric_ldl; only complex T separates them, as
  // conjugation then matters.
  static constexpr auto hermitian_ldl = ZEB_KIV_OOC_MEMBER(blkldlslvs, ch_blkldlslvs);
  // The complex name has no "ldl" in it: c_blkslvs belongs here, while ch_blkslvs is Cholesky's.
  static constexpr auto symmetric_ldl = ZEB_KIV_OOC_MEMBER(blkldlslvs, c_blkslvs);
  static constexpr auto row_pivots_lu = ZEB_KIV_OOC_MEMBER(blkslv, c_blkslv);
  static constexpr auto complete_lu = ZEB_KIV_OOC_MEMBER(blkslv_unsym, c_blkslv_unsym);
};

}  // namespace zeb::direct_solver
