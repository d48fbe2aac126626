/// A sparse matrix times a dense one: by the executor of a matching hint, or else by the default
/// path, which leaves all but the plain general product to the classic drivers and kernels.

#include <algorithm>

#include "sparse/in_place.hpp"
#include "sparse/multiply/executors.hpp"
#include "spblas/operands.hpp"
#include "zeb/sparse/multiply.h"
#include "zeb/spblas.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse {
namespace {

/// COO and CSC know no block size, so all their entries count for both block types.
constexpr type_letters types_without_blocks = "gshtdgg";

/// The classic routines take the layout from the index base.
template <class T>
bool layout_goes_with_base(const mm_call<T>& call) {
  return call.row_major() == (call.a.indexing == 0);
}

template <class T>
bool has_parallel_run(const mm_call<T>& call) {
  return call.descr.type == matrix_type::general && call.operation == op::plain &&
         call.a.own_record->three_array;
}

template <class T>
int coo_mm(const mm_call<T>& call) {
  if (!layout_goes_with_base(call)) return status::unsupported;
  const sparse_coo_record& a = *call.a.coo_record;
  const auto descriptor = classic_descriptor(types_without_blocks, call.descr, a.index_base);
  layer::coomm(transpose_letter(call.operation), a.rows, call.columns, a.cols, call.alpha,
               descriptor.data(), a.values.as<T>(), a.row_indx, a.col_indx, a.nnz, call.x, call.ldx,
               call.beta, call.y, call.ldy);
  return status::ok;
}

template <class T>
int csc_mm(const mm_call<T>& call) {
  if (!layout_goes_with_base(call)) return status::unsupported;
  const sparse_storage_record& a = *call.a.own_record;
  const auto descriptor = classic_descriptor(types_without_blocks, call.descr, a.index_base);
  const shifted_arrays<T> arrays(a, a.cols);
  layer::cscmm(transpose_letter(call.operation), a.rows, call.columns, a.cols, call.alpha,
               descriptor.data(), arrays.values, arrays.indices, a.rows_start, a.rows_end, call.x,
               call.ldx, call.beta, call.y, call.ldy);
  return status::ok;
}

template <class T>
int csr_mm(const mm_call<T>& call) {
  const sparse_storage_record& a = *call.a.own_record;
  if (has_parallel_run(call)) return csr_mm_run(a, a.values.as<T>(), call);
  return call_csr_mm_kernel(
      csr_mm_kernel_for<T>(call.operation, call.descr, a.index_base, call.layout), call);
}

/// Whether the block kernel leaves a unit diagonal to its caller. That of a tall triangle would run
/// on beyond the last column.
bool caller_adds_identity(const sparse_storage_record& a, sparse_matrix_descr descr) {
  return reads_fill(descr.type) && descr.diag == diag_type::unit &&
         (is_mirrored(descr.type) || a.rows > a.cols);
}

/// Y += alpha op(A) X by the block kernel of the type, for `count` columns of which x and y are
/// the first.
template <class T>
void call_block_kernel(const mm_call<T>& call, int count, const T* x, T* y, int ldy) {
  const sparse_storage_record& a = *call.a.own_record;
  const int type = call.descr.type;
  // The kernels are not told the columns; a diagonal or mirror image beyond them would pass X or Y.
  const int rows = is_mirrored(type) || is_diagonal(type) ? std::min(a.rows, a.cols) : a.rows;
  const shifted_arrays<T> arrays(a, a.rows);
  const auto multiply = [&](auto one_based, auto zero_based, auto... options) {
    const int other_base = 0;
    call_either(call.row_major(), zero_based, one_based, options..., rows, count, a.block_size,
                call.alpha, arrays.values, arrays.indices, a.rows_start, a.rows_end, x, call.ldx, y,
                ldy, other_base);
  };

  const int mode = call.operation == op::plain ? 1 : call.operation == op::transposed ? 0 : 2;
  const int lower = call.descr.fill == fill_mode::lower;
  const int nonunit = call.descr.diag == diag_type::non_unit;
  const int diagonal = caller_adds_identity(a, call.descr) ? core::without_diagonal : nonunit;
  switch (type) {
    case matrix_type::general:
      return multiply(core::bsrmmgen, core::cspblas_bsrmmgen, mode);
    case matrix_type::symmetric:
      return multiply(core::bsrmmsym, core::cspblas_bsrmmsym, mode == 2 ? 2 : 0, lower, nonunit);
    case matrix_type::hermitian:
      return multiply(core::bsrmmher, core::cspblas_bsrmmher, int{mode == 0}, lower, nonunit);
    case matrix_type::triangular:
      return multiply(core::bsrmmtr, core::cspblas_bsrmmtr, mode, lower, diagonal);
    case matrix_type::block_triangular:
      return multiply(core::bsrmmtr, core::cspblas_bsrmmtr, core::whole_blocks + mode, lower,
                      diagonal);
    default:
      return multiply(core::bsrmmdiag, core::cspblas_bsrmmdiag,
                      nonunit ? core::whole_blocks + mode : 0);
  }
}

template <class T>
int bsr_mm(const mm_call<T>& call) {
  const sparse_storage_record& a = *call.a.own_record;
  const int type = call.descr.type;
  if (has_parallel_run(call)) return bsr_mm_run(a, a.values.as<T>(), call);
  if (!layout_goes_with_base(call)) return status::unsupported;
  if (type == matrix_type::triangular && call.operation == op::conjugate_transposed)
    return status::unsupported;

  const auto lines_of = [&](int block_rows) {
    return spblas::lines_of(block_rows * a.block_size, call.columns, call.row_major());
  };
  spblas::apply_beta(lines_of(call.operation == op::plain ? a.rows : a.cols), call.beta, call.y,
                     call.ldy);
  if (call.row_major() || type == matrix_type::general) {
    call_block_kernel(call, call.columns, call.x, call.y, call.ldy);
  } else {
    // These kernels treat one column, whatever count and leading dimensions they are given.
    for (int j = 0; j < call.columns; ++j) {
      call_block_kernel(call, is_mirrored(type) ? 1 : call.columns, at(call.x, call.ldx, 0, j),
                        at(call.y, call.ldy, 0, j), is_diagonal(type) ? call.ldy : 1);
    }
  }
  if (caller_adds_identity(a, call.descr)) {
    spblas::add_multiple(lines_of(std::min(a.rows, a.cols)), call.alpha, call.x, call.ldx, call.y,
                         call.ldy);
  }
  return status::ok;
}

template <class T>
int mm_default(mm_call<T> call) {
  if (!is_complex<T> && call.operation == op::conjugate_transposed) call.operation = op::transposed;
  switch (call.a.format) {
    case sparse_format::coo:
      return coo_mm(call);
    case sparse_format::csr:
      return csr_mm(call);
    case sparse_format::csc:
      return csc_mm(call);
    case sparse_format::bsr:
      return bsr_mm(call);
  }
  return status::ok;
}

/// From the first element of X to the last.
template <class T>
std::size_t extent_of_x(const mm_call<T>& call) {
  const int rows =
      (call.operation == op::plain ? call.a.cols : call.a.rows) * block_size_of(call.a);
  const spblas::lines shape = spblas::lines_of(rows, call.columns, call.row_major());
  return shape.count == 0 ? 0 : std::size_t(call.ldx) * (shape.count - 1) + shape.length;
}

template <class T>
int mm(int operation, T alpha, const sparse_matrix_handle* a, sparse_matrix_descr descr, int layout,
       const T* x, int columns, int ldx, T beta, T* y, int ldy) {
  if (a == nullptr || x == nullptr || y == nullptr) return status::null_argument;
  if (const int error = check_operation_and_descr(operation, descr)) return error;
  if (!is_layout(layout) || ldx < 0 || ldy < 0 || columns <= 0) return status::invalid;
  if (a->format == sparse_format::bsr && a->bsr_mode == 1) return status::unsupported;
  if (const int error = check_values(*a, value_type_of<T>)) return error;
  if (!mm_fits_shape(*a, operation, descr)) return status::invalid;

  const mm_call<T> call{{operation, alpha, *a, descr, x, beta, y}, layout, columns, ldx, ldy};
  if (x == y) {
    return with_copy_of(x, extent_of_x(call), [&](const T* copy) {
      return mm(operation, alpha, a, descr, layout, copy, columns, ldx, beta, y, ldy);
    });
  }
  if (const auto* hint = find_hint(*a, hint_list::mm, operation, descr, layout)) {
    return run_executor(hint->executor, *hint, call);
  }
  return mm_default(call);
}

}  // namespace
}  // namespace zeb::sparse

#define ZEB_EXPORT_MM(p, T, R) ZEB_DEFINE(zeb_sparse_##p##_mm_i4, 11, zeb::sparse::mm<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_MM)
