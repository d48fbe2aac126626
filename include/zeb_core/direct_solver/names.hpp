/// How the names of the solver's functions tell their element type.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb_core/direct_solver/codes.hpp"
#include "zeb_core/member_for.hpp"

/// Expand MACRO(sp, c, element type, its real type) for names zeb_kiv_##sp##c##stem.
#define ZEB_KIV_FOR_REAL_PREFIXES(MACRO) MACRO(, , double, double) MACRO(sp_, , float, float)
#define ZEB_KIV_FOR_COMPLEX_PREFIXES(MACRO) \
  MACRO(, c_, zeb_complex_double, double) MACRO(sp_, c_, zeb_complex_float, float)
#define ZEB_KIV_FOR_ALL_PREFIXES(MACRO) \
  ZEB_KIV_FOR_REAL_PREFIXES(MACRO)      \
  ZEB_KIV_FOR_COMPLEX_PREFIXES(MACRO)

/// The names of a family's members as a list, in the order s, d, c, z.
#define ZEB_KIV_PRECISIONS(stem) zeb_kiv_sp_##stem, zeb_kiv_##stem
#define ZEB_KIV_PREFIXED(stem) ZEB_KIV_PRECISIONS(stem), ZEB_KIV_PRECISIONS(c_##stem)
#define ZEB_KIV_SUFFIXED(stem) ZEB_KIV_PRECISIONS(stem##_real), ZEB_KIV_PRECISIONS(stem##_cmplx)
