/// Rows of the sparse product of two sparse matrices.
///
/// The arrays arrive moved back by their bases, so all of them are read as zero-based here, and the
/// column of a term is the stored column of B.

#include "zeb_core/sparse/products/spmm.hpp"

#include "core/sparse/products/terms.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse::products {
namespace {

/// The stamps are negative, and so leave the markers fit for a fill pass.
void count_spmm(product_terms terms, share rows, int* markers, int* c_rows_ptr) {
  for (int i = rows.first; i < rows.end(); ++i) {
    // Row 0 stamps with -2 and row 5 with -7, so a marker left by one row does not pass for one of
    // another, and nothing is cleared between rows. Element i + 1 gets a length, not yet an
    // offset, and c_rows_ptr[rows.first] is not written.
    c_rows_ptr[i + 1] = count_row(terms, i, markers, -2 - i).length;
  }
}

template <class T>
struct spmm_part {
  product_terms terms;
  share rows;
  int* markers;
  counted_pattern c;
  value_arrays<T> values;
};

template <class T>
void fill_spmm_pattern(const spmm_part<T>& part) {
  // The values in `part` go unused: only the structure of C is formed here.
  fill_pattern(part.terms, part.rows, part.markers, part.c);
}

// The defaults serve plain numbers: a block of size 1 has a single element, so its layout makes no
// difference.
template <class T, class Layouts = layouts::rr, class Size = fixed_size<1>>
void fill_spmm(fills what, const spmm_part<T>& part, Size size = {}) {
  fill_rows<Layouts>(what, size, part.terms, part.rows, part.markers, part.c, part.values);
}

template <class T, class Layouts>
void fill_spmm_blocks(fills what, const spmm_part<T>& part, int block_size) {
  // The lambda is compiled once for each type of size: 3 arrives as fixed_size<3>, while 5 arrives
  // as an int and is read at run time.
  with_block_size(block_size, [&](auto size) { fill_spmm<T, Layouts>(what, part, size); });
}

}  // namespace
}  // namespace zeb::sparse::products

using namespace zeb::sparse::products;

#define ZEB_SPMM_TERMS                                           \
  (product_terms{.a = {0, a_rows_start, a_rows_end, a_col_indx}, \
                 .b = {0, b_rows_start, b_rows_end, b_col_indx}})
// A term carries the stored column of B, so C needs only the difference of the bases: with b_base
// 1 and c_base 0 it is -1, and a stored column 5 becomes 4.
#define ZEB_SPMM_PART(T)                                           \
  (spmm_part<T>{.terms = ZEB_SPMM_TERMS,                           \
                .rows = {first, end - first},                      \
                .markers = markers,                                \
                .c = {0, c_col_indx, c_rows_ptr, c_base - b_base}, \
                .values = {a_values, b_values, c_values}})

// Here `ending` brings its own underscore, as in _values_i4; the macro for blocks puts one before
// it.
#define ZEB_SPMM_CSR(p, T, R, ending) \
  ZEB_SPARSE_SPMM_FILL(zeb_sparse_##p##_csr__g_n_spmm_notr_row##ending, T, R)
#define ZEB_SPMM_BSR(p, T, R, ending) \
  ZEB_SPARSE_SPMM_FILL_BLOCKS(zeb_sparse_##p##_bsr__g_n_spmm_notr_row_##ending, T, R)

// The third letter is the layout of the blocks of C, which block_layouts derives from the other
// two: by columns only if both factors are. As `letters` thus names no member of `layouts`, the
// type is passed beside it.
#define ZEB_EXPORT_SPMM_BLOCKS(p, T, R, letters, Layouts)                                    \
  ZEB_DEFINE_LONG(ZEB_SPMM_BSR(p, T, R, letters##_values_i4),                                \
                  fill_spmm_blocks<T, Layouts>(fills::values, ZEB_SPMM_PART(T), block_size)) \
  ZEB_DEFINE_LONG(                                                                           \
      ZEB_SPMM_BSR(p, T, R, letters##_i4),                                                   \
      fill_spmm_blocks<T, Layouts>(fills::columns_and_values, ZEB_SPMM_PART(T), block_size))

// For each type this defines four kernels for numbers and eight for blocks, two for each pair of
// layouts.
#define ZEB_EXPORT_SPMM(p, T, R)                                                                  \
  ZEB_DEFINE_LONG(ZEB_SPARSE_SPMM_COUNT(zeb_sparse_##p##_csr__g_n_spmm_notr_row_struct_i4, T, R), \
                  count_spmm(ZEB_SPMM_TERMS, {first, end - first}, markers, c_rows_ptr))          \
  ZEB_DEFINE_LONG(ZEB_SPMM_CSR(p, T, R, _pattern_i4), fill_spmm_pattern(ZEB_SPMM_PART(T)))        \
  ZEB_DEFINE_LONG(ZEB_SPMM_CSR(p, T, R, _values_i4), fill_spmm(fills::values, ZEB_SPMM_PART(T)))  \
  ZEB_DEFINE_LONG(ZEB_SPMM_CSR(p, T, R, _i4),                                                     \
                  fill_spmm(fills::columns_and_values, ZEB_SPMM_PART(T)))                         \
  ZEB_EXPORT_SPMM_BLOCKS(p, T, R, rrr, layouts::rr)                                               \
  ZEB_EXPORT_SPMM_BLOCKS(p, T, R, rcr, layouts::rc)                                               \
  ZEB_EXPORT_SPMM_BLOCKS(p, T, R, crr, layouts::cr)                                               \
  ZEB_EXPORT_SPMM_BLOCKS(p, T, R, ccc, layouts::cc)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SPMM)
