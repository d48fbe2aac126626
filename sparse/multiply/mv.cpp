/// A sparse matrix times a vector, with or without a dot product: by the executor of a matching
/// hint, or else by the default path on the arrays as they were given.

#include <algorithm>

#include "sparse/calls.hpp"
#include "sparse/classic.hpp"
#include "sparse/gauss_seidel/products.hpp"
#include "sparse/in_place.hpp"
#include "sparse/multiply/runs.hpp"
#include "zeb/sparse/multiply.h"
#include "zeb/spblas.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse {
namespace {

template <class T>
int coo_mv(const mv_call<T>& call) {
  const sparse_coo_record& a = *call.a.coo_record;
  const auto descriptor = classic_descriptor("gshtdtg", call.descr, a.index_base);
  layer::coomv(transpose_letter(call.operation), a.rows, a.cols, call.alpha, descriptor.data(),
               a.values.as<T>(), a.row_indx, a.col_indx, a.nnz, call.x, call.beta, call.y);
  return status::ok;
}

/// The number of elements in y.
template <class T>
int length_of_y(const mv_call<T>& call) {
  return (call.operation == op::plain ? call.a.rows : call.a.cols) * block_size_of(call.a);
}

/// That of a vector which is both x and y.
int length_of_both(const sparse_matrix_handle& a) {
  return std::max(a.rows, a.cols) * block_size_of(a);
}

/// One call of the format's default kernel over all stored rows.
template <class T>
void call_default_kernel(const mv_call<T>& call, T* out) {
  const sparse_storage_record& a = *call.a.own_record;
  const auto multiply = [&](auto kernel, auto... blocks) {
    kernel(0, compressed_rows(a, call.a.format), a.index_base, a.rows_start, a.rows_end, a.col_indx,
           a.values.as<T>(), call.alpha, call.beta, call.x, out, call.operation, call.descr.type,
           call.descr.fill, call.descr.diag, blocks...);
  };
  switch (call.a.format) {
    case sparse_format::csr:
      return multiply(core::csr_mv_def_ker);
    case sparse_format::csc:
      return multiply(core::csc_mv_def_ker);
    default:
      return multiply(core::bsr_mv_def_ker, static_cast<int>(a.block_layout), a.block_size);
  }
}

/// Each stored row gives its own elements of y.
template <class T>
int mv_def_direct(const mv_call<T>& call) {
  call_default_kernel(call, call.y);
  return status::ok;
}

/// The stored rows add into a vector of zeros, which is then merged with y.
template <class T>
int mv_def_merged(const mv_call<T>& call) {
  const int n = length_of_y(call);
  const malloc_scratch<T> sums(n, record_alignment);
  if (!sums) return status::no_memory;
  std::fill_n(sums.data(), n, T{0});
  call_default_kernel(call, sums.data());
  core::csr_mv_merge(0, n, n, 1, call.alpha, call.beta, sums.data(), call.y);
  return status::ok;
}

/// The transpose of a general CSR matrix. Its rows are one part, which writes y itself and so
/// leaves the merge no partial vector.
template <class T>
int csr_t_mv_def(const mv_call<T>& call) {
  const sparse_storage_record& a = *call.a.own_record;
  const shifted_arrays<T> arrays(a, a.rows);
  core::csr_ng_t_mv_ker(a.rows, a.cols, a.index_base, call.beta, call.alpha, call.y, call.x,
                        arrays.values, a.rows_start, arrays.indices);
  core::csr_mv_merge1(0, a.cols, a.cols, 0, nullptr, call.y);
  return status::ok;
}

/// A general matrix whose stored rows, behind one array of pointers, are the rows of op(A).
template <class T>
int mv_by_rows(const mv_call<T>& call) {
  const sparse_storage_record& a = *call.a.own_record;
  const T* const values = a.values.as<T>();
  return call.a.format == sparse_format::bsr
             ? bsr_mv_run(a, values, call)
             : csr_mv_run(compressed_rows(a, call.a.format), a, values, call);
}

template <class T>
int mv_default(mv_call<T> call) {
  const sparse_format format = call.a.format;
  if (format == sparse_format::coo) return coo_mv(call);
  // An analysis multiplies by the matrix as stored, but only for some scalars. The rest follow it.
  const auto* swept = full_symgs_hint(call.a, call.operation);
  if (swept && same_descriptor(swept->descr, call.descr)) call.descr.type = matrix_type::general;
  if (is_mirrored(call.descr.type)) {
    if (!is_complex<T>) call.operation = op::plain;
    return mv_def_merged(call);
  }
  if (is_diagonal(call.descr.type)) return mv_def_direct(call);

  const bool has_own_kernel = call.descr.type == matrix_type::general &&
                              call.operation != op::conjugate_transposed &&
                              call.a.own_record->three_array;
  if (rows_as_stored(format, call.operation)) {
    return has_own_kernel ? mv_by_rows(call) : mv_def_direct(call);
  }
  return has_own_kernel && format == sparse_format::csr ? csr_t_mv_def(call) : mv_def_merged(call);
}

template <class T>
int check_matrix(const mv_call<T>& call) {
  if (const int error = check_values(call.a, value_type_of<T>)) return error;
  return mv_fits_shape(call.a, call.operation, call.descr) ? status::ok : status::invalid;
}

template <class T>
int mv(int operation, T alpha, const sparse_matrix_handle* a, sparse_matrix_descr descr, const T* x,
       T beta, T* y) {
  if (a == nullptr || x == nullptr || y == nullptr) return status::null_argument;
  if (const int error = check_operation_and_descr(operation, descr)) return error;
  const mv_call<T> call{operation, alpha, *a, descr, x, beta, y};
  if (const int error = check_matrix(call)) return error;
  if (x == y) {
    return with_copy_of(x, length_of_both(*a), [&](const T* copy) {
      return mv(operation, alpha, a, descr, copy, beta, y);
    });
  }

  if (const auto* hint = find_hint(*a, hint_list::mv, operation, descr)) {
    return run_executor(hint->executor, *hint, call);
  }
  if (is_symgs_product(*a, operation, descr, alpha, beta)) return mv_symgs_call(*a, descr, x, y);
  return mv_default(call);
}

/// Real terms go into interleaved sums, so that no addition waits for the one before it.
template <class T>
void dot(int n, const T* x, const T* y, T* d) {
  constexpr int chains = is_complex<T> ? 1 : 8;
  T sums[chains] = {};
  int i = 0;
  for (; n - i >= chains; i += chains) {
    for (int c = 0; c < chains; ++c) sums[c] += conjugate(x[i + c]) * y[i + c];
  }
  T total{0};
  for (const T sum : sums) total += sum;
  for (; i < n; ++i) total += conjugate(x[i]) * y[i];
  *d = total;
}

template <class T>
int dotmv(int operation, T alpha, const sparse_matrix_handle* a, sparse_matrix_descr descr,
          const T* x, T beta, T* y, T* d) {
  if (a == nullptr || x == nullptr || y == nullptr || d == nullptr) return status::null_argument;
  if (const int error = check_operation_and_descr(operation, descr)) return error;
  if (a->format == sparse_format::bsr && a->bsr_mode == 1) return status::unsupported;
  const dotmv_call<T> call{{operation, alpha, *a, descr, x, beta, y}, d};
  if (const int error = check_matrix(call)) return error;
  if (x == y) {
    return with_copy_of(x, length_of_both(*a), [&](const T* copy) {
      return dotmv(operation, alpha, a, descr, copy, beta, y, d);
    });
  }

  if (const auto* hint = find_hint(*a, hint_list::dotmv, operation, descr)) {
    return run_executor(hint->executor, *hint, call);
  }
  if (is_symgs_product(*a, operation, descr, alpha, beta)) {
    return dotmv_symgs_call(*a, descr, x, y, d);
  }
  if (const int error = mv_default<T>(call)) return error;
  dot(length_of_y(call), x, y, d);
  return status::ok;
}

}  // namespace
}  // namespace zeb::sparse

#define ZEB_EXPORT_MV(p, T, R)                                    \
  ZEB_DEFINE(zeb_sparse_##p##_mv_i4, 7, zeb::sparse::mv<T>)       \
  ZEB_DEFINE(zeb_sparse_##p##_dotmv_i4, 8, zeb::sparse::dotmv<T>) \
  ZEB_DEFINE(zeb_sparse_##p##_dot_i4, 4, zeb::sparse::dot<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_MV)
