/// One row of the sum of two sparse matrices.

#include "zeb_core/sparse/products/sum.hpp"

#include <cstdint>

#include "zeb_core/define.hpp"

namespace zeb::sparse::products {
namespace {

/// A row of an operand.
template <class T>
struct summand {
  int column(std::ptrdiff_t entry) const { return cols[entry] - base; }

  int length, base;
  const int* cols;
  const T* vals;
  /// Its blocks have the other layout than those of C.
  bool transposed;
};

template <class T>
struct row_sum {
  summand<T> a, b;
  T alpha;
  int block_size, base_c;
  int* c_cols;
  T* c_vals;
};

/// Writes the entries of a row of C, one after the other.
template <class T, bool blocks>
class row_writer {
 public:
  explicit row_writer(const row_sum<T>& row) : row_(row) {}

  /// Returns the position of the new entry.
  int append_from_a(int entry) {
    return append(row_.a, entry, [alpha = row_.alpha](T& c, T a) { c = alpha * a; });
  }

  void append_from_b(int entry) {
    append(row_.b, entry, [](T& c, T b) { c = b; });
  }

  void add_from_b(int entry, int position) {
    combine(row_.b, entry, position, [](T& c, T b) { c += b; });
  }

 private:
  template <class Operation>
  int append(const summand<T>& source, int entry, Operation operation) {
    row_.c_cols[length_] = source.column(entry) + row_.base_c;
    combine(source, entry, length_, operation);
    return length_++;
  }

  template <class Operation>
  void combine(const summand<T>& source, int entry, int position, Operation operation) const {
    const std::ptrdiff_t size = blocks ? row_.block_size : 1;
    const T* from = source.vals + entry * size * size;
    T* to = row_.c_vals + position * size * size;
    for (int u = 0; u < size; ++u) {
      for (int v = 0; v < size; ++v) {
        operation(to[u * size + v], from[source.transposed ? v * size + u : u * size + v]);
      }
    }
  }

  const row_sum<T> row_;
  int length_ = 0;
};

/// Were the bases compared beside the lengths, the compiler would load both at once, and wait for
/// the two stores before it. Short rows took a fifth longer.
template <class T>
bool agree(const summand<T>& a, const summand<T>& b) {
  return a.length == b.length && have_same_columns(a.length, a.cols, b.cols) && a.base == b.base;
}

/// For rows that agree, without blocks.
template <class T>
void add_side_by_side(const row_sum<T>& row) {
  const summand<T> a = row.a, b = row.b;
  for (int k = 0; k < a.length; ++k) row.c_cols[k] = a.column(k) + row.base_c;
  for (int k = 0; k < a.length; ++k) row.c_vals[k] = row.alpha * a.vals[k] + b.vals[k];
}

template <class T, bool blocks>
void merge_rows(const row_sum<T>& row) {
  const summand<T> a = row.a, b = row.b;
  row_writer<T, blocks> c(row);
  int q = 0;
  for (int p = 0; p < a.length; ++p) {
    const int column = a.column(p);
    for (; q < b.length && b.column(q) < column; ++q) c.append_from_b(q);
    const int position = c.append_from_a(p);
    for (; q < b.length && b.column(q) == column; ++q) c.add_from_b(q, position);
  }
  for (; q < b.length; ++q) c.append_from_b(q);
}

/// The same for rows without blocks, where B repeats no column. The branches follow the entries of
/// B instead of those of A.
template <class T>
void merge_into_runs_of_a(const row_sum<T>& row) {
  const summand<T> a = row.a, b = row.b;
  row_writer<T, false> c(row);
  int p = 0;
  for (int q = 0; q < b.length; ++q) {
    const int column = b.column(q);
    for (; p < a.length && a.column(p) < column; ++p) c.append_from_a(p);
    if (p < a.length && a.column(p) == column) {
      c.add_from_b(q, c.append_from_a(p++));
    } else {
      c.append_from_b(q);
    }
  }
  for (; p < a.length; ++p) c.append_from_a(p);
}

template <class T>
bool has_repeated_column(const summand<T>& row) {
  int repeated = 0;
  for (int k = 1; k < row.length; ++k) repeated |= row.cols[k] == row.cols[k - 1];
  return repeated != 0;
}

/// For rows without blocks, where B repeats no column. Which row comes next is as good as random,
/// so nothing branches on it.
template <class T>
void merge_without_branches(const row_sum<T>& row) {
  const summand<T> a = row.a, b = row.b;
  std::ptrdiff_t p = 0, q = 0, length = 0;
  const auto append = [&](int column, T value) {
    row.c_cols[length] = column + row.base_c;
    row.c_vals[length++] = value;
  };
  while (p < a.length && q < b.length) {
    const int left = a.column(p), right = b.column(q);
    const bool from_a = left <= right, from_b = right <= left;
    const T scaled = row.alpha * a.vals[p];
    const T choices[] = {scaled, b.vals[q], scaled + b.vals[q]};
    append(std::min(left, right), choices[from_b + (from_a & from_b)]);
    p += from_a;
    q += from_b;
  }
  for (; p < a.length; ++p) append(a.column(p), row.alpha * a.vals[p]);
  for (; q < b.length; ++q) append(b.column(q), b.vals[q]);
}

/// The marker of a column of A holds its first position in the row, plus 1.
template <class T, bool blocks>
void join_rows(const row_sum<T>& row, int* marker) {
  const summand<T> a = row.a, b = row.b;
  row_writer<T, blocks> c(row);
  for (int p = 0; p < a.length; ++p) c.append_from_a(p);
  for (int p = a.length - 1; p >= 0; --p) marker[a.column(p)] = p + 1;
  for (int q = 0; q < b.length; ++q) {
    if (const int mark = marker[b.column(q)]; mark != 0) {
      c.add_from_b(q, mark - 1);
    } else {
      c.append_from_b(q);
    }
  }
  for (int p = 0; p < a.length; ++p) marker[a.column(p)] = 0;
}

/// Whether on average more than three entries of a row lie between two of the other one. A branch
/// on which row comes next is then mostly foreseen.
template <class T>
bool has_long_runs(const summand<T>& row, const summand<T>& other) {
  return row.length > 3 * (std::int64_t{other.length} - 1);
}

template <class T>
void add_sorted(const row_sum<T>& row) {
  const summand<T> a = row.a, b = row.b;
  if (row.block_size > 1) return merge_rows<T, true>(row);
  if (agree(a, b)) return add_side_by_side(row);
  if (has_long_runs(b, a) || has_repeated_column(b)) return merge_rows<T, false>(row);
  has_long_runs(a, b) ? merge_into_runs_of_a(row) : merge_without_branches(row);
}

template <class T>
void add_unsorted(const row_sum<T>& row, int* marker) {
  if (row.block_size > 1) return join_rows<T, true>(row, marker);
  agree(row.a, row.b) ? add_side_by_side(row) : join_rows<T, false>(row, marker);
}

}  // namespace
}  // namespace zeb::sparse::products

using namespace zeb::sparse::products;

#define ZEB_SUMMAND(T, x) \
  (summand<T>{*x##_end - *x##_start, base_##x, x##_cols, x##_vals, layout_##x != layout_c})
#define ZEB_ROW_SUM(T) \
  (row_sum<T>{ZEB_SUMMAND(T, a), ZEB_SUMMAND(T, b), alpha, block_size, base_c, c_cols, c_vals})

#define ZEB_EXPORT_SUM(p, T, R)                                                        \
  ZEB_DEFINE_LONG(ZEB_SPARSE_ADD_SORTED(zeb_sparse_##p##_add_sorted_ker_i4, T, R),     \
                  add_sorted(ZEB_ROW_SUM(T)))                                          \
  ZEB_DEFINE_LONG(ZEB_SPARSE_ADD_UNSORTED(zeb_sparse_##p##_add_unsorted_ker_i4, T, R), \
                  add_unsorted(ZEB_ROW_SUM(T), marker))
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SUM)
