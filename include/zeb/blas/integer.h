/// Products of 8-bit or 16-bit integer matrices, with a result of 32 bits:
///
///   C := alpha (op(A) + ao) (op(B) + bo) + beta C + co
///
///   family      A, ao, bo   B
///   s16s16s32   int16_t     int16_t
///   s8u8s32     int8_t      uint8_t
///
/// The option offsetc says what co holds: F one value, C one for each row of C (a column vector), R
/// one for each column. With any other letter nothing is added. Where beta is 0, C is not read.
///
/// The product of the two matrices is summed modulo 2^32. The rest is done in double precision,
/// rounded half away from zero, and saturated. One case does not saturate: with alpha = beta = 1,
/// offsetc F and ao = bo = co = 0, the product is added to C modulo 2^32.
///
/// No memory is allocated; instead a call takes up to about 270 KB of stack.
#pragma once

#include "zeb/blas/packed.h"
#include "zeb/types.h"

/// Declares the members `prefix family name` of both families, given SIGNATURE(name, A, B).
#define ZEB_DECLARE_INTEGER(SIGNATURE, prefix, name)                \
  ZEB_DECLARE(SIGNATURE(prefix##s16s16s32##name, int16_t, int16_t)) \
  ZEB_DECLARE(SIGNATURE(prefix##s8u8s32##name, int8_t, uint8_t))

/// zeb_blas_gemm_s16s16s32, zeb_blas_gemm_s8u8s32: the product above, with C m x n and k the inner
/// dimension. Their twins that end in _compute also take the option P for a packed operand.
#define ZEB_INTEGER_GEMM(name, A, B)                                                             \
  void name(const char* transa, const char* transb, const char* offsetc, const int* m,           \
            const int* n, const int* k, const float* alpha, const A* a, const int* lda,          \
            const A* ao, const B* b, const int* ldb, const A* bo, const float* beta, int32_t* c, \
            const int* ldc, const int32_t* co)
ZEB_DECLARE_INTEGER(ZEB_INTEGER_GEMM, zeb_blas_gemm_, )
ZEB_DECLARE_INTEGER(ZEB_INTEGER_GEMM, zeb_blas_gemm_, _compute)

/// zeb_blas_gemm_s16s16s32_pack_get_size, zeb_blas_gemm_s8u8s32_pack_get_size: the bytes that the
/// pack needs. Exported by the core.
ZEB_DECLARE_INTEGER(ZEB_GEMM_PACK_GET_SIZE, zeb_blas_gemm_, _pack_get_size)

/// zeb_blas_gemm_s16s16s32_pack, zeb_blas_gemm_s8u8s32_pack: as zeb_blas_?gemm_pack, without a
/// factor. src has the element type of the operand that the identifier names.
#define ZEB_INTEGER_GEMM_PACK(name, A, B)                                                        \
  void name(const char* identifier, const char* trans, const int* m, const int* n, const int* k, \
            const void* src, const int* ld, void* dest)
ZEB_DECLARE_INTEGER(ZEB_INTEGER_GEMM_PACK, zeb_blas_gemm_, _pack)
