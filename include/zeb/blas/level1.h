/// Vector operations. All of them run on the calling thread.
#pragma once

#include "zeb/types.h"

/// zeb_blas_?axpy: y := alpha x + y.
#define ZEB_AXPY(name, T, R) \
  void name(const int* n, const T* alpha, const T* x, const int* incx, T* y, const int* incy)
ZEB_DECLARE_ALL(ZEB_AXPY, zeb_blas_, axpy)

/// zeb_blas_?copy: y := x.
#define ZEB_COPY(name, T, R) \
  void name(const int* n, const T* x, const int* incx, T* y, const int* incy)
ZEB_DECLARE_ALL(ZEB_COPY, zeb_blas_, copy)

/// zeb_blas_?swap: exchanges x and y.
#define ZEB_SWAP(name, T, R) void name(const int* n, T* x, const int* incx, T* y, const int* incy)
ZEB_DECLARE_ALL(ZEB_SWAP, zeb_blas_, swap)

/// zeb_blas_?scal: x := alpha x.
#define ZEB_SCAL(name, T, R) void name(const int* n, const T* alpha, T* x, const int* incx)
ZEB_DECLARE_ALL(ZEB_SCAL, zeb_blas_, scal)

/// zeb_blas_?dot (real): x' y.
#define ZEB_DOT(name, T, R) \
  T name(const int* n, const T* x, const int* incx, const T* y, const int* incy)
ZEB_DECLARE_REAL(ZEB_DOT, zeb_blas_, dot)

/// zeb_blas_?dotc, ?dotu (complex): the sum of x(i) y(i), with and without conjugating x.
#define ZEB_DOTC(name, T, R) \
  void name(T* result, const int* n, const T* x, const int* incx, const T* y, const int* incy)
ZEB_DECLARE_COMPLEX(ZEB_DOTC, zeb_blas_, dotc)
ZEB_DECLARE_COMPLEX(ZEB_DOTC, zeb_blas_, dotu)

/// The Euclidean norm of x.
#define ZEB_NRM2(name, T, R) R name(const int* n, const T* x, const int* incx)
ZEB_DECLARE_REAL(ZEB_NRM2, zeb_blas_, nrm2)
ZEB_DECLARE(ZEB_NRM2(zeb_blas_scnrm2, zeb_complex_float, float))
ZEB_DECLARE(ZEB_NRM2(zeb_blas_dznrm2, zeb_complex_double, double))

/// zeb_blas_i?amax: the position (from 1) of the first element with the largest |re| + |im|.
#define ZEB_IAMAX(name, T, R) int name(const int* n, const T* x, const int* incx)
ZEB_DECLARE_ALL(ZEB_IAMAX, zeb_blas_i, amax)

/// zeb_blas_?rot: (x, y) := (c x + s y, c y - conj(s) x).
#define ZEB_ROT(name, T, R) \
  void name(const int* n, T* x, const int* incx, T* y, const int* incy, const R* c, const T* s)
ZEB_DECLARE_ALL(ZEB_ROT, zeb_blas_, rot)
