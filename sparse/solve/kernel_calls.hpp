/// How the arrays of an analysis reach the core's kernels for one block. The `vectors` of each call
/// end its arguments.
#pragma once

#include "zeb_core/sparse/analysis.hpp"
#include "zeb_core/sparse/sweep_kernels.hpp"

namespace zeb::sparse {

/// The row at which a kernel takes up the vectors of a block: the first row of the chunk that its
/// sweep reaches first.
inline int starting_row(const sparse_trsv_analysis& a, const row_block& block, direction way) {
  return block.rows.first + (way == direction::forward ? 0 : (block.chunks.count - 1) * a.chunk);
}

/// For the slices that start at `ptr`.
template <class T, class Kernel, class... Rest>
void call_with_slices(Kernel kernel, const sparse_trsv_analysis& a, const row_block& block,
                      const int* ptr, const array<int>& col, const value_array& val, Rest... rest) {
  kernel(a.chunk, block.chunks.count, block.rows.count % a.chunk, col.data() + a.cell(*ptr),
         val.as<T>() + a.cell(*ptr), ptr, rest...);
}

/// What a forward kernel gets for its `in_ptr` in the chunk layout.
enum class chunk_pointers { withheld, passed };

template <class T, class Kernel, class... Vectors>
void call_forward(Kernel kernel, const sparse_trsv_analysis& a, const row_block& block,
                  chunk_pointers pointers, Vectors... vectors) {
  const int row = block.rows.first, number = block.chunks.first;
  const int* in_ptr = &a.lo_in_ptr[a.has_chunk_layout() ? number : row];
  const int* in_col = a.lo_in_col.data();
  const T* in_val = a.lo_in_val.as<T>();
  if (a.has_chunk_layout()) {
    in_col += number;
    in_val += a.cell(*in_ptr);
    if (pointers == chunk_pointers::withheld) in_ptr = nullptr;
  }
  call_with_slices<T>(kernel, a, block, &a.lo_slice_ptr[number], a.lo_slice_col, a.lo_slice_val,
                      &a.lo_ext_width[number + 1], &a.lo_masks[row], in_ptr, in_col, in_val,
                      vectors...);
}

template <class T, class Kernel, class... Vectors>
void call_backward(Kernel kernel, const sparse_trsv_analysis& a, const row_block& block,
                   Vectors... vectors) {
  const int row = starting_row(a, block, direction::backward);
  const int number = a.reverse_number(block.chunks.end() - 1);
  const bool by_chunk = a.has_chunk_layout();
  const int* const in_ptr = by_chunk ? nullptr : &a.up_in_ptr[row];
  const int* const in_col = a.up_in_col.data() + (by_chunk ? number : 0);
  const T* const in_val = a.up_in_val.as<T>() + (by_chunk ? a.cell(a.up_in_ptr[number]) : 0);
  call_with_slices<T>(kernel, a, block, &a.up_ext_ptr[number], a.up_ext_col, a.up_ext_val,
                      &a.up_masks[row], in_ptr, in_col, in_val, vectors...);
}

}  // namespace zeb::sparse
