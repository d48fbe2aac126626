/// Fast solvers for -Laplace(u) + q u = f on a rectangle, in a box and on the unit sphere, by
/// second differences, trigonometric transforms and tridiagonal solves.
///
///   const zeb_pdepl_problem problem = {.geometry = ZEB_PDEPL_RECTANGLE,
///                                      .x = {.intervals = 256, .high = 1, .pair = ZEB_PDEPL_DD},
///                                      .y = {.intervals = 128, .high = 1, .pair = ZEB_PDEPL_NN}};
///   zeb_pdepl_plan plan;
///   zeb_pdepl_d_create(&plan, &problem);
///   zeb_pdepl_d_solve(plan, grid, NULL, NULL);
///   zeb_pdepl_destroy(plan);
///
/// An axis of n intervals has n + 1 points, both ends included. Point (i, j, k) of a grid is
/// element i + (nx + 1) (j + (ny + 1) k). The sweeps share oneTBB's workers, whatever the thread
/// count of the caller; an arena limits them. The result is the same on any number of threads.
///
/// Rounding errors grow like the number n of intervals on the last axis: in single precision to
/// about 1e-5 of the solution at n = 2000, and 1e-3 at 100000. A negative q costs more, the closer
/// it is to one for which the system is singular. On the sphere and with a non-uniform axis it is
/// solved without pivoting, which can cost more still, or fail.
#pragma once

#include "zeb/poisson/sweeps.h"
#include "zeb/types.h"

/// What create and solve return.
enum {
  ZEB_PDEPL_SUCCESS = 0,
  /// A null address; a code outside its set; fewer than 2 intervals; ends or points that do not
  /// increase; a spacing whose square leaves the range of the precision; a q that is not finite; an
  /// odd period on a transformed axis; colatitudes outside [0, pi]; sizes that overflow; a plan of
  /// the other precision.
  ZEB_PDEPL_BAD_ARGUMENT = 1,
  /// Points anywhere but on the x axis of a box in single precision; a Neumann end on the sphere.
  ZEB_PDEPL_NOT_SUPPORTED = 2,
  ZEB_PDEPL_NO_MEMORY = 3,
  /// A line's system is singular, as it can be for a negative q, or if a wave is so long that its
  /// eigenvalue is 0 in this precision.
  ZEB_PDEPL_ZERO_PIVOT = 4
};

/// On the sphere x is the longitude and y the colatitude, in radians. The whole sphere has both
/// pairs periodic, x from 0 to 2 pi and y from 0 to pi, as exact as a float at least; a band is
/// periodic in x and Dirichlet in y; a patch Dirichlet in both. A Dirichlet end needs its values
/// even at a pole.
enum { ZEB_PDEPL_RECTANGLE = 0, ZEB_PDEPL_BOX = 1, ZEB_PDEPL_SPHERE = 2 };

/// The conditions at the low and the high end of an axis: Dirichlet, Neumann, or periodic.
enum { ZEB_PDEPL_DD = 0, ZEB_PDEPL_DN = 1, ZEB_PDEPL_ND = 2, ZEB_PDEPL_NN = 3, ZEB_PDEPL_PP = 4 };

typedef struct {
  /// Even if the axis is periodic and transformed: all axes are, except the last one, or in its
  /// place an x axis that gives its points.
  int intervals;
  double low, high;
  int pair;
  /// Null, or in place of the ends the intervals + 1 points of a non-uniform axis. Only create
  /// reads them.
  const float* points;
} zeb_pdepl_axis;

typedef struct {
  int geometry;
  double q;
  /// Only a box has z.
  zeb_pdepl_axis x, y, z;
} zeb_pdepl_problem;

/// Read-only once it is made: any number of threads may solve with it at once.
typedef struct zeb_pdepl_tables* zeb_pdepl_plan;

/// zeb_pdepl_?_create, with s for single and d for double precision. After a failure the plan is
/// null.
#define ZEB_PDEPL_CREATE(name, T, R) \
  int name(zeb_pdepl_plan* plan, const zeb_pdepl_problem* problem)
ZEB_DECLARE_REAL(ZEB_PDEPL_CREATE, zeb_pdepl_, _create)

/// zeb_pdepl_?_solve: `grid` holds f and receives u. The f of Dirichlet points does not count, nor
/// that of the last point of a periodic axis, which repeats the first; at a pole its mean counts.
///
/// `faces` has an array for each end: low x, high x, low y, high y and, for a box, low z, high z.
/// It holds the values of u at a Dirichlet end or its outward derivatives at a Neumann end, as a
/// grid over the other axes in their order: a y face of a box has (i, k) at i + (nx + 1) k. At a
/// low end, outward is against the axis. Null, for one face or for all, means 0. Where two
/// Dirichlet faces meet, the later one holds. A face may be a part of `grid`.
///
/// With q = 0 and no Dirichlet end a solution exists only if the data balance. Then the constant
/// `defect` is taken from f to make them, and u is the solution of mean 0. Otherwise the defect is
/// 0. Its address may be null. After a failure the grid is undefined and the plan still good.
#define ZEB_PDEPL_SOLVE(name, T, R) \
  int name(zeb_pdepl_plan plan, T* grid, const T* const* faces, T* defect)
ZEB_DECLARE_REAL(ZEB_PDEPL_SOLVE, zeb_pdepl_, _solve)

/// Null does no harm.
ZEB_DECLARE(void zeb_pdepl_destroy(zeb_pdepl_plan plan))
