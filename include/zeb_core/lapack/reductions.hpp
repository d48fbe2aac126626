/// The core's reductions to condensed forms.
#pragma once

#include "zeb/lapack/reductions.h"
#include "zeb/overloads.hpp"

ZEB_DECLARE_ALL(ZEB_LABRD, zeb_lapack_x, labrd)
ZEB_DECLARE_COMPLEX(ZEB_GGHRD, zeb_lapack_x, gghrd)
ZEB_DECLARE_COMPLEX(ZEB_HGEQZ, zeb_lapack_x, hgeqz)

/// zeb_lapack_?sptd2, ?hptd2: the packed reduction, one column at a time.
ZEB_DECLARE_REAL(ZEB_HPTRD, zeb_lapack_, sptd2)
ZEB_DECLARE_COMPLEX(ZEB_HPTRD, zeb_lapack_, hptd2)

/// The blocked one works on a full copy if it gets the memory, and may then go parallel. It relies
/// on its entry's checks.
ZEB_DECLARE_REAL(ZEB_HPTRD, zeb_lapack_x, sptrd)
ZEB_DECLARE_COMPLEX(ZEB_HPTRD, zeb_lapack_x, hptrd)

/// zeb_lapack_x?gbbrdm: the entry's arguments without lwork. Not being told how long work is, it
/// uses none of it. It checks what the entry does not: that ldc covers a C that has columns.
#define ZEB_XGBBRDM(name, T, R)                                                                 \
  void name(const char* vect, const void* reserved, const int* m, const int* n, const int* ncc, \
            const int* kl, const int* ku, T* ab, const int* ldab, T* q, const int* ldq, T* pt,  \
            const int* ldpt, T* c, const int* ldc, T* work, int* info)
ZEB_DECLARE_ALL(ZEB_XGBBRDM, zeb_lapack_x, gbbrdm)

namespace zeb::core {

inline constexpr overloads<ZEB_REAL(zeb_lapack_, sptd2), ZEB_COMPLEX(zeb_lapack_, hptd2)> hptd2;
inline constexpr overloads<ZEB_REAL(zeb_lapack_x, sptrd), ZEB_COMPLEX(zeb_lapack_x, hptrd)> hptrd;
inline constexpr overloads<ZEB_ALL(zeb_lapack_x, gbbrdm)> gbbrdm;

}  // namespace zeb::core
