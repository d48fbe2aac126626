/// The BSR kernels: the general product and solve over rows of single elements, and the solve with
/// whole diagonal blocks.

#include "zeb_core/spblas/bsr.hpp"

#include <algorithm>
#include <limits>

#include "core/spblas/block_elimination.hpp"
#include "core/spblas/kernels.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::core::spblas {
namespace {

constexpr char triangle_letter(int lower) { return lower != 0 ? 'l' : 'u'; }
// Any mode other than 1 and 2 means a plain transpose, including the 0 that `gauss` passes.
constexpr char operation_of_mode(int mode) { return mode == 1 ? 'n' : mode == 2 ? 'c' : 't'; }

/// The rows of single elements in some block rows.
constexpr share rows_in(share block_rows, int lb) {
  // A block size of zero or less also gives no rows, so callers that test for emptiness need not
  // check it. Otherwise block rows {2, 3} with lb 4 become rows {8, 12}.
  if (block_rows.empty() || lb <= 0) return {0, 0};
  return {block_rows.first * lb, block_rows.count * lb};
}

// A nonzero flag switches only the base of the indices. The layout inside a block still follows
// `zero_based`: by rows if it is set, by columns if not.
template <class T>
bsr_rows<T> rows_of(bool zero_based, int lb, ZEB_CSR_ARRAYS(T), int flag = 0) {
  return {csr_rows(val, indx, pntrb, pntre, index_base(!zero_based, flag != 0)), lb, zero_based};
}

/// The matrix of a product: a form of single elements, or the same one of whole blocks.
struct block_form {
  block_form(matrix_form of_elements) : form(of_elements) {}
  // Here the form only selects blocks by their distance from the diagonal. The operation is kept
  // beside it, to be applied to every element of the selected blocks.
  block_form(matrix_form of_blocks, int mode)
      : form(of_blocks), whole_blocks(true), operation(operation_of_mode(mode)) {}

  matrix_form form;
  bool whole_blocks = false;
  char operation = 'n';
};

/// What all products share. Of the one-based kernels only the general one heeds `count`.
template <class T>
void multiply(block_form matrix, bool zero_based, ZEB_BSR_PRODUCT_OPERANDS(T)) {
  matrix_form form = matrix.form;
  auto a = rows_of(zero_based, *lb, val, indx, pntrb, pntre, *flag);
  const share rows = rows_in({0, *m}, *lb);
  const share columns = zero_based || form.type == 'g' ? share{0, *count} : one_column;
  const product<T> operands{*alpha, laid_out(zero_based, b, *ldb), laid_out(zero_based, c, *ldc),
                            columns};
  // An entry of a mirrored matrix also counts at its transposed place, so a block column from m on
  // would address a row that the result does not have. The limit is in blocks, hence m and not m *
  // lb.
  if (form.where == placement::mirrored) a.block_columns = *m;
  // The bounds of the form move into `a`, and a general form takes its place. This has to precede
  // the product, which would otherwise cut the blocks along the diagonal of single elements. A
  // unit diagonal survives the exchange and is added last.
  if (matrix.whole_blocks) form = a.keep_whole_blocks(form, matrix.operation);
  add_product(form, a, rows, operands);
  add_unit_diagonal(form, rows, operands);
}

matrix_form general_form(int mode) { return {operation_of_mode(mode), 'g', '_', '_'}; }
// The '_' leaves the stored diagonal out, as a skew matrix has zeros there. Only the strict
// triangle is read, and its mirror image is negated.
matrix_form skew_form(int lower) { return {'n', 'a', triangle_letter(lower), '_'}; }

// With option 0 the form takes no stored entry and only the unit diagonal acts. Any other option
// takes whole diagonal blocks, with the operation given by what the option exceeds `whole_blocks`
// by, or 'n' if it lies below.
block_form diagonal_form(int option) {
  if (option == 0) return matrix_form('n', 'd', '_', 'u');
  return {matrix_form('n', 'd', '_', 'n'), option >= whole_blocks ? option - whole_blocks : 1};
}

matrix_form triangular_form(int mode, int lower, int nonunit) {
  // `without_diagonal` has to be tested first, or it would be taken for one of the two other
  // cases.
  const char diagonal = nonunit == without_diagonal ? '_' : nonunit != 0 ? 'n' : 'u';
  return {operation_of_mode(mode), 't', triangle_letter(lower), diagonal};
}

// For whole blocks the triangle is chosen among the stored blocks, hence mode 1 for the form. The
// rest of the mode becomes the operation: whole_blocks + 2 conjugates and transposes the chosen
// blocks.
block_form triangle_of_product(int mode, int lower, int nonunit) {
  if (mode < whole_blocks) return triangular_form(mode, lower, nonunit);
  return {triangular_form(1, lower, nonunit), mode - whole_blocks};
}

// A zero `nonunit` drops the diagonal altogether here; it does not stand for a diagonal of ones as
// it does in `triangular_form`.
template <char type>
matrix_form mirrored_form(int conjugated, int lower, int nonunit) {
  return {conjugated != 0 ? 's' : 'n', type, triangle_letter(lower), nonunit != 0 ? 'n' : '_'};
}

template <class T, bool zero_based, auto form_of>
void product_with_option(int option, ZEB_BSR_PRODUCT_OPERANDS(T)) {
  multiply(form_of(option), zero_based, m, count, lb, alpha, val, indx, pntrb, pntre, b, ldb, c,
           ldc, flag);
}

template <class T, bool zero_based, auto form_of>
void product_with_triangle(int mode, int lower, int nonunit, ZEB_BSR_PRODUCT_OPERANDS(T)) {
  multiply(form_of(mode, lower, nonunit), zero_based, m, count, lb, alpha, val, indx, pntrb, pntre,
           b, ldb, c, ldc, flag);
}

/// `lower` speaks of the matrix that is solved with, which may be the stored one transposed.
template <class T, bool zero_based, bool transposed>
void gauss(int lower, int nonunit, ZEB_BSR_SOLVE_OPERANDS(T)) {
  // A lower matrix that is stored transposed lies in memory as an upper triangle, so the triangle
  // flips with `transposed`: lower 1 then selects 'u' with operation 't'.
  solve(triangular_form(transposed ? 0 : 1, (lower != 0) != transposed, nonunit),
        rows_of(zero_based, *lb, val, indx, pntrb, pntre, *flag), rows_in({0, *m}, *lb),
        laid_out(zero_based, c, *ldc), {0, *count});
}

/// C := inv(D) C for the diagonal blocks D of a matrix of this order; `block` has room for one.
template <class T>
void solve_with_diagonal_blocks(bsr_rows<T> a, int order, view<T> block, view<T> c, share columns) {
  // `a` is a copy, so these bounds stay local. They pass over all blocks off the diagonal, which
  // keeps the column j - block_row.first below within 0 to lb - 1.
  a.lowest = a.highest = 0;
  for_each_block(order, a.lb, [&](share block_row) {
    // One buffer serves all block rows. It starts uninitialized and elimination overwrites it, so
    // it has to be cleared each time before values are added; blocks stored twice are summed.
    scale(T{0}, block, {0, a.lb}, {0, a.lb});
    for (int i = 0; i < a.lb; ++i) {
      a.walk(block_row.first + i, [&](int j, T value) { block(i, j - block_row.first) += value; });
    }
    solve_with_block(a.lb, block, c.from(block_row.first, 0), columns);
  });
}

template <class T, bool zero_based>
void invdiag(ZEB_BSR_SOLVE_OPERANDS(T)) {
  // For double this is 8192 elements, enough for blocks up to order 90, since 90 * 90 = 8100.
  constexpr std::size_t most_on_stack = 64 * 1024 / sizeof(T);
  const auto a = rows_of(zero_based, *lb, val, indx, pntrb, pntre, *flag);
  const share rows = rows_in({0, *m}, *lb);
  // Leaving here also keeps a block size of zero or less away from the choice of a buffer.
  if (rows.empty()) return;
  const share columns = zero_based ? share{0, *count} : one_column;
  const auto result = laid_out(zero_based, c, *ldc);
  if (elements(*lb, *lb) <= most_on_stack) {
    // An array of complex numbers would be cleared as a whole.
    real_t<T> numbers[most_on_stack * reals_in<T>];
    const auto block = laid_out(true, reinterpret_cast<T*>(numbers), *lb);
    return solve_with_diagonal_blocks(a, rows.count, block, result, columns);
  }
  const scratch<T> block(elements(*lb, *lb));
  if (block.granted_or_warn(routine_name<T>("BSRSM"))) {
    solve_with_diagonal_blocks(a, rows.count, laid_out(true, block.data(), *lb), result, columns);
  } else {
    // The kernel returns no status, so without memory for the block the result is filled with NaN
    // and cannot pass for a solution.
    scale(T{std::numeric_limits<real_t<T>>::quiet_NaN()}, result, rows, columns);
  }
}

// The range is cut to the m block rows before it is turned into single rows: 3 to 10 with m 6 and
// lb 2 gives block rows {2, 4}, then rows {4, 8}. The base letter also decides the layout inside
// the blocks.
template <class T>
void bsr_gemv(kernel_letters letters, share block_rows, ZEB_BSR_GEMV_OPERANDS(T)) {
  multiply_rows(matrix_form(letters), rows_of(letters.base == '0', *lb, val, indx, pntrb, pntre),
                rows_in(below(block_rows, *m), *lb), vector_product(*alpha, x, y), *beta);
}

// Takes no beta: the product is added to what y already holds.
template <class T>
void bsr_mv(kernel_letters letters, share block_rows, ZEB_BSR_MV_OPERANDS(T)) {
  add_product(matrix_form(letters), rows_of(letters.base == '0', *lb, val, indx, pntrb, pntre),
              rows_in(below(block_rows, *m), *lb), vector_product(*alpha, x, y));
}

}  // namespace
}  // namespace zeb::core::spblas

using namespace zeb::core::spblas;

// The numbers count parameters: 13 operands plus one option, or plus mode, lower and nonunit.
#define ZEB_EXPORT_PRODUCTS(prefix, T, zero_based)                                           \
  ZEB_DEFINE(prefix##bsrmmgen, 14, product_with_option<T, zero_based, general_form>)         \
  ZEB_DEFINE(prefix##bsrmmskew, 14, product_with_option<T, zero_based, skew_form>)           \
  ZEB_DEFINE(prefix##bsrmmdiag, 14, product_with_option<T, zero_based, diagonal_form>)       \
  ZEB_DEFINE(prefix##bsrmmtr, 16, product_with_triangle<T, zero_based, triangle_of_product>) \
  ZEB_DEFINE(prefix##bsrmmsym, 16, product_with_triangle<T, zero_based, mirrored_form<'s'>>)
// A BSC matrix is solved with as the transpose of a BSR one over the same arrays, hence the
// `true`.
#define ZEB_EXPORT_SOLVES(p, infix, T, zero_based)                               \
  ZEB_DEFINE(zeb_spblas_##p##bsr##infix##gauss, 12, gauss<T, zero_based, false>) \
  ZEB_DEFINE(zeb_spblas_##p##bsc##infix##gauss, 12, gauss<T, zero_based, true>)  \
  ZEB_DEFINE(zeb_spblas_##p##bsr##infix##invdiag, 10, invdiag<T, zero_based>)
#define ZEB_EXPORT_BSR(p, T, R)                        \
  ZEB_EXPORT_PRODUCTS(zeb_spblas_##p, T, false)        \
  ZEB_EXPORT_PRODUCTS(zeb_spblas_cspblas_##p, T, true) \
  ZEB_EXPORT_SOLVES(p, _, T, false)                    \
  ZEB_EXPORT_SOLVES(p, _cspblas_, T, true)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_BSR)

#define ZEB_EXPORT_HERMITIAN(p, T, R)                                                           \
  ZEB_DEFINE(zeb_spblas_##p##bsrmmher, 16, product_with_triangle<T, false, mirrored_form<'h'>>) \
  ZEB_DEFINE(zeb_spblas_cspblas_##p##bsrmmher, 16,                                              \
             product_with_triangle<T, true, mirrored_form<'h'>>)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_HERMITIAN)

#define ZEB_EXPORT_GEMV_PAR(name, letters, T)                                                      \
  void name(ZEB_RANGE, ZEB_BSR_GEMV_OPERANDS(T)) noexcept {                                        \
    bsr_gemv(letters, range_of(*first, *last), m, lb, alpha, val, indx, pntrb, pntre, x, beta, y); \
  }
#define ZEB_EXPORT_MV_PAR(name, letters, T)                                                \
  void name(ZEB_RANGE, ZEB_BSR_MV_OPERANDS(T)) noexcept {                                  \
    bsr_mv(letters, range_of(*first, *last), m, lb, alpha, val, indx, pntrb, pntre, x, y); \
  }
ZEB_EACH_KERNEL(ZEB_BSR_GEMV_PAR_KERNELS, ZEB_EXPORT_GEMV_PAR)
ZEB_EACH_KERNEL(ZEB_BSR_MV_PAR_KERNELS, ZEB_EXPORT_MV_PAR)
