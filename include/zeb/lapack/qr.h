/// Householder factorizations, and the generation and application of their Q.
///
/// Q is a product of k reflectors H(i) = I - tau(i) v(i) v(i)', stored as LAPACK stores them; a
/// prime is the conjugate transpose. lwork = -1 only asks for the best length of `work`, which
/// comes back in work[0]. A shorter one will do, down to the least length that each routine names:
/// the routine then takes memory of its own, or goes a slower way. Unless a routine says otherwise,
/// arguments are checked only where the call ends in a serial routine of the core.
#pragma once

#include "zeb/blas/compact.h"
#include "zeb/types.h"

/// zeb_lapack_?geqrf: A = Q R, with A m x n. R replaces the upper trapezoid and the vectors lie
/// below it; tau has min(m, n) elements. lwork >= n.
/// zeb_lapack_?gelqf: A = L Q, with the vectors to the right of L. lwork >= m.
#define ZEB_GEQRF(name, T, R)                                                                    \
  void name(const int* m, const int* n, T* a, const int* lda, T* tau, T* work, const int* lwork, \
            int* info)
ZEB_DECLARE_ALL(ZEB_GEQRF, zeb_lapack_, geqrf)
ZEB_DECLARE_ALL(ZEB_GEQRF, zeb_lapack_, gelqf)

/// zeb_lapack_?geqrf_pf: the QR factorization of a panel, by shares of rows when it is tall, and
/// the upper triangular T of order min(m, n) with Q = I - V T V'. What lies below the diagonal of T
/// may be overwritten, and ldt >= min(m, n). `work` has n elements for each thread but one. A
/// column whose squared norm is below `thresh` is scaled with care; the safe minimum divided by the
/// precision is a good value. `info` becomes 0 or is left alone.
#define ZEB_GEQRF_PF(name, T, R)                                                            \
  void name(const int* m, const int* n, T* a, const int* lda, T* tau, T* t, const int* ldt, \
            T* work, const R* thresh, int* info)
ZEB_DECLARE_ALL(ZEB_GEQRF_PF, zeb_lapack_, geqrf_pf)

/// zeb_lapack_?geqrf_pfnr: the same without T, on the calling thread. `work` has n elements.
#define ZEB_GEQRF_PFNR(name, T, R) \
  void name(const int* m, const int* n, T* a, const int* lda, T* tau, T* work)
ZEB_DECLARE_ALL(ZEB_GEQRF_PFNR, zeb_lapack_, geqrf_pfnr)

/// zeb_lapack_?gelqf_pf, ?geqlf_pf: the LQ or QL factorization of a panel on the calling thread,
/// and the triangular T of its block reflector: upper for LQ, lower for QL. lwork >= m for LQ, n
/// for QL. A wrong m, n or lda gives info = -1, -2 or -4, without a message.
#define ZEB_GELQF_PF(name, T, R)                                                            \
  void name(const int* m, const int* n, T* a, const int* lda, T* tau, T* t, const int* ldt, \
            T* work, const int* lwork, int* info)
ZEB_DECLARE_ALL(ZEB_GELQF_PF, zeb_lapack_, gelqf_pf)
ZEB_DECLARE_ALL(ZEB_GELQF_PF, zeb_lapack_, geqlf_pf)

/// zeb_lapack_?orgqr, ?ungqr: replaces the k reflectors of a QR factorization in the m x n array A
/// by the first n columns of Q, with k <= n <= m. lwork >= n.
#define ZEB_UNGQR(name, T, R)                                                                      \
  void name(const int* m, const int* n, const int* k, T* a, const int* lda, const T* tau, T* work, \
            const int* lwork, int* info)
ZEB_DECLARE_REAL(ZEB_UNGQR, zeb_lapack_, orgqr)
ZEB_DECLARE_COMPLEX(ZEB_UNGQR, zeb_lapack_, ungqr)

/// The same for the LQ, QL and RQ factorizations, on the calling thread.
ZEB_DECLARE_REAL(ZEB_UNGQR, zeb_lapack_, orglq)
ZEB_DECLARE_COMPLEX(ZEB_UNGQR, zeb_lapack_, unglq)
ZEB_DECLARE_REAL(ZEB_UNGQR, zeb_lapack_, orgql)
ZEB_DECLARE_COMPLEX(ZEB_UNGQR, zeb_lapack_, ungql)
ZEB_DECLARE_REAL(ZEB_UNGQR, zeb_lapack_, orgrq)
ZEB_DECLARE_COMPLEX(ZEB_UNGQR, zeb_lapack_, ungrq)

/// zeb_lapack_?ormqr, ?unmqr: C := op(Q) C for side L, else C op(Q), with C m x n and Q from a QR
/// factorization; op(Q) is Q for trans N, else Q'. A is only read, so threads may share it.
/// lwork >= n for side L, else m. A query needs none of a, tau and c.
#define ZEB_UNMQR(name, T, R)                                                              \
  void name(const char* side, const char* trans, const int* m, const int* n, const int* k, \
            const T* a, const int* lda, const T* tau, T* c, const int* ldc, T* work,       \
            const int* lwork, int* info)
ZEB_DECLARE_REAL(ZEB_UNMQR, zeb_lapack_, ormqr)
ZEB_DECLARE_COMPLEX(ZEB_UNMQR, zeb_lapack_, unmqr)

/// The same with the Q of an LQ, QL or RQ factorization.
ZEB_DECLARE_REAL(ZEB_UNMQR, zeb_lapack_, ormlq)
ZEB_DECLARE_COMPLEX(ZEB_UNMQR, zeb_lapack_, unmlq)
ZEB_DECLARE_REAL(ZEB_UNMQR, zeb_lapack_, ormql)
ZEB_DECLARE_COMPLEX(ZEB_UNMQR, zeb_lapack_, unmql)
ZEB_DECLARE_REAL(ZEB_UNMQR, zeb_lapack_, ormrq)
ZEB_DECLARE_COMPLEX(ZEB_UNMQR, zeb_lapack_, unmrq)

/// zeb_lapack_?geqrf_compact: ?geqrf for each of nm matrices in the compact format, on the calling
/// thread and with its integers by value. `tau` is compact too: a vector of min(m, n) elements for
/// each pack. It needs no workspace, so a query stores 1 in work[0]. info becomes 0.
#define ZEB_GEQRF_COMPACT_WITH(name, Integer, R)                                      \
  void name(Integer layout, Integer m, Integer n, R* a, Integer lda, R* tau, R* work, \
            Integer lwork, int* info, Integer format, Integer nm)
#define ZEB_GEQRF_COMPACT(name, T, R) ZEB_GEQRF_COMPACT_WITH(name, int, R)
ZEB_DECLARE_ALL(ZEB_GEQRF_COMPACT, zeb_lapack_, geqrf_compact)
