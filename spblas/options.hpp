/// The option letters of the sparse drivers, decoded once, and the kernel letters they lead to.
#pragma once

#include "zeb_core/scalar.hpp"
#include "zeb_core/spblas/letters.hpp"

namespace zeb::spblas {

/// How a family of drivers takes the letters of a descriptor.
struct descriptor_traits {
  /// What a triangle other than L and U means, and a diagonal other than N and U.
  bool stray_is_lower, stray_is_unit;
  /// Whether there is a fourth letter to read.
  bool has_indexing;
};

// clang-format off
//                                                     lower  unit   indexing
inline constexpr descriptor_traits usual_traits       {false, true,  true};
inline constexpr descriptor_traits dia_traits         {false, true,  false};
inline constexpr descriptor_traits bsr_product_traits {true,  false, true};
inline constexpr descriptor_traits sky_product_traits {false, false, false};
inline constexpr descriptor_traits sky_solve_traits   {false, true,  false};
// clang-format on

/// What a descriptor says.
struct spblas_descriptor {
  /// In upper case, and not necessarily one of the six.
  char type;
  bool lower;
  bool unit;
  /// Goes with row-major dense operands.
  bool zero_based;

  constexpr bool has_known_type() const {
    return type == 'G' || type == 'S' || type == 'H' || type == 'T' || type == 'A' || type == 'D';
  }

  /// The descriptor of the same arrays with rows and columns exchanged.
  constexpr spblas_descriptor flipped() const { return {type, !lower, unit, zero_based}; }

  /// For the solves that know only type T and take every other one as diagonal.
  constexpr spblas_descriptor triangular_or_diagonal() const {
    return {type == 'T' ? 'T' : 'D', lower, unit, zero_based};
  }

  constexpr bool is_identity() const { return type == 'D' && unit; }
};

/// The descriptor of a short form, from upper-case letters.
constexpr spblas_descriptor described_by(char type, char uplo, char diag, bool zero_based,
                                         descriptor_traits traits = usual_traits) {
  return {type, traits.stray_is_lower ? uplo != 'U' : uplo == 'L',
          traits.stray_is_unit ? diag != 'N' : diag == 'U', zero_based};
}

constexpr spblas_descriptor decode(const char* matdescra, descriptor_traits traits = usual_traits) {
  return described_by(upper_case(matdescra[0]), upper_case(matdescra[1]), upper_case(matdescra[2]),
                      traits.has_indexing && upper_case(matdescra[3]) == 'C', traits);
}

/// What is to be done to the stored matrix.
struct operation {
  bool transposes, conjugates;

  /// The same result from the arrays of the transpose.
  constexpr operation flipped() const { return {!transposes, conjugates}; }
};

/// For an upper-case `transa`; every letter but N and T asks for the conjugate transpose.
template <class T>
constexpr operation operation_of(char transa) {
  return {transa != 'N', is_complex<T> && transa != 'N' && transa != 'T'};
}

/// The letters of the kernel for a matrix of known type. A real Hermitian matrix is symmetric.
template <class T>
constexpr kernel_letters letters_for(char operation_letter, spblas_descriptor a) {
  const char type = a.type == 'H' && !is_complex<T> ? 'S' : a.type;
  return {.base = a.zero_based ? '0' : '1',
          .operation = operation_letter,
          .type = static_cast<char>(type - 'A' + 'a'),
          .triangle = type == 'G' || type == 'D' ? '_'
                      : a.lower                  ? 'l'
                                                 : 'u',
          .diagonal = type == 'G' || type == 'A' ? '_'
                      : a.unit                   ? 'u'
                                                 : 'n',
          .layout = a.zero_based ? 'c' : 'f'};
}

/// The same for the formats whose kernels transpose (CSR and DIA). Only a general or triangular
/// matrix needs all four operations: the others equal their transpose but for a sign or a
/// conjugate.
template <class T>
constexpr kernel_letters letters_for(operation op, spblas_descriptor a) {
  if (a.type == 'G' || a.type == 'T') {
    if (op.conjugates) return letters_for<T>(op.transposes ? 'c' : 's', a);
    return letters_for<T>(op.transposes ? 't' : 'n', a);
  }
  if (a.type == 'H' && is_complex<T>) {
    return letters_for<T>(op.transposes != op.conjugates ? 't' : 'n', a);
  }
  return letters_for<T>(op.conjugates && !a.is_identity() ? 'c' : 'n', a);
}

/// The alpha for the kernel: an antisymmetric matrix is transposed by its sign.
template <class T>
constexpr T signed_alpha(T alpha, operation op, spblas_descriptor a) {
  return a.type == 'A' && op.transposes ? -alpha : alpha;
}

}  // namespace zeb::spblas
