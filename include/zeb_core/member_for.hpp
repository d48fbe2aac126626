/// The member of a family for an element type, where the arguments do not show the type. Where they
/// do, `overloads` finds it.
#pragma once

#include <tuple>

#include "zeb_core/scalar.hpp"

namespace zeb {

/// The address of another library's function would have the loader bind it at once, and not on its
/// first call. The address of `call` does not.
template <auto function>
struct lazily_bound;

template <class Result, class... Parameters, Result (*function)(Parameters...) noexcept>
struct lazily_bound<function> {
  static Result call(Parameters... arguments) noexcept { return function(arguments...); }
};

/// Of functions in the order s, d, c, z, the one for T. Two serve families of one field, or both
/// fields alike.
///
///   member_for<T, ZEB_ALL(zeb_blas_, gemm_map_thread_to_kernel)>(...)
template <class T, auto... members>
inline constexpr auto member_for = std::get<precision_index<T> % sizeof...(members)>(std::tuple{
    &lazily_bound<members>::call...});

}  // namespace zeb
