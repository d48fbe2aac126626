/// The largest or smallest eigenvalues of a real symmetric matrix or pencil, and the largest or
/// smallest singular values, of CSR and BSR handles.
///
///   int parameters[ZEB_SPARSE_EV_WORDS], k;
///   zeb_sparse_ev_recommended(0, parameters);
///   zeb_sparse_d_ev_i4("S", parameters, a, descr, k0, &k, values, vectors, residuals);
///
/// `which` is "L" for the largest values or "S" for the smallest, in upper case; signs count, so -9
/// is smaller than 1. k0 values are wanted. k come back in ascending order in `e`, each with its
/// residual in `res` and its vector in `x`, one vector after another; these arrays need room for
/// k0. A call sets hints on A and optimizes it, which may copy its values: changed values need a
/// new handle.
///
/// The descriptor is SYMMETRIC with the stored triangle, or GENERAL if both are stored. Symmetry is
/// not checked, except by Krylov-Schur for the A of a pencil, where the rounding of single
/// precision passes. For eigenvalues the contour method reads only the upper triangle of a GENERAL
/// matrix. A large `res` tells if the lower one differs.
///
/// There are two methods, and neither shifts and inverts, so both are slow at the small end of an
/// ill-conditioned matrix. For the smallest values of a positive definite A, or of a pencil (A, B),
/// as the lowest modes of a mesh, ask gv for the largest e of (I, A) or (B, A): lambda = 1 / e, and
/// A is factorized once. If A is singular, as the stiffness of a free body, put A + s B in its
/// place, and lambda = 1 / e - s. Take about a hundredth of the lowest lambda above 0 as s: a much
/// smaller one costs digits.
///
/// - Krylov-Schur returns k0 values, also when it reaches the iteration limit: the status is then
///   still OK, so read `res`. A multiple eigenvalue, as a square grid has them, comes with all its
///   copies. They take further searches, which the limit may end before a copy shows, and no
///   residual tells that. A residual is an estimate or the largest element of A x - lambda B x over
///   the length of B x, with vectors always the latter; either is divided by |lambda|. It also
///   passes if only the rounding of the largest values is left, so read `res` for the small ones.
/// - The contour method places an interval at the wanted end and finds all values in it, so k may
///   be below k0: asked for nearly all values, it may leave out a few at the other end. It suits
///   many values. For a few that lie close together, measured by the whole spectrum, it may give
///   FAILED and print a line to standard error: take Krylov-Schur. A residual is |A x - lambda B x|
///   / |B x|, divided by the larger end of the interval. `x` may be null.
///
/// For 1000 values or more, the automatic choice is usually the contour method. Set Krylov-Schur
/// for singular values, for the e of (I, A) or (B, A) as above, and for a covariance matrix: the
/// contour method may run for minutes there, and may fail.
#pragma once

#include "zeb/sparse/codes.h"

/// The words of the parameter array, counted from 0. Krylov-Schur reads those marked K.
enum sparse_ev_params {
  /// With t, a residual passes below 10^(1 - t). There is no default: 0 accepts residuals below 10.
  ZEB_SPARSE_EV_TOLERANCE = 1,
  /// A zeb_sparse_ev_method.
  ZEB_SPARSE_EV_METHOD = 2,
  /// K. The columns of the basis; 0 chooses about 2 k0. A short one may miss copies of multiple
  /// values, and below k0 + 3 it may never converge. Up to order 2000, 0 also allows a basis of
  /// the whole space, once restarts have cost more than that, or after 9999 of them, but for a
  /// pencil whose A is not symmetric. It needs 260 MB at most; if they are refused, the restarts
  /// go on.
  ZEB_SPARSE_EV_BASIS = 3,
  /// The most restarts, or loops of the contour method. A call replaces 0 by 10000 or by 60.
  ZEB_SPARSE_EV_ITERATIONS = 4,
  /// The terms of the polynomial that stands in for the contour with singular values; 0: 1024.
  ZEB_SPARSE_EV_FILTER_TERMS = 5,
  /// K. 0 or 1: whether vectors are wanted. With 0 their array may be null.
  ZEB_SPARSE_EV_VECTORS = 6,
  /// K, and singular values. Not 0: residuals are not divided, which a zero eigenvalue needs.
  ZEB_SPARSE_EV_ABSOLUTE = 7,
  /// K. 0 or 1: whether every iteration forms the true residuals.
  ZEB_SPARSE_EV_CHECK_ALWAYS = 8,
  /// The length of the array.
  ZEB_SPARSE_EV_WORDS = 9
};

enum zeb_sparse_ev_method {
  /// The contour method from 1000 values on, if they are half a percent of all or more.
  ZEB_SPARSE_EV_AUTOMATIC = 0,
  ZEB_SPARSE_EV_KRYLOV_SCHUR = 1,
  ZEB_SPARSE_EV_CONTOUR = 2
};

/// Clears the parameters, asks for vectors, and sets the tolerance to 9, or to 5 if `single` is not
/// 0. Returns a status.
ZEB_DECLARE(int zeb_sparse_ev_recommended(int single, int* parameters))

/// zeb_sparse_?_ev_i4: A x = lambda x, with orthonormal vectors. For the contour method A must be
/// GENERAL, or SYMMETRIC and NON_UNIT with the fill LOWER or UPPER.
#define ZEB_SPARSE_EV(name, T, R)                                                                  \
  int name(const char* which, int* parameters, sparse_matrix_handle* a, sparse_matrix_descr descr, \
           int k0, int* k, T* e, T* x, T* res)
ZEB_DECLARE_REAL(ZEB_SPARSE_EV, zeb_sparse_, _ev_i4)

/// zeb_sparse_?_gv_i4: A x = lambda B x, with a symmetric positive definite B of A's format, base
/// and descriptor, which must be as for the contour method. UNSUPPORTED if B cannot be factorized.
/// The vectors are B-orthonormal. A value may be off by its residual times the square root of B's
/// condition, which an uneven diagonal makes large.
///
/// Krylov-Schur gives FAILED if a wanted value is complex, as it may be if B is not definite or A
/// not symmetric, or if it still seems so at the iteration limit. It finds the real values of such
/// an A, but not all their copies. Who holds nodes by clearing their rows must clear their columns
/// too: in B always, and in A for the contour method, which the automatic choice may be.
#define ZEB_SPARSE_GV(name, T, R)                                                             \
  int name(const char* which, int* parameters, sparse_matrix_handle* a,                       \
           sparse_matrix_descr descr_a, sparse_matrix_handle* b, sparse_matrix_descr descr_b, \
           int k0, int* k, T* e, T* x, T* res)
ZEB_DECLARE_REAL(ZEB_SPARSE_GV, zeb_sparse_, _gv_i4)

/// zeb_sparse_?_svd_i4: singular values, with the left vectors in `xl` if `which_vectors` is "L",
/// or the right ones in `xr` if it is "R", in upper case too; the other array may be null. A left
/// vector u has an element for each row, a right one v for each column, and A v = sigma u gives one
/// from the other. They are found as the eigenpairs of A A^T or A^T A, whose residuals `res` holds,
/// so their squares must lie well within the range of the precision.
///
/// There are as many values as the shorter side is long; Krylov-Schur gives INVALID for a larger
/// k0. The smallest ones are always those of the shorter side. The longer side's vectors follow
/// from them, and then a value whose square cannot be told from 0 gives FAILED. Values far below
/// the largest are as exact as the rounding of A allows, if all are asked for or there are at most
/// 28, and if a vector of the longer side for each takes less than 1 GB in all. Otherwise, and with
/// "L" for the longer side, others may be mixed into them, which a large `res` tells, and a square
/// that rounding has brought below -0.001 gives FAILED. If the smallest ones take long or keep a
/// large `res`, ask gv for the largest e of (I, A^T A), or of (I, A A^T) if A is wide: sigma = 1 /
/// sqrt(e). syrk makes the upper triangle of either product.
#define ZEB_SPARSE_SVD(name, T, R)                                                                 \
  int name(const char* which, const char* which_vectors, int* parameters, sparse_matrix_handle* a, \
           sparse_matrix_descr descr, int k0, int* k, T* e, T* xl, T* xr, T* res)
ZEB_DECLARE_REAL(ZEB_SPARSE_SVD, zeb_sparse_, _svd_i4)
