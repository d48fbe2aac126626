/// How both libraries define their exported functions.
///
///   #define ZEB_EXPORT_GEMM(p, T, R) ZEB_DEFINE(zeb_blas_##p##gemm, 13, zeb::blas::gemm<T>)
///   ZEB_FOR_ALL_TYPES(ZEB_EXPORT_GEMM)
#pragma once

#include <cstddef>
#include <type_traits>

#include "zeb_core/scalar.hpp"

/// Expand MACRO(precision letter, element type, its real type) for every type of a kind.
#define ZEB_FOR_REAL_TYPES(MACRO) MACRO(s, float, float) MACRO(d, double, double)
#define ZEB_FOR_COMPLEX_TYPES(MACRO) \
  MACRO(c, zeb_complex_float, float) MACRO(z, zeb_complex_double, double)
#define ZEB_FOR_ALL_TYPES(MACRO) \
  ZEB_FOR_REAL_TYPES(MACRO)      \
  ZEB_FOR_COMPLEX_TYPES(MACRO)

/// Defines the declared function `name`, which has `count` parameters, as a call of the function
/// that follows, with the same parameters in the same order. Where `name` takes an address, that
/// function may take instead
///
///   a value:      it is read once; a `char` arrives in upper case
///   a reference:  for a scalar result such as `int& info`
#define ZEB_DEFINE(name, count, ...)                                                           \
  static_assert(zeb::detail::signature<decltype(name)>::parameter_count == count,              \
                #name " is not declared with " #count " parameters");                          \
  ZEB_API auto name(                                                                           \
      ZEB_LIST_##count(ZEB_PARAMETER, name)) noexcept->zeb::detail::result_t<decltype(name)> { \
    return zeb::detail::hand_on<__VA_ARGS__>(ZEB_LIST_##count(ZEB_ARGUMENT, name));            \
  }

/// Defines an entry with a long list by its own signature, as the call that follows, so that every
/// argument is bound by name. It need not use all its parameters.
///
///   ZEB_DEFINE_LONG(ZEB_SIGNATURE_SOLVE(zeb_##p##solve, T, R), solve<T>({.n = *n, .x = x}))
// clang-format off
#define ZEB_DEFINE_LONG(signature, ...)                      \
  _Pragma("GCC diagnostic push")                             \
  _Pragma("GCC diagnostic ignored \"-Wunused-parameter\"")   \
  ZEB_API signature noexcept { return __VA_ARGS__; }         \
  _Pragma("GCC diagnostic pop")
// clang-format on

#define ZEB_PARAMETER(name, index) zeb::detail::parameter_t<decltype(name), index> argument_##index
#define ZEB_ARGUMENT(name, index) argument_##index

#define ZEB_LIST_1(ITEM, name) ITEM(name, 0)
#define ZEB_LIST_2(ITEM, name) ZEB_LIST_1(ITEM, name), ITEM(name, 1)
#define ZEB_LIST_3(ITEM, name) ZEB_LIST_2(ITEM, name), ITEM(name, 2)
#define ZEB_LIST_4(ITEM, name) ZEB_LIST_3(ITEM, name), ITEM(name, 3)
#define ZEB_LIST_5(ITEM, name) ZEB_LIST_4(ITEM, name), ITEM(name, 4)
#define ZEB_LIST_6(ITEM, name) ZEB_LIST_5(ITEM, name), ITEM(name, 5)
#define ZEB_LIST_7(ITEM, name) ZEB_LIST_6(ITEM, name), ITEM(name, 6)
#define ZEB_LIST_8(ITEM, name) ZEB_LIST_7(ITEM, name), ITEM(name, 7)
#define ZEB_LIST_9(ITEM, name) ZEB_LIST_8(ITEM, name), ITEM(name, 8)
#define ZEB_LIST_10(ITEM, name) ZEB_LIST_9(ITEM, name), ITEM(name, 9)
#define ZEB_LIST_11(ITEM, name) ZEB_LIST_10(ITEM, name), ITEM(name, 10)
#define ZEB_LIST_12(ITEM, name) ZEB_LIST_11(ITEM, name), ITEM(name, 11)
#define ZEB_LIST_13(ITEM, name) ZEB_LIST_12(ITEM, name), ITEM(name, 12)
#define ZEB_LIST_14(ITEM, name) ZEB_LIST_13(ITEM, name), ITEM(name, 13)
#define ZEB_LIST_15(ITEM, name) ZEB_LIST_14(ITEM, name), ITEM(name, 14)
#define ZEB_LIST_16(ITEM, name) ZEB_LIST_15(ITEM, name), ITEM(name, 15)
#define ZEB_LIST_17(ITEM, name) ZEB_LIST_16(ITEM, name), ITEM(name, 16)
#define ZEB_LIST_18(ITEM, name) ZEB_LIST_17(ITEM, name), ITEM(name, 17)
#define ZEB_LIST_19(ITEM, name) ZEB_LIST_18(ITEM, name), ITEM(name, 18)
#define ZEB_LIST_20(ITEM, name) ZEB_LIST_19(ITEM, name), ITEM(name, 19)
#define ZEB_LIST_21(ITEM, name) ZEB_LIST_20(ITEM, name), ITEM(name, 20)
#define ZEB_LIST_22(ITEM, name) ZEB_LIST_21(ITEM, name), ITEM(name, 21)
#define ZEB_LIST_23(ITEM, name) ZEB_LIST_22(ITEM, name), ITEM(name, 22)
#define ZEB_LIST_24(ITEM, name) ZEB_LIST_23(ITEM, name), ITEM(name, 23)

namespace zeb::detail {

template <std::size_t index, class First, class... Rest>
struct nth : nth<index - 1, Rest...> {};

template <class First, class... Rest>
struct nth<0, First, Rest...> : std::type_identity<First> {};

/// The argument as a parameter of type `Parameter` wants it.
template <class Parameter, class Argument>
Parameter read_as(Argument argument) {
  if constexpr (!std::is_pointer_v<Argument> || std::is_pointer_v<Parameter>) {
    return argument;
  } else {
    static_assert(
        std::is_same_v<std::remove_cvref_t<Parameter>, std::remove_cvref_t<decltype(*argument)>>);
    if constexpr (std::is_same_v<Parameter, char>) {
      return upper_case(*argument);
    } else {
      return *argument;
    }
  }
}

template <class Function>
struct signature;

template <class Result, class... Parameters, bool is_noexcept>
struct signature<Result(Parameters...) noexcept(is_noexcept)> {
  using result = Result;
  static constexpr std::size_t parameter_count = sizeof...(Parameters);

  template <std::size_t index>
  using parameter = typename nth<index, Parameters...>::type;

  template <auto function, class... Arguments>
  static Result call(Arguments... arguments) {
    return function(read_as<Parameters>(arguments)...);
  }
};

template <class Function>
using result_t = typename signature<Function>::result;

template <class Function, std::size_t index>
using parameter_t = typename signature<Function>::template parameter<index>;

template <auto function, class... Arguments>
auto hand_on(Arguments... arguments) {
  using callee = signature<std::remove_pointer_t<decltype(function)>>;
  return callee::template call<function>(arguments...);
}

}  // namespace zeb::detail
