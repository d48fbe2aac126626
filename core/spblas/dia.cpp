/// The named DIA kernels. A product runs along the diagonals, where everything is contiguous; a
/// solve runs along the rows.

#include "zeb_core/spblas/dia.hpp"

#include <algorithm>
#include <cstdint>

#include "core/spblas/kernels.hpp"

namespace zeb::core::spblas {
namespace {

/// Some rows of y += alpha M x, where x has `inputs` elements.
template <class T>
struct strip {
  /// Adds the diagonal that lies `distance` above the main one of M. It is the stored column
  /// `values`, or that column's reflection.
  template <class ValueOf>
  void add(std::int64_t distance, const T* values, bool reflected, ValueOf value_of) const {
    // Both bounds keep i + distance within the `inputs` elements of x. With 4 inputs and rows {0,
    // 4}, distance -2 leaves rows 2 and 3, which read x[0] and x[1], and distance 2 leaves rows 0
    // and 1. A diagonal wholly outside gives an empty loop. The 64-bit type keeps negating or
    // adding a distance from overflowing.
    const std::int64_t first = std::max<std::int64_t>(rows.first, -distance);
    const std::int64_t end = std::min<std::int64_t>(rows.end(), inputs - distance);
    // A stored column is indexed by the row of the stored entry, which after reflection is the
    // column in M. The stored entry (0, 2) is values[0]; reflected, it has distance -2 and lands
    // in row 2, where i + shift is 0 again.
    const std::int64_t shift = reflected ? distance : 0;
    // A local copy spares the loop from reading the member again after each store through y, which
    // the compiler might have to assume changes it.
    const T factor = alpha;
    for (std::int64_t i = first; i < end; ++i) {
      y[i] += factor * (value_of(values[i + shift]) * x[i + distance]);
    }
  }

  /// Adds all that a stored diagonal gives to M.
  void add_stored(matrix_form form, int distance, const T* values) const {
    const auto plain = [form](T stored) { return form.value(stored); };
    if (form.where == placement::as_stored) {
      add(distance, values, false, plain);
    } else if (form.where == placement::transposed) {
      // Entry (r, r + distance) moves to (r + distance, r), so the distance changes sign.
      add(-std::int64_t{distance}, values, true, plain);
    } else if (distance == 0) {
      // The main diagonal is its own reflection, so it is added once; the two calls below would
      // count it twice.
      add(0, values, false, [form](T stored) { return form.diagonal_value(stored); });
    } else {
      add(distance, values, false, plain);
      add(-std::int64_t{distance}, values, true,
          [form](T stored) { return form.mirror_value(stored); });
    }
  }

  share rows;
  // The bound for indices into x, as `rows` is for y. Both pointers stand at element 0 of their
  // column, not at the start of the strip.
  int inputs;
  T alpha;
  const T* x;
  T* y;
};

/// C += alpha M B for these rows of an m x k matrix M.
template <class T>
[[gnu::noipa]] void dia_product(kernel_letters letters, share rows, int m, int k, ZEB_DIA_ARRAYS(T),
                                product<T> operands) {
  // All diagonals are added to one strip of rows before the next is begun, so that its part of y
  // stays in the cache while the diagonals pass over it.
  constexpr int rows_in_cache = 1024;
  const matrix_form form(letters);
  // Other than a general matrix, only the leading square counts: 5 x 3 becomes 3 x 3. This also
  // keeps a unit diagonal of such a form within both operands.
  if (form.type != 'g') m = k = std::min(m, k);
  if (k <= 0) return;
  for_each_block(below(rows, m).count, rows_in_cache, [&](share part) {
    // The blocks are counted from 0, so for rows {2000, 1500} the first one has to be moved to row
    // 2000.
    part.first += rows.first;
    for (int j = operands.columns.first; j < operands.columns.end(); ++j) {
      // A strip steps through x and y one element at a time, so the rows of B and C must be
      // neighbours in memory, as they are in the column-major views and vectors passed in here.
      const strip<T> sums{part, k, operands.alpha, &operands.b(0, j), &operands.c(0, j)};
      for (int d = 0; d < *ndiag; ++d) {
        // Diagonals may come in any order, as each is tested by its own distance; a distance
        // listed twice is added twice.
        if (form.takes(idiag[d])) sums.add_stored(form, idiag[d], at(val, *lval, 0, d));
      }
    }
    add_unit_diagonal(form, part, operands);
  });
}

/// The shortest stretch that holds both.
share hull(share one, share other) {
  // An empty share must not take part with its start: {0, 0} and {5, 1} give {5, 1}, not {0, 6}.
  if (one.empty() || other.empty()) return one.empty() ? other : one;
  const int first = std::min(one.first, other.first);
  return {first, std::max(one.end(), other.end()) - first};
}

// Reports positions in idiag, not distances, with each end one past the last. For idiag = {-1, 0,
// 2, 3} and a form that takes distances from 0 up, the off-diagonal stretch is 2 to 4, the main
// one 1 to 2, and the count 3. A stretch can span diagonals that the form does not take, but the
// count leaves them out.
void find_diagonals(matrix_form form, const int* idiag, int ndiag, int& off_first, int& off_end,
                    int& main_first, int& main_end, int& count) {
  // A stretch that finds no diagonal stays empty and is reported as 0 to 0, which diagonals_in can
  // take back.
  share off{0, 0}, main{0, 0};
  count = 0;
  for (int d = 0; d < ndiag; ++d) {
    if (!form.takes(idiag[d])) continue;
    share& stretch = idiag[d] == 0 ? main : off;
    stretch = hull(stretch, {d, 1});
    ++count;
  }
  off_first = off.first;
  off_end = off.end();
  main_first = main.first;
  main_end = main.end();
}

// Turns the ends back into counts and joins both stretches, so that a solve walks a single range:
// 2 to 4 and 1 to 2 become {1, 3}. Diagonals caught in between do no harm to the result, since the
// substitution tests the column of each entry itself.
share diagonals_in(ZEB_DIA_LAYOUT) {
  return hull({*off_first, *off_end - *off_first}, {*main_first, *main_end - *main_first});
}

template <class T>
[[gnu::noipa]] void dia_solve(kernel_letters letters, int m, const T* val, int lval,
                              const int* idiag, share diagonals, view<T> c, share columns) {
  // All m rows go in at once, because each unknown needs those finished before it; only the
  // columns can be divided among callers.
  solve(matrix_form(letters), dia_rows<T>{{}, m, val, lval, idiag, diagonals}, {0, m}, c, columns);
}

}  // namespace
}  // namespace zeb::core::spblas

using namespace zeb::core::spblas;

// The part is spelled into the letters, so ln gives "1ntlnf"; the four functions differ in nothing
// else.
#define ZEB_EXPORT_FIND_DIAG(part)                                                        \
  ZEB_FIND_DIAG(zeb_spblas_find_diag_par_##part) noexcept {                               \
    find_diagonals(matrix_form(zeb::spelled("1nt" #part "f")), idiag, *ndiag, *off_first, \
                   *off_end, *main_first, *main_end, *count);                             \
  }
ZEB_EXPORT_FIND_DIAG(ln)
ZEB_EXPORT_FIND_DIAG(lu)
ZEB_EXPORT_FIND_DIAG(un)
ZEB_EXPORT_FIND_DIAG(uu)

#define ZEB_EXPORT_MV_PAR(name, letters, T)                                        \
  void name(ZEB_RANGE, ZEB_DIA_MV_OPERANDS(T)) noexcept {                          \
    dia_product(letters, range_of(*first, *last), *m, *k, val, lval, idiag, ndiag, \
                vector_product(*alpha, x, y));                                     \
  }
#define ZEB_EXPORT_MM_PAR(name, letters, T)                                                       \
  void name(ZEB_RANGE, const int* m, const int* k, const T* alpha, ZEB_DIA_ARRAYS(T), const T* b, \
            const int* ldb, const T*, T* c, const int* ldc) noexcept {                            \
    dia_product(                                                                                  \
        letters, {0, *m}, *m, *k, val, lval, idiag, ndiag,                                        \
        {*alpha, laid_out(false, b, *ldb), laid_out(false, c, *ldc), range_of(*first, *last)});   \
  }
#define ZEB_EXPORT_SV_SEQ(name, letters, T)                                                      \
  void name(ZEB_DIA_SV_OPERANDS(T)) noexcept {                                                   \
    dia_solve(letters, *m, val, *lval, idiag,                                                    \
              diagonals_in(off_first, off_end, main_first, main_end), as_column(y), one_column); \
  }
#define ZEB_EXPORT_SM_PAR(name, letters, T)                                          \
  void name(ZEB_RANGE, ZEB_DIA_SM_OPERANDS(T)) noexcept {                            \
    dia_solve(letters, *m, val, *lval, idiag,                                        \
              below(diagonals_in(off_first, off_end, main_first, main_end), *ndiag), \
              laid_out(false, c, *ldc), range_of(*first, *last));                    \
  }
#define ZEB_EXPORT_DIAGONAL_SV(name, letters, T)                                      \
  void name(ZEB_DIA_DIAGONAL_SV_OPERANDS(T)) noexcept {                               \
    dia_solve(letters, *m, val, *lval, idiag, {0, *ndiag}, as_column(y), one_column); \
  }
#define ZEB_EXPORT_DIAGONAL_SM(name, letters, T)                                               \
  void name(ZEB_DIA_DIAGONAL_SM_OPERANDS(T)) noexcept {                                        \
    dia_solve(letters, *m, val, *lval, idiag, {0, *ndiag}, laid_out(false, c, *ldc), {0, *n}); \
  }

ZEB_EACH_KERNEL(ZEB_DIA_MV_PAR_KERNELS, ZEB_EXPORT_MV_PAR)
ZEB_EACH_KERNEL(ZEB_DIA_MM_PAR_KERNELS, ZEB_EXPORT_MM_PAR)
ZEB_EACH_KERNEL(ZEB_DIA_SV_SEQ_KERNELS, ZEB_EXPORT_SV_SEQ)
ZEB_EACH_KERNEL(ZEB_DIA_SM_PAR_KERNELS, ZEB_EXPORT_SM_PAR)
ZEB_EACH_KERNEL(ZEB_DIA_DIAGONAL_SV_KERNELS, ZEB_EXPORT_DIAGONAL_SV)
ZEB_EACH_KERNEL(ZEB_DIA_DIAGONAL_SM_KERNELS, ZEB_EXPORT_DIAGONAL_SM)
