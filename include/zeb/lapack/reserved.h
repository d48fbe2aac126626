/// Entries whose routines this core does not provide. A call that reaches the core ends the process
/// with a sentence that says so.
#pragma once

#include "zeb/types.h"

/// Not even the arguments of these are defined.
#define ZEB_RESERVED(name, T, R) void name(void)
ZEB_DECLARE_ALL(ZEB_RESERVED, zeb_lapack_, laeh2)
ZEB_DECLARE_ALL(ZEB_RESERVED, zeb_lapack_, spffrt2)
ZEB_DECLARE_ALL(ZEB_RESERVED, zeb_lapack_, spffrtx)
ZEB_DECLARE_COMPLEX(ZEB_RESERVED, zeb_lapack_, gghrd_applycr)
ZEB_DECLARE_COMPLEX(ZEB_RESERVED, zeb_lapack_, hgeqz_applycr)

/// zeb_lapack_?laspf, ?lahpf: return with info 1 for the option T; every other call reaches the
/// core with info 0.
#define ZEB_LASPF(name, T, R)                                                               \
  void name(const char* option, void* a2, void* a3, void* a4, void* a5, void* a6, void* a7, \
            void* a8, int* info)
ZEB_DECLARE_ALL(ZEB_LASPF, zeb_lapack_, laspf)
ZEB_DECLARE_COMPLEX(ZEB_LASPF, zeb_lapack_, lahpf)

/// zeb_lapack_?lasinc (real): returns unless its four sizes are all positive. The core gets every
/// argument but a13.
#define ZEB_LASINC(name, T, R)                                                               \
  void name(void* a1, void* a2, const int* size3, const int* size4, const int* size5,        \
            const int* size6, void* a7, void* a8, void* a9, void* a10, void* a11, void* a12, \
            void* a13, void* a14, void* a15, void* a16, void* a17)
ZEB_DECLARE_REAL(ZEB_LASINC, zeb_lapack_, lasinc)
