/// Rows of the upper triangle of the triple product L B R. Each is one row of L B times R, so that
/// L B never exists as a whole.

#include "zeb_core/sparse/products/sypr.hpp"

#include "core/sparse/products/terms.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse::products {
namespace {

/// What serves all passes. The mark of a column of L B is its position in `product_cols` plus 1.
struct triple_pattern {
  product_terms left_times_b;
  row_pattern right;
  // Holds the columns of one row of L B at a time, in the order in which they first occur, which
  // need not be ascending.
  int* product_cols;
  // Must be all zero when a row begins. The walk over the row restores that, so the array can
  // serve the next row as it is.
  int* b_marks;
};

/// The terms of (L B) R on and above the diagonal; a left position is one in the row of L B. That
/// row's own terms go to first_product(p), which gives the function for the terms of this entry of
/// L, called as (position, is_new, q).
template <class FirstProduct>
struct triple_terms : triple_pattern {
  // The whole row of L B is formed before the first visit, because a visit may read the finished
  // value at its position, and later entries of L can still add to it. The columns k include the
  // base of B, so the marks are moved back by it: with a base of 1, column 1 uses b_marks[0].
  template <class Visit>
  void operator()(int i, Visit visit) const {
    int* const marks = b_marks - left_times_b.base();
    const int length = form_product_row(i, marks);
    for (int p = 0; p < length; ++p) {
      const int k = product_cols[p];
      // Only the marks that this row has set are cleared, which costs its length and not the
      // number of columns of B.
      marks[k] = 0;
      // Starting row k of R at column i drops the terms below the diagonal.
      visit(p, row_from_column(right, k - left_times_b.base(), i));
    }
  }

  // R is not consulted, so a row that passes may still have no term on or above the diagonal.
  bool has_entries(int i) const { return left_times_b.has_entries(i); }
  // The columns of the terms come from R, and so does their base.
  int base() const { return right.base; }

  // Gathers row i of L B and returns its length. If the columns met are 4, 2, 4, the first 4 takes
  // position 0 and mark 1, the 2 takes position 1 and mark 2, and the second 4 finds mark 1 and
  // goes to position 0 again. The length is 2, and product_cols holds 4, 2.
  [[gnu::noinline, gnu::flatten]] int form_product_row(int i, int* marks) const {
    int length = 0;
    left_times_b(i, [&](std::ptrdiff_t p, auto run) {
      // Called once for an entry of L, outside the loop over the row of B, so that what depends on
      // p alone is prepared once.
      const auto take_term = first_product(p);
      run.for_each([&](std::ptrdiff_t k, std::ptrdiff_t q) {
        const bool is_new = marks[k] == 0;
        if (is_new) {
          product_cols[length] = static_cast<int>(k);
          marks[k] = ++length;
        }
        // The mark is set by now even for a new column, so the subtraction gives a valid position;
        // is_new had to be read before that.
        take_term(marks[k] - 1, is_new, q);
      });
    });
    return length;
  }

  FirstProduct first_product;
};

template <class FirstProduct>
triple_terms<FirstProduct> terms_of(const triple_pattern& pattern, FirstProduct first_product) {
  // The braces fill the base class first and then first_product, whose lambda type is deduced from
  // the call.
  return {pattern, first_product};
}

void count_sypr(const triple_pattern& pattern, share rows, int* marks, int* c_rows_ptr,
                std::int64_t* row_cost) {
  for (int i = rows.first; i < rows.end(); ++i) {
    // Counts the products that form row i of L B, starting from 0 for each row. If row i of L
    // meets two rows of B with 3 and 4 entries, it ends at 7; with 5 more multiplications by R the
    // cost of the row is 12.
    std::int64_t first_cost = 0;
    const auto terms = terms_of(pattern, [&](auto) { return [&](auto...) { ++first_cost; }; });
    // `marks` belongs to the columns of C and must be another array than b_marks, which holds
    // positions in the row of L B.
    const row_size size = count_row(terms, i, marks, stamp_of_row(i));
    c_rows_ptr[i + 1] = size.length;
    row_cost[i + 1] = first_cost + size.multiplications;
  }
}

void fill_sypr_pattern(const triple_pattern& pattern, share rows, int* marks, counted_pattern c) {
  // The empty functions leave out the values of L B, but its columns are still gathered, since
  // they select the rows of R.
  fill_pattern(terms_of(pattern, [](auto) { return [](auto...) {}; }), rows, marks, c);
}

template <class T>
struct sypr_part {
  triple_pattern pattern;
  share rows;
  int* marks;
  counted_pattern c;
  /// Those of L B and of (L B) R.
  value_arrays<T> first, second;
};

/// `Layouts` are those of L and B.
template <class T, class Layouts = layouts::rr, class Size = fixed_size<1>>
void fill_sypr(fills what, const sypr_part<T>& part, Size size = {}) {
  // Makes the function that adds one entry of L times a block of B to the row of L B. The inner
  // lambda captures by value, so it keeps its own copy of a number in `left` after the outer one
  // has returned; for larger blocks it copies a span that points into the values of L.
  const auto add_term = [size, values = part.first](std::ptrdiff_t p) {
    const std::ptrdiff_t block = block_elements(size);
    const auto left = held_entry(size, values.a + p * block);
    return [=](int position, bool is_new, std::ptrdiff_t q) {
      T* const sum = values.c + position * block;
      // Positions start at 0 again in each row, so the block still holds a sum of an earlier row.
      // Clearing it at its first term spares clearing the whole array.
      if (is_new) std::fill_n(sum, block, T{0});
      Layouts::add_product(size, left.data(), values.b + q * block, sum);
    };
  };
  using second_layouts = block_layouts<Layouts::c_row_major, Layouts::a_row_major>;
  // The second product has L B on its left, in the layout that the first one gave it, and reads R
  // in the layout of L. For cr, L B lies by rows and R by columns, so C lies by rows.
  fill_rows<second_layouts>(what, size, terms_of(part.pattern, add_term), part.rows, part.marks,
                            part.c, part.second);
}

template <class T, class Layouts>
void fill_sypr_blocks(fills what, const sypr_part<T>& part, int block_size) {
  with_block_size(block_size, [&](auto size) { fill_sypr<T, Layouts>(what, part, size); });
}

}  // namespace
}  // namespace zeb::sparse::products

using namespace zeb::sparse::products;

#define ZEB_SYPR_PATTERN                                                     \
  (triple_pattern{.left_times_b = {ZEB_PATTERN_OF(left), ZEB_PATTERN_OF(b)}, \
                  .right = ZEB_PATTERN_OF(right),                            \
                  .product_cols = product_cols,                              \
                  .b_marks = b_marks})
// product_values is the result of the first product and the left factor of the second, which is
// how a row of L B passes from one to the other. It is overwritten row by row.
#define ZEB_SYPR_PART(T)                                          \
  (sypr_part<T>{.pattern = ZEB_SYPR_PATTERN,                      \
                .rows = {first, end - first},                     \
                .marks = marks,                                   \
                .c = {c_base, c_col_indx, c_rows_ptr},            \
                .first = {left_values, b_values, product_values}, \
                .second = {product_values, right_values, c_values}})

#define ZEB_SYPR_CSR(p, T, R, ending) \
  ZEB_SPARSE_SYPR_FILL(zeb_sparse_##p##_csr__g_n_sypr_notr_row##ending, T, R)
#define ZEB_SYPR_BSR(p, T, R, ending) \
  ZEB_SPARSE_SYPR_FILL_BLOCKS(zeb_sparse_##p##_bsr__g_n_sypr_notr_##ending, T, R)

// The two letters are the layouts of L and B and also name the type in `layouts`, so one argument
// serves for both.
#define ZEB_EXPORT_SYPR_BLOCKS(p, T, R, letters)                                          \
  ZEB_DEFINE_LONG(                                                                        \
      ZEB_SYPR_BSR(p, T, R, letters##_values_i4),                                         \
      fill_sypr_blocks<T, layouts::letters>(fills::values, ZEB_SYPR_PART(T), block_size)) \
  ZEB_DEFINE_LONG(ZEB_SYPR_BSR(p, T, R, letters##_i4),                                    \
                  fill_sypr_blocks<T, layouts::letters>(fills::columns_and_values,        \
                                                        ZEB_SYPR_PART(T), block_size))

#define ZEB_EXPORT_SYPR(p, T, R)                                                                   \
  ZEB_DEFINE_LONG(ZEB_SPARSE_SYPR_COUNT(zeb_sparse_##p##_csr__g_n_sypr_notr_row_struct_i4, T, R),  \
                  count_sypr(ZEB_SYPR_PATTERN, {first, end - first}, marks, c_rows_ptr, row_cost)) \
  ZEB_DEFINE_LONG(ZEB_SYPR_CSR(p, T, R, _pattern_i4),                                              \
                  fill_sypr_pattern(ZEB_SYPR_PATTERN, {first, end - first}, marks,                 \
                                    {c_base, c_col_indx, c_rows_ptr}))                             \
  ZEB_DEFINE_LONG(ZEB_SYPR_CSR(p, T, R, _values_i4), fill_sypr(fills::values, ZEB_SYPR_PART(T)))   \
  ZEB_DEFINE_LONG(ZEB_SYPR_CSR(p, T, R, _i4),                                                      \
                  fill_sypr(fills::columns_and_values, ZEB_SYPR_PART(T)))                          \
  ZEB_EXPORT_SYPR_BLOCKS(p, T, R, rr)                                                              \
  ZEB_EXPORT_SYPR_BLOCKS(p, T, R, rc)                                                              \
  ZEB_EXPORT_SYPR_BLOCKS(p, T, R, cr)                                                              \
  ZEB_EXPORT_SYPR_BLOCKS(p, T, R, cc)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SYPR)
