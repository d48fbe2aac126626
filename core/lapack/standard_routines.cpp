/// The routines that are LAPACK's own, under the names by which the layer calls them.

#include "core/openblas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/linear_systems.hpp"
#include "zeb_core/lapack/norms.hpp"
#include "zeb_core/lapack/reductions.hpp"
#include "zeb_core/lapack/small_eigen.hpp"
#include "zeb_core/lapack/tridiagonal_eigen.hpp"

// Declares LAPACK routines in zeb::openblas and defines each under the layer's name with no code
// in between, so results, argument checks and error codes are the library's. One macro does both
// steps for a routine, and three lists apply it to all types, to the real ones and to the complex
// ones. For d and gbtrf it declares dgbtrf and defines zeb_lapack_xdgbtrf with 8 arguments. The
// prefix is given per routine because the layer's names differ in it.
#define ZEB_FROM_LAPACK(prefix, name, count, SIGNATURE, T, R) \
  ZEB_OPENBLAS(name, SIGNATURE(, T, R))                       \
  ZEB_DEFINE(prefix##name, count, zeb::openblas::name)

// The number is the count of arguments in the signature beside it, and the two must change
// together. pttrs and laed0 are kept out of this list because their real and complex forms differ:
// 7 against 8 arguments, and 12 against 11. For complex types sptrs, sytrs and lansy take the
// matrix as symmetric, not Hermitian; hptrs, hetrs and lanhe stand in the complex list and borrow
// the same signatures.
#define ZEB_EXPORT_ROUTINES(p, T, R)                             \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##gbtrf, 8, ZEB_GBTRF, T, R)    \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##gbtrs, 11, ZEB_GBTRS, T, R)   \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##gttrs, 11, ZEB_GTTRS, T, R)   \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##labrd, 13, ZEB_LABRD, T, R)   \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##pbtrs, 9, ZEB_PBTRS, T, R)    \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##pptrf, 4, ZEB_PPTRF, T, R)    \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##pptrs, 7, ZEB_PPTRS, T, R)    \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##sptrs, 8, ZEB_SPTRS, T, R)    \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##sytrs, 9, ZEB_SYTRS, T, R)    \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##tbtrs, 11, ZEB_TBTRS, T, R)   \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##tptrs, 9, ZEB_TPTRS, T, R)    \
  ZEB_FROM_LAPACK(zeb_lapack_ps_x, p##lange, 6, ZEB_LANGE, T, R) \
  ZEB_FROM_LAPACK(zeb_lapack_ps_x, p##lansy, 6, ZEB_LANSY, T, R)
// Adding a routine above exports it for every type, so it must exist in the library for real and
// complex numbers under the same stem.
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_ROUTINES)

#define ZEB_EXPORT_REAL_ROUTINES(p, T, R)                           \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##laed0, 12, ZEB_LAED0_REAL, T, R) \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##laed2, 17, ZEB_LAED2, T, R)      \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##laed3, 14, ZEB_LAED3, T, R)      \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##pttrs, 7, ZEB_PTTRS_REAL, T, R)  \
  ZEB_FROM_LAPACK(zeb_lapack_, p##gees, 15, ZEB_GEES, T, R)         \
  ZEB_FROM_LAPACK(zeb_lapack_, p##hseqr, 14, ZEB_HSEQR, T, R)       \
  ZEB_FROM_LAPACK(zeb_lapack_, p##orgtr, 8, ZEB_ORGTR, T, R)        \
  ZEB_FROM_LAPACK(zeb_lapack_, p##trevc, 14, ZEB_TREVC, T, R)       \
  ZEB_FROM_LAPACK(zeb_lapack_, p##trsen, 18, ZEB_TRSEN, T, R)       \
  ZEB_FROM_LAPACK(zeb_lapack_, p##lagtf, 9, ZEB_LAGTF, T, R)        \
  ZEB_FROM_LAPACK(zeb_lapack_, p##lagts, 10, ZEB_LAGTS, T, R)       \
  ZEB_FROM_LAPACK(zeb_lapack_, p##larnv, 4, ZEB_LARNV, T, R)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_REAL_ROUTINES)

#define ZEB_EXPORT_COMPLEX_ROUTINES(p, T, R)                           \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##gghrd, 14, ZEB_GGHRD, T, R)         \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##hetrs, 9, ZEB_SYTRS, T, R)          \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##hgeqz, 20, ZEB_HGEQZ, T, R)         \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##hptrs, 8, ZEB_SPTRS, T, R)          \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##laed0, 11, ZEB_LAED0_COMPLEX, T, R) \
  ZEB_FROM_LAPACK(zeb_lapack_x, p##pttrs, 8, ZEB_PTTRS_COMPLEX, T, R)  \
  ZEB_FROM_LAPACK(zeb_lapack_ps_x, p##lanhe, 6, ZEB_LANSY, T, R)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_COMPLEX_ROUTINES)
