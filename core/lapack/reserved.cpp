/// The LAPACK routines whose meaning is not defined.

#include "zeb_core/lapack/reserved.hpp"

#include "core/not_provided.hpp"
#include "zeb_core/define.hpp"

#pragma GCC diagnostic ignored "-Wunused-parameter"

// Gives each reserved name a body that ignores its arguments and passes a name to not_provided, so
// that programs referring to it still link. The name passed lacks the x of the symbol. Being
// noexcept, the body lets no exception out.
#define ZEB_NOT_PROVIDED(SIGNATURE, name) \
  SIGNATURE(zeb_lapack_x##name, , ) noexcept { zeb::core::not_provided("zeb_lapack_" #name); }

// Only p shapes the names; T and R are there because the type loops supply them.
#define ZEB_EXPORT_RESERVED(p, T, R)         \
  ZEB_NOT_PROVIDED(ZEB_RESERVED, p##laeh2)   \
  ZEB_NOT_PROVIDED(ZEB_RESERVED, p##spffrt2) \
  ZEB_NOT_PROVIDED(ZEB_RESERVED, p##spffrtx) \
  ZEB_NOT_PROVIDED(ZEB_LASPF, p##laspf)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_RESERVED)

#define ZEB_EXPORT_REAL_RESERVED(p, T, R) ZEB_NOT_PROVIDED(ZEB_XLASINC, p##lasinc)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_REAL_RESERVED)

#define ZEB_EXPORT_COMPLEX_RESERVED(p, T, R)       \
  ZEB_NOT_PROVIDED(ZEB_RESERVED, p##gghrd_applycr) \
  ZEB_NOT_PROVIDED(ZEB_RESERVED, p##hgeqz_applycr) \
  ZEB_NOT_PROVIDED(ZEB_LASPF, p##lahpf)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_COMPLEX_RESERVED)
