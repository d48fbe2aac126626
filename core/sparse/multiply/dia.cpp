/// The DIA form times a vector: for each diagonal of a block, one load of its values and one of x.

#include "core/sparse/multiply/panels.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/multiply_kernels.hpp"

namespace zeb::core::multiply {
namespace {

constexpr int height = dia_block_rows;

/// Whether all lanes of these ascending diagonals lie within x.
bool stays_inside(const int* offsets, int diagonals, int cols) {
  return diagonals == 0 || (offsets[0] >= 0 && offsets[diagonals - 1] <= cols - height);
}

template <class T>
void mv(int count, int tail_rows, int cols, const int* block_diag_start, const int* diag_offset,
        const T* diag_values, T alpha, T beta, const T* x, T* y) {
  with_widest_vectors([=](auto bytes) {
    const scaling<T> result{alpha, beta};
    for (int block = 0; block < count + (tail_rows > 0); ++block) {
      const std::ptrdiff_t first = block_diag_start[block] - block_diag_start[0];
      const int diagonals = block_diag_start[block + 1] - block_diag_start[block];
      const int rows = block < count ? height : tail_rows;
      const int* const offsets = diag_offset + first;
      const T* const values = diag_values + first * height;
      T* const block_y = y + block * height;

      const auto x_of = [=]<class Pack>(int diagonal, int row, Pack) {
        return Pack::load(x + offsets[diagonal] + row);
      };
      const auto column_of = [=](int diagonal, int row) { return offsets[diagonal] + row; };
      const bool done = rows == height && stays_inside(offsets, diagonals, cols) &&
                        multiply_in_lanes<height, bytes>(values, diagonals, x_of, result, block_y);
      if (!done) multiply_entries(values, height, diagonals, rows, column_of, x, result, block_y);
    }
  });
}

}  // namespace
}  // namespace zeb::core::multiply

#define ZEB_EXPORT_DIA(p, T, R) \
  ZEB_DEFINE(zeb_sparse_##p##_dia_mv_ker_i4, 10, zeb::core::multiply::mv<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_DIA)
