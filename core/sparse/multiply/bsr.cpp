/// A general BSR matrix times a vector or a dense matrix. The sums of up to eight rows of a block
/// row stay in registers; a larger block is taken in several such bands.

#include <algorithm>
#include <cstddef>
#include <type_traits>

#include "core/sparse/multiply/sums.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/multiply_kernels.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core::multiply {
namespace {

constexpr int tallest_band = 8;

template <class T>
struct bsr_arrays {
  const T* values;
  const int *columns, *starts;
  int base, block_size;
  bool row_major;
};

/// Calls body(n as a constant) for an n from 1 to `most`.
template <int most, class Body>
void with_constant(int n, const Body& body) {
  if constexpr (most > 1) {
    if (n < most) return with_constant<most - 1>(n, body);
  }
  body(std::integral_constant<int, most>{});
}

/// `height` rows of a block row, from its row `top` on. The block size is an int or a constant.
template <int height, bool row_major, class T, class Size>
void band_times_vector(const bsr_arrays<T>& a, Size block_size, int block_row, int top, const T* x,
                       scaling<T> result, T* y) {
  const std::ptrdiff_t size = block_size;
  const std::ptrdiff_t row_step = row_major ? size : 1, column_step = row_major ? 1 : size;
  weighted_sum<T> sums[height];
  for (int e = a.starts[block_row] - a.base; e < a.starts[block_row + 1] - a.base; ++e) {
    const T* const band = a.values + e * size * size + top * row_step;
    const T* const stretch = x + (a.columns[e] - a.base) * size;
    for (int j = 0; j < size; ++j) {
      for (int i = 0; i < height; ++i)
        sums[i].add(stretch + j, band[i * row_step + j * column_step]);
    }
  }
  for (int i = 0; i < height; ++i) result.store(sums[i].total(), y + block_row * size + top + i);
}

template <bool row_major, class T>
void block_rows_times_vector(bsr_arrays<T> a, share rows, const T* x, scaling<T> result, T* y) {
  if (a.block_size <= tallest_band) {
    return with_constant<tallest_band>(a.block_size, [&](auto size) {
      for (int row = rows.first; row < rows.end(); ++row) {
        band_times_vector<size.value, row_major>(a, size, row, 0, x, result, y);
      }
    });
  }
  for (int row = rows.first; row < rows.end(); ++row) {
    for_each_group<tallest_band>(0, a.block_size, [&](int top, auto height) {
      band_times_vector<height.value, row_major>(a, a.block_size, row, top, x, result, y);
    });
  }
}

/// Column-major X and Y, a vector being one column. A tile of block rows stays in the cache from
/// one column to the next.
template <class T>
[[gnu::noinline]] void times_columns(bsr_arrays<T> a, share rows, int columns, const T* x, int ldx,
                                     scaling<T> result, T* y, int ldy) {
  constexpr int rows_in_cache = 256;
  with_widest_vectors([=](auto) {
    for_each_block(rows.count, blocks_for(rows_in_cache, a.block_size), [&](share tile) {
      tile.first += rows.first;
      for (int j = 0; j < columns; ++j) {
        const T* const x_column = at(x, ldx, 0, j);
        T* const y_column = at(y, ldy, 0, j);
        a.row_major ? block_rows_times_vector<true>(a, tile, x_column, result, y_column)
                    : block_rows_times_vector<false>(a, tile, x_column, result, y_column);
      }
    });
  });
}

/// The same band times one pack of the columns of a row-major X; `x` and `y` begin with that pack.
template <int height, class Pack, class T>
void band_times_pack(const bsr_arrays<T>& a, int block_row, int top, const T* x, int ldx,
                     scaling<T> result, T* y, int ldy) {
  const std::ptrdiff_t size = a.block_size;
  const std::ptrdiff_t row_step = a.row_major ? size : 1, column_step = a.row_major ? 1 : size;
  weighted_sum<T, Pack::size> sums[height];
  for (int e = a.starts[block_row] - a.base; e < a.starts[block_row + 1] - a.base; ++e) {
    const T* const band = a.values + e * size * size + top * row_step;
    for (int j = 0; j < size; ++j) {
      const Pack term = Pack::load(at(x, ldx, 0, (a.columns[e] - a.base) * size + j));
      for (int i = 0; i < height; ++i) sums[i].add(term, band[i * row_step + j * column_step]);
    }
  }
  for (int i = 0; i < height; ++i) {
    result.store(sums[i].total(), at(y, ldy, 0, block_row * size + top + i));
  }
}

/// Row-major X and Y.
template <class T>
void times_rows(bsr_arrays<T> a, share rows, int columns, const T* x, int ldx, scaling<T> result,
                T* y, int ldy) {
  with_widest_vectors([=]<int bytes>(vector_bytes<bytes>) {
    const auto multiply_band = [&](int row, share band) {
      with_constant<tallest_band>(band.count, [&]<int height>(std::integral_constant<int, height>) {
        for_each_group<bytes / sizeof(T)>(0, columns, [&](int first, auto width) {
          band_times_pack<height, pack<T, width.value>>(a, row, band.first, x + first, ldx, result,
                                                        y + first, ldy);
        });
      });
    };
    for (int row = rows.first; row < rows.end(); ++row) {
      for_each_block(a.block_size, tallest_band, [&](share band) { multiply_band(row, band); });
    }
  });
}

template <class T, bool row_major>
void mv(ZEB_BSR_MV_KER_OPERANDS(T)) {
  times_columns<T>({values, col_indx, rows_start, base, block_size, row_major},
                   {begin, end - begin}, 1, x, 0, {alpha, beta}, y, 0);
}

template <class T>
void mm(int begin, int end, int, int columns, int block_size, int block_layout,
        const int* rows_start, const int* col_indx, const T* values, T alpha, int layout,
        const T* x, int ldx, T beta, T* y, int ldy, int base) {
  const auto multiply = layout == 0 ? times_rows<T> : times_columns<T>;
  multiply({values, col_indx, rows_start, base, block_size, block_layout == 0},
           {begin, end - begin}, columns, x, ldx, {alpha, beta}, y, ldy);
}

}  // namespace
}  // namespace zeb::core::multiply

using namespace zeb::core::multiply;

#define ZEB_EXPORT_BSR(p, T, R)                                     \
  ZEB_DEFINE(zeb_sparse_##p##_bsr0ng_n_mv_ker_i4, 11, mv<T, true>)  \
  ZEB_DEFINE(zeb_sparse_##p##_bsr1ng_n_mv_ker_i4, 11, mv<T, false>) \
  ZEB_DEFINE(zeb_sparse_##p##_bsr_ng_n_mm_rows_i4, 17, mm<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_BSR)
