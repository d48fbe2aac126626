/// The terms that make up a row of a product, and the passes that form a sparse result from them.
///
/// A source of terms is called as terms(i, visit), for ascending rows i. It calls visit(p, run) for
/// the entry at each position p of the left factor's row. The run holds the entries of the right
/// factor that this one multiplies: run.for_each(body) calls body(j, q) for the one at position q,
/// whose stored column is j. A row of the result lists its columns as they are first met.
/// terms.has_entries(i) tells whether the left factor has any in this row.
///
/// There is one mark for each column of the result. No pass clears them between its rows.
///
/// A term takes two or three cycles, so nothing in the innermost loop may be left over: the base
/// of the columns goes into the address of the marks, and a row is a function of its own, or the
/// compiler runs out of registers there. Many matrices have mostly empty or very short rows: an
/// empty one must not cost this call, and the state of a row is made inside, since a copy of it
/// would cost as much as two terms.
#pragma once

#include <algorithm>
#include <climits>
#include <cstddef>
#include <cstdint>

#include "core/sparse/products/blocks.hpp"

namespace zeb::sparse::products {

/// Entries of one row; with `upper`, only those whose stored column is `lowest` or more.
template <bool upper>
struct entry_run {
  template <class Body>
  void for_each(Body body) const {
    for (std::ptrdiff_t q = first; q < end; ++q) visit(q, body);
  }

  /// For a body so short that the steps of the loop count.
  template <class Body>
  void for_each_unrolled(Body body) const {
#pragma GCC unroll 4
    for (std::ptrdiff_t q = first; q < end; ++q) visit(q, body);
  }

  template <class Body>
  void visit(std::ptrdiff_t q, Body& body) const {
    const std::ptrdiff_t j = indices[q];
    if (!upper || j >= lowest) body(j, q);
  }

  const int* indices;
  std::ptrdiff_t first, end, lowest = 0;
};

inline entry_run<false> whole_row(const row_pattern& a, int row) {
  return {a.indices, a.begin(row), a.end(row)};
}

inline entry_run<true> row_from_column(const row_pattern& a, int row, int lowest) {
  return {a.indices, a.begin(row), a.end(row), lowest + a.base};
}

/// All terms of A B.
struct product_terms {
  template <class Visit>
  void operator()(int i, Visit visit) const {
    whole_row(a, i).for_each([&](int k, std::ptrdiff_t p) { visit(p, whole_row(b, k - a.base)); });
  }

  bool has_entries(int i) const { return a.begin(i) != a.end(i); }
  int base() const { return b.base; }

  row_pattern a, b;
};

/// The terms of A B on and above the diagonal. cursors[k] counts the leading entries of row k of B
/// that lie left of the diagonal for good; the rest need a test, since B may be unsorted.
struct upper_terms {
  template <class Visit>
  void operator()(int i, Visit visit) const {
    whole_row(a, i).for_each([&](int stored, std::ptrdiff_t p) {
      const int k = stored - a.base;
      entry_run<true> right = row_from_column(b, k, i);
      const std::ptrdiff_t start = right.first;
      right.first += cursors[k];
      while (right.first < right.end && b.column(right.first) < i) ++right.first;
      cursors[k] = static_cast<int>(right.first - start);
      visit(p, right);
    });
  }

  bool has_entries(int i) const { return a.begin(i) != a.end(i); }
  int base() const { return b.base; }

  row_pattern a, b;
  int* cursors;
};

struct row_size {
  int length = 0;
  std::int64_t multiplications = 0;
};

template <class Terms>
[[gnu::noinline, gnu::flatten]] row_size stamp_columns(const Terms& terms, int i, int* marks,
                                                       int stamp) {
  row_size size;
  terms(i, [&](std::ptrdiff_t, auto run) {
    run.for_each_unrolled([&](std::ptrdiff_t j, std::ptrdiff_t) {
      size.length += static_cast<unsigned>(stamp) < static_cast<unsigned>(marks[j]);
      marks[j] = stamp;
      ++size.multiplications;
    });
  });
  return size;
}

/// As an unsigned number, `stamp` must lie below every mark so far: then a comparison leaves a
/// carry to add, which is cheaper than any other test.
template <class Terms>
row_size count_row(const Terms& terms, int i, int* marks, int stamp) {
  if (!terms.has_entries(i)) return {};
  return stamp_columns(terms, i, marks - terms.base(), stamp);
}

/// A stamp for row i that is 0 or more, where the marks start as negative numbers.
constexpr int stamp_of_row(int i) { return INT_MAX - i; }

/// The pattern of a result whose rows are counted.
struct counted_pattern {
  share row(int i) const { return {rows_ptr[i] - base, rows_ptr[i + 1] - rows_ptr[i]}; }

  int base;
  int* col_indx;
  const int* rows_ptr;
  /// What turns the column of a term, less its base, into a stored one.
  int column_offset = base;
};

/// A row of the result while it is filled. The mark of a column is its position, so any mark below
/// the start of the row is left over from before.
class growing_row {
 public:
  /// `base` is that of the terms' columns.
  growing_row(const counted_pattern& c, int i, int* marks, int base)
      : marks_(marks - base),
        col_indx_(c.col_indx),
        offset_(c.column_offset - base),
        start_(c.row(i).first) {}

  /// Takes the columns that the row already has as met.
  void adopt_columns(int count) {
    for (; end_ < start_ + count; ++end_) marks_[col_indx_[end_] - offset_] = end_;
  }

  bool has(std::ptrdiff_t j) const { return marks_[j] >= start_; }

  /// Appends the column if it is new.
  int position_of(std::ptrdiff_t j) {
    if (has(j)) return marks_[j];
    col_indx_[end_] = static_cast<int>(j) + offset_;
    return marks_[j] = end_++;
  }

 private:
  int* marks_;
  int* col_indx_;
  int offset_, start_, end_ = start_;
};

template <class Terms>
[[gnu::noinline, gnu::flatten]] void fill_row_pattern(const Terms& terms, int i, int* marks,
                                                      const counted_pattern& c) {
  growing_row row(c, i, marks, terms.base());
  terms(i, [&](std::ptrdiff_t, auto run) {
    run.for_each([&](std::ptrdiff_t j, std::ptrdiff_t) { row.position_of(j); });
  });
}

/// Writes the columns of some rows. The marks must be negative.
template <class Terms>
void fill_pattern(Terms terms, share rows, int* marks, counted_pattern c) {
  for (int i = rows.first; i < rows.end(); ++i) {
    if (c.row(i).count > 0) fill_row_pattern(terms, i, marks, c);
  }
}

enum class fills { values, columns_and_values };

/// The value arrays of C := A B.
template <class T>
struct value_arrays {
  const T* a;
  const T* b;
  T* c;
};

template <class Layouts, class Size, class Terms, class T>
[[gnu::noinline, gnu::flatten]] void fill_row(fills what, Size size, const Terms& terms, int i,
                                              int* marks, const counted_pattern& c,
                                              value_arrays<T> values) {
  const std::ptrdiff_t block = block_elements(size);
  growing_row row(c, i, marks, terms.base());
  if (what == fills::values) {
    const share entries = c.row(i);
    std::fill_n(values.c + entries.first * block, entries.count * block, T{0});
    row.adopt_columns(entries.count);
  }
  terms(i, [&](std::ptrdiff_t p, auto run) {
    const auto left = held_entry(size, values.a + p * block);
    run.for_each([&](std::ptrdiff_t j, std::ptrdiff_t q) {
      const bool is_new = !row.has(j);
      T* const sum = values.c + row.position_of(j) * block;
      if (is_new) std::fill_n(sum, block, T{0});
      Layouts::add_product(size, left.data(), values.b + q * block, sum);
    });
  });
}

/// Writes the values of some rows, and their columns if asked. The marks must be negative.
template <class Layouts, class Size, class Terms, class T>
void fill_rows(fills what, Size size, const Terms& terms, share rows, int* marks, counted_pattern c,
               value_arrays<T> values) {
  for (int i = rows.first; i < rows.end(); ++i) {
    if (c.row(i).count > 0) fill_row<Layouts>(what, size, terms, i, marks, c, values);
  }
}

}  // namespace zeb::sparse::products
