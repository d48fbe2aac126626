/// Vector operations. All of them run on the calling thread. With n of 0 or less nothing changes
/// and a result is 0. The same holds for an increment of 0 or less in the routines that take a
/// single vector: scal, nrm2, asum, amax and amin.
///
/// A routine whose name ends in _direct calls the serial kernel without any early answer.
#pragma once

#include "zeb/types.h"

/// zeb_blas_?axpy: y := alpha x + y.
#define ZEB_AXPY(name, T, R) \
  void name(const int* n, const T* alpha, const T* x, const int* incx, T* y, const int* incy)
ZEB_DECLARE_ALL(ZEB_AXPY, zeb_blas_, axpy)
ZEB_DECLARE_ALL(ZEB_AXPY, zeb_blas_, axpy_direct)

/// zeb_blas_?axpby: y := alpha x + beta y.
#define ZEB_AXPBY(name, T, R)                                                               \
  void name(const int* n, const T* alpha, const T* x, const int* incx, const T* beta, T* y, \
            const int* incy)
ZEB_DECLARE_ALL(ZEB_AXPBY, zeb_blas_, axpby)

/// zeb_blas_?copy: y := x.
#define ZEB_COPY(name, T, R) \
  void name(const int* n, const T* x, const int* incx, T* y, const int* incy)
ZEB_DECLARE_ALL(ZEB_COPY, zeb_blas_, copy)

/// zeb_blas_?swap: exchanges x and y.
#define ZEB_SWAP(name, T, R) void name(const int* n, T* x, const int* incx, T* y, const int* incy)
ZEB_DECLARE_ALL(ZEB_SWAP, zeb_blas_, swap)

/// zeb_blas_?scal: x := alpha x. An alpha of 0 clears x, NaN and Inf included.
#define ZEB_SCAL(name, T, R) void name(const int* n, const T* alpha, T* x, const int* incx)
ZEB_DECLARE_ALL(ZEB_SCAL, zeb_blas_, scal)

/// The same for a complex x and a real alpha.
#define ZEB_SCAL_BY_REAL(name, T, R) void name(const int* n, const R* alpha, T* x, const int* incx)
ZEB_DECLARE(ZEB_SCAL_BY_REAL(zeb_blas_csscal, zeb_complex_float, float))
ZEB_DECLARE(ZEB_SCAL_BY_REAL(zeb_blas_zdscal, zeb_complex_double, double))

/// zeb_blas_?dot (real): x' y.
#define ZEB_DOT(name, T, R) \
  T name(const int* n, const T* x, const int* incx, const T* y, const int* incy)
ZEB_DECLARE_REAL(ZEB_DOT, zeb_blas_, dot)
ZEB_DECLARE_REAL(ZEB_DOT, zeb_blas_, dot_direct)

/// x' y of single-precision vectors, summed in double precision.
#define ZEB_DSDOT(name) \
  double name(const int* n, const float* x, const int* incx, const float* y, const int* incy)
ZEB_DECLARE(ZEB_DSDOT(zeb_blas_dsdot))

/// sb + x' y, summed in double precision and rounded once; sb itself for n of 0 or less.
#define ZEB_SDSDOT(name)                                                                     \
  float name(const int* n, const float* sb, const float* x, const int* incx, const float* y, \
             const int* incy)
ZEB_DECLARE(ZEB_SDSDOT(zeb_blas_sdsdot))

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

/// The sum of |re| + |im| over x.
#define ZEB_ASUM(name, T, R) R name(const int* n, const T* x, const int* incx)
ZEB_DECLARE_REAL(ZEB_ASUM, zeb_blas_, asum)
ZEB_DECLARE(ZEB_ASUM(zeb_blas_scasum, zeb_complex_float, float))
ZEB_DECLARE(ZEB_ASUM(zeb_blas_dzasum, zeb_complex_double, double))

/// zeb_blas_i?amax, i?amin: the position (from 1) of the first element with the largest or smallest
/// |re| + |im|; 0 unless incx is positive.
#define ZEB_IAMAX(name, T, R) int name(const int* n, const T* x, const int* incx)
ZEB_DECLARE_ALL(ZEB_IAMAX, zeb_blas_i, amax)
ZEB_DECLARE_ALL(ZEB_IAMAX, zeb_blas_i, amin)

/// zeb_blas_?rot: (x, y) := (c x + s y, c y - conj(s) x).
#define ZEB_ROT(name, T, R) \
  void name(const int* n, T* x, const int* incx, T* y, const int* incy, const R* c, const T* s)
ZEB_DECLARE_ALL(ZEB_ROT, zeb_blas_, rot)

/// The same for complex vectors and a real s.
#define ZEB_ROT_BY_REAL(name, T, R) \
  void name(const int* n, T* x, const int* incx, T* y, const int* incy, const R* c, const R* s)
ZEB_DECLARE(ZEB_ROT_BY_REAL(zeb_blas_csrot, zeb_complex_float, float))
ZEB_DECLARE(ZEB_ROT_BY_REAL(zeb_blas_zdrot, zeb_complex_double, double))

/// zeb_blas_?rotm (real): (x, y) := (h11 x + h12 y, h21 x + h22 y), with param = (flag, h11, h21,
/// h12, h22). Flag -1: all four are read; 0: h11 = h22 = 1; 1: h21 = -1, h12 = 1; -2: the identity.
#define ZEB_ROTM(name, T, R) \
  void name(const int* n, T* x, const int* incx, T* y, const int* incy, const T* param)
ZEB_DECLARE_REAL(ZEB_ROTM, zeb_blas_, rotm)
