/// What the building blocks of the eigenvalue solvers call in the core.
#pragma once

#include "zeb/lapack/eigen.h"
#include "zeb/overloads.hpp"
#include "zeb_core/scalar.hpp"

/// zeb_lapack_?lasr (real): LAPACK's routine, one sequence of plane rotations.
#define ZEB_LASR(name, T, R)                                                                     \
  void name(const char* side, const char* pivot, const char* direct, const int* m, const int* n, \
            const T* c, const T* s, T* a, const int* lda)
ZEB_DECLARE_REAL(ZEB_LASR, zeb_lapack_, lasr)

/// k calls of ?lasr; `work` and the last two arguments are not used. Nothing tells how the variant
/// for the CS decomposition should differ: in this core's reading it is the same routine.
ZEB_DECLARE_REAL(ZEB_LASR3, zeb_lapack_x, lasr3)
ZEB_DECLARE_REAL(ZEB_LASR3, zeb_lapack_x, lasr3_csd)

/// The arguments of LAPACK's ?sbtrd and ?hbtrd.
#define ZEB_HBTRD(name, T, R)                                                       \
  void name(const char* vect, const char* uplo, const int* n, const int* kd, T* ab, \
            const int* ldab, R* d, R* e, T* q, const int* ldq, T* work, int* info)

/// The layer only hands on thirteen arguments. In this core's reading they are those of ?sbtrd and
/// ?hbtrd, with lwork before info.
ZEB_DECLARE_REAL(ZEB_HBRDBM, zeb_lapack_, sbrdb)
ZEB_DECLARE_COMPLEX(ZEB_HBRDBM, zeb_lapack_, hbrdb)

/// zeb_lapack_?larf: C := H C for side L, else C H, with H = I - tau v v' and incv > 0. `work`
/// holds n elements for side L, else m.
#define ZEB_LARF(name, T, R)                                                           \
  void name(const char* side, const int* m, const int* n, const T* v, const int* incv, \
            const T* tau, T* c, const int* ldc, T* work)
ZEB_DECLARE_ALL(ZEB_LARF, zeb_lapack_, larf)

/// zeb_lapack_?larfy: the triangle U or L of a symmetric or Hermitian C := H C H'. `work` holds n
/// elements.
#define ZEB_LARFY(name, T, R)                                                                \
  void name(const char* uplo, const int* n, const T* v, const int* incv, const T* tau, T* c, \
            const int* ldc, T* work)
ZEB_DECLARE_ALL(ZEB_LARFY, zeb_lapack_, larfy)

ZEB_DECLARE_ALL(ZEB_LATRD, zeb_lapack_x, latrd)

/// zeb_lapack_?latrd_compute_w: part k (from 0) of `nparts` of the product H v in column i of a
/// panel. Counted from 1:
///
///   uplo U   H is rows and columns 1 to i - 1 of A, and the product belongs in column iw of W
///   else     H is rows and columns i + 1 to n of A, and the product belongs in column i of W
///
/// v is column i of A in those rows. Part 0 writes those rows of W, and part k the same rows of
/// column k of `scratch`, an n x nparts matrix. The product is the sum of all parts.
#define ZEB_LATRD_COMPUTE_W(name, T, R)                                                       \
  void name(const char* uplo, const int* n, const T* a, const int* lda, T* w, const int* ldw, \
            T* scratch, const int* i, const int* iw, const int* k, const int* nparts)
ZEB_DECLARE_ALL(ZEB_LATRD_COMPUTE_W, zeb_lapack_, latrd_compute_w)

/// May go parallel, through the layer's ?latrd and in its rank-2k updates.
ZEB_DECLARE_REAL(ZEB_HETRD, zeb_lapack_x, sytrd)
ZEB_DECLARE_COMPLEX(ZEB_HETRD, zeb_lapack_x, hetrd)

/// zeb_lapack_?labad (real): narrows the underflow and overflow thresholds on a machine whose
/// exponent range is lopsided.
#define ZEB_LABAD(name, T, R) void name(R* small, R* large)
ZEB_DECLARE_REAL(ZEB_LABAD, zeb_lapack_, labad)

/// zeb_lapack_?ladiv (complex): x / y, without needless overflow.
#define ZEB_LADIV(name, T, R) void name(T* result, const T* x, const T* y)
ZEB_DECLARE_COMPLEX(ZEB_LADIV, zeb_lapack_, ladiv)

namespace zeb::core {

inline constexpr overloads<ZEB_REAL(zeb_lapack_, lasr)> lasr;
inline constexpr overloads<ZEB_REAL(zeb_lapack_x, lasr3)> lasr3;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, larf)> larf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, larfy)> larfy;
inline constexpr overloads<ZEB_ALL(zeb_lapack_x, latrd)> latrd;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, latrd_compute_w)> latrd_compute_w;
inline constexpr overloads<ZEB_REAL(zeb_lapack_x, sytrd), ZEB_COMPLEX(zeb_lapack_x, hetrd)> hetrd;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, labad)> labad;

template <class T>
T ladiv(T x, T y) {
  T quotient;
  overloads<ZEB_COMPLEX(zeb_lapack_, ladiv)>{}(&quotient, x, y);
  return quotient;
}

}  // namespace zeb::core
