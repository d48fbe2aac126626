/// The core's CSR kernels, named as zeb_core/spblas/letters.hpp tells. M stands for the matrix that
/// the code of a kernel makes of the stored one, which is m x k.
///
/// Row i lies at the offsets from pntrb[i] - pntrb[0] up to pntre[i] - pntrb[0]. An untransposed
/// general product may meet columns beyond k. Where beta is 0 the output is not read.
///
/// A par kernel may go parallel, from 30,000 entries on: an untransposed general or triangular
/// product by rows, every other mm by rows or columns of its result, every sm by columns. Each
/// element of the result is summed in the same order on any number of threads. To share out few
/// columns of a row-major C, a transposing kernel asks for work memory of that size, and does
/// without if refused. A seq kernel stays on the calling thread.
#pragma once

#include "zeb_core/spblas/letters.hpp"

/// The four arrays of a CSR or BSR matrix.
#define ZEB_CSR_ARRAYS(T) const T *val, const int *indx, const int *pntrb, const int *pntre

/// mv: y := alpha M x + beta y. The range counts stored rows. Where these reach other rows of y (M
/// is transposed or mirrored), the call whose range begins at 1 applies beta to all of y.
#define ZEB_CSR_MV_OPERANDS(T) \
  const int *m, const int *k, const T *alpha, ZEB_CSR_ARRAYS(T), const T *x, T *y, const T *beta

/// mm: C := alpha M B + beta C, with n columns. The range counts columns; see `ranges_over_rows`.
#define ZEB_CSR_MM_OPERANDS(T)                                                             \
  const int *m, const int *n, const int *k, const T *alpha, ZEB_CSR_ARRAYS(T), const T *b, \
      const int *ldb, T *c, const int *ldc, const T *beta

/// sv: y := inv(M) y for type t, which ignores alpha; y := alpha inv(M) y for type d.
#define ZEB_CSR_SV_OPERANDS(T) const int *m, const T *alpha, ZEB_CSR_ARRAYS(T), T *y

/// sm: the same for the columns of C that the range counts. A `flag` other than 0 says that `indx`
/// has the other index base than the kernel's name.
#define ZEB_CSR_SM_OPERANDS(T)                                                         \
  const int *m, const int *n, const T *alpha, ZEB_CSR_ARRAYS(T), T *c, const int *ldc, \
      const int *flag

namespace zeb {

/// Whether the range of this mm kernel counts the rows of the matrix, not the columns of C.
constexpr bool ranges_over_rows(kernel_letters letters) {
  return letters.type == 'g' && letters.layout == 'c' && !letters.transposes();
}

}  // namespace zeb

// clang-format off
#define ZEB_CSR_COMMON_PRODUCT_CODES(p, ...)                                                \
  ZEB_CODE(ng__, p, __VA_ARGS__) ZEB_CODE(tg__, p, __VA_ARGS__)                             \
  ZEB_TRIANGLES(ns, p, __VA_ARGS__) ZEB_TRIANGLES(nt, p, __VA_ARGS__)                       \
  ZEB_IF_COMPLEX(p, ZEB_CODE(cg__, p, __VA_ARGS__) ZEB_TRIANGLES(cs, p, __VA_ARGS__)        \
                    ZEB_TRIANGLES(nh, p, __VA_ARGS__) ZEB_TRIANGLES(th, p, __VA_ARGS__))
/// The products that exist only in the layout of their index base.
#define ZEB_CSR_RARE_PRODUCT_CODES(p, ...)                                                  \
  ZEB_STRICT_TRIANGLES(na, p, __VA_ARGS__)                                                  \
  ZEB_IF_COMPLEX(p, ZEB_STRICT_TRIANGLES(ca, p, __VA_ARGS__)                                \
                    ZEB_CODE(sg__, p, __VA_ARGS__) ZEB_TRIANGLES(st, p, __VA_ARGS__))
#define ZEB_CSR_TRANSPOSED_TRIANGLE_CODES(p, ...)                                           \
  ZEB_TRIANGLES(tt, p, __VA_ARGS__) ZEB_IF_COMPLEX(p, ZEB_TRIANGLES(ct, p, __VA_ARGS__))
#define ZEB_CSR_DIAGONAL_PRODUCT_CODES(p, ...)                                              \
  ZEB_CODE(nd_n, p, __VA_ARGS__) ZEB_CODE(nd_u, p, __VA_ARGS__)                             \
  ZEB_IF_COMPLEX(p, ZEB_CODE(cd_n, p, __VA_ARGS__))
#define ZEB_CSR_SOLVE_CODES(p, ...)                                                         \
  ZEB_TRIANGLES(nt, p, __VA_ARGS__) ZEB_CSR_TRANSPOSED_TRIANGLE_CODES(p, __VA_ARGS__)       \
  ZEB_CODE(nd_n, p, __VA_ARGS__)                                                            \
  ZEB_IF_COMPLEX(p, ZEB_TRIANGLES(st, p, __VA_ARGS__) ZEB_CODE(cd_n, p, __VA_ARGS__))

#define ZEB_CSR_MV_PAR_KERNELS(X, p, T)                                               \
  ZEB_BOTH_BASES(ZEB_CSR_COMMON_PRODUCT_CODES, p, T, X, csr, mvout_par)               \
  ZEB_BOTH_BASES(ZEB_CSR_RARE_PRODUCT_CODES, p, T, X, csr, mvout_par)
#define ZEB_CSR_MV_SEQ_KERNELS(X, p, T)                                               \
  ZEB_BOTH_BASES(ZEB_CSR_TRANSPOSED_TRIANGLE_CODES, p, T, X, csr, mvout_seq)          \
  ZEB_BOTH_BASES(ZEB_CSR_DIAGONAL_PRODUCT_CODES, p, T, X, csr, mvout_seq)
#define ZEB_CSR_MM_PAR_KERNELS(X, p, T)                                               \
  ZEB_BOTH_BASES(ZEB_CSR_COMMON_PRODUCT_CODES, p, T, X, csr, mmout_par)               \
  ZEB_BOTH_BASES(ZEB_CSR_RARE_PRODUCT_CODES, p, T, X, csr, mmout_par)                 \
  ZEB_BOTH_BASES(ZEB_CSR_TRANSPOSED_TRIANGLE_CODES, p, T, X, csr, mmout_par)          \
  ZEB_CROSSED_LAYOUTS(ZEB_CSR_COMMON_PRODUCT_CODES, p, T, X, csr, mmout_par)          \
  ZEB_CROSSED_LAYOUTS(ZEB_CSR_TRANSPOSED_TRIANGLE_CODES, p, T, X, csr, mmout_par)
#define ZEB_CSR_MM_SEQ_KERNELS(X, p, T)                                               \
  ZEB_BOTH_BASES(ZEB_CSR_DIAGONAL_PRODUCT_CODES, p, T, X, csr, mmout_seq)             \
  ZEB_CROSSED_LAYOUTS(ZEB_CSR_DIAGONAL_PRODUCT_CODES, p, T, X, csr, mmout_seq)
#define ZEB_CSR_SV_SEQ_KERNELS(X, p, T) ZEB_BOTH_BASES(ZEB_CSR_SOLVE_CODES, p, T, X, csr, svout_seq)
#define ZEB_CSR_SM_PAR_KERNELS(X, p, T) ZEB_BOTH_BASES(ZEB_CSR_SOLVE_CODES, p, T, X, csr, smout_par)

#define ZEB_CSR_MV_PAR(name, letters, T) ZEB_DECLARE(void name(ZEB_RANGE, ZEB_CSR_MV_OPERANDS(T)))
#define ZEB_CSR_MV_SEQ(name, letters, T) ZEB_DECLARE(void name(ZEB_CSR_MV_OPERANDS(T)))
#define ZEB_CSR_MM_PAR(name, letters, T) ZEB_DECLARE(void name(ZEB_RANGE, ZEB_CSR_MM_OPERANDS(T)))
#define ZEB_CSR_MM_SEQ(name, letters, T) ZEB_DECLARE(void name(ZEB_CSR_MM_OPERANDS(T)))
#define ZEB_CSR_SV_SEQ(name, letters, T) ZEB_DECLARE(void name(ZEB_CSR_SV_OPERANDS(T)))
#define ZEB_CSR_SM_PAR(name, letters, T) ZEB_DECLARE(void name(ZEB_RANGE, ZEB_CSR_SM_OPERANDS(T)))

ZEB_EACH_KERNEL(ZEB_CSR_MV_PAR_KERNELS, ZEB_CSR_MV_PAR)
ZEB_EACH_KERNEL(ZEB_CSR_MV_SEQ_KERNELS, ZEB_CSR_MV_SEQ)
ZEB_EACH_KERNEL(ZEB_CSR_MM_PAR_KERNELS, ZEB_CSR_MM_PAR)
ZEB_EACH_KERNEL(ZEB_CSR_MM_SEQ_KERNELS, ZEB_CSR_MM_SEQ)
ZEB_EACH_KERNEL(ZEB_CSR_SV_SEQ_KERNELS, ZEB_CSR_SV_SEQ)
ZEB_EACH_KERNEL(ZEB_CSR_SM_PAR_KERNELS, ZEB_CSR_SM_PAR)
// clang-format on
