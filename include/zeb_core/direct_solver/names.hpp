/// How the names of the solver's functions tell their element type.
#pragma once

#include <tuple>

#include "zeb/overloads.hpp"
#include "zeb_core/direct_solver/codes.hpp"

/// Expand MACRO(sp, c, element type, its real type) for names zeb_kiv_##sp##c##stem.
#define ZEB_KIV_FOR_REAL_PREFIXES(MACRO) MACRO(, , double, double) MACRO(sp_, , float, float)
#define ZEB_KIV_FOR_COMPLEX_PREFIXES(MACRO) \
  MACRO(, c_, zeb_complex_double, double) MACRO(sp_, c_, zeb_complex_float, float)
#define ZEB_KIV_FOR_ALL_PREFIXES(MACRO) \
  ZEB_KIV_FOR_REAL_PREFIXES(MACRO)      \
  ZEB_KIV_FOR_COMPLEX_PREFIXES(MACRO)

/// The names of a family's members as a list: double before single, real before complex.
#define ZEB_KIV_PRECISIONS(stem) zeb_kiv_##stem, zeb_kiv_sp_##stem
#define ZEB_KIV_PREFIXED(stem) ZEB_KIV_PRECISIONS(stem), ZEB_KIV_PRECISIONS(c_##stem)
#define ZEB_KIV_SUFFIXED(stem) ZEB_KIV_PRECISIONS(stem##_real), ZEB_KIV_PRECISIONS(stem##_cmplx)

namespace zeb::direct_solver {

/// The address of another library's function would have the loader bind it at once, and not on its
/// first call. The address of `call` does not.
template <auto function>
struct lazily_bound;

template <class Result, class... Parameters, Result (*function)(Parameters...) noexcept>
struct lazily_bound<function> {
  static Result call(Parameters... arguments) noexcept { return function(arguments...); }
};

/// The member for T in such a list of four or, for either field, of two precisions. It serves the
/// families whose arguments do not show the element type.
template <class T, auto... members>
inline constexpr auto member_for =
    std::get<(2 * is_complex<T> + std::is_same_v<real_t<T>, float>) % sizeof...(members)>(
        std::tuple{&lazily_bound<members>::call...});

}  // namespace zeb::direct_solver
