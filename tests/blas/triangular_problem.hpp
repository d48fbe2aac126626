/// Triangular products and solves whose results are exact.
#pragma once

#include <string>
#include <vector>

#include "core/openblas.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {

struct triangular_form {
  char side, uplo, transa, diag;

  bool is_left() const { return upper_case(side) == 'L'; }
  std::string name() const { return {side, uplo, transa, diag}; }
};

/// Every side, triangle and transposition, with both diagonals and both cases among them.
inline std::vector<triangular_form> triangular_forms() {
  std::vector<triangular_form> forms;
  for (const char side : {'l', 'R'}) {
    for (const char uplo : {'l', 'U'}) {
      for (const char transa : {'n', 'T', 'c'}) {
        forms.push_back({side, uplo, transa, forms.size() % 2 == 0 ? 'N' : 'u'});
      }
    }
  }
  return forms;
}

/// Small integers with 1 or -1 on the diagonal, and NaN wherever nothing may be read. They are
/// sparse, so that even a kernel that inverts small diagonal blocks stays exact.
template <class T>
matrix<T> integer_triangle(triangular_form form, int order, int seed) {
  random_numbers numbers(seed);
  matrix<T> a(order, order);
  return a.fill([&](int i, int j) {
    if (i == j) return upper_case(form.diag) == 'U' ? not_a_number<T> : T(numbers() < 0 ? -1 : 1);
    if ((i > j) != (upper_case(form.uplo) == 'L')) return not_a_number<T>;
    return numbers() > 0.4 ? numbers.next_integer<T>(1) : T{0};
  });
}

/// An integer X and its product B with a triangle.
template <class T>
struct triangular_problem {
  triangular_problem(triangular_form form, int order, int breadth, int seed = 1)
      : m(form.is_left() ? order : breadth),
        n(form.is_left() ? breadth : order),
        a(integer_triangle<T>(form, order, seed)),
        x(integer_matrix<T>(m, n, seed + 1)),
        b(x) {
    openblas::trmm(form.side, form.uplo, form.transa, form.diag, m, n, T{1}, a.data(), a.ld(),
                   b.data(), b.ld());
  }

  int m, n;
  matrix<T> a, x, b;
};

template <class T>
matrix<T> scaled(T alpha, matrix<T> a) {
  return a.fill([&](int i, int j) { return alpha * a(i, j); });
}

}  // namespace zeb::test
