/// The layer's LAPACK routines as overloads by element type. Where the real and the complex members
/// of a family differ in name, the overloads take the complex one.
#pragma once

#include "zeb/lapack.h"
#include "zeb/overloads.hpp"

namespace zeb::layer {

// Lets templated code call a LAPACK routine without spelling out its type letter: a constant
// gathers the C functions of one routine, and the element type of the arguments selects among
// them. The argument lists, workspace queries and info codes remain those of the C declarations. A
// constant covers just the element types listed in its initializer, so a call with another type
// finds no match.
inline constexpr overloads<ZEB_ALL(zeb_lapack_, lacpy)> lacpy;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, laset)> laset;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, laswp)> laswp;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, lange)> lange;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, lansy)> lansy;
// A real Hermitian matrix is simply symmetric, so the real types can go to lansy, which has the
// same argument list.
inline constexpr overloads<ZEB_REAL(zeb_lapack_, lansy), ZEB_COMPLEX(zeb_lapack_, lanhe)> lanhe;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, tppack)> tppack;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, tpunpack)> tpunpack;

inline constexpr overloads<ZEB_ALL(zeb_lapack_, trtri)> trtri;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, gbtrf)> gbtrf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, gbtrs)> gbtrs;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, pbtrs)> pbtrs;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, tbtrs)> tbtrs;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, gttrs)> gttrs;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, dttrsb)> dttrsb;
// The members differ in shape: the complex ones take a leading uplo and the real ones do not, so
// generic code has to branch on the element type before calling.
inline constexpr overloads<ZEB_ALL(zeb_lapack_, pttrs)> pttrs;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, pptrf)> pptrf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, pptrs)> pptrs;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, tptrs)> tptrs;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, lasyf)> lasyf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, sytrs)> sytrs;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, sptrs)> sptrs;
// For complex types this is not interchangeable with lasyf, which treats the matrix as symmetric,
// without conjugation. For real types both names reach the same function.
inline constexpr overloads<ZEB_REAL(zeb_lapack_, lasyf), ZEB_COMPLEX(zeb_lapack_, lahef)> lahef;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, sytrs), ZEB_COMPLEX(zeb_lapack_, hetrs)> hetrs;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, sptrs), ZEB_COMPLEX(zeb_lapack_, hptrs)> hptrs;

inline constexpr overloads<ZEB_ALL(zeb_lapack_, labrd)> labrd;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, sptrd), ZEB_COMPLEX(zeb_lapack_, hptrd)> hptrd;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, gbbrdm)> gbbrdm;
inline constexpr overloads<ZEB_COMPLEX(zeb_lapack_, gghrd)> gghrd;
inline constexpr overloads<ZEB_COMPLEX(zeb_lapack_, hgeqz)> hgeqz;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, stein)> stein;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, laed0)> laed0;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, laed2)> laed2;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, laed3)> laed3;

inline constexpr overloads<ZEB_ALL(zeb_lapack_, geqrf)> geqrf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, gelqf)> gelqf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, geqrf_pf)> geqrf_pf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, geqrf_pfnr)> geqrf_pfnr;
// Unlike geqrf_pf, this and geqlf_pf take an lwork where that one takes thresh, so the calls
// cannot be swapped by name alone.
inline constexpr overloads<ZEB_ALL(zeb_lapack_, gelqf_pf)> gelqf_pf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, geqlf_pf)> geqlf_pf;
// The shared suffix is passed without its first letters because the real functions begin with or
// and the complex ones with un: gqr stands for orgqr and ungqr.
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, gqr)> ungqr;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, glq)> unglq;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, gql)> ungql;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, grq)> ungrq;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, mqr)> unmqr;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, mlq)> unmlq;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, mql)> unmql;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, mrq)> unmrq;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, getsqr)> getsqr;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, gemtsqr)> gemtsqr;

inline constexpr overloads<ZEB_ALL(zeb_lapack_, getrf)> getrf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, getrfnpi)> getrfnpi;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, potrf)> potrf;

inline constexpr overloads<ZEB_REAL(zeb_lapack_, lasr3)> lasr3;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, lasr3_csd)> lasr3_csd;
// Band storage differs from that of hbrdbm for uplo U: with kd = 3 the diagonal lies in row 2 kd =
// 6 here, but in row kd + 1 = 4 there. For uplo L both keep it in row 1.
inline constexpr overloads<ZEB_REAL(zeb_lapack_, sbrdbn), ZEB_COMPLEX(zeb_lapack_, hbrdbn)> hbrdbn;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, sbrdbm), ZEB_COMPLEX(zeb_lapack_, hbrdbm)> hbrdbm;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, latrd)> latrd;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, sytrd), ZEB_COMPLEX(zeb_lapack_, hetrd)> hetrd;
// The systems differ in order: with n = 5 and m = 3, trans N solves orders 3, 4 and 5 for columns
// 1 to 3, and any other trans 5, 4 and 3.
inline constexpr overloads<ZEB_COMPLEX(zeb_lapack_, latrsm_uxny)> latrsm_uxny;

}  // namespace zeb::layer
