/// What the letters of a kernel make of the stored entries, and how each format walks a row.
///
/// An access hands out runs of entries that share a row: `walk(run, visit)` calls visit(column,
/// value) for each entry, and `row_of(run)` names the row. Rows and columns count from 0. In every
/// access but `coo_entries`, run i is the whole of row i.
#pragma once

#include <algorithm>
#include <climits>
#include <cstddef>

#include "zeb_core/scalar.hpp"
#include "zeb_core/spblas/letters.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core::spblas {

/// The range of a par kernel, counted from 0.
constexpr share range_of(int first, int last) { return {first - 1, last - first + 1}; }

/// The part of a range that lies below `end`.
constexpr share below(share range, int end) {
  return {range.first, std::min(range.end(), end) - range.first};
}

/// The first index of a matrix whose kernel is named for the other base if `other_base` is set.
constexpr int index_base(bool named_one_based, bool other_base = false) {
  return named_one_based != other_base;
}

/// Where a stored entry (i, j) stands in the matrix: at (i, j), at (j, i), or at both.
enum class placement { as_stored, transposed, mirrored };

/// The matrix that a kernel computes with, told in terms of the stored entries.
struct matrix_form {
  /// The letters mean what they do in `kernel_letters`; a diagonal of '_' is left out.
  constexpr matrix_form(char operation, char type_letter, char triangle, char diagonal)
      : type(type_letter), unit(diagonal == 'u') {
    const bool transposes = operation == 't' || operation == 'c';
    conjugates = operation == 'c' || operation == 's' || (type == 'h' && transposes);
    if (type == 's' || type == 'h' || type == 'a') {
      where = placement::mirrored;
    } else if (transposes && type != 'd') {
      where = placement::transposed;
    }
    const int nearest = diagonal == 'n' ? 0 : 1;
    if (type != 'g' && triangle != 'l') lowest = nearest;
    if (type != 'g' && triangle != 'u') highest = -nearest;
  }

  constexpr explicit matrix_form(kernel_letters letters)
      : matrix_form(letters.operation, letters.type, letters.triangle, letters.diagonal) {}

  /// Whether the entries at this distance above the diagonal count.
  constexpr bool takes(int distance) const { return distance >= lowest && distance <= highest; }
  constexpr bool takes_nothing() const { return lowest > highest; }
  constexpr bool lower() const { return lowest < 0; }

  template <class T>
  constexpr T value(T stored) const {
    return conjugates ? conjugate(stored) : stored;
  }

  /// What a mirrored matrix has across the diagonal from an entry, and on the diagonal itself.
  template <class T>
  constexpr T mirror_value(T stored) const {
    if (type == 'h') return conjugate(value(stored));
    return type == 'a' ? -value(stored) : value(stored);
  }
  template <class T>
  constexpr T diagonal_value(T stored) const {
    return type == 'h' ? T{std::real(stored)} : value(stored);
  }

  char type;
  /// The diagonal is all ones; the stored one does not count.
  bool unit;
  bool conjugates = false;
  placement where = placement::as_stored;
  int lowest = INT_MIN, highest = INT_MAX;
};

struct whole_rows {
  static int row_of(int run) { return run; }
};

template <class T>
struct csr_rows : whole_rows {
  csr_rows(const T* values, const int* columns, const int* starts, const int* ends, int first_index)
      : val(values), indx(columns), pntrb(starts), pntre(ends), base(first_index) {}

  /// The offsets in `indx` of the entries of row i.
  share entries(int i) const { return {pntrb[i] - pntrb[0], pntre[i] - pntrb[i]}; }

  template <class Visit>
  void walk(int i, Visit visit) const {
    const share row = entries(i);
    for (std::ptrdiff_t e = row.first; e < row.end(); ++e) visit(indx[e] - base, val[e]);
  }

  const T* val;
  const int* indx;
  const int* pntrb;
  const int* pntre;
  int base;
};

/// The rows of single elements that a matrix of blocks makes up.
template <class T>
struct bsr_rows : whole_rows {
  bsr_rows(csr_rows<T> block_rows, int block_size, bool row_major_blocks)
      : blocks(block_rows),
        lb(block_size),
        row_step(row_major_blocks ? lb : 1),
        column_step(row_major_blocks ? 1 : lb) {}

  template <class Visit>
  void walk(int i, Visit visit) const {
    const int block_row = i / lb;
    const share stored = blocks.entries(block_row);
    const T* const row = blocks.val + i % lb * row_step;
    for (std::ptrdiff_t e = stored.first; e < stored.end(); ++e) {
      const int block_column = blocks.indx[e] - blocks.base;
      const int distance = block_column - block_row;
      if (distance < lowest || distance > highest || block_column >= block_columns) continue;
      const T* const values = row + e * lb * lb;
      for (int j = 0; j < lb; ++j) visit(block_column * lb + j, values[j * column_step]);
    }
  }

  /// Passes over the blocks of which a form takes no element, and returns that form.
  matrix_form keep_blocks_touched_by(matrix_form form) {
    lowest = std::min(form.lowest, 0);
    highest = std::max(form.highest, 0);
    return form;
  }

  /// Reads the triangle or diagonal of a form as one of whole blocks. Returns the form for what is
  /// left: a general matrix, to which a unit diagonal is still to be added.
  matrix_form keep_whole_blocks(matrix_form form, char operation) {
    lowest = form.lowest;
    highest = form.highest;
    return {operation, 'g', '_', form.unit ? 'u' : '_'};
  }

  csr_rows<T> blocks;
  int lb;
  std::ptrdiff_t row_step, column_step;
  /// Blocks from this column on are passed over.
  int block_columns = INT_MAX;
  /// So are those whose distance above the diagonal lies outside these bounds.
  int lowest = INT_MIN, highest = INT_MAX;
};

/// Each entry is a run of its own: enough for a product, which needs no order.
template <class T>
struct coo_entries {
  int row_of(int entry) const { return rowind[entry] - base; }

  template <class Visit>
  void walk(int entry, Visit visit) const {
    visit(colind[entry] - base, val[entry]);
  }

  const T* val;
  const int* rowind;
  const int* colind;
  int base;
};

/// The rows of a square matrix, as far as they lie on a stretch of its stored diagonals.
template <class T>
struct dia_rows : whole_rows {
  template <class Visit>
  void walk(int i, Visit visit) const {
    for (int d = diagonals.first; d < diagonals.end(); ++d) {
      if (idiag[d] >= -i && idiag[d] < order - i) visit(i + idiag[d], *at(val, lval, i, d));
    }
  }

  int order;
  const T* val;
  int lval;
  const int* idiag;
  share diagonals;
};

/// The profiles as rows of a lower triangle; those of an upper one give its transpose.
template <class T>
struct sky_rows : whole_rows {
  template <class Visit>
  void walk(int i, Visit visit) const {
    const T* value = val + (pntr[i] - pntr[0]);
    for (int j = i + 1 - (pntr[i + 1] - pntr[i]); j <= i; ++j) visit(j, *value++);
  }

  const T* val;
  const int* pntr;
};

}  // namespace zeb::core::spblas
