/// The upper triangles of A and B on one pattern, so that any z B - A is a pass over two arrays.
#pragma once

#include <algorithm>
#include <climits>
#include <cmath>

#include "zeb_core/array.hpp"

namespace zeb::core::feast {

/// One-based CSR arrays as a caller has them; without values, the identity.
template <class T>
struct upper_arrays {
  /// Calls visit(j, value) for row i on and above the diagonal; both count from 0.
  template <class Visit>
  void for_each_in_row(int i, Visit visit) const {
    if (values == nullptr) return visit(i, T{1});
    for (int p = ia[i] - 1; p < ia[i + 1] - 1; ++p) {
      if (ja[p] > i) visit(ja[p] - 1, values[p]);
    }
  }

  const T* values = nullptr;
  const int *ia = nullptr, *ja = nullptr;
};

/// One-based, with sorted rows that each begin with their diagonal entry.
template <class T>
struct pencil {
  pencil(int order, upper_arrays<T> given_a, upper_arrays<T> given_b)
      : n(order), has_b(given_b.values != nullptr), ia(n + std::size_t{1}) {
    merge_patterns(given_a, given_b);
    a = values_of(given_a);
    b = values_of(given_b);
  }

  /// y := M x, for the symmetric matrix M that has these values, `a` or `b`.
  void multiply(const array<T>& values, const T* x, T* y) const {
    std::fill_n(y, n, T{0});
    for (int i = 0; i < n; ++i) {
      T sum = values[ia[i] - 1] * x[i];
      for (int p = ia[i]; p < ia[i + 1] - 1; ++p) {
        sum += values[p] * x[ja[p] - 1];
        y[ja[p] - 1] += values[p] * x[i];
      }
      y[i] += sum;
    }
  }

  /// The largest sum of magnitudes in a row of M.
  double norm_of(const array<T>& values) const {
    array<T> magnitudes(values.size()), sums(n);
    std::transform(values.begin(), values.end(), magnitudes.begin(),
                   [](T x) { return std::abs(x); });
    multiply(magnitudes, array<T>(n, T{1}).data(), sums.data());
    return *std::max_element(sums.begin(), sums.end());
  }

  int n;
  bool has_b;
  array<int> ia, ja;
  array<T> a, b;

 private:
  void merge_patterns(upper_arrays<T> given_a, upper_arrays<T> given_b) {
    const auto append = [&](int j, T) { ja.push_back(j + 1); };
    ia[0] = 1;
    for (int i = 0; i < n; ++i) {
      ja.push_back(i + 1);
      given_a.for_each_in_row(i, append);
      given_b.for_each_in_row(i, append);
      int* const row = ja.begin() + ia[i] - 1;
      std::sort(row, ja.end());
      ja.resize(std::unique(row, ja.end()) - ja.begin());
      if (ja.size() >= INT_MAX) throw std::bad_array_new_length();
      ia[i + 1] = static_cast<int>(ja.size()) + 1;
    }
  }

  array<T> values_of(upper_arrays<T> given) const {
    array<T> values(ja.size(), T{0});
    for (int i = 0; i < n; ++i) {
      const int *row = ja.begin() + ia[i] - 1, *end = ja.begin() + ia[i + 1] - 1;
      given.for_each_in_row(i, [&](int j, T value) {
        values[std::lower_bound(row, end, j + 1) - ja.begin()] += value;
      });
    }
    return values;
  }
};

}  // namespace zeb::core::feast
