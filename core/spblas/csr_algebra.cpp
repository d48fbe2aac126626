/// Sums and products of CSR matrices. Each names the terms of a row of its result, as
/// terms(i, visit) calling visit(column, value); one routine adds up the terms that share a column.

#include "zeb_core/spblas/csr_algebra.hpp"

#include <algorithm>
#include <climits>
#include <numeric>

#include "core/spblas/access.hpp"
#include "core/spblas/dense.hpp"
#include "core/spblas/owned_rows.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::core::spblas {
namespace {

/// The row pointer past the last entry must fit an int.
constexpr int most_entries = INT_MAX - 1;

constexpr int memory_refused = -1;

template <class T>
csr_rows<T> rows_of(const T* values, const int* columns, const int* row_pointers) {
  return {values, columns, row_pointers, row_pointers + 1, 1};
}

/// Shell's sort: it needs no memory, and is plain insertion on a short row.
template <class T>
void sort_by_column(int count, int* columns, T* values) {
  int gap = 1;
  while (gap < count / 9) gap = 3 * gap + 1;
  for (; gap > 0; gap /= 3) {
    for (int next = gap; next < count; ++next) {
      const int column = columns[next];
      const T value = values[next];
      int place = next;
      for (; place >= gap && columns[place - gap] > column; place -= gap) {
        columns[place] = columns[place - gap];
        values[place] = values[place - gap];
      }
      columns[place] = column;
      values[place] = value;
    }
  }
}

template <class T>
void sort_rows(int first, int last, const int* ia, int* ja, T* a) {
  for (int i = first - 1; i < last; ++i) {
    const share row = rows_of(a, ja, ia).entries(i);
    sort_by_column(row.count, ja + row.first, a + row.first);
  }
}

/// A copy of the transpose of a matrix, if there is memory for it.
template <class T>
class transposed_copy {
 public:
  transposed_copy(const csr_rows<T>& a, int rows, int columns, bool conjugated)
      : starts_(std::max(columns, 0) + std::size_t{2}),
        columns_(entries_of(a, rows)),
        values_(entries_of(a, rows)) {
    if (!*this) return;
    // Counted two places on and filled one place on, the counts end up as the starts.
    int* const counts = starts_.data() + 2;
    int* const next = starts_.data() + 1;
    std::fill(starts_.data(), counts + std::max(columns, 0), 0);
    for (int i = 0; i < rows; ++i) a.walk(i, [&](int j, T) { ++counts[j]; });
    std::partial_sum(counts, counts + std::max(columns, 0), counts);
    for (int i = 0; i < rows; ++i) {
      a.walk(i, [&](int j, T value) {
        columns_[next[j]] = i;
        values_[next[j]++] = conjugated ? conjugate(value) : value;
      });
    }
  }

  explicit operator bool() const { return starts_ && columns_ && values_; }

  csr_rows<T> rows() const {
    return {values_.data(), columns_.data(), starts_.data(), starts_.data() + 1, 0};
  }

 private:
  static int entries_of(const csr_rows<T>& a, int rows) {
    return rows > 0 ? a.entries(rows - 1).end() : 0;
  }

  scratch<int> starts_, columns_;
  scratch<T> values_;
};

/// The caller's arrays for a result, and what is wanted of them.
template <class T>
struct sparse_result {
  bool only_counts() const { return request == 1; }
  bool has_row_pointers() const { return request > 1; }

  /// The offset in `c` that row i must not pass.
  int limit_of(int i) const {
    if (only_counts()) return most_entries;
    return has_row_pointers() ? ic[i + 1] - ic[0] : std::min(*nzmax, most_entries);
  }

  /// Ends a result of which `rows_done` rows have their lengths in `ic`, and returns `info`.
  int finish(int rows_done, int info) const {
    if (has_row_pointers()) return info;
    for (int i = rows_done; i < rows; ++i) ic[i + 1] = 0;
    if (!only_counts()) complete_row_pointers(rows, ic);
    return info;
  }

  int request;
  int rows, columns;
  T* c;
  int* jc;
  int* ic;
  const int* nzmax;
};

/// Builds one row from offset `first` on and returns its length, or -1 if it does not fit.
/// `offset_of` knows where each column stood last, which is below `first` unless in this row.
template <bool only_counts, class T, class Terms>
int assemble_row(Terms terms, int i, int first, int* offset_of, const sparse_result<T>& result) {
  const int limit = result.limit_of(i);
  int end = first;
  bool fits = true;
  terms(i, [&](int j, T value) {
    if (offset_of[j] >= first) {
      if constexpr (!only_counts) result.c[offset_of[j]] += value;
    } else if (end < limit) {
      if constexpr (!only_counts) {
        result.jc[end] = j + 1;
        result.c[end] = value;
      }
      offset_of[j] = end++;
    } else {
      fits = false;
    }
  });
  return fits ? end - first : -1;
}

/// Builds what the request asks for, and returns `info`.
template <class T, class Terms>
int assemble(Terms terms, const sparse_result<T>& result, bool sorted) {
  const scratch<int> offset_of(std::max(result.columns, 0));
  if (!offset_of) return result.finish(0, memory_refused);
  std::fill_n(offset_of.data(), result.columns, -1);

  for (int i = 0, first = 0; i < result.rows; ++i) {
    if (result.has_row_pointers()) first = result.ic[i] - result.ic[0];
    const int length = result.only_counts()
                           ? assemble_row<true>(terms, i, first, offset_of.data(), result)
                           : assemble_row<false>(terms, i, first, offset_of.data(), result);
    if (length < 0) return result.finish(i, i + 1);
    if (sorted && !result.only_counts())
      sort_by_column(length, result.jc + first, result.c + first);
    if (!result.has_row_pointers()) result.ic[i + 1] = length;
    first += length;
  }
  return result.finish(result.rows, 0);
}

template <class T>
auto sum_terms(csr_rows<T> a, T beta, csr_rows<T> b) {
  return [=](int i, auto visit) {
    a.walk(i, visit);
    b.walk(i, [&](int j, T value) { visit(j, beta * value); });
  };
}

template <class T>
auto product_terms(csr_rows<T> a, csr_rows<T> b) {
  return [=](int i, auto visit) {
    a.walk(i, [&](int inner, T factor) {
      b.walk(inner, [&](int j, T value) { visit(j, factor * value); });
    });
  };
}

template <class T>
void add(const int*, int m, int request, const int*, ZEB_CSR_A(T), T beta, ZEB_CSR_B(T),
         ZEB_CSR_RESULT(T), int& info) {
  const auto rows_of_a = rows_of(a, ja, ia), rows_of_b = rows_of(b, jb, ib);
  const share all{0, m};
  const int columns =
      std::max(reach_of(rows_of_a, all).highest, reach_of(rows_of_b, all).highest) + 1;
  info = assemble(sum_terms(rows_of_a, beta, rows_of_b),
                  sparse_result<T>{request, m, columns, c, jc, ic, nzmax}, true);
}

template <class T>
void add_transposed(int conjugated, int m, int n, int request, const int*, ZEB_CSR_A(T), T beta,
                    ZEB_CSR_B(T), ZEB_CSR_RESULT(T), const int*, int& info) {
  const sparse_result<T> result{request, m, n, c, jc, ic, nzmax};
  const transposed_copy op_b(rows_of(b, jb, ib), n, m, conjugated != 0);
  info = op_b ? assemble(sum_terms(rows_of(a, ja, ia), beta, op_b.rows()), result, true)
              : result.finish(0, memory_refused);
}

template <class T>
void multiply(const int*, int m, int k, int request, const int*, ZEB_CSR_A(T), ZEB_CSR_B(T),
              ZEB_CSR_RESULT(T), const int*, const int*, int& info) {
  info = assemble(product_terms(rows_of(a, ja, ia), rows_of(b, jb, ib)),
                  sparse_result<T>{request, m, k, c, jc, ic, nzmax}, false);
}

template <class T>
void multiply_transposed(int conjugated, int m, int n, int k, int request, const int*, ZEB_CSR_A(T),
                         ZEB_CSR_B(T), ZEB_CSR_RESULT(T), int& info) {
  const sparse_result<T> result{request, n, k, c, jc, ic, nzmax};
  const transposed_copy op_a(rows_of(a, ja, ia), m, n, conjugated != 0);
  info = op_a ? assemble(product_terms(op_a.rows(), rows_of(b, jb, ib)), result, true)
              : result.finish(0, memory_refused);
  if (result.only_counts()) complete_row_pointers(n, ic);
}

/// The copy of A is as good a way for many rows as for few.
template <class T>
void multiply_transposed_tall(int conjugated, int m, int n, int k, int request, const int*,
                              const int* hint, ZEB_CSR_A(T), ZEB_CSR_B(T), ZEB_CSR_RESULT(T),
                              const int*, int& info) {
  multiply_transposed(conjugated, m, n, k, request, hint, a, ja, ia, b, jb, ib, c, jc, ic, nzmax,
                      info);
}

/// C += op(A) B for what these rows of A give to it.
template <class T>
void add_dense_product(bool transposed, bool conjugated, share rows, csr_rows<T> a, csr_rows<T> b,
                       view<T> c) {
  for (int i = rows.first; i < rows.end(); ++i) {
    a.walk(i, [&](int column, T stored) {
      const T factor = conjugated ? conjugate(stored) : stored;
      const int row = transposed ? column : i;
      b.walk(transposed ? i : column, [&](int j, T value) { c(row, j) += factor * value; });
    });
  }
}

template <class T>
void multiply_into_dense(int conjugated, int first, int last, int k, ZEB_CSR_A(T), ZEB_CSR_B(T),
                         T* c, int ldc) {
  const auto result = laid_out(false, c, ldc);
  scale(T{0}, result, range_of(first, last), {0, k});
  add_dense_product(false, conjugated != 0, range_of(first, last), rows_of(a, ja, ia),
                    rows_of(b, jb, ib), result);
}

template <class T>
void multiply_transposed_into_dense(int conjugated, int m, int n, int k, ZEB_CSR_A(T), ZEB_CSR_B(T),
                                    T* c, int ldc) {
  const auto result = laid_out(false, c, ldc);
  scale(T{0}, result, {0, n}, {0, k});
  add_dense_product(true, conjugated != 0, {0, m}, rows_of(a, ja, ia), rows_of(b, jb, ib), result);
}

}  // namespace
}  // namespace zeb::core::spblas

#define ZEB_EXPORT_ALGEBRA(p, T, R)                                                            \
  ZEB_DEFINE(zeb_spblas_##p##sortrow, 5, zeb::core::spblas::sort_rows<T>)                      \
  ZEB_DEFINE(zeb_spblas_##p##mcsradd_notr, 16, zeb::core::spblas::add<T>)                      \
  ZEB_DEFINE(zeb_spblas_##p##mcsradd_tr, 18, zeb::core::spblas::add_transposed<T>)             \
  ZEB_DEFINE(zeb_spblas_##p##mcsr_notr, 18, zeb::core::spblas::multiply<T>)                    \
  ZEB_DEFINE(zeb_spblas_##p##multcsr_tr, 17, zeb::core::spblas::multiply_transposed<T>)        \
  ZEB_DEFINE(zeb_spblas_##p##multcsr_trom, 19, zeb::core::spblas::multiply_transposed_tall<T>) \
  ZEB_DEFINE(zeb_spblas_##p##csrmultd_ker, 12, zeb::core::spblas::multiply_into_dense<T>)      \
  ZEB_DEFINE(zeb_spblas_##p##csrmultd_ker_t, 12,                                               \
             zeb::core::spblas::multiply_transposed_into_dense<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_ALGEBRA)
