/// The core's COO kernels, named as zeb_core/spblas/letters.hpp tells. M stands for the matrix that
/// the code of a kernel makes of the stored one, which is m x k. None transposes: a caller
/// exchanges the index arrays. All stay on the calling thread.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb_core/spblas/letters.hpp"

#define ZEB_COO_ARRAYS(T) const T *val, const int *rowind, const int *colind, const int *nnz

/// mv: y += alpha M x. The range counts entries; the one that begins at 1 takes a unit diagonal.
/// sv: y := inv(M) y; alpha and x are ignored.
#define ZEB_COO_VECTOR_OPERANDS(T) \
  const int *m, const int *k, const T *alpha, ZEB_COO_ARRAYS(T), const T *x, T *y

/// mm: C := alpha M B + beta C for the columns that the range counts.
#define ZEB_COO_MM_OPERANDS(T)                                                                     \
  const int *m, const int *k, const T *alpha, ZEB_COO_ARRAYS(T), const T *b, const int *ldb, T *c, \
      const int *ldc, const T *beta

/// sm: C := inv(M) C for the columns that the range counts; alpha is ignored.
#define ZEB_COO_SM_OPERANDS(T) \
  const int *m, const int *k, const T *alpha, ZEB_COO_ARRAYS(T), T *c, const int *ldc

/// zeb_spblas_?coo1ng__c__mmout_par: the general one-based product for small column-major operands,
/// computed by rows. Both buffers hold max(m, k) elements for each column of the range, and `sums`
/// arrives cleared. It leaves alpha M B in `product`, column-major with that leading dimension, and
/// does not touch C.
#define ZEB_COO_BUFFERED_MM(name, T, R)                                                           \
  void name(ZEB_RANGE, const int* m, const int* k, const T* alpha, ZEB_COO_ARRAYS(T), const T* b, \
            const int* ldb, T* c, const int* ldc, T* product, T* sums)
ZEB_DECLARE_ALL(ZEB_COO_BUFFERED_MM, zeb_spblas_, coo1ng__c__mmout_par)

namespace zeb::core {
inline constexpr overloads<ZEB_ALL(zeb_spblas_, coo1ng__c__mmout_par)> coo_buffered_mm;
}

// clang-format off
#define ZEB_COO_PRODUCT_CODES(p, ...)                                                       \
  ZEB_CODE(ng__, p, __VA_ARGS__) ZEB_TRIANGLES(ns, p, __VA_ARGS__)                          \
  ZEB_TRIANGLES(nt, p, __VA_ARGS__) ZEB_STRICT_TRIANGLES(na, p, __VA_ARGS__)                \
  ZEB_IF_COMPLEX(p, ZEB_TRIANGLES(nh, p, __VA_ARGS__) ZEB_CODE(sg__, p, __VA_ARGS__)        \
                    ZEB_TRIANGLES(ss, p, __VA_ARGS__) ZEB_TRIANGLES(st, p, __VA_ARGS__)     \
                    ZEB_STRICT_TRIANGLES(sa, p, __VA_ARGS__))
#define ZEB_COO_DIAGONAL_PRODUCT_CODES(p, ...)                                              \
  ZEB_CODE(nd_n, p, __VA_ARGS__) ZEB_CODE(nd_u, p, __VA_ARGS__)                             \
  ZEB_IF_COMPLEX(p, ZEB_CODE(sd_n, p, __VA_ARGS__))
#define ZEB_COO_SOLVE_CODES(p, ...)                                                         \
  ZEB_TRIANGLES(nt, p, __VA_ARGS__) ZEB_CODE(nd_n, p, __VA_ARGS__)                          \
  ZEB_IF_COMPLEX(p, ZEB_TRIANGLES(st, p, __VA_ARGS__) ZEB_CODE(sd_n, p, __VA_ARGS__))

#define ZEB_COO_MV_PAR_KERNELS(X, p, T)                                       \
  ZEB_BOTH_BASES(ZEB_COO_PRODUCT_CODES, p, T, X, coo, mvout_par)
#define ZEB_COO_MV_SEQ_KERNELS(X, p, T)                                       \
  ZEB_BOTH_BASES(ZEB_COO_DIAGONAL_PRODUCT_CODES, p, T, X, coo, mvout_seq)
#define ZEB_COO_MM_PAR_KERNELS(X, p, T)                                       \
  ZEB_BOTH_BASES(ZEB_COO_PRODUCT_CODES, p, T, X, coo, mmout_par)              \
  ZEB_BOTH_BASES(ZEB_COO_DIAGONAL_PRODUCT_CODES, p, T, X, coo, mmout_par)
#define ZEB_COO_SV_SEQ_KERNELS(X, p, T) ZEB_BOTH_BASES(ZEB_COO_SOLVE_CODES, p, T, X, coo, svout_seq)
#define ZEB_COO_SM_PAR_KERNELS(X, p, T) ZEB_BOTH_BASES(ZEB_COO_SOLVE_CODES, p, T, X, coo, smout_par)

#define ZEB_COO_MV_PAR(name, letters, T) \
  ZEB_DECLARE(void name(ZEB_RANGE, ZEB_COO_VECTOR_OPERANDS(T)))
#define ZEB_COO_SEQ(name, letters, T) ZEB_DECLARE(void name(ZEB_COO_VECTOR_OPERANDS(T)))
#define ZEB_COO_MM_PAR(name, letters, T) ZEB_DECLARE(void name(ZEB_RANGE, ZEB_COO_MM_OPERANDS(T)))
#define ZEB_COO_SM_PAR(name, letters, T) ZEB_DECLARE(void name(ZEB_RANGE, ZEB_COO_SM_OPERANDS(T)))

ZEB_EACH_KERNEL(ZEB_COO_MV_PAR_KERNELS, ZEB_COO_MV_PAR)
ZEB_EACH_KERNEL(ZEB_COO_MV_SEQ_KERNELS, ZEB_COO_SEQ)
ZEB_EACH_KERNEL(ZEB_COO_MM_PAR_KERNELS, ZEB_COO_MM_PAR)
ZEB_EACH_KERNEL(ZEB_COO_SV_SEQ_KERNELS, ZEB_COO_SEQ)
ZEB_EACH_KERNEL(ZEB_COO_SM_PAR_KERNELS, ZEB_COO_SM_PAR)
// clang-format on
