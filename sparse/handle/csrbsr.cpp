/// Between a caller's CSR arrays and its BSR arrays, without a handle and on the calling thread.

#include <algorithm>
#include <cstdint>

#include "sparse/handle/compressed.hpp"
#include "sparse/handle/row_sort.hpp"
#include "zeb/sparse/convert.h"
#include "zeb_core/define.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse {
namespace {

/// One side of the conversion.
template <class T>
struct caller_arrays {
  T* values;
  int* indices;
  int* pointers;

  // The row ends are the same array one step on, so `pointers` needs one entry more than there are
  // rows.
  row_pattern pattern(int base) const { return {base, pointers, pointers + 1, indices}; }
};

template <class T>
struct conversion {
  int base;
  sparse_block_layout layout;
  int size;
  // Elements from the start of one block to the start of the next. It may exceed size * size;
  // fill_blocks then zeroes the block and not the gap.
  std::ptrdiff_t stride;
  caller_arrays<T> csr, bsr;

  T* block(std::ptrdiff_t position) const { return bsr.values + position * stride; }

  // With size 2 and stride 4, block 3 starts at element 12, and its row 1, column 0 is element 14
  // in row-major and 13 in column-major layout.
  T& element(std::ptrdiff_t position, int row, int column) const {
    return block(position)[offset_in_block(layout, size, row, column)];
  }

  /// Calls body(row in the block, column, position) for the CSR entries of a block row.
  template <class Body>
  void for_each_entry(int block_row, int m, Body body) const {
    const row_pattern a = csr.pattern(base);
    const share rows = nth_block(block_row, size, m);
    for (int row = rows.first; row < rows.end(); ++row) {
      for (int k = a.begin(row); k < a.end(row); ++k) body(row - rows.first, a.column(k), k);
    }
  }
};

/// The block columns are addresses in the markers, so none may lie outside the square.
int check_rows(row_pattern a, int m, std::int64_t columns) {
  // A row's bounds are tested before its indices are read, and null indices matter only once a row
  // has entries.
  for (int row = 0; row < m; ++row) {
    if (a.starts[row] < a.base || a.ends[row] < a.starts[row]) return status::invalid;
    if (a.length(row) > 0 && a.indices == nullptr) return status::null_argument;
    for (int k = a.begin(row); k < a.end(row); ++k) {
      if (a.indices[k] < a.base || a.column(k) >= columns) return status::invalid;
    }
  }
  return status::ok;
}

/// A marker holds the position of the last block made in its block column; one from an earlier
/// block row lies before the start of this one, so no marker is ever cleared.
constexpr int unmarked = -1;

template <class T>
void count_blocks(const conversion<T>& c, int m, const array<int>& markers) {
  int count = 0;
  for (int block_row = 0; block_row < std::ssize(markers); ++block_row) {
    const int first = count;
    c.for_each_entry(block_row, m, [&](int, int column, int) {
      int& marker = markers[column / c.size];
      // With size 2, columns 0, 1 and 5 fall into block columns 0, 0 and 2: the first and the
      // third make a block, the second finds the marker already at `first`.
      if (marker < first) marker = count++;
    });
    c.bsr.pointers[block_row + 1] = count + c.base;
  }
  // The total takes the slot of the first pointer, where a caller can read how many blocks to make
  // room for.
  c.bsr.pointers[0] = count;
}

/// Without `bsr.values` it writes the block columns alone.
template <class T>
void fill_blocks(const conversion<T>& c, int m, const array<int>& markers) {
  const std::ptrdiff_t area = std::ptrdiff_t{c.size} * c.size;
  const bool has_values = c.bsr.values != nullptr;
  for (int block_row = 0; block_row < std::ssize(markers); ++block_row) {
    const int first = c.bsr.pointers[block_row] - c.base;
    int next = first;
    c.for_each_entry(block_row, m, [&](int row, int column, int k) {
      int& marker = markers[column / c.size];
      if (marker < first) {
        marker = next++;
        c.bsr.indices[marker] = column / c.size + c.base;
        // A CSR row need not store every element of the block, so a new block starts as zeros.
        if (has_values) std::fill_n(c.block(marker), area, T{0});
      }
      // Entries that share a place do not add up: the last one read stays.
      if (has_values) c.element(marker, row, column % c.size) = c.csr.values[k];
    });
    // Sorting waits for the end of the block row, since it moves blocks away from the positions in
    // the markers. Later block rows only compare those with their own start.
    sort_blocks(c.bsr.indices, c.bsr.values, area, c.stride, first, next);
  }
}

template <class T>
int csr_to_bsr(conversion<T> c, int m, int request) {
  const bool counts = request == -1, fills_values = request > 0;
  if (c.size < 1 || c.stride < std::int64_t{c.size} * c.size) return status::invalid;
  if (m < 0 || (c.base != 0 && c.base != 1)) return status::invalid;
  const int block_rows = blocks_for(m, c.size);
  // The product can exceed an int, as with 2147483647 rows in blocks of 2, hence 64 bits.
  if (const int error = check_rows(c.csr.pattern(c.base), m, std::int64_t{block_rows} * c.size))
    return error;
  if (!counts && c.csr.pointers[m] > c.csr.pointers[0]) {
    if (c.bsr.indices == nullptr) return status::null_argument;
    if (fills_values && (c.csr.values == nullptr || c.bsr.values == nullptr))
      return status::null_argument;
  }
  // From here on null values are the sign to write the pattern alone.
  if (!fills_values) c.bsr.values = nullptr;

  c.bsr.pointers[0] = c.base;
  return unless_refused(status::no_memory, [&] {
    (counts ? count_blocks<T> : fill_blocks<T>)(c, m, array<int>(block_rows, unmarked));
    return status::ok;
  });
}

/// It trusts its arrays, and reads no value that it does not need.
template <class T>
int bsr_to_csr(const conversion<T>& c, int block_rows, bool drops_zeros, bool has_values) {
  const row_pattern blocks = c.bsr.pattern(c.base);
  int* pointer = c.csr.pointers;
  *pointer = c.base;
  int position = 0;
  for (int block_row = 0; block_row < block_rows; ++block_row) {
    for (int i = 0; i < c.size; ++i) {
      // Every block of the block row gives its element row i before i advances, so that the
      // entries of one CSR row stand together.
      for (int k = blocks.begin(block_row); k < blocks.end(block_row); ++k) {
        for (int j = 0; j < c.size; ++j) {
          if (drops_zeros && c.element(k, i, j) == T{0}) continue;
          // Tested before the entry is written; the rows finished by then stay in the caller's
          // arrays after a failure.
          if (!fits_int(position + std::int64_t{1}, c.base)) return status::no_memory;
          if (has_values) c.csr.values[position] = c.element(k, i, j);
          // Block column 3 with size 2 and base 1 gives the columns 7 and 8.
          c.csr.indices[position++] = blocks.column(k) * c.size + j + c.base;
        }
      }
      *++pointer = position + c.base;
    }
  }
  return status::ok;
}

template <class T>
int csrbsr(const int* job, const int* m, const int* block_dim, const int* block_stride,
           T* csr_values, int* csr_cols, int* csr_row_ptr, T* bsr_values, int* bsr_cols,
           int* bsr_row_ptr) {
  if (job == nullptr || m == nullptr || block_dim == nullptr || block_stride == nullptr ||
      csr_row_ptr == nullptr || bsr_row_ptr == nullptr)
    return status::null_argument;
  const conversion<T> c{
      .base = job[1],
      .layout = job[2] == 0 ? sparse_block_layout::row_major : sparse_block_layout::column_major,
      .size = *block_dim,
      .stride = *block_stride,
      .csr = {csr_values, csr_cols, csr_row_ptr},
      .bsr = {bsr_values, bsr_cols, bsr_row_ptr}};
  // `m` counts rows on the way to BSR but block rows on the way back. job[5] differs too: to BSR,
  // -1 counts and a positive number asks for values; to CSR, anything but 0 does.
  return job[0] == 0 ? csr_to_bsr(c, *m, job[5]) : bsr_to_csr(c, *m, job[3] == 1, job[5] != 0);
}

}  // namespace
}  // namespace zeb::sparse

#define ZEB_EXPORT_CSRBSR(p, T, R) \
  ZEB_DEFINE(zeb_sparse_##p##_csrbsr_i4, 10, zeb::sparse::csrbsr<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_CSRBSR)
