/// The upper triangle of the dense product of a sparse matrix with its own adjoint.

#include "zeb_core/sparse/products/syrkd.hpp"

#include "core/sparse/products/terms.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse::products {
namespace {

/// Multiplies the part of some rows that lies on and above the diagonal by beta.
template <class T>
void scale_upper(T beta, core::view<T> c, share rows, int order) {
  // Where neighbouring columns are adjacent in memory, the triangle is cut into rows, otherwise
  // into columns, so that each piece runs along the storage.
  if (c.column_step == 1) {
    for (int i = rows.first; i < rows.end(); ++i) {
      core::spblas::scale(beta, c, {i, 1}, {i, order - i});
    }
  } else {
    for (int j = rows.first; j < order; ++j) {
      // Columns before rows.first lie below the diagonal in all these rows. Column j stops at its
      // diagonal element or at the last row: for rows 8 to 15, column 10 takes 3 elements and
      // column 20 takes 8.
      core::spblas::scale(beta, c, {rows.first, std::min(rows.count, j + 1 - rows.first)}, {j, 1});
    }
  }
}

// Row i of C gains alpha times the rows of `at` that the entries of row i of A name. Values of
// `at` are used as they stand, so for complex types they must already be conjugated. The terms
// move `cursors` forward, so rows must ascend, and a later call for lower rows cannot reuse them.
template <class T, class Alpha>
void syrkd_n(share rows, int order, sparse_rows<T> a, sparse_rows<T> at, int* cursors, Alpha alpha,
             T beta, core::view<T> c) {
  // Few enough rows to be still in the cache when their terms arrive.
  constexpr int rows_at_once = 8;
  const upper_terms terms{a, at, cursors};
  for_each_block(rows.count, rows_at_once, [&](share block) {
    block.first += rows.first;
    scale_upper(beta, c, block, order);
    for (int i = block.first; i < block.end(); ++i) {
      terms(i, [&](std::ptrdiff_t p, auto run) {
        const T left = alpha * a.values[p];
        run.for_each([&](int j, std::ptrdiff_t q) { c(i, j - at.base) += left * at.values[q]; });
      });
    }
  });
}

/// Each row of A adds the products of all pairs of its entries.
template <class T, class Alpha>
void syrkd_t(share rows, int order, sparse_rows<T> a, Alpha alpha, T beta, core::view<T> c) {
  // A row of A can add to any row of C, so the whole triangle is scaled whatever `rows` is. A
  // further call on the same C applies beta again.
  scale_upper(beta, c, {0, order}, order);
  for (int i = rows.first; i < rows.end(); ++i) {
    const share row = entries_of(a, i);
    for (int p = row.first; p < row.end(); ++p) {
      const int j = a.column(p);
      const T factor = alpha * conjugate(a.values[p]);
      // The row may be unsorted, so q starts over for each p: columns 5 and 2 update c(5, 5), c(2,
      // 5) and c(2, 2).
      for (int q = row.first; q < row.end(); ++q) {
        if (const int k = a.column(q); k >= j) c(j, k) += factor * a.values[q];
      }
    }
  }
}

}  // namespace
}  // namespace zeb::sparse::products

using namespace zeb::sparse::products;

#define ZEB_EXPORT_SYRKD_VARIANT(p, T, R, variant, ALPHA, alpha, row_major)                    \
  ZEB_DEFINE_LONG(                                                                             \
      ZEB_SPARSE_SYRKD_N##ALPHA(zeb_sparse_##p##_csr__g_n_syrkd_##variant##_ker_i4, T, R),     \
      syrkd_n<T>({first, end - first}, order, ZEB_ROWS_OF(a), ZEB_ROWS_OF(at), cursors, alpha, \
                 beta, zeb::core::laid_out(row_major, c, ldc)))                                \
  ZEB_DEFINE_LONG(                                                                             \
      ZEB_SPARSE_SYRKD_T##ALPHA(zeb_sparse_##p##_csr__g_t_syrkd_##variant##_ker_i4, T, R),     \
      syrkd_t<T>({first, end - first}, order, ZEB_ROWS_OF(a), alpha, beta,                     \
                 zeb::core::laid_out(row_major, c, ldc)))

#define ZEB_EXPORT_SYRKD(p, T, R)                               \
  ZEB_EXPORT_SYRKD_VARIANT(p, T, R, c, , one{}, true)           \
  ZEB_EXPORT_SYRKD_VARIANT(p, T, R, f, , one{}, false)          \
  ZEB_EXPORT_SYRKD_VARIANT(p, T, R, alf_c, _ALPHA, alpha, true) \
  ZEB_EXPORT_SYRKD_VARIANT(p, T, R, alf_f, _ALPHA, alpha, false)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SYRKD)
