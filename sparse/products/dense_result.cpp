/// Products of sparse matrices into a dense one: spmmd on arrays; sp2md, syprd and syrkd on
/// handles.

#include "zeb_core/sparse/products/dense_result.hpp"

#include <optional>

#include "sparse/handle/transpose.hpp"
#include "sparse/in_place.hpp"
#include "sparse/products/stages.hpp"
#include "sparse/products/syrkd.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse::products {
namespace {

template <class T>
struct spmmd_args {
  // With blocks, m and n count block rows and block columns, while ldc counts single elements: n =
  // 3 with blocks of size 2 makes a row of C 6 elements long.
  int m, n;
  sparse_rows<T> a, b;
  T* c;
  bool row_major;
  int ldc;
  T alpha, beta;
  /// None for CSR.
  std::optional<block_format> blocks = {};
};

template <class T>
void scale_columns(T beta, T* c, int ldc, std::ptrdiff_t rows, std::ptrdiff_t columns) {
  // Without a gap between the columns C is one run of elements. Otherwise each column is scaled
  // alone and the gap keeps its contents: with rows = 3 and ldc = 5, elements 3 and 4 are not
  // touched.
  if (ldc == rows) return scale_elements(beta, c, rows * columns);
  for (std::ptrdiff_t j = 0; j < columns && rows > 0; ++j) {
    scale_elements(beta, at(c, ldc, 0, j), rows);
  }
}

/// Calls the kernel for row i, or block row i, with B's arrays and C moved back.
template <class T>
int spmmd_row(const spmmd_args<T>& args, int i) {
  const sparse_rows<T>&a = args.a, &b = args.b;
  const int size = args.blocks ? args.blocks->size : 1;
  // Both are wide so that the offsets into C and the values are computed in 64 bits: row 50,000
  // with ldc = 50,000 starts at 2.5 billion, beyond an int.
  const std::ptrdiff_t block = block_elements(size), ldc = args.ldc;
  const T* b_values = moved_back(b.values, b.base * block);
  // B's row pointers are looked up by the column indices of A, so they move by A's base, whereas
  // values and column indices of B are looked up by B's own pointers and move by B's base. That
  // lets the two bases differ. With a.base = 1, column index 1 reaches b.starts[0].
  const int *b_starts = moved_back(b.starts, a.base), *b_ends = moved_back(b.ends, a.base);
  const int* b_col_indx = moved_back(b.indices, b.base);
  const int* a_col_indx = a.indices + a.begin(i);
  const T* a_values = a.values + a.begin(i) * block;

  if (args.row_major) {
    const auto call = [&](auto kernel, auto... last_arguments) {
      // C moves back by B's base because the column indices of B select the columns of C. The row
      // length is passed along because beta has to reach the whole row, also where the product has
      // no entry.
      return kernel(a.length(i), a_col_indx, a_values, args.n * size, b.base, b_values, b_starts,
                    b_ends, b_col_indx, moved_back(args.c + i * ldc * size, b.base * size),
                    args.beta, last_arguments...);
    };
    if (!args.blocks) {
      return args.alpha == T{1} ? call(core::spmmd_c) : call(core::spmmd_alf_c, args.alpha);
    }
    // A block row covers `size` rows of C, hence ldc, which the kernels for a single row do
    // without.
    return call(core::spmmd_blocks_c, args.alpha, args.blocks->a_layout, args.blocks->b_layout,
                size, args.ldc);
  }
  const auto call = [&](auto kernel, auto... last_arguments) {
    // One column further is ldc elements further here, so the shift for B's base is multiplied by
    // ldc. Beta is not passed: C has been scaled by then.
    return kernel(a.length(i), a_col_indx, a_values, b_values, b_starts, b_ends, b_col_indx,
                  moved_back(args.c + i * size, b.base * size * ldc), args.ldc, last_arguments...);
  };
  if (!args.blocks) {
    return args.alpha == T{1} ? call(core::spmmd_f) : call(core::spmmd_alf_f, args.alpha);
  }
  return call(core::spmmd_blocks_f, args.alpha, args.blocks->a_layout, args.blocks->b_layout, size);
}

/// C := alpha A B + beta C, row by row. A row-major kernel applies beta itself.
template <class T>
int spmmd(const spmmd_args<T>& args) {
  const std::ptrdiff_t size = args.blocks ? args.blocks->size : 1;
  // This must come before the first row: the column-major kernels only add to C, and scaling later
  // would multiply the new products by beta as well.
  if (!args.row_major) scale_columns(args.beta, args.c, args.ldc, args.m * size, args.n * size);
  int result = status::ok;
  for (int i = 0; i < args.m; ++i) result = spmmd_row(args, i);
  return result;
}

/// The record of op(A); a transposition that fails shows as a missing record or missing values.
const sparse_storage_record* resolve(sparse_matrix_handle& a, int operation) {
  if (operation != op::plain) transpose_matrix(a, operation);
  return record_for(a, operation);
}

bool is_plain_general(sparse_matrix_descr descr) {
  return descr.type == matrix_type::general && descr.diag == diag_type::non_unit;
}

int check_factors(sparse_format format, const sparse_storage_record& a,
                  const sparse_storage_record& b) {
  // Blocks are taken only if their layout flag equals the index base of their own record, which is
  // checked for each factor separately.
  const auto blocks_suit_base = [](const sparse_storage_record& x) {
    return layout_flag(x.block_layout) == x.index_base;
  };
  if (format == sparse_format::bsr && !(blocks_suit_base(a) && blocks_suit_base(b))) {
    return status::unsupported;
  }
  // In BSR this compares counts of blocks, so the sizes need their own check: 4 block columns of
  // size 2 match 4 block rows of size 3 here, yet cannot be multiplied.
  if (a.cols != b.rows) return status::invalid;
  return a.block_size == b.block_size ? status::ok : status::unsupported;
}

template <class T>
int sp2md(int operation_a, sparse_matrix_descr descr_a, sparse_matrix_handle* a, int operation_b,
          sparse_matrix_descr descr_b, sparse_matrix_handle* b, T alpha, T beta, T* c, int layout,
          int ldc) {
  if (c == nullptr || a == nullptr || b == nullptr) return status::null_argument;
  if (!is_layout(layout) || !is_operation(operation_a) || !is_operation(operation_b) || ldc < 0) {
    return status::invalid;
  }
  if (!is_plain_general(descr_a) || !is_plain_general(descr_b)) return status::unsupported;
  if (a->format != b->format || a->format == sparse_format::coo) return status::unsupported;
  if (a->value_type != value_type_of<T> || b->value_type != a->value_type)
    return status::unsupported;

  // Transposing can add a record to the handle, so whatever can be refused from the arguments
  // alone has been refused above.
  const sparse_storage_record* left = resolve(*a, operation_a);
  const sparse_storage_record* right = resolve(*b, operation_b);
  if (left == nullptr || right == nullptr) return status::failed;
  spmmd_args<T> args{.m = left->rows,
                     .n = right->cols,
                     .a = rows_of<T>(*left, operation_a),
                     .b = rows_of<T>(*right, operation_b),
                     .c = c,
                     .row_major = layout == dense_layout::row_major,
                     .ldc = ldc,
                     .alpha = alpha,
                     .beta = beta};
  if (args.a.values == nullptr || args.b.values == nullptr) return status::unsupported;
  if (const int failure = check_factors(a->format, *left, *right)) return failure;

  if (a->format == sparse_format::bsr) {
    args.blocks = {layout_flag(left->block_layout), layout_flag(right->block_layout),
                   left->block_size};
  } else if (a->format == sparse_format::csc) {
    // Read as CSR the arrays hold the transposes, and C^T in one layout is C in the other.
    std::swap(args.m, args.n);
    // The product becomes C^T = B^T A^T. For A of 2 x 3 and B of 3 x 4, m = 2 and n = 4 turn into
    // m = 4 and n = 2, and the 4 x 3 arrays of B come first.
    std::swap(args.a, args.b);
    args.row_major = !args.row_major;
  }
  return spmmd(args);
}

template <class T>
bool is_csr_of(const sparse_matrix_handle& a) {
  return a.format == sparse_format::csr && a.value_type == value_type_of<T>;
}

template <class T>
int syprd(int operation, sparse_matrix_handle* a, const T* b, int layout_b, int ldb, T alpha,
          T beta, T* c, int layout_c, int ldc) {
  if (a == nullptr || b == nullptr || c == nullptr) return status::null_argument;
  if (!is_operation(operation) || ldb < 0 || ldc < 0) return status::invalid;
  // The kernel is chosen by layout_c alone, so B has to share that layout.
  if (layout_b != layout_c || !is_csr_of<T>(*a)) return status::unsupported;
  if (operation != op::plain) {
    // Both transposing operations take the same route from here on.
    operation = adjoint_operation<T>;
    if (transpose_matrix(*a, operation) != status::ok) return status::failed;
  }
  const sparse_storage_record* record = record_for(*a, operation);
  if (record == nullptr) return status::failed;
  const sparse_rows<T> factor = rows_of<T>(*record, operation);
  if (factor.values == nullptr) return status::unsupported;

  const int m = record->rows, k = record->cols;
  if (b == c) {
    // B is k x k, and its last row or column ends after k elements instead of ldb: k = 3 and ldb =
    // 5 give 13, not 15. An empty B is set apart because k - 1 would be negative.
    const std::size_t extent = k == 0 ? 0 : std::size_t(ldb) * (k - 1) + k;
    return with_copy_of(b, extent, [&](const T* copy) {
      // The copy differs from c, so the second pass does not come back here. An operation already
      // replaced by the adjoint stays the same in it.
      return syprd(operation, a, copy, layout_b, ldb, alpha, beta, c, layout_c, ldc);
    });
  }
  const auto work = array<T>::if_granted(k, record_alignment);
  // For k = 0 an empty array is no refusal.
  if (!work && k != 0) return status::no_memory;
  const auto call = [&](auto kernel) {
    kernel(0, m, m, k, ZEB_ARRAYS_OF(factor), b, ldb, alpha, beta, c, ldc, work.data());
  };
  layout_c == dense_layout::row_major ? call(core::syprd_c) : call(core::syprd_f);
  return status::ok;
}

template <class T>
int syrkd(int operation, sparse_matrix_handle* a, T alpha, T beta, T* c, int layout, int ldc) {
  if (c == nullptr || a == nullptr) return status::null_argument;
  if (!is_operation(operation) || ldc < 0) return status::invalid;
  if (!is_csr_of<T>(*a)) return status::unsupported;
  if (!a->own_record) return status::failed;
  if (!has_values(*a)) return status::unsupported;

  // Rows and columns are those of A itself, whatever the operation.
  const syrkd_args<T> args{.rows = a->rows,
                           .cols = a->cols,
                           .a = rows_of<T>(*a->own_record),
                           .alpha = alpha,
                           .beta = beta,
                           .c = c,
                           .column_major = layout == dense_layout::column_major,
                           .ldc = ldc};
  // A transposing operation is served from A's own rows; only the plain one needs the rows of the
  // adjoint too. The status is checked before transposed_record is dereferenced.
  if (operation != op::plain) return syrkd_t_driver(args);
  if (transpose_matrix(*a, adjoint_operation<T>) != status::ok) return status::failed;
  return syrkd_n_driver(args, rows_of<T>(*a->transposed_record, adjoint_operation<T>));
}

}  // namespace
}  // namespace zeb::sparse::products

using namespace zeb::sparse::products;

// These fill spmmd_args by position, so their order must follow its fields. The block format comes
// last and is left out for CSR, which leaves `blocks` empty.
#define ZEB_SPMMD_ARGS \
  m, n, ZEB_ROWS_OF(a), ZEB_ROWS_OF(b), c, layout == ZEB_SPARSE_ROW_MAJOR, ldc, alpha, beta
// The numbers are the parameter counts of the functions named beside them and must change with
// their signatures.
#define ZEB_EXPORT_DENSE_RESULT(p, T, R)                                          \
  ZEB_DEFINE_LONG(ZEB_SPARSE_CSR_SPMMD(zeb_sparse_##p##_csr_ng_n_spmmd_i4, T, R), \
                  spmmd<T>({ZEB_SPMMD_ARGS}))                                     \
  ZEB_DEFINE_LONG(ZEB_SPARSE_BSR_SPMMD(zeb_sparse_##p##_bsr_ng_n_spmmd_i4, T, R), \
                  spmmd<T>({ZEB_SPMMD_ARGS, ZEB_BLOCK_FORMAT}))                   \
  ZEB_DEFINE(zeb_sparse_##p##_sp2md_i4, 11, sp2md<T>)                             \
  ZEB_DEFINE(zeb_sparse_##p##_syprd_i4, 10, syprd<T>)                             \
  ZEB_DEFINE(zeb_sparse_##p##_syrkd_i4, 7, syrkd<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_DENSE_RESULT)
