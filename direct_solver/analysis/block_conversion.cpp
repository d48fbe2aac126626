/// From CSR to variable blocks, values included: the way of every route but the context's.

#include <numeric>

#include "direct_solver/analysis/variable_blocks.hpp"
#include "zeb/direct_solver/threads.h"
#include "zeb/direct_solver/variable_blocks.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {
namespace {

/// Counted from 1, like the lists that it is made of.
matrix_pattern transposed(int n, index_lists a) {
  // The array is one longer than the starts need, because counts go in one place late: column c is
  // counted at ia[c + 1], and the sums make ia[c] its start. Filling moves ia[c] on to the start
  // of column c + 1, which leaves the usual layout. Columns 1, 2, 2 give 1, 1, 2, 4 after the sums
  // and 1, 2, 4, 4 after the filling.
  matrix_pattern result = {array<int>(n + 2, 0), array<int>(a.start[n] - 1)};
  for (int k = 0; k < a.start[n] - 1; ++k) ++result.ia[a.index[k] + 1];
  result.ia[0] = 1;
  std::partial_sum(result.ia.begin(), result.ia.end(), result.ia.begin());
  // Rows are visited in ascending order, so each column's list comes out sorted, as the union in
  // symmetrised() needs.
  for (int row = 0; row < n; ++row) {
    for (const int column : a[row]) result.ja[result.ia[column]++ - 1] = row + 1;
  }
  return result;
}

// Row i of the result is the union of row i and column i, so the rows given must be sorted. Twice
// the entries is the most that the unions can take; ia tells how much of ja is used.
matrix_pattern symmetrised(int n, index_lists a) {
  const matrix_pattern columns = transposed(n, a);
  const index_lists at = {columns.ia.data(), columns.ja.data(), 1};
  matrix_pattern result = {array<int>(n + 1, 1), array<int>(2 * columns.ja.size())};
  int* end = result.ja.data();
  for (int row = 0; row < n; ++row) {
    end = std::ranges::set_union(a[row], at[row], end).out;
    // The count plus 1 must still fit an int. Too many entries are reported in the same way as a
    // lack of memory.
    if (end - result.ja.data() >= INT32_MAX) throw std::bad_alloc();
    result.ia[row + 1] = static_cast<int>(end - result.ja.data()) + 1;
  }
  return result;
}

// A merge of two ascending lists: the smaller head moves on, and equal heads count once and move
// together.
int count_common(std::span<const int> a, std::span<const int> b) {
  int common = 0;
  for (auto i = a.begin(), j = b.begin(); i != a.end() && j != b.end();) {
    const int x = *i, y = *j;
    common += x == y;
    i += x <= y;
    j += y <= x;
  }
  return common;
}

/// Every difference is measured by the length of the earlier row.
bool are_alike(std::span<const int> earlier, std::span<const int> later, double tolerance) {
  // With 4 entries in the earlier row, 5 in the later and 3 in common, both differences are 0.25:
  // alike at a tolerance of 0.25, not at 0.2.
  const auto length = static_cast<double>(earlier.size());
  return !earlier.empty() && !later.empty() &&
         std::abs(length - static_cast<double>(later.size())) / length <= tolerance &&
         (length - count_common(earlier, later)) / length <= tolerance;
}

/// The pattern of the matrix in blocks, from 0.
struct block_form {
  // label gives the block of each row, start the first row of each block with the end of the last
  // one behind it, and ia and ja list the blocks of each block row.
  int blocks;
  array<int> label, start, ia, ja;
  array<offset> value_start;  ///< Of each block row.

  int size_of(int block) const { return start[block + 1] - start[block]; }
  std::span<const int> list_of(int block) const { return index_lists{ia.data(), ja.data()}[block]; }
};

// Rows are compared by the symmetrised pattern, each with the row just before it and not with the
// first of its block, so a long block may drift away from its first row.
void group_rows(int n, index_lists a, double tolerance, block_form& form) {
  const matrix_pattern both = symmetrised(n, a);
  const index_lists rows = {both.ia.data(), both.ja.data(), 1};
  int threads;
  zeb_kiv_kiv_get_num_threads(&threads);
  form.label.resize(n);
  form.blocks = label_blocks(n, std::min(threads, n / 3), form.label.data(), [&](int row) {
    return are_alike(rows[row - 1], rows[row], tolerance);
  });
  form.start.resize(form.blocks + 1);
  find_block_starts(n, form.label.data(), form.blocks, form.start.data());
}

block_form find_blocks(int n, index_lists a, double tolerance) {
  block_form form = {};
  group_rows(n, a, tolerance, form);
  array<int> marker(form.blocks);
  // The block lists come from the matrix itself, not from the symmetrised pattern. count() has to
  // run before fill(), for it writes ia and gives the length of ja.
  const block_pattern pattern = {a,    form.label.data(), form.start.data(), form.blocks,
                                 true, marker.data()};
  form.ia.resize(form.blocks + 1);
  form.ja = array<int>(pattern.count(form.ia.data()));
  pattern.fill(form.ja.data());

  form.value_start = array<offset>(form.blocks + 1, 0);
  for (int block = 0; block < form.blocks; ++block) {
    offset columns = 0;
    for (const int other : form.list_of(block)) columns += form.size_of(other);
    // A block of 2 rows whose list holds blocks of 2 and 3 columns takes 5 * 2 = 10 values.
    form.value_start[block + 1] = form.value_start[block] + columns * form.size_of(block);
  }
  return form;
}

/// The blocks of a block row, side by side, are one column-major matrix. `first_column` is scratch.
template <class R>
void copy_values(index_lists a, const R* values, int reals, const block_form& form,
                 int* first_column, R* out) {
  // Blocks also cover places where the matrix has no entry, and these must read as zero.
  std::fill_n(out, form.value_start.back() * reals, R{0});
  for (int block = 0; block < form.blocks; ++block) {
    int columns = 0;
    for (const int other : form.list_of(block)) {
      // The start is taken off here so that a column counted from 0 can be added directly. A block
      // starting at 4 that lies behind 2 columns gets -2, and its column 5 lands at 3.
      first_column[other] = columns - form.start[other];
      columns += form.size_of(other);
    }
    for (int i = 0; i < form.size_of(block); ++i) {
      for (const int column : a[form.start[block] + i]) {
        const offset j = first_column[form.label[column - 1]] + column - 1;
        const offset place = form.value_start[block] + j * form.size_of(block) + i;
        // The values are read strictly in CSR order, which works because blocks are runs of
        // consecutive rows taken in order. A complex value moves as two adjacent reals.
        for (int part = 0; part < reals; ++part) out[place * reals + part] = *values++;
      }
    }
  }
}

// An array pointer that is null on entry receives a new array, which then belongs to the caller;
// otherwise the array behind it is filled and must be large enough.
template <class R>
struct conversion_outputs {
  int* block_count;
  R** block_values;
  int **block_ia, **block_ja, **block_start;
  int* largest_block;
  offset* value_count;
};

/// Counted from 1, into the caller's array if there is one.
void deliver(array<int>& indices, int*& out) {
  for (int& index : indices) ++index;
  if (out != nullptr) {
    std::ranges::copy(indices, out);
  } else {
    out = indices.release();
  }
}

template <class R>
void convert(int n, index_lists a, const R* values, int percent, int reals,
             const conversion_outputs<R>& out) {
  // The percentage is of likeness, the tolerance of difference: 80 becomes 0.2.
  block_form form = find_blocks(n, a, R{1} - static_cast<R>(percent) / R{100});
  // Requested before the value array, so that a refusal here still finds every output untouched.
  array<int> scratch(form.blocks);
  if (*out.block_values == nullptr) {
    *out.block_values = array<R>(form.value_start.back() * reals).release();
  }
  copy_values(a, values, reals, form, scratch.data(), *out.block_values);

  *out.block_count = form.blocks;
  *out.value_count = form.value_start.back();
  *out.largest_block = 1;
  for (int block = 0; block < form.blocks; ++block) {
    *out.largest_block = std::max(*out.largest_block, form.size_of(block));
  }
  // Delivery comes last: it shifts the indices to count from 1 and may give the arrays away, while
  // size_of() above still reads form.start.
  deliver(form.start, *out.block_start);
  deliver(form.ia, *out.block_ia);
  deliver(form.ja, *out.block_ja);
}

template <class R>
void convert_to_vbsr(int n, const R* values, const int* ia, const int* ja, int* block_count,
                     R** block_values, int** block_ia, int** block_ja, int** block_start,
                     int* largest_block, int percent, offset* value_count, int width) {
  try {
    convert<R>(
        n, {ia, ja, 1}, values, percent, width == 1 ? 1 : 2,
        {block_count, block_values, block_ia, block_ja, block_start, largest_block, value_count});
  } catch (const std::bad_alloc&) {
    // The caller sees it by the outputs, of which none is written before the last request.
  }
}

}  // namespace
}  // namespace zeb::direct_solver

ZEB_DEFINE(zeb_kiv_convert_to_vbsr, 13, zeb::direct_solver::convert_to_vbsr<double>)
ZEB_DEFINE(zeb_kiv_sp_convert_to_vbsr, 13, zeb::direct_solver::convert_to_vbsr<float>)
