/// The ESB form times a vector, with or without the dot product: one lane for each row of a slice.

#include "core/sparse/multiply/dot.hpp"
#include "core/sparse/multiply/gather.hpp"
#include "core/sparse/multiply/panels.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/multiply_kernels.hpp"

namespace zeb::core::multiply {
namespace {

/// In place of a height that is known when compiling.
constexpr int any_height = 0;

/// The slices of one call, counted from its first.
template <class T>
struct esb_slices {
  // Only the last slice of a call can be short; a `last_rows` of 0 means that this one is full
  // too.
  int rows_of(int slice) const { return slice == count - 1 && last_rows > 0 ? last_rows : height; }

  /// The rows of some slices.
  share rows_in(share slices) const {
    // With `count` 0, slice -1 would pass for the last one, and 3 `last_rows` at height 8 would
    // give -5 rows.
    if (slices.empty()) return {0, 0};
    // At height 4 with 3 slices and 2 `last_rows`, slices 1 and 2 give first row 4 and 4 + 2 = 6
    // rows.
    return {slices.first * height, (slices.count - 1) * height + rows_of(slices.end() - 1)};
  }

  int height, count, last_rows;
  const T* values;
  const int *columns, *starts, *ends;
};

// Tries the lanes first if the height is fixed, and otherwise, or if they fail, goes entry by
// entry. The lanes load x for padding too, so its column indices must also lie within x.
template <int fixed_height, int bytes, class T>
void multiply_slice(const esb_slices<T>& a, int slice, const T* x, scaling<T> result, T* y) {
  const int height = fixed_height == any_height ? a.height : fixed_height;
  // `values` and `columns` begin at the call's first slice, hence the subtraction. At height 8, a
  // slice from 40 to 64 has width 3.
  const int first = a.starts[slice] - a.starts[0],
            width = (a.ends[slice] - a.starts[slice]) / height;
  const T* const values = a.values + first;
  const int* const columns = a.columns + first;
  const int rows = a.rows_of(slice);
  y += slice * height;

  if constexpr (fixed_height != any_height) {
    const auto x_of = [=]<class Pack>(std::ptrdiff_t step, int row, Pack) {
      // Once per step is enough, as row 0 starts the step's first pack; the values are prefetched
      // by `multiply_in_lanes`.
      if (row == 0) __builtin_prefetch(columns + (step + steps_fetched_ahead) * fixed_height);
      return gathered<Pack::size, bytes>(x, columns + step * fixed_height + row);
    };
    // A short slice can't go this way, since the lanes store `height` elements of y. After a NaN y
    // is still unchanged, so the loop below can apply beta to it.
    if (rows == height && multiply_in_lanes<fixed_height, bytes>(values, width, x_of, result, y))
      return;
  }
  const auto column_of = [=](int step, int row) { return columns[step * height + row]; };
  multiply_entries(values, height, width, rows, column_of, x, result, y);
}

template <int fixed_height, class T>
[[gnu::noinline]] void multiply_slices(esb_slices<T> a, share slices, const T* x, scaling<T> result,
                                       T* y) {
  with_widest_vectors([=](auto bytes) {
    for (int slice = slices.first; slice < slices.end(); ++slice) {
      multiply_slice<fixed_height, bytes>(a, slice, x, result, y);
    }
  });
}

template <class T, int fixed_height>
void mv_of_height(int height, ZEB_ESB_SLICES(T), int, T alpha, T beta) {
  // A call that ends before the matrix does has only full slices, so `last_rows` is dropped.
  const esb_slices<T> a{height, end - begin, end >= slice_count ? last_rows : 0, values, slice_cols,
                        starts, ends};
  multiply_slices<fixed_height, T>(a, {0, a.count}, x, {alpha, beta}, y);
}

// Adds to `*dot`, which must hold a value beforehand. Stretches write separate rows of y, so they
// can run on several threads.
template <class T, int fixed_height>
void dotmv_of_height(int height, ZEB_ESB_SLICES(T), T* dot, int, T alpha, T beta) {
  const esb_slices<T> a{height, end - begin, end >= slice_count ? last_rows : 0, values, slice_cols,
                        starts, ends};
  // x is indexed by the matrix's columns but y from the call's first row: with `begin` 3 and
  // height 8, y[0] pairs with x[24].
  const T* const x_beside_y = x + begin * height;
  *dot += sum_over_stretches<T>(a.count, starts, ends, [&](share slices) {
    multiply_slices<fixed_height, T>(a, slices, x, {alpha, beta}, y);
    const share rows = a.rows_in(slices);
    return dot_of(rows.count, x_beside_y + rows.first, y + rows.first);
  });
}

template <class T, int height>
void mv(ZEB_ESB_SLICES(T), int reserved, T alpha, T beta) {
  mv_of_height<T, height>(height, begin, end, last_rows, slice_count, values, slice_cols, starts,
                          ends, x, y, reserved, alpha, beta);
}

template <class T, int height>
void dotmv(ZEB_ESB_SLICES(T), T* dot, int reserved, T alpha, T beta) {
  dotmv_of_height<T, height>(height, begin, end, last_rows, slice_count, values, slice_cols, starts,
                             ends, x, y, dot, reserved, alpha, beta);
}

}  // namespace
}  // namespace zeb::core::multiply

using namespace zeb::core::multiply;

// The kernels without a height in their name take it as an additional first argument, and run
// entry by entry.
#define ZEB_EXPORT_ESB(p, T, R)                                              \
  ZEB_DEFINE(zeb_sparse_##p##_xESB_SpMV_4_i4, 13, mv<T, 4>)                  \
  ZEB_DEFINE(zeb_sparse_##p##_xESB_SpMV_8_i4, 13, mv<T, 8>)                  \
  ZEB_DEFINE(zeb_sparse_##p##_xESB_SpMV_i4, 14, mv_of_height<T, any_height>) \
  ZEB_DEFINE(zeb_sparse_##p##_ESB_SpDOTMV_4_i4, 14, dotmv<T, 4>)             \
  ZEB_DEFINE(zeb_sparse_##p##_ESB_SpDOTMV_8_i4, 14, dotmv<T, 8>)             \
  ZEB_DEFINE(zeb_sparse_##p##_ESB_SpDOTMV_i4, 15, dotmv_of_height<T, any_height>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_ESB)
