/// Products with the slices of an analysis: of one block for a step, and of the whole matrix.

#include <algorithm>
#include <numeric>

#include "core/parallel.hpp"
#include "core/sparse/solve/slices.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/gauss_seidel.hpp"
#include "zeb_core/sparse/sweep_kernels.hpp"
#include "zeb_core/spblas/small_work.hpp"

namespace zeb::sparse {
namespace {

/// y := (L + D + U) x in consecutive chunks, or y += that. Each part may be left out.
template <class T>
struct chunk_product {
  block_shape block;
  slice_run<T> left = {}, right = {};
  const T* diagonal = nullptr;
  const T* x;
  // Indexed by the row within this run, like `y` and `diagonal`, whereas `x` is indexed by the
  // columns in the slices. Needed only with a diagonal.
  const T* own_x = nullptr;
  T* y;
  bool adds = false;
};

template <class T, class Lanes>
void multiply_chunks(const chunk_product<T> product, Lanes lanes) {
  const int chunk = lanes.count, chunks = product.block.chunks;
  for (int k = 0; k < chunks; ++k) {
    // Every lane is computed, even in a short last chunk; `finish` then stores only the lanes that
    // are rows.
    T sums[Lanes::most] = {}, side[Lanes::most];
    for (const slice_run<T>& slices : {product.left, product.right}) {
      if (slices.ptr == nullptr) continue;
      multiply_slice<direction::forward>(lanes, slices.nth(k, chunk), product.x, side);
      for (int t = 0; t < chunk; ++t) sums[t] += side[t];
    }
    // `rows` is the lane count of a full chunk or the int `rest`. With 10 rows in chunks of 4, the
    // third chunk has 2 rows and must not write past y[9].
    const auto finish = [&](auto rows) {
      const int first = k * chunk;
      if (product.diagonal != nullptr) {
        for (int t = 0; t < rows; ++t) {
          sums[t] += product.diagonal[first + t] * product.own_x[first + t];
        }
      }
      if (product.adds) {
        for (int t = 0; t < rows; ++t) sums[t] += product.y[first + t];
      }
      for (int t = 0; t < rows; ++t) product.y[first + t] = sums[t];
    };
    product.block.rows_of(k) == chunk ? finish(lanes.count) : finish(product.block.rest);
  }
}

template <class T>
[[gnu::noinline]] void multiply(const chunk_product<T>& product) {
  // Turns the chunk size, known only at run time, into a lanes object for which multiply_chunks is
  // instantiated.
  with_lanes(product.block.chunk, [&](auto lanes) { multiply_chunks(product, lanes); });
}

// Overwrites y with the product of the slices alone, without a diagonal.
template <class T>
void mv_fwd_ker(ZEB_SLICES(T), const T* x, T* y) {
  multiply<T>({.block = {chunk, chunks, rest}, .right = {col, val, ptr}, .x = x, .y = y});
}

// Adds the slices' product and the diagonal's to y, which must therefore hold values already.
template <class T>
void mv_bwd_ker(ZEB_SLICES(T), const T* x, T* y, const T* own_x, const T* diagonal) {
  multiply<T>({.block = {chunk, chunks, rest},
               .left = {col, val, ptr},
               .diagonal = diagonal,
               .x = x,
               .own_x = own_x,
               .y = y,
               .adds = true});
}

/// Calls body(first chunk, rows) for the `wanted` chunks, in runs that lie within one block and are
/// short enough to stay in the cache.
template <class Body>
void for_each_run(const sparse_trsv_analysis& a, share wanted, Body body) {
  constexpr int longest_run = 128;
  const array<int>& starts = a.level_chunk_start;
  // The last level that starts at or before the first wanted chunk. With starts 0, 3, 3, 7 and
  // chunk 3 this is level 2, so the empty level 1 is passed over.
  auto level =
      static_cast<int>(std::ranges::upper_bound(starts, wanted.first) - starts.begin()) - 1;
  // Nothing else bounds `level`, so the last entry of `starts` must not be less than wanted.end().
  for (; starts[level] < wanted.end(); ++level) {
    a.for_each_block_of(level, direction::forward, [&](const row_block& block) {
      const int end = std::min(wanted.end(), block.chunks.end());
      for (int k = std::max(wanted.first, block.chunks.first); k < end; k += longest_run) {
        // Chunks before the last one of a block are full, so rows follow by multiplication: in a
        // block from row 40 and chunk 6, with 4 rows a chunk, chunk 8 begins at row 48.
        const int row = block.rows.first + (k - block.chunks.first) * a.chunk;
        const int rows = std::min(longest_run, end - k) * a.chunk;
        // The last chunk of a block may be short, so the run is cut at the block's last row.
        body(k, share{row, std::min(rows, block.rows.end() - row)});
      }
    });
  }
}

template <class T>
slice_run<T> slices_from(const sparse_trsv_analysis& a, const int* ptr, const array<int>& col,
                         const value_array& val) {
  // The columns and values are moved up to the cell of the run's first chunk, while the entries
  // behind `ptr` still count from the start of the whole array.
  return {col.data() + a.cell(*ptr), val.as<T>() + a.cell(*ptr), ptr};
}

template <class T>
T dot_product(share rows, const T* x, const T* y) {
  return std::transform_reduce(x + rows.first, x + rows.end(), y + rows.first, T{0}, std::plus(),
                               [](T left, T right) { return conjugate(left) * right; });
}

/// A null `dot` is not computed.
template <class T>
void dotmv_symgs_ker(const sparse_exec_record* exec, const sparse_trsv_analysis* analysis, int type,
                     int fill, int, const T* x, T* y, int, T* dot) {
  constexpr int most_sections = 256;
  const sparse_trsv_analysis& a = *analysis;
  // A triangular matrix uses the slices of one side and the diagonal; other types use both sides.
  const bool only_left = type == matrix_type::triangular && fill == fill_mode::lower;
  const bool only_right = type == matrix_type::triangular && !only_left;

  T partial_dots[most_sections] = {};
  // Sections write separate rows of y but read x at any column, so x and y must not overlap.
  const auto section = [&](int index, int sections) {
    T sum{0};
    for_each_run(a, balanced_share(index, sections, a.nchunks), [&](int k, share rows) {
      const auto left = slices_from<T>(a, &a.lo_slice_ptr[k], a.lo_slice_col, a.lo_slice_val);
      const auto right = slices_from<T>(a, &a.up_slice_ptr[k], a.up_slice_col, a.up_slice_val);
      multiply<T>({.block = {a.chunk, blocks_for(rows.count, a.chunk), rows.count % a.chunk},
                   .left = only_right ? slice_run<T>{} : left,
                   .right = only_left ? slice_run<T>{} : right,
                   .diagonal = exec->diag_values.as<T>() + rows.first,
                   .x = x,
                   .own_x = x + rows.first,
                   .y = y + rows.first,
                   .adds = only_left});
      // Taken straight after the run's product, while its part of y is still in the cache, and
      // from the final y, including anything added to.
      if (dot != nullptr) sum += dot_product(rows, x, y);
    });
    partial_dots[index] = sum;
  };
  // The cap keeps each section's index within `partial_dots`.
  const int wanted =
      a.nnz < fewest_entries_for_threads ? 1 : std::min(zeb_serv_get_max_threads(), most_sections);
  core::run_sections(wanted, section);
  // Adds to the value already in `*dot`, which the caller must have set. Summing by index keeps
  // the result independent of the order in which sections finish.
  if (dot != nullptr) *dot = std::accumulate(partial_dots, partial_dots + wanted, *dot);
}

template <class T>
void mv_symgs_ker(ZEB_MV_SYMGS_OPERANDS(T)) {
  dotmv_symgs_ker<T>(exec, analysis, type, fill, diag, x, y, unused, nullptr);
}

}  // namespace
}  // namespace zeb::sparse

// The number in each entry is the kernel's count of parameters, such as 9 for dotmv_symgs_ker.
#define ZEB_EXPORT_PRODUCTS(p, T, R)                                            \
  ZEB_DEFINE(zeb_sparse_##p##_mv_fwd_ker_i4, 8, zeb::sparse::mv_fwd_ker<T>)     \
  ZEB_DEFINE(zeb_sparse_##p##_mv_bwd_ker_i4, 10, zeb::sparse::mv_bwd_ker<T>)    \
  ZEB_DEFINE(zeb_sparse_##p##_mv_symgs_ker_i4, 8, zeb::sparse::mv_symgs_ker<T>) \
  ZEB_DEFINE(zeb_sparse_##p##_dotmv_symgs_ker_i4, 9, zeb::sparse::dotmv_symgs_ker<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_PRODUCTS)
