/// The small eigenproblem of a Krylov-Schur iteration. All matrices are m x m without gaps. The
/// solvers leave the Ritz values on the diagonal of T, the wanted ones first.
#pragma once

#include "sparse/eigen/problem.hpp"

namespace zeb::sparse::eigen {

/// T becomes diagonal, ordered from the wanted end, and Q holds its eigenvectors. Of a T that
/// `is_tridiagonal` nothing else is read.
template <class T>
void solve_symmetric_projection(int m, T* t, bool is_tridiagonal, spectrum_end end, T* q);

/// T becomes its real Schur form, with the k0 wanted values first. Q holds the Schur vectors, and Y
/// the eigenvectors with a largest element of 1. Two complex values that are conjugate stay
/// together, with the positive imaginary part first; their columns of Y are the real and the
/// imaginary part of one vector.
template <class T>
void solve_general_projection(int m, T* t, int k0, spectrum_end end, T* q, T* y, T* imaginary);

/// Reorders such a T, and Q with it, so that the `count` best values come first.
template <class T>
void bring_forward(int m, T* t, int count, spectrum_end end, T* q);

/// A becomes diagonal, ordered from the wanted end, and Z holds the eigenvectors of the pencil
/// (A, B), so that Z^T B Z is the identity. B is overwritten. False if it is not positive definite,
/// or if A is not symmetric: its elements may differ from their mirror images by `allowed_skew`,
/// and by half the digits of the values or the rounding of single precision.
template <class T>
bool solve_symmetric_pencil(int m, T* a, T* b, double allowed_skew, spectrum_end end, T* z);

}  // namespace zeb::sparse::eigen
