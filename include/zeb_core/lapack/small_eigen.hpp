/// The serial routines for the projected problems of the sparse eigensolvers, all with LAPACK's
/// arguments.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/types.h"

// Declares real-only LAPACK routines for small dense eigenproblems and gives each family one name
// in zeb::core, where the element type of the arguments picks the precision. On the symmetric
// side, orgtr forms the orthogonal factor of a tridiagonal reduction, which steqr can then update
// into eigenvectors. On the nonsymmetric side, gees or hseqr yields a Schur form, which trsen
// reorders and trevc turns into eigenvectors.
#define ZEB_ORGTR(name, T, R)                                                            \
  void name(const char* uplo, const int* n, T* a, const int* lda, const T* tau, T* work, \
            const int* lwork, int* info)
// Scalars go by pointer too, as in Fortran, so a literal needs a variable to hold it.
ZEB_DECLARE_REAL(ZEB_ORGTR, zeb_lapack_, orgtr)

/// With vectors and a larger order it divides and conquers, if it gets the memory for that.
#define ZEB_STEQR(name, T, R) \
  void name(const char* compz, const int* n, T* d, T* e, T* z, const int* ldz, T* work, int* info)
ZEB_DECLARE_REAL(ZEB_STEQR, zeb_lapack_, steqr)

#define ZEB_GEES(name, T, R)                                                             \
  void name(const char* jobvs, const char* sort, const void* select, const int* n, T* a, \
            const int* lda, int* sdim, T* wr, T* wi, T* vs, const int* ldvs, T* work,    \
            const int* lwork, int* bwork, int* info)
ZEB_DECLARE_REAL(ZEB_GEES, zeb_lapack_, gees)

#define ZEB_TRSEN(name, T, R)                                                                  \
  void name(const char* job, const char* compq, const int* select, const int* n, T* t,         \
            const int* ldt, T* q, const int* ldq, T* wr, T* wi, int* m, T* s, T* sep, T* work, \
            const int* lwork, int* iwork, const int* liwork, int* info)
ZEB_DECLARE_REAL(ZEB_TRSEN, zeb_lapack_, trsen)

#define ZEB_TREVC(name, T, R)                                                                      \
  void name(const char* side, const char* howmny, int* select, const int* n, const T* t,           \
            const int* ldt, T* vl, const int* ldvl, T* vr, const int* ldvr, const int* mm, int* m, \
            T* work, int* info)
ZEB_DECLARE_REAL(ZEB_TREVC, zeb_lapack_, trevc)

#define ZEB_HSEQR(name, T, R)                                                                    \
  void name(const char* job, const char* compz, const int* n, const int* ilo, const int* ihi,    \
            T* h, const int* ldh, T* wr, T* wi, T* z, const int* ldz, T* work, const int* lwork, \
            int* info)
ZEB_DECLARE_REAL(ZEB_HSEQR, zeb_lapack_, hseqr)

namespace zeb::core {

inline constexpr overloads<ZEB_REAL(zeb_lapack_, orgtr)> orgtr;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, steqr)> steqr;
// `select` is an untyped pointer, so the compiler cannot check the signature of the callback
// passed there.
inline constexpr overloads<ZEB_REAL(zeb_lapack_, gees)> gees;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, trsen)> trsen;
// `select` is not const, unlike in trsen: LAPACK's real trevc may rewrite it where it marks a
// complex pair. Such a pair takes two columns, so one pair and one real eigenvalue need mm of at
// least 3.
inline constexpr overloads<ZEB_REAL(zeb_lapack_, trevc)> trevc;
// ilo and ihi count from 1, so a whole matrix of order 5 is 1 and 5.
inline constexpr overloads<ZEB_REAL(zeb_lapack_, hseqr)> hseqr;

}  // namespace zeb::core
