/// The Jacobian of a vector function by central differences, on the calling thread.
#pragma once

#include "zeb/types.h"

/// What the functions return. Success is not 0.
enum {
  ZEB_TRS_SUCCESS = 1501,
  /// A null address, `data` included; n or m below 1; a delta that is not above 0, or
  /// too small to move an argument.
  ZEB_TRS_BAD_ARGUMENT = 1502,
  ZEB_TRS_NO_MEMORY = 1503
};

/// zeb_trs_?jacobi: jac(i, j) := d f(i) / d x(j), an m x n matrix by columns, from 2 n calls of
/// func(m, n, x, f), which writes the m values f for the n arguments x. Mind that func takes m
/// first, and jacobi n. func must not throw.
///
/// Argument j is moved by delta x(j) to both sides, or by delta if |x(j)| is below delta, and is
/// then restored. The cube root of epsilon is a good delta: 6e-6 in double precision. Scale an
/// argument that is far smaller by nature, such as a capacity of 1e-9: it would be moved by many
/// times itself.
#define ZEB_JACOBI(name, T, R)                                                                     \
  int name(void (*func)(const int* m, const int* n, const T* x, T* f), const int* n, const int* m, \
           T* jac, T* x, const T* delta)
ZEB_DECLARE_REAL(ZEB_JACOBI, zeb_trs_, jacobi)

/// zeb_trs_?jacobix: the same for a function that is handed `data` too.
#define ZEB_JACOBIX(name, T, R)                                                                  \
  int name(void (*func)(const int* m, const int* n, const T* x, T* f, void* data), const int* n, \
           const int* m, T* jac, T* x, const T* delta, void* data)
ZEB_DECLARE_REAL(ZEB_JACOBIX, zeb_trs_, jacobix)
