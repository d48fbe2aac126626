/// Real products with an operand that is packed once and used many times.
///
///   double* packed = malloc(zeb_blas_dgemm_pack_get_size("A", &m, &n, &k));
///   zeb_blas_dgemm_pack("A", "N", &m, &n, &k, &alpha, a, &lda, packed);
///   zeb_blas_dgemm_compute("P", "N", &m, &n, &k, packed, &lda, b, &ldb, &beta, c, &ldc);
///
/// A packed buffer needs the alignment of its elements and must stay at its address. Any number of
/// threads may compute with it at once. If both operands are packed, their factors multiply.
/// On this core the packed product is no faster than gemm.
#pragma once

#include "zeb/types.h"

/// zeb_blas_?gemm_pack_get_size: the bytes that packing operand A or B (the identifier) of an
/// m x n x k product needs. Exported by the core.
#define ZEB_GEMM_PACK_GET_SIZE(name, T, R) \
  size_t name(const char* identifier, const int* m, const int* n, const int* k)
ZEB_DECLARE_REAL(ZEB_GEMM_PACK_GET_SIZE, zeb_blas_, gemm_pack_get_size)

/// zeb_blas_?gemm_pack: stores alpha op(src) in dest, as the m x k operand (identifier A) or the
/// k x n operand (identifier B) of products of these sizes. trans is N, T or C, and ld is the
/// leading dimension of src. Where alpha is 0, src is not read.
#define ZEB_GEMM_PACK(name, T, R)                                                                \
  void name(const char* identifier, const char* trans, const int* m, const int* n, const int* k, \
            const T* alpha, const T* src, const int* ld, T* dest)
ZEB_DECLARE_REAL(ZEB_GEMM_PACK, zeb_blas_, gemm_pack)

/// zeb_blas_?gemm_compute: C := op(A) op(B) + beta C. The option P says that an operand is a packed
/// buffer, whose leading dimension then has no meaning. Where beta is 0, C is not read.
#define ZEB_GEMM_COMPUTE(name, T, R)                                                          \
  void name(const char* transa, const char* transb, const int* m, const int* n, const int* k, \
            const T* a, const int* lda, const T* b, const int* ldb, const T* beta, T* c,      \
            const int* ldc)
ZEB_DECLARE_REAL(ZEB_GEMM_COMPUTE, zeb_blas_, gemm_compute)
