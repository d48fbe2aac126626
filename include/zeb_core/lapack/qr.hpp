/// The serial Householder routines. One with an x has the arguments of the layer's routine and
/// checks them as LAPACK does. Overloads go by the name of the complex members.
#pragma once

#include <algorithm>
#include <cstdint>

#include "zeb/lapack/qr.h"
#include "zeb/overloads.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/serv.hpp"

/// Declares a family whose real members begin with "or" and whose complex ones with "un".
#define ZEB_DECLARE_UNITARY(SIGNATURE, prefix, name) \
  ZEB_DECLARE_REAL(SIGNATURE, prefix, or ##name)     \
  ZEB_DECLARE_COMPLEX(SIGNATURE, prefix, un##name)

/// Expands MACRO(the first three letters of a member's name, element type) for such a family.
#define ZEB_FOR_UNITARY_STEMS(MACRO) \
  MACRO(sor, float) MACRO(dor, double) MACRO(cun, zeb_complex_float) MACRO(zun, zeb_complex_double)

ZEB_DECLARE_ALL(ZEB_GEQRF, zeb_lapack_x, geqrf)
ZEB_DECLARE_ALL(ZEB_GEQRF, zeb_lapack_x, gelqf)
ZEB_DECLARE_ALL(ZEB_GELQF_PF, zeb_lapack_x, gelqf_pf)
ZEB_DECLARE_ALL(ZEB_GELQF_PF, zeb_lapack_x, geqlf_pf)

/// zeb_lapack_?geqr2: the unblocked QR factorization; `work` has n elements.
#define ZEB_GEQR2(name, T, R) \
  void name(const int* m, const int* n, T* a, const int* lda, T* tau, T* work, int* info)
ZEB_DECLARE_ALL(ZEB_GEQR2, zeb_lapack_, geqr2)

/// zeb_lapack_?laqrf: the QR factorization of a panel, and the upper triangle T of its block
/// reflector. What lies below the diagonal of T serves as workspace, and `work` is not used.
#define ZEB_LAQRF(name, T, R)                                                               \
  void name(const int* m, const int* n, T* a, const int* lda, T* tau, T* t, const int* ldt, \
            T* work, const int* lwork)
ZEB_DECLARE_ALL(ZEB_LAQRF, zeb_lapack_, laqrf)

/// zeb_lapack_x?geqrf_pf: the same with the caller's threshold for ?checkvec.
#define ZEB_SERIAL_GEQRF_PF(name, T, R)                                                     \
  void name(const int* m, const int* n, T* a, const int* lda, T* tau, T* t, const int* ldt, \
            const R* thresh)
ZEB_DECLARE_ALL(ZEB_SERIAL_GEQRF_PF, zeb_lapack_x, geqrf_pf)

/// zeb_lapack_ps_?geqrf_compact_ps: the layer's ?geqrf_compact, with the integers by address.
#define ZEB_GEQRF_COMPACT_PS(name, T, R) ZEB_GEQRF_COMPACT_WITH(name, const int*, R)
ZEB_DECLARE_ALL(ZEB_GEQRF_COMPACT_PS, zeb_lapack_ps_, geqrf_compact_ps)

// The next four make a reflector from one pass over a panel. That pass multiplies x, the part of
// the current column below the diagonal, with every column.

/// zeb_lapack_?checkvec: status := 1 if the products have overflowed or, judged by `thresh`, lost
/// digits to underflow, else 0. vec[0] is the product of x with itself.
#define ZEB_CHECKVEC(name, T, R) \
  void name(const int* len, const T* vec, const R* thresh, int* status)
ZEB_DECLARE_ALL(ZEB_CHECKVEC, zeb_lapack_, checkvec)

/// zeb_lapack_?larfgn: ?larfg, given the squared norm of x in `xnorm`. It leaves x as it is and
/// puts into `xnorm` the s for which s x is the vector. With a raised status it is ?larfg itself,
/// and s is 1.
#define ZEB_LARFGN(name, T, R) \
  void name(const int* len, T* alpha, T* x, const int* incx, T* xnorm, T* tau, int* status)
ZEB_DECLARE_ALL(ZEB_LARFGN, zeb_lapack_, larfgn)

/// zeb_lapack_?dfirstval: turns the products with x into -tau times those with the whole vector,
/// vec(c) := -tau (conj(row(c)) + s vec(c)), where `row` is the diagonal row.
#define ZEB_DFIRSTVAL(name, T, R) \
  void name(const int* len, T* vec, const T* row, const int* ldrow, const T* s, const T* tau)
ZEB_DECLARE_ALL(ZEB_DFIRSTVAL, zeb_lapack_, dfirstval)

/// zeb_lapack_?larfser: applies the adjoint of reflector `jcol` (from 1) to `count` rows of a panel
/// of n columns, which begin at `piece` in column jcol, and turns their x into the vector. `coef`
/// holds s and the coefficients of the later columns. `holds_diagonal` is non-zero if the first of
/// the rows is the diagonal row.
#define ZEB_LARFSER(name, T, R)                                                         \
  void name(const int* status, const int* jcol, T* piece, const int* n, const int* lda, \
            const T* coef, const int* holds_diagonal, const int* count)
ZEB_DECLARE_ALL(ZEB_LARFSER, zeb_lapack_, larfser)

/// zeb_lapack_?larft: the triangle T of the block reflector H = I - V T V' of k reflectors of
/// length n: upper for the direction F, lower for B. They are the columns (C) or rows (R) of V.
#define ZEB_LARFT(name, T, R)                                                               \
  void name(const char* direct, const char* storev, const int* n, const int* k, const T* v, \
            const int* ldv, const T* tau, T* t, const int* ldt)
ZEB_DECLARE_ALL(ZEB_LARFT, zeb_lapack_, larft)

/// zeb_lapack_?larfb: C := op(H) C for side L, else C op(H). `work` is n x k for side L, else
/// m x k. May go parallel.
#define ZEB_LARFB(name, T, R)                                                                 \
  void name(const char* side, const char* trans, const char* direct, const char* storev,      \
            const int* m, const int* n, const int* k, const T* v, const int* ldv, const T* t, \
            const int* ldt, T* c, const int* ldc, T* work, const int* ldwork)
ZEB_DECLARE_ALL(ZEB_LARFB, zeb_lapack_, larfb)

ZEB_DECLARE_UNITARY(ZEB_UNGQR, zeb_lapack_x, gqr)
ZEB_DECLARE_UNITARY(ZEB_UNGQR, zeb_lapack_x, glq)
ZEB_DECLARE_UNITARY(ZEB_UNGQR, zeb_lapack_x, gql)
ZEB_DECLARE_UNITARY(ZEB_UNGQR, zeb_lapack_x, grq)

/// zeb_lapack_?org2r, ?ung2r: the unblocked generation of Q; `work` has n elements.
#define ZEB_UNG2R(name, T, R)                                                                      \
  void name(const int* m, const int* n, const int* k, T* a, const int* lda, const T* tau, T* work, \
            int* info)
ZEB_DECLARE_UNITARY(ZEB_UNG2R, zeb_lapack_, g2r)

/// Unlike LAPACK's, these and the unblocked ones below never write to A.
ZEB_DECLARE_UNITARY(ZEB_UNMQR, zeb_lapack_x, mqr)
ZEB_DECLARE_UNITARY(ZEB_UNMQR, zeb_lapack_x, mlq)
ZEB_DECLARE_UNITARY(ZEB_UNMQR, zeb_lapack_x, mql)
ZEB_DECLARE_UNITARY(ZEB_UNMQR, zeb_lapack_x, mrq)

/// zeb_lapack_?orm2r, ?unm2r and their kin for LQ, QL and RQ: the application of Q, reflector by
/// reflector; `work` has n elements for side L, else m.
#define ZEB_UNM2R(name, T, R)                                                              \
  void name(const char* side, const char* trans, const int* m, const int* n, const int* k, \
            const T* a, const int* lda, const T* tau, T* c, const int* ldc, T* work, int* info)
ZEB_DECLARE_UNITARY(ZEB_UNM2R, zeb_lapack_, m2r)
ZEB_DECLARE_UNITARY(ZEB_UNM2R, zeb_lapack_, ml2)
ZEB_DECLARE_UNITARY(ZEB_UNM2R, zeb_lapack_, m2l)
ZEB_DECLARE_UNITARY(ZEB_UNM2R, zeb_lapack_, mr2)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_lapack_x, geqrf)> geqrf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_x, gelqf)> gelqf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_x, geqrf_pf)> geqrf_pf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_x, gelqf_pf)> gelqf_pf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_x, geqlf_pf)> geqlf_pf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, geqr2)> geqr2;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, laqrf)> laqrf;

inline constexpr overloads<ZEB_ALL(zeb_lapack_, checkvec)> checkvec;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, larfgn)> larfgn;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, dfirstval)> dfirstval;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, larfser)> larfser;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, larft)> larft;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, larfb)> larfb;

inline constexpr overloads<ZEB_UNITARY(zeb_lapack_x, gqr)> ungqr;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, g2r)> ung2r;

inline constexpr overloads<ZEB_UNITARY(zeb_lapack_x, mqr)> unmqr;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_x, mlq)> unmlq;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_x, mql)> unmql;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_x, mrq)> unmrq;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, m2r)> unm2r;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, ml2)> unml2;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, m2l)> unm2l;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, mr2)> unmr2;

/// The usual `thresh` of ?checkvec: a sum this small may have lost digits to underflow.
template <class T>
real_t<T> underflow_threshold() {
  return lamch<T>('S') / lamch<T>('E');
}

/// report_lwork, leaving the imaginary part alone.
template <class T>
void report_lwork_in_real_part(T* work, std::int64_t length) {
  report_lwork(reinterpret_cast<real_t<T>*>(work), length);
}

}  // namespace zeb::core
