/// The layer's side of the Poisson solvers, which the entry calls; users want zeb/poisson.h.
///
/// zeb_pdepl_PRECISION_SWEEP_PAIR runs one sweep over all lines of a grid, in parallel, and checks
/// nothing. It returns 0, or minus the number of chunks of lines in which something failed; a
/// negative status in the block is returned at once. The pair names the conditions at the ends of a
/// line.
///
///   ft_2d, ft_3d_x, ft_3d_y, ft_3d_z   the forward transform along an axis; inv_ the backward one
///   lu_2d, lu_sph_2d                   tridiagonal solves along y, in the plane and on the sphere
///   lu_3d, lu_nonuniform_3d            the same along z, and along a non-uniform x
#pragma once

#include "zeb/types.h"

/// In the sources, zeb_core/poisson/sweeps.hpp has its members.
struct zeb_pl_params;

/// Expand MACRO(precision letter, sweep, pair) for the pairs of one sweep, and for all drivers.
#define ZEB_PDEPL_FOR_PAIRS(MACRO, p, sweep) \
  MACRO(p, sweep, dd)                        \
  MACRO(p, sweep, dn) MACRO(p, sweep, nd) MACRO(p, sweep, nn) MACRO(p, sweep, pp)
#define ZEB_PDEPL_FOR_COMMON_DRIVERS(MACRO, p) \
  ZEB_PDEPL_FOR_PAIRS(MACRO, p, ft_2d)         \
  ZEB_PDEPL_FOR_PAIRS(MACRO, p, inv_ft_2d)     \
  ZEB_PDEPL_FOR_PAIRS(MACRO, p, ft_3d_x)       \
  ZEB_PDEPL_FOR_PAIRS(MACRO, p, inv_ft_3d_x)   \
  ZEB_PDEPL_FOR_PAIRS(MACRO, p, ft_3d_y)       \
  ZEB_PDEPL_FOR_PAIRS(MACRO, p, inv_ft_3d_y)   \
  ZEB_PDEPL_FOR_PAIRS(MACRO, p, lu_2d)         \
  ZEB_PDEPL_FOR_PAIRS(MACRO, p, lu_3d)         \
  MACRO(p, lu_sph_2d, dd) MACRO(p, lu_sph_2d, pp)
#define ZEB_PDEPL_FOR_DRIVERS(MACRO)         \
  ZEB_PDEPL_FOR_COMMON_DRIVERS(MACRO, d)     \
  ZEB_PDEPL_FOR_COMMON_DRIVERS(MACRO, s)     \
  ZEB_PDEPL_FOR_PAIRS(MACRO, s, ft_3d_z)     \
  ZEB_PDEPL_FOR_PAIRS(MACRO, s, inv_ft_3d_z) \
  ZEB_PDEPL_FOR_PAIRS(MACRO, s, lu_nonuniform_3d)

#define ZEB_PDEPL_DECLARE_DRIVER(p, sweep, pair) \
  ZEB_DECLARE(int zeb_pdepl_##p##_##sweep##_##pair(const struct zeb_pl_params* block))
ZEB_PDEPL_FOR_DRIVERS(ZEB_PDEPL_DECLARE_DRIVER)

/// Stores 1 and 0: the sweeps leave their thread count to oneTBB.
ZEB_DECLARE(void zeb_pdepl_pl_get_max_thread(int* first, int* second))
