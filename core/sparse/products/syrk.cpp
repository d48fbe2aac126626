/// Rows of the upper triangle of the sparse product of a matrix with its own adjoint.

#include "zeb_core/sparse/products/syrk.hpp"

#include "core/sparse/products/terms.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse::products {
namespace {

void count_syrk(upper_terms terms, share rows, int* marks, int* c_rows_ptr,
                std::int64_t* row_cost) {
  for (int i = rows.first; i < rows.end(); ++i) {
    // The terms are those on and above the diagonal, so the length and the cost cover only the
    // upper triangle.
    const row_size size = count_row(terms, i, marks, stamp_of_row(i));
    c_rows_ptr[i + 1] = size.length;
    // A single product is formed here, so its multiplications are the whole cost of the row. The
    // cost is stored at i + 1, like the length, and element rows.first of both arrays stays
    // unwritten.
    row_cost[i + 1] = size.multiplications;
  }
}

template <class T>
struct syrk_part {
  upper_terms terms;
  share rows;
  int* marks;
  counted_pattern c;
  value_arrays<T> values;
};

// Takes no choice of what to fill: the columns are written along with the values on each call, so
// no earlier pass over the pattern is needed for them.
template <class T, class Layouts = layouts::rr, class Size = fixed_size<1>>
void fill_syrk(const syrk_part<T>& part, Size size = {}) {
  fill_rows<Layouts>(fills::columns_and_values, size, part.terms, part.rows, part.marks, part.c,
                     part.values);
}

template <class T, class Layouts>
void fill_syrk_blocks(const syrk_part<T>& part, int block_size) {
  // One size serves both factors and C, since the blocks are square.
  with_block_size(block_size, [&](auto size) { fill_syrk<T, Layouts>(part, size); });
}

}  // namespace
}  // namespace zeb::sparse::products

using namespace zeb::sparse::products;

#define ZEB_SYRK_TERMS (upper_terms{ZEB_PATTERN_OF(outer), ZEB_PATTERN_OF(inner), cursors})
// A share is a first row and a count: first 4 and end 9 become {4, 5}, the rows 4 to 8. The values
// stand in the order of the factors, outer before inner, as the patterns do in the terms.
#define ZEB_SYRK_PART(T)                               \
  (syrk_part<T>{.terms = ZEB_SYRK_TERMS,               \
                .rows = {first, end - first},          \
                .marks = marks,                        \
                .c = {c_base, c_col_indx, c_rows_ptr}, \
                .values = {outer_values, inner_values, c_values}})

// Only rr and cc occur, so both factors have the same layout, and C has it too.
#define ZEB_EXPORT_SYRK(p, T, R)                                                                 \
  ZEB_DEFINE_LONG(ZEB_SPARSE_SYRK_COUNT(zeb_sparse_##p##_csr__g_n_syrk_notr_struct_i4, T, R),    \
                  count_syrk(ZEB_SYRK_TERMS, {first, end - first}, marks, c_rows_ptr, row_cost)) \
  ZEB_DEFINE_LONG(ZEB_SPARSE_SYRK_FILL(zeb_sparse_##p##_csr__g_n_syrk_notr_row_i4, T, R),        \
                  fill_syrk(ZEB_SYRK_PART(T)))                                                   \
  ZEB_DEFINE_LONG(ZEB_SPARSE_SYRK_FILL_BLOCKS(zeb_sparse_##p##_bsr__g_n_syrk_notr_rr_i4, T, R),  \
                  fill_syrk_blocks<T, layouts::rr>(ZEB_SYRK_PART(T), block_size))                \
  ZEB_DEFINE_LONG(ZEB_SPARSE_SYRK_FILL_BLOCKS(zeb_sparse_##p##_bsr__g_n_syrk_notr_cc_i4, T, R),  \
                  fill_syrk_blocks<T, layouts::cc>(ZEB_SYRK_PART(T), block_size))
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SYRK)
