/// Element types, and the macros by which one declaration serves all of them.
///
/// A family of routines is written once, as a signature over its name, its element type T and the
/// real type R that belongs to T. The name of a member carries a precision letter, which comments
/// write as `?`:
///
///   s  float     c  zeb_complex_float
///   d  double    z  zeb_complex_double
///
/// Matrices are column-major with a leading dimension. Sizes and indices are 32-bit integers. An
/// option is its first character, as a rule in either case; no routine has hidden string lengths.
#pragma once

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
#include <complex>
typedef std::complex<float> zeb_complex_float;
typedef std::complex<double> zeb_complex_double;
#define ZEB_API extern "C" __attribute__((visibility("default")))
#define ZEB_NOEXCEPT noexcept
#else
typedef float _Complex zeb_complex_float;
typedef double _Complex zeb_complex_double;
#define ZEB_API extern
#define ZEB_NOEXCEPT
#endif

/// Declares one exported function.
#define ZEB_DECLARE(...) ZEB_API __VA_ARGS__ ZEB_NOEXCEPT;

/// Declare the members `prefix ? name` of a family, given its SIGNATURE(name, T, R).
#define ZEB_DECLARE_REAL(SIGNATURE, prefix, name)       \
  ZEB_DECLARE(SIGNATURE(prefix##s##name, float, float)) \
  ZEB_DECLARE(SIGNATURE(prefix##d##name, double, double))
#define ZEB_DECLARE_COMPLEX(SIGNATURE, prefix, name)                \
  ZEB_DECLARE(SIGNATURE(prefix##c##name, zeb_complex_float, float)) \
  ZEB_DECLARE(SIGNATURE(prefix##z##name, zeb_complex_double, double))
#define ZEB_DECLARE_ALL(SIGNATURE, prefix, name) \
  ZEB_DECLARE_REAL(SIGNATURE, prefix, name)      \
  ZEB_DECLARE_COMPLEX(SIGNATURE, prefix, name)
