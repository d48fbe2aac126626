/// One row of the dense product of two sparse matrices, and the dense A B A^H with a dense B.

#include "zeb_core/sparse/products/dense_result.hpp"

#include <algorithm>
#include <atomic>

#include "core/parallel.hpp"
#include "core/sparse/products/blocks.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::sparse::products {
namespace {

/// A row of A, and B. Their arrays arrive moved back, so B is read as zero-based here.
template <class T>
struct row_product {
  int entries;
  const int* a_col_indx;
  const T* a_values;
  sparse_rows<T> b;
};

template <class T, class Alpha>
int add_row(const row_product<T>& product, Alpha alpha, core::view<T> c) {
  const sparse_rows<T> b = product.b;
  for (int p = 0; p < product.entries; ++p) {
    const T factor = alpha * product.a_values[p];
    const share row = entries_of(b, product.a_col_indx[p]);
    for (int q = row.first; q < row.end(); ++q) c(0, b.column(q)) += factor * b.values[q];
  }
  return ZEB_SPARSE_OK;
}

template <class T>
int add_block_row(const row_product<T>& product, T alpha, core::view<T> c, block_format blocks) {
  const sparse_rows<T> b = product.b;
  with_block_size(blocks.size, [&](auto size) {
    const std::ptrdiff_t block = block_elements(size);
    for (int p = 0; p < product.entries; ++p) {
      const core::view<const T> left =
          core::laid_out(blocks.a_layout == 0, product.a_values + p * block, size);
      const share row = entries_of(b, product.a_col_indx[p]);
      for (int q = row.first; q < row.end(); ++q) {
        const core::view<const T> right =
            core::laid_out(blocks.b_layout == 0, b.values + q * block, size);
        const core::view<T> sum = c.from(0, b.column(q) * size);
        multiply_blocks(size, left, right, [=](int i, int j, T x) { sum(i, j) += alpha * x; });
      }
    }
  });
  return ZEB_SPARSE_OK;
}

/// Some columns of the first rows of a row-major C, multiplied by beta.
template <class T>
core::view<T> scaled(T beta, T* c, int ldc, int rows, share columns) {
  const core::view<T> matrix = core::laid_out(true, c, ldc);
  core::spblas::scale(beta, matrix, {0, rows}, columns);
  return matrix;
}

/// C := alpha A B A^H + beta C by lines, which are the rows or the columns of B and C, whichever
/// lie together in memory. Line i of C is A times w, where w combines the lines of B by row i of A.
/// The two layouts differ only in which use of A is conjugated.
template <class T>
struct syprd_args {
  int m, k;
  sparse_rows<T> a;
  const T* b;
  int ldb;
  T alpha, beta;
  T* c;
  int ldc;
  bool row_major;
};

/// Forms the w of a line; its elements lie `width` apart.
template <int width, class T>
void combine_lines(const syprd_args<T>& args, int line, T* w) {
  constexpr int stretch = 8192 / sizeof(T);
  const share row = entries_of(args.a, line);
  T sums[stretch];
  for_each_block(args.k, stretch, [&](share part) {
    std::fill_n(sums, part.count, T{0});
    for (int p = row.first; p < row.end(); ++p) {
      const T factor = args.row_major ? args.a.values[p] : conjugate(args.a.values[p]);
      const T* b = at(args.b, args.ldb, part.first, args.a.column(p));
      for (int j = 0; j < part.count; ++j) sums[j] += factor * b[j];
    }
    for (int j = 0; j < part.count; ++j) *at(w, width, 0, part.first + j) = sums[j];
  });
}

/// Up to `width` lines of C by one walk over A. `work` has k times `width` elements.
template <int width, class T>
ZEB_CLONED void syprd_lines(const syprd_args<T>& args, share lines, T* work) {
  if (lines.count < width) std::fill_n(work, elements(width, args.k), T{0});
  for (int lane = 0; lane < lines.count; ++lane) {
    combine_lines<width>(args, lines.first + lane, work + lane);
  }
  const core::spblas::panel<T, width, true> w(core::laid_out(true, work, width), 0);
  for (int j = 0; j < args.m; ++j) {
    core::spblas::lanes<T, width> sum{};
    const share row = entries_of(args.a, j);
    for (int p = row.first; p < row.end(); ++p) {
      const T factor = args.row_major ? conjugate(args.a.values[p]) : args.a.values[p];
      sum += factor * w[args.a.column(p)];
    }
    for (int lane = 0; lane < lines.count; ++lane) {
      T& c = *at(args.c, args.ldc, j, lines.first + lane);
      const T product = args.alpha * sum.lane[lane];
      c = args.beta == T{0} ? product : product + args.beta * c;
    }
  }
}

template <class T>
void syprd(share lines, const syprd_args<T>& args, T* work) {
  constexpr int width = 64 / sizeof(T);
  constexpr std::int64_t least_work_of_a_section = 1 << 16;
  const int groups = blocks_for(lines.count, width);
  const std::int64_t least_work = std::int64_t{lines.count} * (std::int64_t{args.m} + args.k);
  const int sections = static_cast<int>(std::clamp<std::int64_t>(
      least_work / least_work_of_a_section, 1, zeb_serv_get_max_threads()));

  const std::size_t slice = elements(width, args.k);
  const scratch<T> slices(slice * sections);
  if (!slices) {
    for (int line = lines.first; line < lines.end(); ++line) syprd_lines<1>(args, {line, 1}, work);
    return;
  }
  std::atomic<int> next_group = 0;
  core::run_sections(sections, [&](int section, int) {
    for (int group; (group = next_group.fetch_add(1, std::memory_order_relaxed)) < groups;) {
      const share some = nth_block(group, width, lines.count);
      syprd_lines<width>(args, {lines.first + some.first, some.count}, &slices[section * slice]);
    }
  });
}

}  // namespace
}  // namespace zeb::sparse::products

using namespace zeb::sparse::products;

#define ZEB_ROW_PRODUCT(T) \
  (row_product<T>{         \
      entries, a_col_indx, a_values, {{0, b_rows_start, b_rows_end, b_col_indx}, b_values}})
#define ZEB_SYPRD_ARGS(T, row_major) \
  (syprd_args<T>{m, k, ZEB_ROWS_OF(a), b, ldb, alpha, beta, c, ldc, row_major})

#define ZEB_EXPORT_DENSE_RESULT(p, T, R)                                                           \
  ZEB_DEFINE_LONG(ZEB_SPARSE_SPMMD_C(zeb_sparse_##p##_csr_ng_n_spmmd_c_ker_i4, T, R),              \
                  add_row(ZEB_ROW_PRODUCT(T), one{}, scaled(beta, c, n, 1, {b_base, n})))          \
  ZEB_DEFINE_LONG(ZEB_SPARSE_SPMMD_C_ALPHA(zeb_sparse_##p##_csr_ng_n_spmmd_alf_c_ker_i4, T, R),    \
                  add_row(ZEB_ROW_PRODUCT(T), alpha, scaled(beta, c, n, 1, {b_base, n})))          \
  ZEB_DEFINE_LONG(ZEB_SPARSE_SPMMD_F(zeb_sparse_##p##_csr_ng_n_spmmd_f_ker_i4, T, R),              \
                  add_row<T>(ZEB_ROW_PRODUCT(T), one{}, zeb::core::laid_out(false, c, ldc)))       \
  ZEB_DEFINE_LONG(ZEB_SPARSE_SPMMD_F_ALPHA(zeb_sparse_##p##_csr_ng_n_spmmd_alf_f_ker_i4, T, R),    \
                  add_row<T>(ZEB_ROW_PRODUCT(T), alpha, zeb::core::laid_out(false, c, ldc)))       \
  ZEB_DEFINE_LONG(                                                                                 \
      ZEB_SPARSE_SPMMD_C_BLOCKS(zeb_sparse_##p##_bsr_ng_n_spmmd_c_ker_i4, T, R),                   \
      add_block_row(ZEB_ROW_PRODUCT(T), alpha,                                                     \
                    scaled(beta, c, ldc, block_size, {b_base * block_size, n}), ZEB_BLOCK_FORMAT)) \
  ZEB_DEFINE_LONG(ZEB_SPARSE_SPMMD_F_BLOCKS(zeb_sparse_##p##_bsr_ng_n_spmmd_f_ker_i4, T, R),       \
                  add_block_row(ZEB_ROW_PRODUCT(T), alpha, zeb::core::laid_out(false, c, ldc),     \
                                ZEB_BLOCK_FORMAT))                                                 \
  ZEB_DEFINE_LONG(ZEB_SPARSE_SYPRD_KERNEL(zeb_sparse_##p##_csr__g_n_syprd_c_ker_i4, T, R),         \
                  syprd({first, end - first}, ZEB_SYPRD_ARGS(T, true), work))                      \
  ZEB_DEFINE_LONG(ZEB_SPARSE_SYPRD_KERNEL(zeb_sparse_##p##_csr__g_n_syprd_f_ker_i4, T, R),         \
                  syprd({first, end - first}, ZEB_SYPRD_ARGS(T, false), work))
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_DENSE_RESULT)
