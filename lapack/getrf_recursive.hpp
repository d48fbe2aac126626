/// LU factorization with partial pivoting for the largest matrices.
#pragma once

namespace zeb::lapack {

/// In place of a block size: the call is not nested and chooses its own.
inline constexpr int top_level = -1;

/// As zeb_lapack_?getrf. Returns 1 if a panel kernel failed in a parallel factorization, else 0.
template <class T>
int getrf_recursive(int m, int n, T* a, int lda, int* ipiv, int* info, int nb);

}  // namespace zeb::lapack
