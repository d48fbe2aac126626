/// The DIA form times a vector: for each diagonal of a block, one load of its values and one of x.

#include <algorithm>
#include <cstddef>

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

/// x between zeros, which the outer diagonals of a block reach with some of their lanes. It has at
/// least as many elements as a block has rows, or there would be no DIA form.
template <class T>
class padded_vector {
 public:
  padded_vector(const T* x, int cols) : x_(x), last_(cols - height) {
    std::copy_n(x, height, ends_ + height);
    std::copy_n(x + last_, height, ends_ + 2 * height);
  }

  /// As many elements as a block has rows, from this column on.
  const T* from(int column) const {
    if (column < 0) return ends_ + height + column;
    return column <= last_ ? x_ + column : ends_ + 2 * height + (column - last_);
  }

 private:
  const T* x_;
  int last_;
  T ends_[4 * height] = {};
};

/// Its arguments stay in registers. Those of the closure below would be read again after each store
/// to y, which cost narrow bands a tenth.
template <int bytes, class T>
void multiply_blocks(int count, int tail_rows, int cols, const int* starts, const int* diag_offset,
                     const T* diag_values, scaling<T> result, const T* x, T* y) {
  const padded_vector<T> padded(x, cols);
  for (int block = 0; block < count + (tail_rows > 0); ++block) {
    const std::ptrdiff_t first = starts[block] - starts[0];
    const int diagonals = starts[block + 1] - starts[block];
    const int rows = block < count ? height : tail_rows;
    const int* const offsets = diag_offset + first;
    const T* const values = diag_values + first * height;
    T* const block_y = y + block * height;

    const auto multiply = [&](auto x_from) {
      const auto x_of = [=]<class Pack>(int diagonal, int row, Pack) {
        return Pack::load(x_from(offsets[diagonal]) + row);
      };
      return multiply_in_lanes<height, bytes>(values, diagonals, x_of, result, block_y);
    };
    const bool done =
        rows == height && (stays_inside(offsets, diagonals, cols)
                               ? multiply([=](int column) { return x + column; })
                               : multiply([&](int column) { return padded.from(column); }));
    const auto column_of = [=](int diagonal, int row) { return offsets[diagonal] + row; };
    if (!done) multiply_entries(values, height, diagonals, rows, column_of, x, result, block_y);
  }
}

template <class T>
void mv(int count, int tail_rows, int cols, const int* block_diag_start, const int* diag_offset,
        const T* diag_values, T alpha, T beta, const T* x, T* y) {
  with_widest_vectors([=](auto bytes) {
    multiply_blocks<bytes>(count, tail_rows, cols, block_diag_start, diag_offset, diag_values,
                           scaling<T>{alpha, beta}, x, y);
  });
}

}  // namespace
}  // namespace zeb::core::multiply

#define ZEB_EXPORT_DIA(p, T, R) \
  ZEB_DEFINE(zeb_sparse_##p##_dia_mv_ker_i4, 10, zeb::core::multiply::mv<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_DIA)
