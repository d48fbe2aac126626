/// The core's own loops for blocks on which OpenBLAS spends more time packing than computing.
/// All sizes are at least 1, options are valid and in upper case, and alpha is not 0.
#pragma once

namespace zeb::core {

/// The largest inner dimension, or order of a triangle, that the loops can hold on the stack.
constexpr int small_depth_limit = 128;

template <class T>
struct small_blocks {
  /// The part of C that `shape` names (U, L, or A for all) := alpha op(A) op(B) + beta C.
  static void multiply(char shape, char transa, char transb, int m, int n, int k, T alpha,
                       const T* a, int lda, const T* b, int ldb, T beta, T* c, int ldc);

  /// trsm if `inverse`, else trmm.
  static void apply_triangle(bool inverse, char side, char uplo, char transa, char diag, int m,
                             int n, T alpha, const T* a, int lda, T* b, int ldb);
};

}  // namespace zeb::core
