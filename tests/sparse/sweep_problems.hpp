/// Matrices and handles for the tests of the solves and of Gauss-Seidel.
#pragma once

#include <set>

#include "tests/sparse/handles.hpp"
#include "tests/support/entries.hpp"
#include "zeb_core/sparse/analysis.hpp"

namespace zeb::test {

/// The symmetric matrix of both triangles, as a Gauss-Seidel step takes it, or of one.
constexpr sparse_matrix_descr as_stored{matrix_type::symmetric, fill_mode::full,
                                        diag_type::non_unit};
constexpr auto from_lower = lower_half(matrix_type::symmetric);
constexpr auto from_upper = upper_half(matrix_type::symmetric);

using links = std::set<std::pair<int, int>>;

/// A diagonal and these places with their mirror images. The values are small integers without any
/// symmetry, and the diagonal divides exactly.
template <class T>
csr_matrix<T> with_integers(int order, links places, int base = 0) {
  for (const auto& [row, column] : links(places)) places.insert({column, row});
  for (int i = 0; i < order; ++i) places.insert({i, i});
  const T pivots[] = {T{1}, T{-2}, number<T>(-1, 1), T{4}, number<T>(2, -2)};
  random_numbers numbers(order);
  csr_matrix<T> a{order, order, base};
  for (const auto& [row, column] : places) {
    if (row == std::ssize(a.ia)) a.end_row();
    a.append(column, row == column ? pivots[row % 5] : numbers.next_integer<T>());
  }
  if (order > 0) a.end_row();
  return a;
}

inline links places_of(const csr_matrix<double>& a) {
  links places;
  for (int i = 0; i < a.rows; ++i)
    a.for_each_in_row(i, [&](int j, double) { places.insert({i, j}); });
  return places;
}

/// Each line of the 27-point cube is a block and each plane a level.
template <class T>
csr_matrix<T> integer_cube(int side, int base = 0) {
  return with_integers<T>(side * side * side, places_of(stencil(side)), base);
}

/// Its chunks have the offsets 1 and 2 or, in every third line, only 2.
template <class T>
csr_matrix<T> cube_with_longer_reach(int side) {
  links places = places_of(stencil(side));
  for (int i = 0; i + 1 < side * side * side; ++i) {
    if (i % side + 2 < side) places.insert({i, i + 2});
    if (i / side % 3 != 0) continue;
    places.erase({i, i + 1});
    places.erase({i + 1, i});
  }
  return with_integers<T>(side * side * side, places);
}

template <class T>
csr_matrix<T> random_pattern(int order, int per_row = 2, int base = 0) {
  return with_integers<T>(order, places_of(random_rows(order, order, per_row)), base);
}

/// A cube whose unknowns 100 and 101 depend on no others. If both are 0, a division finds them
/// whatever the last pivot and the entry beside it.
template <class T>
csr_matrix<T> with_extreme_row(const csr_matrix<T>& cube, T pivot, T beside) {
  const auto is_apart = [](int i) { return i == 100 || i == 101; };
  const auto keeps = [&](int i, int j) { return i == j || is_apart(i) == is_apart(j); };
  return with_values(part_of(cube, keeps), [=](int i, int j, T value) {
    return i != 101 ? value : j == 101 ? pivot : beside;
  });
}

/// Random integers, but 0 for those two.
template <class T>
matrix<T> zero_in_extreme_row() {
  matrix<T> x = integer_matrix<T>(729, 1);
  x(100, 0) = x(101, 0) = T{0};
  return x;
}

/// With NaN in all that a descriptor of one triangle must not read.
template <class T>
csr_matrix<T> spoiled_outside(const csr_matrix<T>& a, sparse_matrix_descr descr) {
  return with_values(a, [&](int i, int j, T value) {
    const bool other_side = descr.fill == 40 ? j > i : descr.fill == 41 && j < i;
    return other_side || (i == j && descr.diag == 51) ? not_a_number<T> : value;
  });
}

/// The same matrix with its rows reversed, and with the entries that `splits` names in two parts.
template <class T, class Splits>
csr_matrix<T> unsorted_and_split(const csr_matrix<T>& a, Splits splits) {
  csr_matrix<T> result{a.rows, a.columns, a.base};
  for (int i = 0; i < a.rows; ++i) {
    for (int e = a.ia[i + 1] - a.base - 1; e >= a.ia[i] - a.base; --e) {
      const int j = a.ja[e] - a.base;
      if (splits(i, j)) result.append(j, T{1});
      result.append(j, splits(i, j) ? a.a[e] - T{1} : a.a[e]);
    }
    result.end_row();
  }
  return result;
}

/// op(T) y for the triangle T of `descr`, or for its diagonal.
template <class T>
matrix<T> triangle_times(const csr_matrix<T>& a, int operation, sparse_matrix_descr descr,
                         const matrix<T>& y) {
  matrix<T> x = descr.diag == 51 ? y : matrix<T>(a.rows, 1);
  for (int i = 0; i < a.rows; ++i) {
    a.for_each_in_row(i, [&](int j, T value) {
      const bool on_side = descr.type != 24 && descr.type != 26 && (descr.fill == 40) == (j < i);
      if (i == j ? descr.diag == 51 : !on_side) return;
      if (operation == 12) value = conjugate(value);
      operation == 10 ? x(i, 0) += value * y(j, 0) : x(j, 0) += value * y(i, 0);
    });
  }
  return x;
}

/// A CSR matrix behind a handle whose inspectors a test may call by itself.
template <class T>
class inspected {
 public:
  explicit inspected(csr_matrix<T> stored, row_placement placement = row_placement::three_arrays)
      : arrays(std::move(stored)),
        lent_(entries_in(arrays), {sparse_format::csr, arrays.base, placement}) {
    status = lent_.create(handle_.out());
  }

  sparse_matrix_handle* get() const { return handle_; }
  operator sparse_matrix_handle*() const { return handle_; }
  sparse_matrix_handle* operator->() const { return handle_; }

  /// Sets a hint and runs its inspector for that many threads; `status` is the inspector's.
  sparse_hint_record& inspect_trsv(int operation, sparse_matrix_descr descr, int threads = 8,
                                   int expected_calls = 100) {
    zeb_sparse_set_sv_hint_i4(handle_, operation, descr, expected_calls);
    return inspect(zeb_sparse_optimize_csr_trsv_i4, handle_->trsv_hints.get(), threads);
  }
  sparse_hint_record& inspect_symgs(sparse_matrix_descr descr, int threads = 8,
                                    int operation = 10) {
    zeb_sparse_set_symgs_hint_i4(handle_, operation, descr, 100);
    return inspect(zeb_sparse_optimize_csr_symgs_i4, handle_->symgs_hints.get(), threads);
  }

  const zeb::sparse::sparse_trsv_analysis* analysis(int fill) const {
    return zeb::sparse::analysis_of(zeb::sparse::swept_record(*handle_, fill));
  }

  /// Whether trsv finds an integer solution exactly, into a vector of NaN and then in place.
  testing::AssertionResult solves(int operation, sparse_matrix_descr descr, T alpha = T{1}) const {
    const auto expected = integer_matrix<T>(arrays.rows, 1);
    auto x = triangle_times(arrays, operation, descr, expected);
    x.fill([&](int i, int) { return x(i, 0) / alpha; });
    matrix<T> y(arrays.rows, 1, not_a_number<T>);
    for (matrix<T>* result : {&y, &x}) {
      const int error =
          layer::sparse_trsv(operation, alpha, handle_, descr, x.data(), result->data());
      if (error != 0) return testing::AssertionFailure() << "status " << error;
      if (auto outcome = same(*result, expected); !outcome) return outcome;
    }
    return testing::AssertionSuccess();
  }

  /// Whether the rows that the handle was given are still in their order.
  bool has_kept_order() const { return lent_.indices == arrays.ja; }

  const csr_matrix<T> arrays;
  int status;

 private:
  sparse_hint_record& inspect(auto inspector, sparse_hint_record* hint, int threads) {
    while (!hint->pending) hint = hint->next.get();
    hint->pending = false;
    const thread_override count(threads);
    status = inspector(handle_, hint, 0);
    return *hint;
  }

  sparse_arrays<T> lent_;
  handle handle_;
};

}  // namespace zeb::test
