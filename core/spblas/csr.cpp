/// The named CSR kernels. Each hands its letters to one of a few functions, which are kept out of
/// line because hundreds of kernels share them.

#include "zeb_core/spblas/csr.hpp"

#include "core/spblas/kernels.hpp"
#include "core/spblas/owned_rows.hpp"
#include "core/spblas/parallel.hpp"

namespace zeb::core::spblas {
namespace {

// The entry points stamped out at the end pass their letters and plain pointers to four shared
// functions, which turn them into CSR rows, a matrix form and views of the dense operands.
// Products then meet in one place that decides how the work is split: by stored rows where these
// write separate rows of C, otherwise by rows of C that are owned or by columns. Solves work in
// place and are split by columns at most, since the unknowns of one column depend on each other.
enum class variant { par, seq };

/// Whether every row of the result comes from the stored row of that number alone.
constexpr bool keeps_to_its_rows(matrix_form form) {
  // A transposed or mirrored entry also writes to the row that its column names: stored at (2, 5),
  // it adds to row 5 of C, which may belong to another piece of the rows.
  return form.where == placement::as_stored && form.type != 'd';
}

/// C := alpha M B + beta C for what these rows of an m x k matrix give to M.
template <class T>
void multiply(matrix_form form, variant kind, int m, int k, const csr_rows<T>& a, share rows,
              product<T> operands, T beta) {
  // The main diagonal ends with the shorter side, so a 3 x 5 matrix has ones in rows 0 to 2 only.
  const int order = std::min(m, k);
  const auto by_rows = [&](share piece) {
    multiply_rows(form, a, piece, operands, beta);
    // This must follow multiply_rows, which applies beta to the old C; ones added earlier would be
    // scaled by beta, or lost where beta is 0.
    add_unit_diagonal(form, below(piece, order), operands);
  };
  const result_columns<T> result{operands.c, form.where == placement::transposed ? k : m,
                                 operands.columns};
  const auto by_columns = [&](share columns, view<T> c) {
    // The view c already starts at the first column of the piece, so B is moved to match and both
    // count from 0. For columns {4, 3}, column 0 of the part is column 4 of B.
    const product<T> part{operands.alpha, operands.b.from(0, columns.first), c, {0, columns.count}};
    // Calls for different stored rows may add to the same columns of C, so beta is left to the one
    // whose rows start at 0. If each call scaled, beta would be applied repeatedly, also to sums
    // already added.
    if (rows.first == 0) scale(beta, c, {0, result.rows}, part.columns);
    add_product(form, a, rows, part);
    add_unit_diagonal(form, below(rows, order), part);
  };

  if (kind == variant::seq) {
    by_columns(result.columns, result.from(result.columns));
  } else if (keeps_to_its_rows(form)) {
    // Each piece writes only the rows of C that it walks, so beta can be applied row by row within
    // the sums.
    share_out_rows(a, rows, by_rows);
  } else if (rows.count == m && owned_rows_pay(form, a, m, result)) {
    // This way takes no range of rows, so it is open only to a call that covers the whole matrix.
    multiply_by_owned_rows(form, m, k, a, operands, beta);
  } else {
    // Each piece of columns walks all the given rows and may spread into any row of C, because no
    // other piece has its columns.
    share_out_columns(form, a, m, result, beta != T{0}, by_columns);
  }
}

template <class T>
[[gnu::noipa]] void csr_mv(kernel_letters letters, variant kind, share rows,
                           ZEB_CSR_MV_OPERANDS(T)) {
  const csr_rows a(val, indx, pntrb, pntre, index_base(letters.base == '1'));
  multiply(matrix_form(letters), kind, *m, *k, a, rows, vector_product(*alpha, x, y), *beta);
}

template <class T>
[[gnu::noipa]] void csr_mm(kernel_letters letters, variant kind, share range,
                           ZEB_CSR_MM_OPERANDS(T)) {
  const csr_rows a(val, indx, pntrb, pntre, index_base(letters.base == '1'));
  const bool row_major = letters.layout == 'c';
  // The letters decide whether the range cuts rows or columns, and the other side is taken whole.
  // With m = 100 and n = 8, a range {0, 50} over rows goes with columns {0, 8}, while a range {0,
  // 4} over columns goes with rows {0, 100}.
  const share rows = ranges_over_rows(letters) ? range : share{0, *m};
  const share columns = ranges_over_rows(letters) ? share{0, *n} : range;
  const product<T> operands{*alpha, laid_out(row_major, b, *ldb), laid_out(row_major, c, *ldc),
                            columns};
  multiply(matrix_form(letters), kind, *m, *k, a, rows, operands, *beta);
}

/// Only the solve with a diagonal matrix applies alpha.
template <class T>
void scale_and_solve(matrix_form form, const csr_rows<T>& a, int m, T alpha, view<T> c,
                     share columns) {
  // The solve overwrites its right-hand side, so alpha has to be applied before it starts.
  if (form.type == 'd') scale(alpha, c, {0, m}, columns);
  solve(form, a, {0, m}, c, columns);
}

template <class T>
[[gnu::noipa]] void csr_sv(kernel_letters letters, ZEB_CSR_SV_OPERANDS(T)) {
  const csr_rows a(val, indx, pntrb, pntre, index_base(letters.base == '1'));
  // On entry y holds the right-hand side, and the solution replaces it.
  scale_and_solve(matrix_form(letters), a, *m, *alpha, as_column(y), one_column);
}

template <class T>
[[gnu::noipa]] void csr_sm(kernel_letters letters, share columns, ZEB_CSR_SM_OPERANDS(T)) {
  const csr_rows a(val, indx, pntrb, pntre, index_base(letters.base == '1', *flag != 0));
  const matrix_form form(letters);
  const result_columns<T> result{laid_out(letters.layout == 'c', c, *ldc), *m, below(columns, *n)};
  share_out_columns(form, a, *m, result, true, [&](share part, view<T> unknowns) {
    // The view of the unknowns starts at the piece's own first column, hence the count from 0.
    // Every piece solves for all m rows.
    scale_and_solve(form, a, *m, *alpha, unknowns, {0, part.count});
  });
}

}  // namespace
}  // namespace zeb::core::spblas

using namespace zeb::core::spblas;

#define ZEB_EXPORT_MV_PAR(name, letters, T)                                                      \
  void name(ZEB_RANGE, ZEB_CSR_MV_OPERANDS(T)) noexcept {                                        \
    csr_mv(letters, variant::par, range_of(*first, *last), m, k, alpha, val, indx, pntrb, pntre, \
           x, y, beta);                                                                          \
  }
#define ZEB_EXPORT_MV_SEQ(name, letters, T)                                                   \
  void name(ZEB_CSR_MV_OPERANDS(T)) noexcept {                                                \
    csr_mv(letters, variant::seq, {0, *m}, m, k, alpha, val, indx, pntrb, pntre, x, y, beta); \
  }
#define ZEB_EXPORT_MM_PAR(name, letters, T)                                                  \
  void name(ZEB_RANGE, ZEB_CSR_MM_OPERANDS(T)) noexcept {                                    \
    csr_mm(letters, variant::par, range_of(*first, *last), m, n, k, alpha, val, indx, pntrb, \
           pntre, b, ldb, c, ldc, beta);                                                     \
  }
#define ZEB_EXPORT_MM_SEQ(name, letters, T)                                                    \
  void name(ZEB_CSR_MM_OPERANDS(T)) noexcept {                                                 \
    csr_mm(letters, variant::seq, {0, *n}, m, n, k, alpha, val, indx, pntrb, pntre, b, ldb, c, \
           ldc, beta);                                                                         \
  }
#define ZEB_EXPORT_SV_SEQ(name, letters, T)                \
  void name(ZEB_CSR_SV_OPERANDS(T)) noexcept {             \
    csr_sv(letters, m, alpha, val, indx, pntrb, pntre, y); \
  }
#define ZEB_EXPORT_SM_PAR(name, letters, T)                                                       \
  void name(ZEB_RANGE, ZEB_CSR_SM_OPERANDS(T)) noexcept {                                         \
    csr_sm(letters, range_of(*first, *last), m, n, alpha, val, indx, pntrb, pntre, c, ldc, flag); \
  }

ZEB_EACH_KERNEL(ZEB_CSR_MV_PAR_KERNELS, ZEB_EXPORT_MV_PAR)
ZEB_EACH_KERNEL(ZEB_CSR_MV_SEQ_KERNELS, ZEB_EXPORT_MV_SEQ)
ZEB_EACH_KERNEL(ZEB_CSR_MM_PAR_KERNELS, ZEB_EXPORT_MM_PAR)
ZEB_EACH_KERNEL(ZEB_CSR_MM_SEQ_KERNELS, ZEB_EXPORT_MM_SEQ)
ZEB_EACH_KERNEL(ZEB_CSR_SV_SEQ_KERNELS, ZEB_EXPORT_SV_SEQ)
ZEB_EACH_KERNEL(ZEB_CSR_SM_PAR_KERNELS, ZEB_EXPORT_SM_PAR)
