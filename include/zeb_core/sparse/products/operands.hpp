/// How the sums and products, in both libraries, see their operands.
#pragma once

#include <cstddef>

#include "zeb/overloads.hpp"
#include "zeb/sparse/product_drivers.h"
#include "zeb_core/sparse/records.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse::products {

namespace stage {
constexpr int full = ZEB_SPARSE_STAGE_FULL;
constexpr int count = ZEB_SPARSE_STAGE_COUNT;
constexpr int finish = ZEB_SPARSE_STAGE_FINISH;
constexpr int pattern = ZEB_SPARSE_STAGE_PATTERN;
constexpr int finish_pattern = ZEB_SPARSE_STAGE_FINISH_PATTERN;
}  // namespace stage

/// The positions of the entries of row i.
inline share entries_of(const row_pattern& a, int i) { return {a.begin(i), a.length(i)}; }

template <class T>
struct sparse_rows : row_pattern {
  const T* values;
};

template <class T>
sparse_rows<T> with_values(row_pattern pattern, const T* values) {
  return {pattern, values};
}

/// The matrix of an own record, or that of a transposed copy for this operation.
template <class T>
sparse_rows<T> rows_of(const sparse_storage_record& a, int operation = op::plain) {
  return {a.pattern(), a.values_for<T>(operation)};
}

template <class T>
inline constexpr int adjoint_operation = is_complex<T> ? op::conjugate_transposed : op::transposed;

/// The blocks of two factors; a layout is 0 for row-major.
struct block_format {
  int a_layout, b_layout, size;
};

constexpr int layout_flag(sparse_block_layout layout) {
  return layout == sparse_block_layout::column_major;
}

constexpr std::ptrdiff_t block_elements(int block_size) {
  return std::ptrdiff_t{block_size} * block_size;
}

/// A result is one-based, or has column-major blocks, only if both operands do.
inline matrix_shape result_shape(sparse_format format, int rows, int cols,
                                 const sparse_storage_record& a, const sparse_storage_record& b) {
  const auto layout =
      a.block_layout == b.block_layout ? a.block_layout : sparse_block_layout::row_major;
  return {format, a.index_base & b.index_base, rows, cols, a.block_size, layout};
}

/// Whether two handles have a format that sparse results are made of, and agree in it and in their
/// element type.
inline bool are_combinable(const sparse_matrix_handle& a, const sparse_matrix_handle& b) {
  return (a.format == sparse_format::csr || a.format == sparse_format::bsr) &&
         a.format == b.format && a.value_type == b.value_type;
}

/// The origin from which indices that count from `base` reach into an array. Null stays null.
template <class T>
T* moved_back(T* elements, std::ptrdiff_t base) {
  return elements != nullptr ? elements - base : nullptr;
}

/// In place of an alpha that is known to be 1: it multiplies by doing nothing.
struct one {
  template <class T>
  friend T operator*(one, T x) {
    return x;
  }
};

}  // namespace zeb::sparse::products

/// The operand that the parameters ZEB_SPARSE_ROWS(T, x) make up, and its pattern.
#define ZEB_PATTERN_OF(x) \
  (zeb::sparse::row_pattern{x##_base, x##_rows_start, x##_rows_end, x##_col_indx})
#define ZEB_ROWS_OF(x) with_values(ZEB_PATTERN_OF(x), x##_values)

/// An operand as the arguments for such parameters.
#define ZEB_ARRAYS_OF(x) (x).base, (x).values, (x).indices, (x).starts, (x).ends

/// The parameters for a result whose rows are counted and are now to be filled.
#define ZEB_SPARSE_COUNTED(T) int c_base, T *c_values, int *c_col_indx, const int *c_rows_ptr

/// What the three parameters of these names make up.
#define ZEB_BLOCK_FORMAT (block_format{a_block_layout, b_block_layout, block_size})
