/// One sparse matrix in any of the six formats, behind one set of calls.
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "tests/support/model.hpp"
#include "zeb/spblas.hpp"

namespace zeb::test {

// The order must match the names in name_of, which uses the value as an index.
enum class format { csr, csc, coo, dia, bsr, sky };

inline constexpr format all_formats[] = {format::csr, format::csc, format::coo,
                                         format::dia, format::bsr, format::sky};

inline const char* name_of(format f) {
  constexpr const char* names[] = {"csr", "csc", "coo", "dia", "bsr", "sky"};
  return names[static_cast<int>(f)];
}

/// The block size of every BSR matrix here.
inline constexpr int lb = 3;

/// Rows of items, each item a column and `item_size` values. Unless `packed`, the positions do not
/// start at the index base and a poisoned gap follows each row.
template <class T>
struct compressed_rows {
  // The members are initialized in the order of their declaration, so packed and base are set
  // before pntrb reads them.
  compressed_rows(int first_index, bool is_packed)
      : base(first_index), packed(is_packed), pntrb{packed ? base : 40} {}

  // Takes a zero-based column. One index goes with a whole item of values, so positions count
  // items, not single values.
  void add(int column, const std::vector<T>& values) {
    indx.push_back(column + base);
    val.insert(val.end(), values.begin(), values.end());
  }

  // Closes a row, even an empty one. Unpacked, a first row of two items starts at 40 and ends at
  // 42, the gap takes position 42, and the next row starts at 43. A reader that took the next
  // start for the end would pick up NaN. Packed, both are the same position.
  void end_row(int item_size) {
    pntre.push_back(pntrb[0] + static_cast<int>(indx.size()));
    if (!packed) add(0, std::vector<T>(item_size, not_a_number<T>));
    pntrb.push_back(pntrb[0] + static_cast<int>(indx.size()));
  }

  int base;
  bool packed;
  std::vector<T> val;
  // Once the rows are closed, pntrb holds one element more than pntre: the start of a row that
  // would come next.
  std::vector<int> indx, pntrb, pntre;
};

template <class T>
compressed_rows<T> by_rows(const sparse<T>& a, int base, bool packed) {
  auto entries = a.entries;
  // A stable sort moves entries to their rows but keeps their order within one, so unsorted and
  // repeated columns reach the code under test.
  std::ranges::stable_sort(entries, {}, &entry<T>::row);
  compressed_rows<T> rows(base, packed);
  auto next = entries.begin();
  for (int i = 0; i < a.rows; ++i) {
    // One pass suffices because the entries are sorted by row. A row without entries skips this
    // loop and is still closed below.
    for (; next != entries.end() && next->row == i; ++next) rows.add(next->column, {next->value});
    rows.end_row(1);
  }
  return rows;
}

/// The entries go to two blocks in turn, so that blocks share their place too.
template <class T>
compressed_rows<T> by_block_rows(const sparse<T>& a, int base, bool packed) {
  compressed_rows<T> rows(base, packed);
  // Whole blocks only: the dimensions should be multiples of lb, as the division drops a
  // remainder.
  for (int i = 0; i < a.rows / lb; ++i) {
    // Runs from the last block column to the first, so the blocks of a row are stored out of
    // order.
    for (int j = a.columns / lb - 1; j >= 0; --j) {
      std::vector<T> blocks[2];
      int turn = 0;
      for (const auto& [row, column, value] : a.entries) {
        if (row / lb != i || column / lb != j) continue;
        auto& block = blocks[turn++ % 2];
        // Fills a new block with zeros and does nothing to one already in use. A block that no
        // entry reaches stays empty and is not stored.
        block.resize(lb * lb);
        // Blocks lie by rows for base 0 and by columns for base 1. Row 4, column 8 is place (1, 2)
        // of its block: 1 * 3 + 2 = 5 by rows, 2 * 3 + 1 = 7 by columns.
        block[base == 0 ? row % lb * lb + column % lb : column % lb * lb + row % lb] += value;
      }
      for (const auto& block : blocks) {
        if (!block.empty()) rows.add(j, block);
      }
    }
    rows.end_row(lb * lb);
  }
  return rows;
}

// Builds the arrays of one format in the constructor and keeps them unchanged. The public calls
// pass the drivers of the six formats to with_arrays or short_form, which picks the one that
// matches and adds its arrays.
template <class T>
class stored_matrix {
 public:
  /// Only a skyline depends on `lower`. The short forms need `packed` rows.
  stored_matrix(format f, const sparse<T>& a, bool zero_based, bool lower, bool packed = false)
      : format_(f), zero_based_(zero_based), m_(a.rows), k_(a.columns) {
    const int base = zero_based ? 0 : 1;
    if (f == format::csr) take(by_rows(a, base, packed));
    // The columns of a matrix are the rows of its transpose, so one routine serves both formats.
    if (f == format::csc) take(by_rows(transposed(a), base, packed));
    if (f == format::coo) store_coordinates(a, base);
    if (f == format::dia) store_diagonals(a);
    // A profile holds a lower triangle by rows; an upper one is stored as the lower triangle of
    // the transpose.
    if (f == format::sky) store_profiles(lower ? a : transposed(a));
    if (f == format::bsr) {
      take(by_block_rows(a, base, packed));
      // From here on the dimensions count blocks, which is what the BSR drivers are given.
      m_ /= lb;
      k_ /= lb;
    }
  }

  // The first lambda serves the formats without blocks, the second passes lb as well for BSR. The
  // other general calls follow the same pattern.
  void mv(char transa, T alpha, const char* descr, const T* x, T beta, T* y) const {
    with_arrays(
        layer::csrmv, layer::cscmv, layer::coomv, layer::diamv, layer::bsrmv, layer::skymv,
        [&](auto driver, auto... arrays) {
          driver(transa, m_, k_, alpha, descr, arrays..., x, beta, y);
        },
        [&](auto driver, auto... arrays) {
          driver(transa, m_, k_, lb, alpha, descr, arrays..., x, beta, y);
        });
  }

  void mm(char transa, int n, T alpha, const char* descr, const T* b, int ldb, T beta, T* c,
          int ldc) const {
    with_arrays(
        layer::csrmm, layer::cscmm, layer::coomm, layer::diamm, layer::bsrmm, layer::skymm,
        [&](auto driver, auto... arrays) {
          driver(transa, m_, n, k_, alpha, descr, arrays..., b, ldb, beta, c, ldc);
        },
        [&](auto driver, auto... arrays) {
          driver(transa, m_, n, k_, lb, alpha, descr, arrays..., b, ldb, beta, c, ldc);
        });
  }

  // Passes one dimension, as a solve needs a square matrix.
  void sv(char transa, T alpha, const char* descr, const T* x, T* y) const {
    with_arrays(
        layer::csrsv, layer::cscsv, layer::coosv, layer::diasv, layer::bsrsv, layer::skysv,
        [&](auto driver, auto... arrays) { driver(transa, m_, alpha, descr, arrays..., x, y); },
        [&](auto driver, auto... arrays) {
          driver(transa, m_, lb, alpha, descr, arrays..., x, y);
        });
  }

  void sm(char transa, int n, T alpha, const char* descr, const T* b, int ldb, T* c,
          int ldc) const {
    with_arrays(
        layer::csrsm, layer::cscsm, layer::coosm, layer::diasm, layer::bsrsm, layer::skysm,
        [&](auto driver, auto... arrays) {
          driver(transa, m_, n, alpha, descr, arrays..., b, ldb, c, ldc);
        },
        [&](auto driver, auto... arrays) {
          driver(transa, m_, n, lb, alpha, descr, arrays..., b, ldb, c, ldc);
        });
  }

  // The option letters come last here because a parameter pack must, but short_form puts them
  // first in the driver call.
  void gemv(char transa, const T* x, T* y) const {
    short_form(layer::csrgemv, layer::cspblas_csrgemv, layer::coogemv, layer::cspblas_coogemv,
               layer::bsrgemv, layer::cspblas_bsrgemv, layer::diagemv, x, y, transa);
  }

  void symv(char uplo, const T* x, T* y) const {
    short_form(layer::csrsymv, layer::cspblas_csrsymv, layer::coosymv, layer::cspblas_coosymv,
               layer::bsrsymv, layer::cspblas_bsrsymv, layer::diasymv, x, y, uplo);
  }

  void trsv(char uplo, char transa, char diag, const T* x, T* y) const {
    short_form(layer::csrtrsv, layer::cspblas_csrtrsv, layer::cootrsv, layer::cspblas_cootrsv,
               layer::bsrtrsv, layer::cspblas_bsrtrsv, layer::diatrsv, x, y, uplo, transa, diag);
  }

 private:
  void take(compressed_rows<T> rows) {
    val_ = std::move(rows.val);
    indices_ = std::move(rows.indx);
    starts_ = std::move(rows.pntrb);
    ends_ = std::move(rows.pntre);
  }

  void store_coordinates(const sparse<T>& a, int base) {
    for (const auto& [row, column, value] : a.entries) {
      val_.push_back(value);
      row_indices_.push_back(row + base);
      indices_.push_back(column + base);
    }
  }

  /// In the order of their first entries, the main diagonal in two halves, NaN outside the matrix.
  void store_diagonals(const sparse<T>& a) {
    // Starts a diagonal with zeros inside the matrix and NaN elsewhere, including the two surplus
    // places at its end. With 4 rows and columns, distance 1 leaves row 3 outside, since 3 + 1 is
    // not below 4.
    const auto append = [&](int distance) {
      indices_.push_back(distance);
      for (int i = 0; i < lval(); ++i) {
        val_.push_back(i < m_ && i + distance >= 0 && i + distance < k_ ? T{0} : not_a_number<T>);
      }
    };
    for (const auto& [row, column, value] : a.entries) {
      const auto d = std::ranges::find(indices_, column - row) - indices_.begin();
      // A diagonal not found gets the next free number, which is the value d already has, so d is
      // valid after the append.
      if (d == std::ssize(indices_)) append(column - row);
      *at(val_.data(), lval(), row, d) += row == column ? value - T{1} : value;
    }
    // Opens a second diagonal of distance 0 for the other half. A diagonal entry of 5 is split
    // into 4 and 1, so a driver has to add both.
    append(0);
    for (const auto& [row, column, value] : a.entries) {
      if (row == column) *at(val_.data(), lval(), row, std::ssize(indices_) - 1) += T{1};
    }
  }

  /// With NaN where a profile runs on outside the matrix.
  void store_profiles(const sparse<T>& a) {
    const matrix<T> full = dense_of(a);
    // Columns run out before the diagonal when there are more rows than columns.
    const auto element = [&](int i, int j) { return j < a.columns ? full(i, j) : not_a_number<T>; };
    // The pointers begin at 7 for both index bases, so a driver must measure from the first of
    // them.
    starts_ = {7};
    for (int i = 0; i < a.rows; ++i) {
      // Skips leading zeros but stops at the diagonal, which is stored even when zero. Row 3 with
      // 0, 0, 5, 2 stores 5 and 2 and moves the pointer by 2. NaN differs from zero and ends the
      // search as well.
      int j = 0;
      while (j < i && element(i, j) == T{0}) ++j;
      for (; j <= i; ++j) val_.push_back(element(i, j));
      starts_.push_back(starts_[0] + static_cast<int>(val_.size()));
    }
  }

  // Longer than the matrix has rows, so a driver that confuses the two reads the wrong places.
  int lval() const { return m_ + 2; }
  int index_count() const { return static_cast<int>(indices_.size()); }

  // Calls the one driver that fits the format. The lambdas are generic because the number and
  // order of the arrays differ between formats.
  void with_arrays(auto csr, auto csc, auto coo, auto dia, auto bsr, auto sky, auto call,
                   auto call_with_blocks) const {
    const T* const val = val_.data();
    const int *const indx = indices_.data(), *const pntrb = starts_.data(),
                     *const pntre = ends_.data();
    if (format_ == format::csr) call(csr, val, indx, pntrb, pntre);
    if (format_ == format::csc) call(csc, val, indx, pntrb, pntre);
    if (format_ == format::coo) call(coo, val, row_indices_.data(), indx, index_count());
    if (format_ == format::dia) call(dia, val, lval(), indx, index_count());
    if (format_ == format::bsr) call_with_blocks(bsr, val, indx, pntrb, pntre);
    if (format_ == format::sky) call(sky, val, pntrb);
  }

  void short_form(auto csr, auto csr0, auto coo, auto coo0, auto bsr, auto bsr0, auto dia,
                  const T* x, T* y, auto... options) const {
    // The index base selects the function here, since these calls have no descriptor to state it.
    const auto call = [&](auto one_based, auto zero_based, auto... arrays) {
      zero_based_ ? zero_based(options..., m_, arrays..., x, y)
                  : one_based(options..., m_, arrays..., x, y);
    };
    const T* const val = val_.data();
    const int* const indx = indices_.data();
    // No row ends are passed: the next start serves as the end, which holds for packed rows alone.
    if (format_ == format::csr) call(csr, csr0, val, starts_.data(), indx);
    if (format_ == format::coo) call(coo, coo0, val, row_indices_.data(), indx, index_count());
    if (format_ == format::bsr) call(bsr, bsr0, lb, val, starts_.data(), indx);
    // Distances have no index base, so the same driver stands for both. For CSC and skyline no
    // branch applies and y stays as it was.
    if (format_ == format::dia) call(dia, dia, val, lval(), indx, index_count());
  }

  format format_;
  bool zero_based_;
  int m_, k_;
  std::vector<T> val_;
  // indices_ holds columns, but rows for CSC and distances for diagonals. row_indices_ is filled
  // for coordinates alone, and ends_ stays empty for coordinates, diagonals and skylines.
  std::vector<int> indices_, row_indices_, starts_, ends_;
};

}  // namespace zeb::test
