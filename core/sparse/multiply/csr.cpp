/// A general CSR matrix times a vector, with or without the dot product, and times a dense matrix.

#include <algorithm>
#include <complex>
#include <cstddef>
#include <type_traits>

#include "core/sparse/multiply/dot.hpp"
#include "core/sparse/multiply/gather.hpp"
#include "core/sparse/multiply/sums.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/multiply_kernels.hpp"

namespace zeb::core::multiply {
namespace {

/// Rows whose pointers count from `origin`, the number of the entry with which the arrays begin.
template <class T>
struct csr_arrays {
  struct row {
    int length;
    const T* values;
    const int* columns;
  };

  row operator[](std::ptrdiff_t i) const {
    const std::ptrdiff_t first = starts[i] - origin;
    return {ends[i] - starts[i], values + first, columns + first};
  }

  const T* values;
  const int *columns, *starts, *ends;
  int origin;
};

/// The sum of the first entries of a row, four at a time, so that no addition waits for the one
/// before it. Real ones share registers.
template <int bytes, class T>
weighted_sum<T> sum_in_fours(typename csr_arrays<T>::row row, int count, const T* x) {
  constexpr int width = is_complex<T> ? 1 : std::min<int>(4, bytes / sizeof(T)), chains = 4 / width;
  weighted_sum<T, width> sums[chains];
  for (std::ptrdiff_t k = 0; k < count; k += 4) {
    for (int c = 0; c < chains; ++c) {
      if constexpr (is_complex<T>) {
        sums[c].add(x + row.columns[k + c], row.values[k + c]);
      } else {
        sums[c].add(gathered<width, bytes>(x, row.columns + k + c * width),
                    pack<T, width>::load(row.values + k + c * width));
      }
    }
  }
  for (int c = 1; c < chains; ++c) sums[0] += sums[c];
  return sums[0].folded();
}

template <int bytes, class T>
pack<T, 1> row_times_vector(typename csr_arrays<T>::row row, const T* x) {
  // Below it, a row gains more by overlapping with the next one.
  constexpr int shortest_long_row = is_complex<T> ? 8 : 4;
  weighted_sum<T> sum;
  std::ptrdiff_t k = 0;
  if (row.length >= shortest_long_row) {
    k = row.length & ~3;
    sum = sum_in_fours<bytes>(row, k, x);
  }
  for (; k < row.length; ++k) sum.add(x + row.columns[k], row.values[k]);
  return sum.total();
}

/// The stored columns index `x` as they are.
template <class T>
[[gnu::noinline]] void rows_times_vector(const csr_arrays<T>& matrix, share rows, const T* x,
                                         scaling<T> scale, T* y) {
  with_widest_vectors([&](auto bytes) {
    const csr_arrays<T> a = matrix;
    const scaling<T> result = scale;
    const T* const own_x = x;
    T* const own_y = y;
    for (std::ptrdiff_t i = rows.first, end = rows.end(); i < end; ++i) {
      result.store(row_times_vector<bytes>(a[i], own_x), own_y + i);
    }
  });
}

template <class T, bool with_beta>
void mv(int begin, int end, int, T beta, T alpha, T* y, const T* x, const T* values,
        const int* rows_start, const int* col_indx) {
  if (end <= begin) return;
  rows_times_vector<T>({values, col_indx, rows_start, rows_start + 1, rows_start[0]},
                       {0, end - begin}, x, {alpha, with_beta ? beta : T{0}}, y);
}

template <class T, bool with_beta>
void dotmv(int begin, int end, int base, T beta, T alpha, T* y, T* dot, const T* x, const T* values,
           const int* rows_start, const int* col_indx) {
  if (end <= begin) return;
  const csr_arrays<T> a{values, col_indx, rows_start, rows_start + 1, rows_start[0]};
  const T* const x_beside_y = x + base + begin;
  *dot += sum_over_stretches<T>(end - begin, a.starts, a.ends, [&](share rows) {
    rows_times_vector<T>(a, rows, x, {alpha, with_beta ? beta : T{0}}, y);
    return dot_of(rows.count, x_beside_y + rows.first, y + rows.first);
  });
}

/// A strip of a row of Y stays in registers while the rows of X that the entries name pass by.
template <class T>
void mm_row_major(int begin, int end, int columns, T alpha, const T* values, const int* col_indx,
                  const int* rows_start, const int* rows_end, const T* x, int ldx, T* y, int ldy,
                  T beta, int base) {
  if (columns == 1 && ldx == 1 && ldy == 1) {
    return rows_times_vector<T>({values, col_indx, rows_start, rows_end, base},
                                {begin, end - begin}, x - base, {alpha, beta}, y);
  }
  with_widest_vectors([=](auto bytes) {
    const csr_arrays<T> a{values, col_indx, rows_start, rows_end, base};
    const scaling<T> result{alpha, beta};
    for (int i = begin; i < end; ++i) {
      const auto row = a[i];
      for_each_strip<T, bytes>(columns, [&]<class Pack>(int first, Pack, auto packs) {
        weighted_sum<T, Pack::size> sums[packs.value];
        for (int k = 0; k < row.length; ++k) {
          const T* const strip = at(x, ldx, first, row.columns[k] - base);
          for (int p = 0; p < packs; ++p) sums[p].add(strip + p * Pack::size, row.values[k]);
        }
        for (int p = 0; p < packs; ++p) {
          result.store(sums[p].total(), at(y, ldy, first + p * Pack::size, i));
        }
      });
    }
  });
}

/// One walk over the rows serves `width` columns.
template <int width, class T>
void rows_times_columns(csr_arrays<T> a, share rows, const T* x, std::ptrdiff_t ldx,
                        scaling<T> result, T* y, std::ptrdiff_t ldy) {
  for (int i = rows.first; i < rows.end(); ++i) {
    const auto row = a[i];
    weighted_sum<T> sums[width];
    for (int k = 0; k < row.length; ++k) {
      // Else GCC 12 and 13 make vectors of floats along the row, and 8 columns take twice as long.
      if (width > 1) asm("");
      for (int j = 0; j < width; ++j) sums[j].add(at(x, ldx, row.columns[k], j), row.values[k]);
    }
    for (int j = 0; j < width; ++j) result.store(sums[j].total(), at(y, ldy, i, j));
  }
}

template <class T>
void mm_column_major(int begin, int end, int columns, T alpha, const T* values, const int* col_indx,
                     const int* rows_start, const int* rows_end, const T* x, int ldx, T* y, int ldy,
                     T beta, int base) {
  // With complex floats, rows of about ten entries would take longer.
  if (columns == 1 && !std::is_same_v<T, std::complex<float>>) {
    return rows_times_vector<T>({values, col_indx, rows_start, rows_end, base},
                                {begin, end - begin}, x, {alpha, beta}, y);
  }
  constexpr int rows_in_cache = 512, columns_per_walk = is_complex<T> ? 4 : 8;
  with_widest_vectors([=](auto) {
    const csr_arrays<T> a{values, col_indx, rows_start, rows_end, base};
    for_each_block(end - begin, rows_in_cache, [&](share tile) {
      for_each_group<columns_per_walk>(0, columns, [&](int first, auto width) {
        rows_times_columns<width.value, T>(a, {begin + tile.first, tile.count},
                                           at(x, ldx, 0, first), ldx, {alpha, beta},
                                           at(y, ldy, 0, first), ldy);
      });
    });
  });
}

}  // namespace
}  // namespace zeb::core::multiply

using namespace zeb::core::multiply;

#define ZEB_EXPORT_CSR(p, T, R)                                               \
  ZEB_DEFINE(zeb_sparse_##p##_csr_ng_n_mv_ker_i4, 10, mv<T, false>)           \
  ZEB_DEFINE(zeb_sparse_##p##_csr_ng_n_mv_ker_beta_i4, 10, mv<T, true>)       \
  ZEB_DEFINE(zeb_sparse_##p##_csr_ng_n_dotmv_ker_i4, 11, dotmv<T, false>)     \
  ZEB_DEFINE(zeb_sparse_##p##_csr_ng_n_dotmv_ker_beta_i4, 11, dotmv<T, true>) \
  ZEB_DEFINE(zeb_sparse_##p##_csr_ng_n_mm_c_ker_i4, 14, mm_row_major<T>)      \
  ZEB_DEFINE(zeb_sparse_##p##_csr_ng_n_mm_f_ker_i4, 14, mm_column_major<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_CSR)
