/// The product for a panel that many updates multiply by: packed once, behind a handle.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/types.h"

namespace zeb::core {

/// What a call of zeb_blas_x?gemm_internal does.
enum pack_op : int {
  pack_create,    ///< Makes a handle for panels of up to m x k; non-zero if memory is refused.
  pack_panel,     ///< Packs the m x k panel A. Earlier panels stay until they are retired.
  pack_multiply,  ///< As gemm; A is a packed panel, or some of its rows, by its old address.
  pack_retire,    ///< Ends the use of the packed panel A.
  pack_destroy,   ///< Frees the handle with whatever it still holds.
};

}  // namespace zeb::core

/// zeb_blas_x?gemm_internal: gemm's arguments, with neither operand transposed, then the operation
/// and the handle. Any threads may pack, multiply and retire at the same time.
#define ZEB_GEMM_INTERNAL(name, T, R)                                                             \
  int name(const char* transa, const char* transb, const int* m, const int* n, const int* k,      \
           const T* alpha, const T* a, const int* lda, const T* b, const int* ldb, const T* beta, \
           T* c, const int* ldc, const zeb::core::pack_op* operation, void** handle)
ZEB_DECLARE_ALL(ZEB_GEMM_INTERNAL, zeb_blas_x, gemm_internal)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_blas_x, gemm_internal)> gemm_internal;

}  // namespace zeb::core
