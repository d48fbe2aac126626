/// The products with a vector for every operation and descriptor, on the loops of the classic
/// kernels: the default kernels, the transposed CSR kernel, the BSR triangles and the merges.

#include <algorithm>
#include <cstddef>

#include "core/sparse/multiply/spread.hpp"
#include "core/sparse/multiply/sums.hpp"
#include "core/spblas/kernels.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/codes.hpp"
#include "zeb_core/sparse/multiply_kernels.hpp"

namespace zeb::core::multiply {
namespace {

using namespace zeb::sparse;
using spblas::bsr_rows;
using spblas::csr_rows;
using spblas::matrix_form;
using spblas::placement;

/// What a call makes of the stored rows, in the letters of a `matrix_form`.
struct form_letters {
  /// `by_columns` says that the stored rows are the columns of A.
  form_letters(int code, sparse_matrix_descr descr, bool by_columns = false)
      : operation((by_columns ? "tns" : "ntc")[code - op::plain]),
        type("gshtdtd"[descr.type - matrix_type::general]) {
    // A Hermitian matrix is its own conjugate transpose.
    if (type == 'h' && operation == 'c') operation = 'n';
    if (reads_fill(descr.type))
      triangle = (descr.fill == fill_mode::lower) != by_columns ? 'l' : 'u';
    if (type != 'g') diagonal = descr.diag == diag_type::unit ? 'u' : 'n';
  }

  matrix_form form() const { return {operation, type, triangle, diagonal}; }

  char operation, type, triangle = '_', diagonal = '_';
};

/// Rows whose pointers count from the index base; the classic loops count from the first pointer.
template <class T>
csr_rows<T> rows_from_base(const T* values, const int* indices, const int* starts, const int* ends,
                           int base, int block_size = 1) {
  const std::ptrdiff_t first = starts[0] - base;
  return {values + first * block_size * block_size, indices + first, starts, ends, base};
}

/// A matrix as the rows of single elements that the classic loops walk.
template <class T, class Access>
struct walked_matrix {
  share elements_of(share rows) const { return {rows.first * block_size, rows.count * block_size}; }

  /// out += alpha M x, for what these stored rows give to M.
  void add(share rows, T alpha, const T* x, T* out) const {
    const auto operands = spblas::vector_product(alpha, x, out);
    spblas::add_product(form, access, elements_of(rows), operands);
    spblas::add_unit_diagonal(form, elements_of(rows), operands);
  }

  matrix_form form;
  Access access;
  csr_rows<T> stored;
  int block_size;
};

template <class T>
walked_matrix<T, csr_rows<T>> in_elements(form_letters letters, csr_rows<T> a) {
  return {letters.form(), a, a, 1};
}

template <class T>
walked_matrix<T, bsr_rows<T>> in_blocks(int operation, sparse_matrix_descr descr, csr_rows<T> a,
                                        int block_size, bool row_major) {
  const form_letters letters(operation, descr);
  bsr_rows<T> access(a, block_size, row_major);
  const bool takes_blocks_whole =
      is_diagonal(descr.type) || descr.type == matrix_type::block_triangular;
  const matrix_form form = takes_blocks_whole
                               ? access.keep_whole_blocks(letters.form(), letters.operation)
                               : access.keep_blocks_touched_by(letters.form());
  return {form, access, a, block_size};
}

/// y := alpha M x + beta y, where each stored row has its own elements of y.
template <class T, class Access>
void multiply_directly(const walked_matrix<T, Access>& a, share rows, T alpha, const T* x, T beta,
                       T* y) {
  const auto multiply = [&](share piece) {
    const share own = a.elements_of(piece);
    if (a.form.where == placement::as_stored) {
      const auto operands = spblas::vector_product(alpha, x, y);
      spblas::multiply_rows(a.form, a.access, own, operands, beta);
      spblas::add_unit_diagonal(a.form, own, operands);
    } else {
      // Diagonal blocks that are transposed.
      spblas::scale(beta, core::as_column(y), own, spblas::one_column);
      a.add(piece, alpha, x, y);
    }
  };
  spblas::share_out_rows(a.stored, rows, multiply, elements(a.block_size, a.block_size));
}

/// The same as a.add, for rows that spread over `out`.
template <class T>
void spread(const walked_matrix<T, csr_rows<T>>& a, share rows, T alpha, const T* x, T* out,
            bool is_long) {
  using asking = rows_asking_ahead<T>;
  const share early = is_long ? asking::part_of(a.stored, rows) : share{rows.first, 0};
  const share late{early.end(), rows.end() - early.end()};
  const bool conjugates = is_complex<T> && a.form.conjugates;
  if (a.form.where == placement::transposed && a.form.type == 'g' && !conjugates) {
    add_transposed<true>(a.stored, early, alpha, x, out);
    add_transposed<false>(a.stored, late, alpha, x, out);
  } else {
    walked_matrix<T, asking>{a.form, {{}, a.stored, out}, a.stored, 1}.add(early, alpha, x, out);
    a.add(late, alpha, x, out);
  }
}

template <class T>
void spread(const walked_matrix<T, bsr_rows<T>>& a, share rows, T alpha, const T* x, T* out, bool) {
  a.add(rows, alpha, x, out);
}

/// out := alpha M x + beta out, where a stored row may reach any element of `out`. Only the
/// `scaled` elements are multiplied by beta.
template <class T, class Access>
void multiply_by_spreading(const walked_matrix<T, Access>& a, share rows, T alpha, const T* x,
                           share scaled, T beta, T* out) {
  const bool with_own_rows = a.form.where == placement::mirrored || a.form.unit;
  spread_rows(a.stored, a.block_size, rows, with_own_rows, scaled, beta, out,
              [&](share stretch, T* vector, bool is_long) {
                spread(a, stretch, alpha, x, vector, is_long);
              });
}

template <class T, class Access>
void multiply_by_default(const walked_matrix<T, Access>& a, int type, share rows, T alpha,
                         const T* x, T beta, T* out) {
  if (a.form.where == placement::as_stored || is_diagonal(type)) {
    multiply_directly(a, rows, alpha, x, beta, out);
  } else {
    multiply_by_spreading(a, rows, T{1}, x, {0, 0}, T{1}, out);
  }
}

template <class T, bool by_columns>
void mv_def(ZEB_MV_DEF_OPERANDS(T)) {
  if (end <= begin) return;
  const auto a = in_elements({operation, {type, fill, diag}, by_columns},
                             rows_from_base(values, indices, starts, ends, base));
  multiply_by_default(a, type, {begin, end - begin}, alpha, x, beta, out);
}

template <class T>
void bsr_mv_def(ZEB_MV_DEF_OPERANDS(T), int block_layout, int block_size) {
  if (end <= begin) return;
  const auto blocks = rows_from_base(values, indices, starts, ends, base, block_size);
  const auto a = in_blocks(operation, {type, fill, diag}, blocks, block_size, block_layout == 0);
  multiply_by_default(a, type, {begin, end - begin}, alpha, x, beta, out);
}

template <class T, bool row_major>
void bsr_triangle_mv(ZEB_BSR_MV_KER_OPERANDS(T), int type, int fill, int diag) {
  bsr_mv_def(begin, end, base, rows_start, rows_start + 1, col_indx, values, alpha, beta, x, y,
             op::plain, type, fill, diag, row_major ? 0 : 1, block_size);
}

template <class T>
void transposed_mv(int rows, int cols, int base, T beta, T alpha, T* y, const T* x, const T* values,
                   const int* rows_start, const int* col_indx) {
  const auto a = in_elements({op::transposed, {matrix_type::general, 0, 0}},
                             csr_rows(values, col_indx, rows_start, rows_start + 1, base));
  multiply_by_spreading(a, {0, rows}, alpha, x, {0, cols}, beta, y);
}

template <class T>
void merge(int begin, int end, int length, int count, T alpha, T beta, const T* partial, T* y) {
  share_out_range({begin, end - begin}, count, [=](share range) {
    const scaling<T> result{alpha, beta};
    for (int i = range.first; i < range.end(); ++i) {
      T sum{0};
      for (int vector = 0; vector < count; ++vector) sum += *at(partial, length, i, vector);
      result.store(sum, y + i);
    }
  });
}

template <class T>
void merge1(int begin, int end, int length, int count, const T* partial, T* y) {
  if (count > 0) merge(begin, end, length, count, T{1}, T{1}, partial, y);
}

}  // namespace
}  // namespace zeb::core::multiply

using namespace zeb::core::multiply;

#define ZEB_EXPORT_FORMS(p, T, R)                                                  \
  ZEB_DEFINE(zeb_sparse_##p##_csr_mv_def_ker_i4, 15, mv_def<T, false>)             \
  ZEB_DEFINE(zeb_sparse_##p##_csc_mv_def_ker_i4, 15, mv_def<T, true>)              \
  ZEB_DEFINE(zeb_sparse_##p##_bsr_mv_def_ker_i4, 17, bsr_mv_def<T>)                \
  ZEB_DEFINE(zeb_sparse_##p##_bsr0nt_n_mv_ker_i4, 14, bsr_triangle_mv<T, true>)    \
  ZEB_DEFINE(zeb_sparse_##p##_bsr1nt_n_mv_ker_i4, 14, bsr_triangle_mv<T, false>)   \
  ZEB_DEFINE(zeb_sparse_##p##_bsr0nblt_n_mv_ker_i4, 14, bsr_triangle_mv<T, true>)  \
  ZEB_DEFINE(zeb_sparse_##p##_bsr1nblt_n_mv_ker_i4, 14, bsr_triangle_mv<T, false>) \
  ZEB_DEFINE(zeb_sparse_##p##_csr_ng_t_mv_ker_i4, 10, transposed_mv<T>)            \
  ZEB_DEFINE(zeb_sparse_##p##_csr_mv_merge_i4, 8, merge<T>)                        \
  ZEB_DEFINE(zeb_sparse_##p##_csr_mv_merge1_i4, 6, merge1<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_FORMS)
