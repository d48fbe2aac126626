/*
 * Brings symmetric matrices into the form that the direct solver takes, and tests whether a
 * general one is symmetric up to rounding. Both conversions start from fresh CSR copies, so the
 * caller's handle is left alone. The factor record uses them for B: its constructor converts,
 * analyses and factorizes once, in that order, and each later solve reuses the factor.
 */
#include "sparse/eigen/factor.hpp"

#include <cmath>
#include <limits>

namespace zeb::sparse::eigen {

// A symmetric matrix with a unit diagonal is turned down because its diagonal is not among the
// stored entries, which are all that `to_csr` reads.
bool has_stored_triangle(sparse_matrix_descr descr) {
  if (descr.type == matrix_type::general) return true;
  return descr.type == matrix_type::symmetric && descr.diag == diag_type::non_unit &&
         (descr.fill == fill_mode::lower || descr.fill == fill_mode::upper);
}

template <class T>
upper_triangle<T> to_csr(described_matrix a) {
  owned_handle copy = csr_copy_of(a.handle);
  if (a.descr.type == matrix_type::symmetric && a.descr.fill == fill_mode::lower) {
    // Transposing moves the lower triangle above the diagonal. Entries stored on the other side
    // land below it, where the filter drops them.
    copy = csr_copy_of(copy.get(), op::transposed);
  }
  const row_pattern source = copy->own_record->pattern();
  const T* values = copy->own_record->values.as<T>();
  // The counting and the filling pass share this filter, so the entries written fit the row
  // pointers exactly.
  const auto for_each_upper = [&](int i, auto visit) {
    for (int p = source.begin(i); p < source.end(i); ++p) {
      if (source.column(p) >= i) visit(p);
    }
  };

  const int n = copy->rows;
  // If the rows hold 2 and 1 upper entries, `ia` becomes 1, 3, 4, and the last pointer less 1
  // gives the 3 entries.
  array<int> ia(n + std::size_t{1});
  ia[0] = 1;
  for (int i = 0; i < n; ++i) {
    ia[i + 1] = ia[i];
    for_each_upper(i, [&](int) { ++ia[i + 1]; });
  }
  const int entries = ia[n] - 1;
  upper_triangle<T> upper{n, std::move(ia), array<int>(entries), array<T>(entries)};
  for (int i = 0, next = 0; i < n; ++i) {
    for_each_upper(i, [&](int p) {
      upper.ja[next] = source.column(p) + 1;
      upper.values[next++] = values[p];
    });
  }
  return upper;
}

template <class T>
bool is_symmetric_matrix(described_matrix a) {
  if (a.descr.type == matrix_type::symmetric) return true;
  // A handle keeps its transposed copy, and calls may share the caller's.
  const owned_handle plain = csr_copy_of(a.handle),
                     transposed = csr_copy_of(plain.get(), op::transposed);
  const auto for_each_in_row = [](const owned_handle& matrix, int row, auto visit) {
    const row_pattern rows = matrix->own_record->pattern();
    const T* const values = matrix->own_record->values.template as<T>();
    for (int p = rows.begin(row); p < rows.end(row); ++p) visit(rows.column(p), double{values[p]});
  };

  // Entries in one place add up.
  const int n = plain->rows;
  // The diagonal is summed first, as duplicates may occur, and its root taken afterwards. The
  // product of two such roots scales like the entry at (i, j), so the units of the unknowns do not
  // affect the test.
  array<double> sizes(n, 0), skew(n, 0);
  for (int i = 0; i < n; ++i) {
    for_each_in_row(plain, i, [&](int j, double value) { sizes[i] += i == j ? value : 0; });
    sizes[i] = std::sqrt(std::abs(sizes[i]));
  }
  // With diagonal elements 4 and 9, the mirror images in double precision may differ by about 6 *
  // 2.2e-14. A zero on the diagonal demands exact equality in its row and column.
  constexpr double roundings = 100 * std::numeric_limits<T>::epsilon();
  bool is_symmetric = true;
  for (int i = 0; i < n; ++i) {
    for_each_in_row(plain, i, [&](int j, double value) { skew[j] += value; });
    for_each_in_row(transposed, i, [&](int j, double value) { skew[j] -= value; });
    // Row i of A less row i of its transpose is now in `skew`. Visiting only the stored places
    // tests and clears it without a pass over all n columns; a place visited twice is 0 the second
    // time and passes. A NaN fails the comparison.
    for (const owned_handle* matrix : {&plain, &transposed}) {
      for_each_in_row(*matrix, i, [&](int j, double) {
        is_symmetric &= std::abs(skew[j]) <= roundings * sizes[i] * sizes[j];
        skew[j] = 0;
      });
    }
  }
  return is_symmetric;
}

// The solver is given pointers into `triangle`, which is therefore declared, and so constructed,
// before `solver_`.
template <class T>
sparse_gv_factor_record<T>::sparse_gv_factor_record(described_matrix b)
    : matrix(b), triangle(to_csr<T>(b)), solver_(triangle) {
  solver_.parameters[ZEB_KIV_OVERWRITE_RHS] = 1;
  solver_.parameters[ZEB_KIV_PERTURBATION] = 13;
  require(solver_.run(ZEB_KIV_ANALYSE) == 0, status::unsupported);
  require(solver_.run(ZEB_KIV_FACTORIZE) == 0, status::unsupported);
}

template <class T>
void sparse_gv_factor_record<T>::solve(int columns, T* x, T* work) {
  require(solver_.run(ZEB_KIV_SOLVE, columns, x, work) == 0);
}

template upper_triangle<float> to_csr(described_matrix);
template upper_triangle<double> to_csr(described_matrix);
template bool is_symmetric_matrix<float>(described_matrix);
template bool is_symmetric_matrix<double>(described_matrix);
template class sparse_gv_factor_record<float>;
template class sparse_gv_factor_record<double>;

}  // namespace zeb::sparse::eigen
