/// The terms that make up a row of a product, and the passes that form a sparse result from them.
///
/// A source of terms is called as terms(i, visit), for ascending rows i. It calls visit(j, p, q)
/// for each term of element (i, j): the entry at position p of the left factor times that at
/// position q of the right one. A row of the result lists its columns as they are first met.
///
/// There is one mark for each column of the result. No pass clears them between its rows.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/sparse/products/blocks.hpp"

namespace zeb::sparse::products {

/// All terms of A B.
struct product_terms {
  template <class Visit>
  void operator()(int i, Visit visit) const {
    const share left = entries_of(a, i);
    for (int p = left.first; p < left.end(); ++p) {
      const share right = entries_of(b, a.column(p));
      for (int q = right.first; q < right.end(); ++q) visit(b.column(q), p, q);
    }
  }

  row_pattern a, b;
};

/// The terms of A B on and above the diagonal. cursors[k] counts the leading entries of row k of B
/// that lie left of the diagonal for good; the rest need a test, since B may be unsorted.
struct upper_terms {
  template <class Visit>
  void operator()(int i, Visit visit) const {
    const share left = entries_of(a, i);
    for (int p = left.first; p < left.end(); ++p) {
      const int k = a.column(p);
      const share right = entries_of(b, k);
      int q = right.first + cursors[k];
      while (q < right.end() && b.column(q) < i) ++q;
      cursors[k] = q - right.first;
      for (; q < right.end(); ++q) {
        if (const int j = b.column(q); j >= i) visit(j, p, q);
      }
    }
  }

  row_pattern a, b;
  int* cursors;
};

struct row_size {
  int length = 0;
  std::int64_t multiplications = 0;
};

/// `stamp` must differ from every mark so far.
template <class Terms>
row_size count_row(const Terms& terms, int i, int* marks, int stamp) {
  row_size size;
  terms(i, [&](int j, int, int) {
    size.length += marks[j] != stamp;
    marks[j] = stamp;
    ++size.multiplications;
  });
  return size;
}

/// The pattern of a result whose rows are counted.
struct counted_pattern {
  share row(int i) const { return {rows_ptr[i] - base, rows_ptr[i + 1] - rows_ptr[i]}; }

  int base;
  int* col_indx;
  const int* rows_ptr;
  /// What turns the column of a term into a stored one.
  int column_offset = base;
};

/// A row of the result while it is filled. The mark of a column is its position, so any mark below
/// the start of the row is left over from before.
class growing_row {
 public:
  growing_row(const counted_pattern& c, int i, int* marks)
      : marks_(marks), col_indx_(c.col_indx), offset_(c.column_offset), start_(c.row(i).first) {}

  /// Takes the columns that the row already has as met.
  void adopt_columns(int count) {
    for (; end_ < start_ + count; ++end_) marks_[col_indx_[end_] - offset_] = end_;
  }

  /// Appends the column if it is new.
  int position_of(int j) {
    if (marks_[j] >= start_) return marks_[j];
    col_indx_[end_] = j + offset_;
    return marks_[j] = end_++;
  }

 private:
  int* marks_;
  int* col_indx_;
  int offset_, start_, end_ = start_;
};

/// Writes the columns of some rows. The marks must be negative.
template <class Terms>
void fill_pattern(Terms terms, share rows, int* marks, counted_pattern c) {
  for (int i = rows.first; i < rows.end(); ++i) {
    growing_row row(c, i, marks);
    terms(i, [&](int j, int, int) { row.position_of(j); });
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

/// Writes the values of some rows, and their columns if asked. The marks must be negative.
template <class Layouts, class Size, class Terms, class T>
void fill_rows(fills what, Size size, Terms terms, share rows, int* marks, counted_pattern c,
               value_arrays<T> values) {
  const std::ptrdiff_t block = block_elements(size);
  for (int i = rows.first; i < rows.end(); ++i) {
    const share entries = c.row(i);
    std::fill_n(values.c + entries.first * block, entries.count * block, T{0});
    growing_row row(c, i, marks);
    if (what == fills::values) row.adopt_columns(entries.count);
    terms(i, [&](int j, int p, int q) {
      Layouts::add_product(size, values.a + p * block, values.b + q * block,
                           values.c + row.position_of(j) * block);
    });
  }
}

}  // namespace zeb::sparse::products
