/// The codes of the sparse entries under short names, their checks, and the way from a handle's
/// value type to a template.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "zeb/sparse/codes.h"
#include "zeb_core/scalar.hpp"

namespace zeb::sparse {

namespace status {
constexpr int ok = ZEB_SPARSE_OK;
constexpr int null_argument = ZEB_SPARSE_NULL_ARGUMENT;
constexpr int no_memory = ZEB_SPARSE_NO_MEMORY;
constexpr int invalid = ZEB_SPARSE_INVALID;
constexpr int failed = ZEB_SPARSE_FAILED;
constexpr int unsupported = ZEB_SPARSE_UNSUPPORTED;
}  // namespace status

namespace op {
constexpr int plain = ZEB_SPARSE_PLAIN;
constexpr int transposed = ZEB_SPARSE_TRANSPOSED;
constexpr int conjugate_transposed = ZEB_SPARSE_CONJUGATE_TRANSPOSED;
}  // namespace op

namespace matrix_type {
constexpr int general = ZEB_SPARSE_GENERAL;
constexpr int symmetric = ZEB_SPARSE_SYMMETRIC;
constexpr int hermitian = ZEB_SPARSE_HERMITIAN;
constexpr int triangular = ZEB_SPARSE_TRIANGULAR;
constexpr int diagonal = ZEB_SPARSE_DIAGONAL;
constexpr int block_triangular = ZEB_SPARSE_BLOCK_TRIANGULAR;
constexpr int block_diagonal = ZEB_SPARSE_BLOCK_DIAGONAL;
}  // namespace matrix_type

namespace fill_mode {
constexpr int lower = ZEB_SPARSE_LOWER;
constexpr int upper = ZEB_SPARSE_UPPER;
constexpr int full = ZEB_SPARSE_FULL;
}  // namespace fill_mode

namespace diag_type {
constexpr int non_unit = ZEB_SPARSE_NON_UNIT;
constexpr int unit = ZEB_SPARSE_UNIT;
}  // namespace diag_type

namespace dense_layout {
constexpr int row_major = ZEB_SPARSE_ROW_MAJOR;
constexpr int column_major = ZEB_SPARSE_COLUMN_MAJOR;
}  // namespace dense_layout

enum class sparse_value_type { real_double, real_single, complex_double, complex_single };
enum class sparse_format { coo, csr, csc, bsr };

/// Whether a matrix of this format lies in a storage record.
constexpr bool is_compressed(sparse_format format) {
  return format == sparse_format::csr || format == sparse_format::csc ||
         format == sparse_format::bsr;
}

/// How a record's blocks are arranged; the codes of `dense_layout` are only ever arguments.
enum class sparse_block_layout { row_major, column_major };

constexpr sparse_block_layout block_layout_of(int layout) {
  return layout == dense_layout::row_major ? sparse_block_layout::row_major
                                           : sparse_block_layout::column_major;
}

constexpr int layout_code_of(sparse_block_layout layout) {
  return layout == sparse_block_layout::row_major ? dense_layout::row_major
                                                  : dense_layout::column_major;
}

/// Where element (row, column) lies in a block.
constexpr std::ptrdiff_t offset_in_block(sparse_block_layout layout, std::ptrdiff_t block_size,
                                         int row, int column) {
  return layout == sparse_block_layout::row_major ? row * block_size + column
                                                  : column * block_size + row;
}

constexpr bool is_operation(int operation) {
  return operation >= op::plain && operation <= op::conjugate_transposed;
}

constexpr bool is_layout(int layout) {
  return layout == dense_layout::row_major || layout == dense_layout::column_major;
}

/// Whether a matrix of this type is defined by one triangle.
constexpr bool reads_fill(int type) {
  return type == matrix_type::symmetric || type == matrix_type::hermitian ||
         type == matrix_type::triangular || type == matrix_type::block_triangular;
}

constexpr bool is_mirrored(int type) {
  return type == matrix_type::symmetric || type == matrix_type::hermitian;
}

constexpr bool is_diagonal(int type) {
  return type == matrix_type::diagonal || type == matrix_type::block_diagonal;
}

/// Whether an operation changes values of this type.
template <class T>
constexpr bool conjugates_values(int operation) {
  return is_complex<T> && operation == op::conjugate_transposed;
}

/// A field that the type does not read may hold anything.
constexpr bool is_descriptor(sparse_matrix_descr descr) {
  if (descr.type == matrix_type::general) return true;
  if (descr.type < matrix_type::general || descr.type > matrix_type::block_diagonal) return false;
  if (reads_fill(descr.type) && (descr.fill < fill_mode::lower || descr.fill > fill_mode::full))
    return false;
  return descr.diag == diag_type::non_unit || descr.diag == diag_type::unit;
}

constexpr int check_operation_and_descr(int operation, sparse_matrix_descr descr) {
  return is_operation(operation) && is_descriptor(descr) ? status::ok : status::invalid;
}

/// Whether a count of rows or entries, and so the last pointer of this base, fits an int.
constexpr bool fits_int(std::int64_t count, int index_base = 0) {
  return count <= std::numeric_limits<int>::max() - index_base;
}

template <class T>
inline constexpr auto value_type_of =
    static_cast<sparse_value_type>(2 * is_complex<T> + std::is_same_v<real_t<T>, float>);

/// What body(T{}) returns for the element type T that `value_type` names, or else `otherwise`:
///
///   return dispatch(a->value_type, [&]<class T>(T) { return inspect<T>(*a); });
template <class Body>
int dispatch(sparse_value_type value_type, Body body, int otherwise = status::unsupported) {
  switch (value_type) {
    case sparse_value_type::real_double:
      return body(double{});
    case sparse_value_type::real_single:
      return body(float{});
    case sparse_value_type::complex_double:
      return body(zeb_complex_double{});
    case sparse_value_type::complex_single:
      return body(zeb_complex_float{});
  }
  return otherwise;
}

}  // namespace zeb::sparse
