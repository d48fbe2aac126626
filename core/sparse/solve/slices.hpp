/// The product of a slice with a vector, which every kernel on an analysis starts from.
///
/// Padding must not read the vector: its column 0 may hold a NaN that the caller left there, or be
/// written by another thread at this moment. It is known by its value of 0.
#pragma once

#include <immintrin.h>

#include <bit>
#include <cstddef>
#include <cstring>
#include <type_traits>

#include "zeb_core/simd.hpp"
#include "zeb_core/sparse/analysis.hpp"

namespace zeb::sparse {

/// The chunks that handles have; the kernels are unrolled for them.
inline constexpr std::integral_constant<int, 8> usual_chunk;

/// Where the compiler knows the length of a chunk, and the width of the registers.
template <int bytes>
struct usual_lanes {
  static constexpr int most = usual_chunk;
  static constexpr auto count = usual_chunk;
};

struct any_lanes {
  static constexpr int most = longest_chunk;
  int count;
};

/// Calls kernel(lanes) with one of the two.
template <class Kernel>
void with_lanes(int chunk, const Kernel& kernel) {
  if (chunk != usual_chunk) return kernel(any_lanes{chunk});
  core::with_widest_vectors(
      [&]<int bytes>(core::vector_bytes<bytes>) { kernel(usual_lanes<bytes>{}); });
}

template <class T>
struct slice {
  const int* col;
  const T* val;
  int width;
};

/// Slices that follow each other, from the first that a kernel takes.
template <class T>
struct slice_run {
  slice<T> nth(int k, int chunk) const {
    const std::ptrdiff_t first = std::ptrdiff_t{ptr[k] - ptr[0]} * chunk;
    return {col + first, val + first, ptr[k + 1] - ptr[k]};
  }

  const int* col = nullptr;
  const T* val = nullptr;
  const int* ptr = nullptr;
};

namespace detail {

/// Calls body(columns, values) for the columns of a slice, those nearest the diagonal last: they
/// name the unknowns that a sweep has only just found, and all before can be summed meanwhile.
template <direction way, class T, class Body>
void for_each_column(slice<T> cells, std::ptrdiff_t chunk, Body body) {
  // The chain of unknowns keeps the processor from running ahead, and so from fetching by itself.
  constexpr int cells_ahead = 512, cells_in_line = 64 / sizeof(T);
  for (int step = 0; step < cells.width; ++step) {
    __builtin_prefetch(cells.col + step * chunk + cells_ahead);
    for (int t = 0; t < chunk; t += cells_in_line) {
      __builtin_prefetch(cells.val + step * chunk + cells_ahead + t);
    }
    const int column = way == direction::forward ? step : cells.width - 1 - step;
    body(cells.col + column * chunk, cells.val + column * chunk);
  }
}

/// Without a branch, since the padding of an irregular matrix cannot be predicted.
template <class T>
T cell_product(int column, T value, const T* x) {
  static constexpr T zero{0};
  const T* const factors[] = {&zero, x + column};
  return value * *factors[value != T{0}];
}

/// Whether cells 1 to 6 hold entries in consecutive columns, as they do in most slices of a grid.
/// The first and last row differ from those between by their neighbours in other chunks.
inline bool inner_cells_are_consecutive(const int* col) {
  using four = core::vector_of<int, 4>;
  const four first = *reinterpret_cast<const four*>(col + 1) - four{0, 1, 2, 3};
  const four last = *reinterpret_cast<const four*>(col + 3) - four{2, 3, 4, 5};
  return col[1] > 0 && _mm_movemask_epi8(__m128i((first == col[1]) & (last == col[1]))) == 0xffff;
}

#define ZEB_AVX512 [[gnu::target("arch=x86-64-v4")]] static

/// The masked operations on eight reals.
template <class R>
struct masked;

template <>
struct masked<double> {
  using vector = __m512d;
  ZEB_AVX512 __mmask8 nonzero(vector v) { return _mm512_cmp_pd_mask(v, vector{}, _CMP_NEQ_UQ); }
  ZEB_AVX512 vector load(__mmask8 lanes, const double* from) {
    return _mm512_maskz_loadu_pd(lanes, from);
  }
  ZEB_AVX512 vector set(vector v, __mmask8 lanes, double value) {
    return _mm512_mask_mov_pd(v, lanes, _mm512_set1_pd(value));
  }
  ZEB_AVX512 vector gather(vector v, __mmask8 lanes, __m256i columns, const double* x) {
    return _mm512_mask_i32gather_pd(v, lanes, columns, x, sizeof(double));
  }
};

template <>
struct masked<float> {
  using vector = __m256;
  ZEB_AVX512 __mmask8 nonzero(vector v) { return _mm256_cmp_ps_mask(v, vector{}, _CMP_NEQ_UQ); }
  ZEB_AVX512 vector load(__mmask8 lanes, const float* from) {
    return _mm256_maskz_loadu_ps(lanes, from);
  }
  ZEB_AVX512 vector set(vector v, __mmask8 lanes, float value) {
    return _mm256_mask_mov_ps(v, lanes, _mm256_set1_ps(value));
  }
  ZEB_AVX512 vector gather(vector v, __mmask8 lanes, __m256i columns, const float* x) {
    return _mm256_mmask_i32gather_ps(v, lanes, columns, x, sizeof(float));
  }
};

/// Adds the products of one column. The cells in line with the middle one take a single load, and
/// up to two others a load each; only more are worth a gather. No load may begin before x: even
/// without a lane there it takes hundreds of cycles where it touches a page that is not in memory.
template <class R>
ZEB_AVX512 void add_column(const int* col, const R* val, const R* x,
                           typename masked<R>::vector& sums) {
  constexpr int middle = 3;
  const auto values = masked<R>::load(0xff, val);
  const __m256i columns = _mm256_loadu_epi32(col);
  const __m256i in_line = _mm256_add_epi32(_mm256_set1_epi32(col[middle]),
                                           _mm256_setr_epi32(-3, -2, -1, 0, 1, 2, 3, 4));
  const __mmask8 entries = masked<R>::nonzero(values);
  const __mmask8 run = _mm256_mask_cmpeq_epi32_mask(entries, columns, in_line);
  unsigned others = entries ^ run;

  typename masked<R>::vector factors = {};
  if (std::popcount(others) > 2 || col[middle] < middle) {
    // Chunks often have a single neighbour in the next one, which takes less time by itself.
    factors = std::has_single_bit(entries)
                  ? masked<R>::set(factors, entries, x[col[std::countr_zero(entries)]])
                  : masked<R>::gather(factors, entries, columns, x);
  } else {
    factors = masked<R>::load(run, x + (col[middle] - middle));
    for (; others != 0; others &= others - 1) {
      factors = masked<R>::set(factors, others & -others, x[col[std::countr_zero(others)]]);
    }
  }
  sums += values * factors;
}

#undef ZEB_AVX512

}  // namespace detail

/// sums[t] := the product of row t of the slice with x, for every lane t.
template <direction way, class T>
void multiply_slice(any_lanes lanes, slice<T> cells, const T* x, T* sums) {
  std::fill_n(sums, lanes.count, T{0});
  detail::for_each_column<way>(cells, lanes.count, [&](const int* col, const T* val) {
    for (int t = 0; t < lanes.count; ++t) sums[t] += detail::cell_product(col[t], val[t], x);
  });
}

template <direction way, class T, int bytes>
void multiply_slice(usual_lanes<bytes>, slice<T> cells, const T* x, T* sums) {
  if constexpr (bytes == 64 && !is_complex<T>) {
    typename detail::masked<T>::vector total = {};
    detail::for_each_column<way>(cells, usual_chunk, [&](const int* col, const T* val) {
      detail::add_column(col, val, x, total);
    });
    std::memcpy(sums, &total, sizeof total);
  } else {
    T total[usual_chunk] = {};
    detail::for_each_column<way>(cells, usual_chunk, [&](const int* col, const T* val) {
      total[0] += detail::cell_product(col[0], val[0], x);
      if (detail::inner_cells_are_consecutive(col)) {
        const T* const run = x + col[1];
        for (int t = 1; t < 7; ++t) total[t] += val[t] * run[t - 1];
      } else {
        for (int t = 1; t < 7; ++t) total[t] += detail::cell_product(col[t], val[t], x);
      }
      total[7] += detail::cell_product(col[7], val[7], x);
    });
    std::copy_n(total, usual_chunk, sums);
  }
}

/// The rows of a block, as a kernel is told of them.
struct block_shape {
  /// Of chunk k, counted from the first row of the block.
  int rows_of(int k) const { return k == chunks - 1 && rest > 0 ? rest : chunk; }

  int chunk, chunks, rest;
};

}  // namespace zeb::sparse
