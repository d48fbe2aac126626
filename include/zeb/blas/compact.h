/// Many small matrices of one size, interleaved so that one vector instruction works on several.
///
/// A pack holds w matrices. It is stored like one matrix, in either layout and with a leading
/// dimension, whose every element is w numbers side by side (complex: w real parts, then w
/// imaginary parts). Packs follow each other without a gap, and the last one is always whole: nm
/// column-major matrices take ld * columns * w * ceil(nm / w) numbers of their type. The width w is
/// the size of the format's register in reals, and 1 for any other value of `format`.
///
/// These routines run on the calling thread and take their arguments by value, except for the
/// complex scalars. The product pays up to an order of about 32; at 64 it takes two or three times
/// as long as gemm.
#pragma once

#include "zeb/types.h"

enum zeb_compact_format { ZEB_COMPACT_128_BITS = 181, ZEB_COMPACT_256_BITS, ZEB_COMPACT_512_BITS };

/// The options, numbered as in the C interface of the BLAS.
enum zeb_layout { ZEB_ROW_MAJOR = 101, ZEB_COLUMN_MAJOR };
enum zeb_transpose { ZEB_NO_TRANSPOSE = 111, ZEB_TRANSPOSE, ZEB_CONJUGATE_TRANSPOSE };
enum zeb_uplo { ZEB_UPPER = 121, ZEB_LOWER };
enum zeb_diag { ZEB_NON_UNIT = 131, ZEB_UNIT };
enum zeb_side { ZEB_LEFT = 141, ZEB_RIGHT };

/// The format that is fastest on this processor. Every format works on every processor.
ZEB_DECLARE(int zeb_blas_get_format_compact(void))

/// zeb_blas_?gepack_compact: interleaves the nm matrices a[0], a[1], ... into `ap`. Spare places in
/// the last pack get copies of the last matrix.
#define ZEB_GEPACK_COMPACT(name, T, R)                                                      \
  void name(int layout, int rows, int columns, const T* const* a, int lda, R* ap, int ldap, \
            int format, int nm)
ZEB_DECLARE_ALL(ZEB_GEPACK_COMPACT, zeb_blas_, gepack_compact)

/// zeb_blas_?geunpack_compact: copies the nm matrices of `ap` back to a[0], a[1], ...
#define ZEB_GEUNPACK_COMPACT(name, T, R)                                                    \
  void name(int layout, int rows, int columns, T* const* a, int lda, const R* ap, int ldap, \
            int format, int nm)
ZEB_DECLARE_ALL(ZEB_GEUNPACK_COMPACT, zeb_blas_, geunpack_compact)

/// zeb_blas_?gemm_compact: ?gemm for each of nm triples of matrices.
#define ZEB_GEMM_COMPACT_WITH(name, Scalar, R)                                                 \
  void name(int layout, int transa, int transb, int m, int n, int k, Scalar alpha, const R* a, \
            int lda, const R* b, int ldb, Scalar beta, R* c, int ldc, int format, int nm)
#define ZEB_GEMM_COMPACT(name, T, R) ZEB_GEMM_COMPACT_WITH(name, T, R)
#define ZEB_COMPLEX_GEMM_COMPACT(name, T, R) ZEB_GEMM_COMPACT_WITH(name, const T*, R)
ZEB_DECLARE_REAL(ZEB_GEMM_COMPACT, zeb_blas_, gemm_compact)
ZEB_DECLARE_COMPLEX(ZEB_COMPLEX_GEMM_COMPACT, zeb_blas_, gemm_compact)

/// zeb_blas_?trsm_compact: ?trsm for each of nm pairs of matrices.
#define ZEB_TRSM_COMPACT_WITH(name, Scalar, R)                                                \
  void name(int layout, int side, int uplo, int transa, int diag, int m, int n, Scalar alpha, \
            const R* a, int lda, R* b, int ldb, int format, int nm)
#define ZEB_TRSM_COMPACT(name, T, R) ZEB_TRSM_COMPACT_WITH(name, T, R)
#define ZEB_COMPLEX_TRSM_COMPACT(name, T, R) ZEB_TRSM_COMPACT_WITH(name, const T*, R)
ZEB_DECLARE_REAL(ZEB_TRSM_COMPACT, zeb_blas_, trsm_compact)
ZEB_DECLARE_COMPLEX(ZEB_COMPLEX_TRSM_COMPACT, zeb_blas_, trsm_compact)
