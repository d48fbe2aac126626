/// A call on a handle in the terms of the classic drivers and kernels.
#pragma once

#include <array>
#include <cstddef>

#include "sparse/calls.hpp"
#include "spblas/options.hpp"
#include "spblas/thunks.hpp"

namespace zeb::sparse {

constexpr char transpose_letter(int operation) { return "ntc"[operation - op::plain]; }

/// A letter for each matrix type, from the general to the block-diagonal one.
using type_letters = const char (&)[8];

/// The six letters of a classic descriptor.
constexpr std::array<char, 7> classic_descriptor(type_letters types, sparse_matrix_descr descr,
                                                 int index_base) {
  return {types[descr.type - matrix_type::general],
          descr.fill == fill_mode::lower ? 'l' : 'u',
          descr.diag == diag_type::non_unit ? 'n' : 'u',
          index_base == 0 ? 'c' : 'f',
          '*',
          '*',
          '\0'};
}

/// The arrays of a record as the classic kernels count them: from the first row's first entry.
template <class T>
struct shifted_arrays {
  shifted_arrays(const sparse_storage_record& a, int stored_rows) {
    const std::ptrdiff_t first = stored_rows > 0 ? a.rows_start[0] - a.index_base : 0;
    values = a.values.as<T>() + first * a.block_area();
    indices = a.col_indx + first;
  }

  const T* values;
  const int* indices;
};

template <class T>
using csr_mm_kernel = void (*)(ZEB_CSR_MM_OPERANDS(T));

/// The classic kernel for a product with a CSR matrix, whose blocks are single elements.
template <class T>
csr_mm_kernel<T> csr_mm_kernel_for(int operation, sparse_matrix_descr descr, int index_base,
                                   int layout) {
  const auto descriptor = classic_descriptor("gshtdtd", descr, index_base);
  kernel_letters letters = spblas::letters_for<T>(
      spblas::operation{operation != op::plain, conjugates_values<T>(operation)},
      spblas::decode(descriptor.data()));
  letters.layout = layout == dense_layout::row_major ? 'c' : 'f';
  return spblas::csr_kernels<T>().mm[letters];
}

/// Calls such a kernel on the handle's own record.
template <class T>
int call_csr_mm_kernel(csr_mm_kernel<T> kernel, const mm_call<T>& call) {
  const sparse_storage_record& a = *call.a.own_record;
  const shifted_arrays<T> arrays(a, a.rows);
  kernel(&a.rows, &call.columns, &a.cols, &call.alpha, arrays.values, arrays.indices, a.rows_start,
         a.rows_end, call.x, &call.ldx, call.y, &call.ldy, &call.beta);
  return status::ok;
}

}  // namespace zeb::sparse
