/// The layer's LAPACK routines as overloads by element type. Where the real and the complex members
/// of a family differ in name, the overloads take the complex one.
#pragma once

#include "zeb/lapack.h"
#include "zeb/overloads.hpp"

namespace zeb::layer {

inline constexpr overloads<ZEB_ALL(zeb_lapack_, lacpy)> lacpy;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, laset)> laset;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, laswp)> laswp;

inline constexpr overloads<ZEB_ALL(zeb_lapack_, geqrf)> geqrf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, gelqf)> gelqf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, geqrf_pf)> geqrf_pf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, geqrf_pfnr)> geqrf_pfnr;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, gelqf_pf)> gelqf_pf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, geqlf_pf)> geqlf_pf;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, gqr)> ungqr;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, glq)> unglq;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, gql)> ungql;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, grq)> ungrq;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, mqr)> unmqr;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, mlq)> unmlq;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, mql)> unmql;
inline constexpr overloads<ZEB_UNITARY(zeb_lapack_, mrq)> unmrq;

inline constexpr overloads<ZEB_ALL(zeb_lapack_, getrf)> getrf;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, getrfnpi)> getrfnpi;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, potrf)> potrf;

inline constexpr overloads<ZEB_REAL(zeb_lapack_, lasr3)> lasr3;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, lasr3_csd)> lasr3_csd;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, sbrdbn), ZEB_COMPLEX(zeb_lapack_, hbrdbn)> hbrdbn;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, sbrdbm), ZEB_COMPLEX(zeb_lapack_, hbrdbm)> hbrdbm;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, latrd)> latrd;
inline constexpr overloads<ZEB_REAL(zeb_lapack_, sytrd), ZEB_COMPLEX(zeb_lapack_, hetrd)> hetrd;
inline constexpr overloads<ZEB_COMPLEX(zeb_lapack_, latrsm_uxny)> latrsm_uxny;

}  // namespace zeb::layer
