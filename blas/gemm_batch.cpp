/// Batches of matrix products. They run one after another; only a driver that is given one of them
/// goes parallel.

#include <cstddef>

#include "blas/batch.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/blas/gemm_variants.hpp"
#include "zeb_core/define.hpp"

namespace zeb::blas {
namespace {

/// The caller's arrays: a, b and c by product, the others by group.
template <class T>
struct product_batch {
  const char *transa, *transb;
  const int *m, *n, *k;
  const T* alpha;
  // Indexed by the number that runs on through all groups: with group sizes 2 and 3, the second
  // group owns pointers 2 to 4.
  const T* const* a;
  const int* lda;
  const T* const* b;
  const int* ldb;
  const T* beta;
  T* const* c;
  const int* ldc;
  batch_groups groups;
  int copy_flag;
};

template <class T>
void multiply_each_by(const auto& gemm, const product_batch<T>& batch) {
  batch.groups.for_each_problem([&](int group, std::ptrdiff_t product) {
    // The parameters are generic because the integers arrive as values or as addresses, depending
    // on the copy flag. The option letters and scalars are passed by address in both cases.
    const auto multiply = [&](auto m, auto n, auto k, auto lda, auto ldb, auto ldc) {
      gemm(batch.transa + group, batch.transb + group, m, n, k, batch.alpha + group,
           batch.a[product], lda, batch.b[product], ldb, batch.beta + group, batch.c[product], ldc);
    };
    with_integers_of(group, batch.copy_flag, multiply, batch.m, batch.n, batch.k, batch.lda,
                     batch.ldb, batch.ldc);
  });
}

/// For a batch in which every B and C is one column.
template <class T>
void multiply_each_column_by(const auto& gemv, const product_batch<T>& batch) {
  batch.groups.for_each_problem([&](int group, std::ptrdiff_t product) {
    const auto multiply = [&](auto m, auto k, auto lda) {
      // gemv wants the dimensions of A as stored, while m and k describe op(A). With m = 3, k = 5
      // and a transposed A, the stored matrix is 5 by 3, so the two swap places.
      const bool as_stored = upper_case(batch.transa[group]) == 'N';
      // The increments can be 1 because B is an untransposed single column, contiguous like C; ldb
      // and ldc are therefore not needed.
      gemv(batch.transa + group, as_stored ? m : k, as_stored ? k : m, batch.alpha + group,
           batch.a[product], lda, batch.b[product], 1, batch.beta + group, batch.c[product], 1);
    };
    with_integers_of(group, batch.copy_flag, multiply, batch.m, batch.k, batch.lda);
  });
}

/// Whether gemv can do every product. With k = 0 it cannot: it would leave C unscaled.
template <class T>
bool has_only_columns(const product_batch<T>& batch) {
  for (int group = 0; group < batch.groups.count; ++group) {
    // A transposed B with n = 1 is a row of the stored matrix, its elements ldb apart, which the
    // unit increment of the gemv path would misread.
    const bool is_column = batch.n[group] == 1 && upper_case(batch.transb[group]) == 'N';
    // One unsuitable group sends the whole batch to gemm, even if that group holds no problems.
    if (!is_column || batch.k[group] == 0) return false;
  }
  return true;
}

template <class T>
void gemm_batch(const product_batch<T>& batch) {
  // The column test comes first, so a single product that is no column still goes to the gemm
  // driver. Among column batches, one group of one problem gets the gemv driver; one group of two
  // already gets the kernel for each.
  if (!has_only_columns(batch)) {
    multiply_each_by(layer::gemm, batch);
  } else if (batch.groups.is_single_problem()) {
    multiply_each_column_by(layer::gemv, batch);
  } else {
    multiply_each_column_by(core::gemv, batch);
  }
}

// Has no shortcut for columns: each product goes to the kernel, even a batch of one.
template <class T>
void gemm3m_batch(const product_batch<T>& batch) {
  multiply_each_by(core::gemm3m, batch);
}

}  // namespace
}  // namespace zeb::blas

// The braces fill product_batch by position, so their order must match its fields. Neighbours of
// the same type, such as the two transpose arrays, could be swapped without a compile error. The
// group count is read here; the arrays stay the caller's and are not copied.
#define ZEB_EXPORT_BATCH(p, routine, T, R)               \
  ZEB_GEMM_BATCH(zeb_blas_##p##routine, T, R) noexcept { \
    zeb::blas::routine<T>({transa_array,                 \
                           transb_array,                 \
                           m_array,                      \
                           n_array,                      \
                           k_array,                      \
                           alpha_array,                  \
                           a_array,                      \
                           lda_array,                    \
                           b_array,                      \
                           ldb_array,                    \
                           beta_array,                   \
                           c_array,                      \
                           ldc_array,                    \
                           {*group_count, group_size},   \
                           copy_flag});                  \
  }
// The type lists pass only p, T and R, so these two supply the routine name.
#define ZEB_EXPORT_GEMM_BATCH(p, T, R) ZEB_EXPORT_BATCH(p, gemm_batch, T, R)
#define ZEB_EXPORT_GEMM3M_BATCH(p, T, R) ZEB_EXPORT_BATCH(p, gemm3m_batch, T, R)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_GEMM_BATCH)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_GEMM3M_BATCH)
