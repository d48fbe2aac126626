/// How the sparse kernels of the core are named, and the macros that spell whole lists of names.
///
/// The name zeb_spblas_dcsr1ntlnf__mvout_par, for one, falls into these parts:
///
///   d       the precision
///   csr     the format
///   1ntlnf  its `kernel_letters`; the middle four, without base and layout, are called its code
///   mvout   the kind: mv, mm and (for BSR) gemv multiply; sv and sm solve in place
///   par     it takes a range ahead of its operands; a seq kernel does not
///
/// Every argument goes by address and nothing is returned. The entries of a matrix may come in any
/// order; those that share a place add up, and those outside the part that the code names are
/// ignored.
#pragma once

#include "zeb/types.h"

namespace zeb {

/// The letters that tell the kernels of one precision, format and kind apart.
struct kernel_letters {
  /// '0' or '1'.
  char base;
  /// 'n' as stored, 't' transposed, 'c' transposed and conjugated, 's' conjugated. With the type
  /// 'a', a 'c' only conjugates: the caller negates alpha to transpose.
  char operation;
  /// 'g' general, 's' symmetric, 'h' Hermitian, 'a' antisymmetric, 't' triangular, 'd' diagonal.
  char type;
  /// 'l' lower, 'u' upper; '_' with the types 'g' and 'd'.
  char triangle;
  /// 'n' as stored, 'u' all ones; '_' with the types 'g' and 'a'.
  char diagonal;
  /// 'f' column-major, 'c' row-major.
  char layout;

  constexpr bool operator==(const kernel_letters&) const = default;

  constexpr bool transposes() const { return operation == 't' || operation == 'c'; }
  constexpr bool conjugates() const { return operation == 'c' || operation == 's'; }
};

/// The letters as they stand in a name: "1ntlnf".
consteval kernel_letters spelled(const char (&text)[7]) {
  return {text[0], text[1], text[2], text[3], text[4], text[5]};
}

}  // namespace zeb

/// The range of a par kernel: counted from 1, both ends included.
#define ZEB_RANGE const int *first, const int *last

// A list ZEB_..._KERNELS(X, p, T) expands X(name, letters, T) for each of its kernels of precision
// p. It is made of a list of codes, which hands all its arguments on to the macros below.
// clang-format off
#define ZEB_CODE(code, p, T, X, format, kind, base, layout) \
  X(zeb_spblas_##p##format##base##code##layout##__##kind, zeb::spelled(#base #code #layout), T)

/// The codes that begin with an operation and a type: both triangles, with both diagonals or none.
#define ZEB_TRIANGLES(start, ...)                                     \
  ZEB_CODE(start##ln, __VA_ARGS__) ZEB_CODE(start##lu, __VA_ARGS__)   \
  ZEB_CODE(start##un, __VA_ARGS__) ZEB_CODE(start##uu, __VA_ARGS__)
#define ZEB_STRICT_TRIANGLES(start, ...) \
  ZEB_CODE(start##l_, __VA_ARGS__) ZEB_CODE(start##u_, __VA_ARGS__)

/// A list of codes with the layout that goes with each index base, or with the other one.
#define ZEB_ONE_BASED(CODES, ...) CODES(__VA_ARGS__, 1, f)
#define ZEB_BOTH_BASES(CODES, ...) CODES(__VA_ARGS__, 1, f) CODES(__VA_ARGS__, 0, c)
#define ZEB_CROSSED_LAYOUTS(CODES, ...) CODES(__VA_ARGS__, 1, c) CODES(__VA_ARGS__, 0, f)

/// What follows p, if p is a complex precision.
#define ZEB_IF_COMPLEX(p, ...) ZEB_IF_COMPLEX_##p(__VA_ARGS__)
#define ZEB_IF_COMPLEX_s(...)
#define ZEB_IF_COMPLEX_d(...)
#define ZEB_IF_COMPLEX_c(...) __VA_ARGS__
#define ZEB_IF_COMPLEX_z(...) __VA_ARGS__

/// A list of kernels in all four precisions.
#define ZEB_EACH_KERNEL(KERNELS, X)                                   \
  KERNELS(X, s, float) KERNELS(X, d, double)                          \
  KERNELS(X, c, zeb_complex_float) KERNELS(X, z, zeb_complex_double)
// clang-format on
