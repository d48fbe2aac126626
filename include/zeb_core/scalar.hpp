/// What a template needs to know of its element type, and how it finds an element.
#pragma once

#include <cstddef>
#include <type_traits>

#include "zeb/types.h"

namespace zeb {

template <class T>
using real_t = decltype(std::real(T{}));

template <class T>
inline constexpr bool is_complex = !std::is_arithmetic_v<T>;

/// The number of reals in an element.
template <class T>
inline constexpr int reals_in = is_complex<T> ? 2 : 1;

/// The place of T among the precisions, in the order of every list and table: s, d, c, z.
template <class T>
inline constexpr int precision_index = 2 * is_complex<T> + std::is_same_v<real_t<T>, double>;

/// The option that asks for the conjugate transpose.
template <class T>
inline constexpr char adjoint = is_complex<T> ? 'C' : 'T';

/// The complex conjugate; unlike std::conj it leaves a real number real.
template <class T>
constexpr T conjugate(T x) {
  if constexpr (is_complex<T>) {
    return {x.real(), -x.imag()};
  } else {
    return x;
  }
}

/// The address of element (row, column) of a column-major matrix, counted from 0.
template <class T>
constexpr T* at(T* a, std::ptrdiff_t ld, std::ptrdiff_t row, std::ptrdiff_t column) {
  return a + row + column * ld;
}

/// The same for op(A), which is the transpose for every option but 'N'.
template <class T>
constexpr T* at(char trans, T* a, std::ptrdiff_t ld, std::ptrdiff_t row, std::ptrdiff_t column) {
  return trans == 'N' ? at(a, ld, row, column) : at(a, ld, column, row);
}

constexpr char upper_case(char letter) {
  return letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 'a' + 'A') : letter;
}

/// The name by which messages and tuning queries know a routine: "DGEMM" for "GEMM" and double.
template <class T>
class routine_name {
 public:
  constexpr explicit routine_name(const char* family) {
    text_[0] = "SDCZ"[precision_index<T>];
    while (*family != '\0') text_[length_++] = *family++;
  }

  /// For a family whose complex members go by another name: ("ORMQR", "UNMQR").
  constexpr routine_name(const char* real_family, const char* complex_family)
      : routine_name(is_complex<T> ? complex_family : real_family) {}

  constexpr operator const char*() const { return text_; }

 private:
  char text_[24] = {};
  int length_ = 1;
};

}  // namespace zeb
