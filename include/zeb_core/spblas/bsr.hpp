/// The core's BSR kernels. A has m block rows of lb x lb blocks; block row i lies at the block
/// offsets from pntrb[i] - pntrb[0] up to pntre[i] - pntrb[0]. All stay on the calling thread.
///
/// A kernel with `cspblas` or the base 0 in its name is zero-based, and its blocks and dense
/// operands are row-major; the others are one-based and column-major. A `flag` other than 0 says
/// that `indx` has the other index base. Dense operands are always stepped through by their leading
/// dimension, so a row-major vector has one of 1.
///
/// A triangle cuts through the diagonal blocks; `lower` and `nonunit` are 0 or not.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb_core/spblas/csr.hpp"

/// The products: C += alpha M B, with `count` columns. Of the one-based ones only the general
/// product does so; the others treat one column whatever `count` says.
#define ZEB_BSR_PRODUCT_OPERANDS(T)                                                             \
  const int *m, const int *count, const int *lb, const T *alpha, ZEB_CSR_ARRAYS(T), const T *b, \
      const int *ldb, T *c, const int *ldc, const int *flag

/// zeb_spblas_?bsrmmgen: M is A for an `option` of 1, its transpose for 0, its conjugate transpose
/// for 2.
/// zeb_spblas_?bsrmmskew: M is antisymmetric, and `option` is `lower`.
/// zeb_spblas_?bsrmmdiag: M is made of the whole diagonal blocks, or the identity if `option` is 0.
/// `whole_blocks` plus an option of ?bsrmmgen applies that operation to them.
#define ZEB_BSRMMGEN(name, T, R) void name(const int* option, ZEB_BSR_PRODUCT_OPERANDS(T))
ZEB_DECLARE_ALL(ZEB_BSRMMGEN, zeb_spblas_, bsrmmgen)
ZEB_DECLARE_ALL(ZEB_BSRMMGEN, zeb_spblas_cspblas_, bsrmmgen)
ZEB_DECLARE_ALL(ZEB_BSRMMGEN, zeb_spblas_, bsrmmskew)
ZEB_DECLARE_ALL(ZEB_BSRMMGEN, zeb_spblas_cspblas_, bsrmmskew)
ZEB_DECLARE_ALL(ZEB_BSRMMGEN, zeb_spblas_, bsrmmdiag)
ZEB_DECLARE_ALL(ZEB_BSRMMGEN, zeb_spblas_cspblas_, bsrmmdiag)

/// zeb_spblas_?bsrmmtr: M is a triangle, with a stored or unit diagonal or `without_diagonal`;
/// `mode` is the option of ?bsrmmgen. With `whole_blocks` added it is a triangle of blocks, whose
/// diagonal blocks are whole, identities or left out.
/// zeb_spblas_?bsrmmsym, ?bsrmmher: M is symmetric or Hermitian, and conjugated unless `mode` is 0.
/// These two leave a unit diagonal out, for the caller to add. Like ?bsrmmskew, they ignore blocks
/// beyond the first m block columns.
#define ZEB_BSRMMTR(name, T, R) \
  void name(const int* mode, const int* lower, const int* nonunit, ZEB_BSR_PRODUCT_OPERANDS(T))
ZEB_DECLARE_ALL(ZEB_BSRMMTR, zeb_spblas_, bsrmmtr)
ZEB_DECLARE_ALL(ZEB_BSRMMTR, zeb_spblas_cspblas_, bsrmmtr)
ZEB_DECLARE_ALL(ZEB_BSRMMTR, zeb_spblas_, bsrmmsym)
ZEB_DECLARE_ALL(ZEB_BSRMMTR, zeb_spblas_cspblas_, bsrmmsym)
ZEB_DECLARE_COMPLEX(ZEB_BSRMMTR, zeb_spblas_, bsrmmher)
ZEB_DECLARE_COMPLEX(ZEB_BSRMMTR, zeb_spblas_cspblas_, bsrmmher)

/// The solves: C := inv(M) C, with `count` columns.
#define ZEB_BSR_SOLVE_OPERANDS(T)                                                         \
  const int *m, const int *count, const int *lb, ZEB_CSR_ARRAYS(T), T *c, const int *ldc, \
      const int *flag

/// zeb_spblas_?bsr_gauss: M is a triangle of A. zeb_spblas_?bsc_gauss: one of its transpose.
#define ZEB_BSR_GAUSS(name, T, R) \
  void name(const int* lower, const int* nonunit, ZEB_BSR_SOLVE_OPERANDS(T))
ZEB_DECLARE_ALL(ZEB_BSR_GAUSS, zeb_spblas_, bsr_gauss)
ZEB_DECLARE_ALL(ZEB_BSR_GAUSS, zeb_spblas_, bsr_cspblas_gauss)
ZEB_DECLARE_ALL(ZEB_BSR_GAUSS, zeb_spblas_, bsc_gauss)
ZEB_DECLARE_ALL(ZEB_BSR_GAUSS, zeb_spblas_, bsc_cspblas_gauss)

/// zeb_spblas_?bsr_invdiag: M is made of the whole diagonal blocks. The one-based kernel treats one
/// column whatever `count` says. It eliminates in a copy of each block, which beyond 64 KiB needs
/// work memory; if that is refused, the kernel warns and leaves NaN.
#define ZEB_BSR_INVDIAG(name, T, R) void name(ZEB_BSR_SOLVE_OPERANDS(T))
ZEB_DECLARE_ALL(ZEB_BSR_INVDIAG, zeb_spblas_, bsr_invdiag)
ZEB_DECLARE_ALL(ZEB_BSR_INVDIAG, zeb_spblas_, bsr_cspblas_invdiag)

/// The kernels named by letters (zeb_core/spblas/letters.hpp); their range counts block rows.
/// gemv: y := alpha A x + beta y, where a beta of 0 does not read y. mv: y += alpha M x.
#define ZEB_BSR_GEMV_OPERANDS(T) \
  const int *m, const int *lb, const T *alpha, ZEB_CSR_ARRAYS(T), const T *x, const T *beta, T *y
#define ZEB_BSR_MV_OPERANDS(T) \
  const int *m, const int *lb, const T *alpha, ZEB_CSR_ARRAYS(T), const T *x, T *y

// clang-format off
#define ZEB_BSR_GEMV_CODES(...) ZEB_CODE(ng__, __VA_ARGS__)
#define ZEB_BSR_MV_CODES(...) ZEB_CODE(nsln, __VA_ARGS__) ZEB_CODE(nsun, __VA_ARGS__)

#define ZEB_BSR_GEMV_PAR_KERNELS(X, p, T) \
  ZEB_BOTH_BASES(ZEB_BSR_GEMV_CODES, p, T, X, bsr, gemvout_par)
#define ZEB_BSR_MV_PAR_KERNELS(X, p, T) ZEB_BOTH_BASES(ZEB_BSR_MV_CODES, p, T, X, bsr, mvout_par)

#define ZEB_BSR_GEMV_PAR(name, letters, T) \
  ZEB_DECLARE(void name(ZEB_RANGE, ZEB_BSR_GEMV_OPERANDS(T)))
#define ZEB_BSR_MV_PAR(name, letters, T) ZEB_DECLARE(void name(ZEB_RANGE, ZEB_BSR_MV_OPERANDS(T)))

ZEB_EACH_KERNEL(ZEB_BSR_GEMV_PAR_KERNELS, ZEB_BSR_GEMV_PAR)
ZEB_EACH_KERNEL(ZEB_BSR_MV_PAR_KERNELS, ZEB_BSR_MV_PAR)
// clang-format on

namespace zeb::core {

/// The `nonunit` that makes ?bsrmmtr leave the diagonal out.
inline constexpr int without_diagonal = -1;
/// Added to a mode of ?bsrmmtr or ?bsrmmdiag.
inline constexpr int whole_blocks = 4;

inline constexpr overloads<ZEB_ALL(zeb_spblas_, bsrmmgen)> bsrmmgen;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, bsrmmskew)> bsrmmskew;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, bsrmmdiag)> bsrmmdiag;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, bsrmmtr)> bsrmmtr;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, bsrmmsym)> bsrmmsym;
inline constexpr overloads<ZEB_REAL(zeb_spblas_, bsrmmsym), ZEB_COMPLEX(zeb_spblas_, bsrmmher)>
    bsrmmher;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, bsr_gauss)> bsr_gauss;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, bsc_gauss)> bsc_gauss;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, bsr_invdiag)> bsr_invdiag;

inline constexpr overloads<ZEB_ALL(zeb_spblas_cspblas_, bsrmmgen)> cspblas_bsrmmgen;
inline constexpr overloads<ZEB_ALL(zeb_spblas_cspblas_, bsrmmskew)> cspblas_bsrmmskew;
inline constexpr overloads<ZEB_ALL(zeb_spblas_cspblas_, bsrmmdiag)> cspblas_bsrmmdiag;
inline constexpr overloads<ZEB_ALL(zeb_spblas_cspblas_, bsrmmtr)> cspblas_bsrmmtr;
inline constexpr overloads<ZEB_ALL(zeb_spblas_cspblas_, bsrmmsym)> cspblas_bsrmmsym;
inline constexpr overloads<ZEB_REAL(zeb_spblas_cspblas_, bsrmmsym),
                           ZEB_COMPLEX(zeb_spblas_cspblas_, bsrmmher)>
    cspblas_bsrmmher;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, bsr_cspblas_gauss)> bsr_cspblas_gauss;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, bsc_cspblas_gauss)> bsc_cspblas_gauss;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, bsr_cspblas_invdiag)> bsr_cspblas_invdiag;

}  // namespace zeb::core
