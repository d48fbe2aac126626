/// The LAPACK routines that this core does not provide: each says so and ends the process.
#pragma once

#include "zeb/lapack/reserved.h"

ZEB_DECLARE_ALL(ZEB_RESERVED, zeb_lapack_x, laeh2)
ZEB_DECLARE_ALL(ZEB_RESERVED, zeb_lapack_x, spffrt2)
ZEB_DECLARE_ALL(ZEB_RESERVED, zeb_lapack_x, spffrtx)
ZEB_DECLARE_COMPLEX(ZEB_RESERVED, zeb_lapack_x, gghrd_applycr)
ZEB_DECLARE_COMPLEX(ZEB_RESERVED, zeb_lapack_x, hgeqz_applycr)

ZEB_DECLARE_ALL(ZEB_LASPF, zeb_lapack_x, laspf)
ZEB_DECLARE_COMPLEX(ZEB_LASPF, zeb_lapack_x, lahpf)

/// The entry's arguments without the thirteenth.
#define ZEB_XLASINC(name, T, R)                                                                \
  void name(void*, void*, const int*, const int*, const int*, const int*, void*, void*, void*, \
            void*, void*, void*, void*, void*, void*, void*)
ZEB_DECLARE_REAL(ZEB_XLASINC, zeb_lapack_x, lasinc)
