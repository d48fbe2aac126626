/// The dense model that the sparse routines are compared with. Its numbers are small integers, so
/// that every order of summation gives the same result.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "tests/support/matrix.hpp"

namespace zeb::test {

template <class T>
struct entry {
  int row, column;
  T value;
};

template <class T>
struct sparse {
  int rows, columns;
  std::vector<entry<T>> entries = {};
};

/// Entries on both sides of the diagonal, in no order, some of them in one place. The diagonal
/// comes in two parts whose sum divides exactly.
template <class T>
sparse<T> integer_sparse(int rows, int columns, int seed = 1, int per_row = 5) {
  random_numbers numbers(seed);
  const auto index_below = [&](int end) { return static_cast<int>((numbers() + 1) / 2 * end); };
  const T pivots[] = {number<T>(2, 2), number<T>(-1, 1), number<T>(4), number<T>(-2, 2)};
  sparse<T> a{rows, columns};
  for (int i = 0; i < std::min(rows, columns); ++i) {
    a.entries.push_back({i, i, pivots[i % 4] - T{3}});
    a.entries.push_back({i, i, T{3}});
  }
  for (int e = 0; e < per_row * rows && columns > 0; ++e) {
    const int i = index_below(rows), j = index_below(columns);
    if (i != j) a.entries.push_back({i, j, numbers.next_integer<T>()});
  }
  for (int e = 1; e < std::ssize(a.entries); ++e)
    std::swap(a.entries[e], a.entries[index_below(e)]);
  return a;
}

template <class T>
sparse<T> transposed(sparse<T> a) {
  std::swap(a.rows, a.columns);
  for (entry<T>& e : a.entries) std::swap(e.row, e.column);
  return a;
}

template <class T>
matrix<T> transposed(const matrix<T>& a, bool conjugated = false) {
  return matrix<T>(a.columns(), a.rows()).fill([&](int i, int j) {
    return conjugated ? conjugate(a(j, i)) : a(j, i);
  });
}

template <class T>
matrix<T> dense_of(const sparse<T>& a) {
  matrix<T> full(a.rows, a.columns);
  for (const auto& [row, column, value] : a.entries) full(row, column) += value;
  return full;
}

/// A dense operand as a routine wants it, or its result back: row-major is the transpose.
template <class T>
matrix<T> in_layout(const matrix<T>& a, bool row_major) {
  return row_major ? transposed(a) : a;
}

/// What is made of the stored entries.
struct meaning {
  /// One of the six letters, or B for the whole diagonal blocks.
  char type;
  bool lower = false, unit = false;
  bool transposes = false, conjugates = false;
  int block_size = 1;
};

template <class T>
T element_of(const matrix<T>& stored, meaning m, int i, int j) {
  if (m.type == 'G') return stored(i, j);
  if (m.type == 'B') return i / m.block_size == j / m.block_size ? stored(i, j) : T{0};
  if (i == j) {
    if (m.type == 'A') return T{0};
    if (m.unit) return T{1};
    return m.type == 'H' ? T{std::real(stored(i, i))} : stored(i, i);
  }
  if (m.type == 'D') return T{0};
  const bool has_mirror_image = j < stored.rows() && i < stored.columns();
  if (m.type != 'T' && !has_mirror_image) return T{0};
  if ((i > j) == m.lower) return stored(i, j);
  if (m.type == 'T') return T{0};
  return m.type == 'H' ? conjugate(stored(j, i)) : m.type == 'A' ? -stored(j, i) : stored(j, i);
}

/// op(A). Diagonal blocks keep their own orientation when the matrix is transposed.
template <class T>
matrix<T> model_of(const sparse<T>& a, meaning m) {
  const matrix<T> stored = dense_of(a);
  matrix<T> result(m.transposes ? a.columns : a.rows, m.transposes ? a.rows : a.columns);
  return result.fill([&](int i, int j) {
    const bool exchanged = m.transposes && (m.type != 'B' || i / m.block_size != j / m.block_size);
    const T value = exchanged ? element_of(stored, m, j, i) : element_of(stored, m, i, j);
    return m.conjugates ? conjugate(value) : value;
  });
}

/// alpha A B + beta C; a beta of 0 does not read C.
template <class T>
matrix<T> times(T alpha, const matrix<T>& a, const matrix<T>& b, T beta, matrix<T> c) {
  return c.fill([&](int i, int j) {
    T sum{0};
    for (int inner = 0; inner < a.columns(); ++inner) sum += a(i, inner) * b(inner, j);
    return beta == T{0} ? alpha * sum : alpha * sum + beta * c(i, j);
  });
}

template <class T>
matrix<T> times(const matrix<T>& a, const matrix<T>& b) {
  return times(T{1}, a, b, T{0}, matrix<T>(a.rows(), b.columns()));
}

template <class T>
matrix<T> times(T alpha, matrix<T> a) {
  return a.fill([&](int i, int j) { return alpha * a(i, j); });
}

/// Every word that takes its letters from these sets in turn.
inline std::vector<std::string> words_of(const std::vector<std::string>& sets) {
  std::vector<std::string> words{""};
  for (const std::string& letters : sets) {
    std::vector<std::string> longer;
    for (const std::string& word : words) {
      for (const char letter : letters) longer.push_back(word + letter);
    }
    words = std::move(longer);
  }
  return words;
}

}  // namespace zeb::test
