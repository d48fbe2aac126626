/// The entries of a CSR matrix: with other values, as a list, or as a dense matrix.
#pragma once

#include "tests/support/model.hpp"
#include "tests/support/problems.hpp"

namespace zeb::test {

/// With every value replaced by change(row, column, value).
template <class T, class Change>
csr_matrix<T> with_values(csr_matrix<T> a, Change change) {
  for (int i = 0; i < a.rows; ++i) {
    for (int e = a.ia[i] - a.base; e < a.ia[i + 1] - a.base; ++e) {
      a.a[e] = change(i, a.ja[e] - a.base, a.a[e]);
    }
  }
  return a;
}

template <class T>
sparse<T> entries_in(const csr_matrix<T>& a) {
  sparse<T> model{a.rows, a.columns};
  for (int i = 0; i < a.rows; ++i) {
    a.for_each_in_row(i, [&](int j, T value) { model.entries.push_back({i, j, value}); });
  }
  return model;
}

template <class T>
matrix<T> dense_of(const csr_matrix<T>& a) {
  return dense_of(entries_in(a));
}

}  // namespace zeb::test
