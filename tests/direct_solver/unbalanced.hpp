/// Matrices that give the matching and the scaling something to do.
#pragma once

#include "tests/direct_solver/solver.hpp"

namespace zeb::test {

/// The matrix with its rows, and for a symmetric type its columns alike, scaled by powers of two up
/// to 2^range. An unsymmetric one has the rows before `shuffled` in another order too.
template <class T>
csr_matrix<T> unbalanced(int type, const csr_matrix<T>& plain, int range, int shuffled) {
  const bool is_unsymmetric = direct_solver::is_unsymmetric(type);
  const auto size_of = [&](int i) { return number<T>(std::ldexp(1.0, i * 7 % (range + 1))); };
  csr_matrix<T> a{plain.rows, plain.columns, 1};
  for (int i = 0; i < a.rows; ++i) {
    const int source = is_unsymmetric && i < shuffled ? (i + 5) % shuffled : i;
    plain.for_each_in_row(source, [&](int j, T value) {
      a.append(j, value * size_of(i) * (is_unsymmetric ? T{1} : size_of(j)));
    });
    a.end_row();
  }
  return a;
}

/// The same for a dominant matrix on a grid.
template <class T>
csr_matrix<T> unbalanced(int type, const grid& shape, int range, int shuffled) {
  return unbalanced(type, matrix_of_type<T>(type, shape), range, shuffled);
}

}  // namespace zeb::test
