/// The routines of OpenBLAS and its LAPACK. Inside the core these names mean its private copy; in a
/// test or a measurement they mean the shared library that we compare with.
///
///   ZEB_OPENBLAS_ALL(ZEB_LACPY, lacpy)
///
/// at file scope declares `zeb::openblas::slacpy` to `zlacpy`, with the family's signature, and the
/// overloads `zeb::openblas::lacpy`. They append the string lengths that Fortran expects.
#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "zeb/blas.h"
#include "zeb/overloads.hpp"

namespace zeb::openblas::detail {

template <class... Parameters>
using one_for_each_option =
    std::make_index_sequence<(std::is_same_v<Parameters, const char*> + ... + 0)>;

template <class Result, class Options, class... Parameters>
struct fortran;

template <class Result, std::size_t... option, class... Parameters>
struct fortran<Result, std::index_sequence<option...>, Parameters...> {
  using symbol = Result(Parameters..., decltype(option)...) noexcept;

  template <symbol* routine>
  static Result call(Parameters... arguments) noexcept {
    return routine(arguments..., (static_cast<void>(option), 1)...);
  }
};

template <class Signature>
struct routine;

template <class Result, class... Parameters>
struct routine<Result(Parameters...)>
    : fortran<Result, one_for_each_option<Parameters...>, Parameters...> {};

}  // namespace zeb::openblas::detail

/// Declares one routine, given its function type.
#define ZEB_OPENBLAS(name, ...)                                             \
  namespace zeb::openblas {                                                 \
  extern "C" detail::routine<__VA_ARGS__>::symbol name##_;                  \
  inline constexpr auto name = detail::routine<__VA_ARGS__>::call<name##_>; \
  }

#define ZEB_OPENBLAS_REAL_MEMBERS(SIGNATURE, name) \
  ZEB_OPENBLAS(s##name, SIGNATURE(, float, float)) \
  ZEB_OPENBLAS(d##name, SIGNATURE(, double, double))
#define ZEB_OPENBLAS_COMPLEX_MEMBERS(SIGNATURE, name)          \
  ZEB_OPENBLAS(c##name, SIGNATURE(, zeb_complex_float, float)) \
  ZEB_OPENBLAS(z##name, SIGNATURE(, zeb_complex_double, double))
#define ZEB_OPENBLAS_OVERLOADS(name, ...)       \
  namespace zeb::openblas {                     \
  inline constexpr overloads<__VA_ARGS__> name; \
  }

#define ZEB_OPENBLAS_REAL(SIGNATURE, name)   \
  ZEB_OPENBLAS_REAL_MEMBERS(SIGNATURE, name) \
  ZEB_OPENBLAS_OVERLOADS(name, ZEB_REAL(, name))
#define ZEB_OPENBLAS_COMPLEX(SIGNATURE, name)   \
  ZEB_OPENBLAS_COMPLEX_MEMBERS(SIGNATURE, name) \
  ZEB_OPENBLAS_OVERLOADS(name, ZEB_COMPLEX(, name))

/// For a family whose complex members go by another name, which the overloads take: (ormqr, unmqr).
#define ZEB_OPENBLAS_REAL_AND_COMPLEX(SIGNATURE, real_name, name) \
  ZEB_OPENBLAS_REAL_MEMBERS(SIGNATURE, real_name)                 \
  ZEB_OPENBLAS_COMPLEX_MEMBERS(SIGNATURE, name)                   \
  ZEB_OPENBLAS_OVERLOADS(name, ZEB_REAL(, real_name), ZEB_COMPLEX(, name))
#define ZEB_OPENBLAS_ALL(SIGNATURE, name) ZEB_OPENBLAS_REAL_AND_COMPLEX(SIGNATURE, name, name)

/// For the complex members of a Hermitian family, whose real ones are the symmetric family's.
#define ZEB_OPENBLAS_HERMITIAN(SIGNATURE, symmetric_name, name) \
  ZEB_OPENBLAS_COMPLEX_MEMBERS(SIGNATURE, name)                 \
  ZEB_OPENBLAS_OVERLOADS(name, ZEB_REAL(, symmetric_name), ZEB_COMPLEX(, name))

ZEB_OPENBLAS_ALL(ZEB_AXPY, axpy)
ZEB_OPENBLAS_ALL(ZEB_COPY, copy)
ZEB_OPENBLAS_ALL(ZEB_SWAP, swap)
ZEB_OPENBLAS_ALL(ZEB_SCAL, scal)
ZEB_OPENBLAS_ALL(ZEB_ROT, rot)
ZEB_OPENBLAS_REAL(ZEB_DOT, dot)

ZEB_OPENBLAS_ALL(ZEB_GEMV, gemv)
ZEB_OPENBLAS_ALL(ZEB_TRMV, trmv)
ZEB_OPENBLAS_ALL(ZEB_TRMV, trsv)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_SYMV, symv, hemv)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_SYR2, syr2, her2)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_GER, ger, geru)
ZEB_OPENBLAS_HERMITIAN(ZEB_GER, ger, gerc)

ZEB_OPENBLAS_ALL(ZEB_GEMM, gemm)
ZEB_OPENBLAS_ALL(ZEB_TRMM, trmm)
ZEB_OPENBLAS_ALL(ZEB_TRMM, trsm)
ZEB_OPENBLAS_ALL(ZEB_SYMM, symm)
ZEB_OPENBLAS_ALL(ZEB_SYRK, syrk)
ZEB_OPENBLAS_ALL(ZEB_SYR2K, syr2k)
ZEB_OPENBLAS_HERMITIAN(ZEB_SYMM, symm, hemm)
ZEB_OPENBLAS_HERMITIAN(ZEB_HERK, syrk, herk)
ZEB_OPENBLAS_HERMITIAN(ZEB_HER2K, syr2k, her2k)
