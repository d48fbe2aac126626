/// Undirected graphs for the tests of the analysis, and their elimination done the plain way.
#pragma once

#include <numeric>
#include <set>
#include <span>
#include <vector>

#include "tests/support/problems.hpp"
#include "zeb_core/array.hpp"

namespace zeb::test {

inline std::vector<int> first_of(const array<int>& values, int count) {
  return {values.begin(), values.begin() + count};
}

/// Sorted lists from 0, without the vertex itself.
struct graph {
  int n() const { return static_cast<int>(xadj.size()) - 1; }

  std::span<const int> operator[](int vertex) const {
    return {adjncy.data() + xadj[vertex], adjncy.data() + xadj[vertex + 1]};
  }

  bool operator==(const graph&) const = default;

  std::vector<int> xadj = {0}, adjncy = {};
};

/// Of the sum of a matrix and its transpose.
template <class T>
graph graph_of(const csr_matrix<T>& a) {
  std::vector<std::set<int>> lists(a.rows);
  for (int i = 0; i < a.rows; ++i) {
    a.for_each_in_row(i, [&](int j, T) {
      if (i == j) return;
      lists[i].insert(j);
      lists[j].insert(i);
    });
  }
  graph result;
  for (const std::set<int>& list : lists) {
    result.adjncy.insert(result.adjncy.end(), list.begin(), list.end());
    result.xadj.push_back(static_cast<int>(result.adjncy.size()));
  }
  return result;
}

/// The diagonal, and the places for which has_entry(row, column) holds.
template <class Predicate>
csr_matrix<> pattern_where(int n, Predicate has_entry) {
  csr_matrix<> a{n, n};
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < n; ++j) {
      if (i == j || has_entry(i, j)) a.append(j, 1);
    }
    a.end_row();
  }
  return a;
}

template <class Predicate>
graph graph_where(int n, Predicate has_edge) {
  return graph_of(pattern_where(n, has_edge));
}

inline std::vector<int> plus(std::vector<int> indices, int step) {
  for (int& index : indices) index += step;
  return indices;
}

inline std::vector<int> inverse_of(const std::vector<int>& perm) {
  std::vector<int> inverse(perm.size(), -1);
  for (int k = 0; k < std::ssize(perm); ++k) inverse.at(perm[k]) = k;
  return inverse;
}

inline std::vector<int> shuffled_indices(int n, int seed) {
  std::vector<int> perm(n);
  std::iota(perm.begin(), perm.end(), 0);
  random_numbers numbers(seed);
  for (int k = 1; k < n; ++k) std::swap(perm[k], perm[static_cast<int>((numbers() + 1) / 2 * k)]);
  return perm;
}

/// For each column of the Cholesky factor its rows below the diagonal; the first is its parent.
inline std::vector<std::set<int>> factor_columns(const graph& g, const std::vector<int>& iperm) {
  std::vector<std::set<int>> columns(g.n());
  for (int vertex = 0; vertex < g.n(); ++vertex) {
    for (const int other : g[vertex]) {
      if (iperm[other] > iperm[vertex]) columns[iperm[vertex]].insert(iperm[other]);
    }
  }
  for (const std::set<int>& rows : columns) {
    if (!rows.empty()) columns[*rows.begin()].insert(std::next(rows.begin()), rows.end());
  }
  return columns;
}

}  // namespace zeb::test
