/// The graph of a sparse matrix: for each row its neighbours, without the row itself. One routine
/// works on the caller's one-based arrays, the other in the context, from 0.

#include "zeb/direct_solver/graph.h"

#include <algorithm>
#include <climits>
#include <numeric>
#include <span>

#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/index_lists.hpp"
#include "zeb_core/direct_solver/names.hpp"
#include "zeb_core/direct_solver/ordering.hpp"
#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {
namespace {

/// A pattern and its graph. Rows are numbered from 0 here; what the arrays hold counts from 1.
struct adjacency_arrays {
  int n;
  const int *ia, *ja;
  int *xadj, *adjncy;

  // Each row must hold its diagonal exactly once. The starts lose one place per earlier row, so
  // `ia` = 1, 3, 5 gives `xadj` = 1, 2, 3.
  void from_both_triangles() const {
    for (int row = 0; row <= n; ++row) xadj[row] = ia[row] - row;
    for (int row = 0; row < n; ++row) {
      std::remove_copy(ja + ia[row] - 1, ja + ia[row + 1] - 1, adjncy + xadj[row] - 1, row + 1);
    }
  }

  /// The starts serve as cursors, and each ends up where the next one began.
  void from_upper_triangle_in_one_sweep() const {
    find_starts();
    enter_rows(0, n, xadj);
    // After the sweep `xadj[row]` holds the start of row + 1, so moving all n values up one place
    // restores the starts. The copy runs backward because the ranges overlap.
    std::copy_backward(xadj, xadj + n, xadj + n + 1);
    xadj[0] = 1;
  }

  /// The second block's cursors start behind what the first one enters, so neither needs the other.
  void from_upper_triangle_in_two_blocks(int* work) const {
    // For n = 10 the product is cut to 4 and split is 3. For n up to 4 split is 0, and the second
    // block takes all rows.
    const int split = std::max(1, static_cast<int>(0.48f * static_cast<float>(n))) - 1;
    int *const first_cursor = work, *const second_cursor = work + n + 1;
    find_starts();
    std::fill_n(second_cursor, n + 1, 0);
    // This also counts the diagonals of the first block, but those fall on vertices before split,
    // whose second cursors are not used: an upper triangle leads a later row only to vertices from
    // split on.
    count_columns(split, second_cursor);
    std::copy_n(xadj, n + 1, first_cursor);
    for (int vertex = split; vertex < n; ++vertex) second_cursor[vertex] += xadj[vertex];
    enter_rows(0, split, first_cursor);
    enter_rows(split, n, second_cursor);
  }

 private:
  // Adds to what `count` already holds, so the caller chooses the initial value. The bound relies
  // on `ia[0]` being 1.
  void count_columns(int rows, int* count) const {
    for (int e = 0; e < ia[rows] - 1; ++e) ++count[ja[e] - 1];
  }

  void find_starts() const {
    // Starting from -1 cancels the diagonal that each column counts. A full upper triangle of 3
    // rows leaves 0, 1, 2 above the diagonal, and with 2, 1, 0 behind it the starts become 1, 3,
    // 5, 7.
    std::fill_n(xadj, n + 1, -1);
    count_columns(n, xadj);
    int start = 1;
    for (int row = 0; row < n; ++row) {
      const int above_diagonal = std::exchange(xadj[row], start);
      start += above_diagonal + (ia[row + 1] - ia[row] - 1);
    }
    xadj[n] = start;
  }

  /// Each entry behind the diagonal enters the lists of its row and of its column.
  void enter_rows(int first, int end, int* cursor) const {
    for (int row = first; row < end; ++row) {
      // `ia` counts from 1, so as an index from 0 it already points behind the diagonal, which
      // must come first in its row.
      for (int e = ia[row]; e < ia[row + 1] - 1; ++e) {
        adjncy[cursor[row]++ - 1] = ja[e];
        adjncy[cursor[ja[e] - 1]++ - 1] = row + 1;
      }
    }
  }
};

// `serial` is read only in mode 1, and `work` is used only by the two blocks, which need 2(n + 1)
// ints there.
void ladj_mod(const adjacency_arrays& arrays, int mode, const int* serial, int* work) {
  if (mode != 1) {
    arrays.from_both_triangles();
  } else if (*serial != 0) {
    arrays.from_upper_triangle_in_one_sweep();
  } else {
    arrays.from_upper_triangle_in_two_blocks(work);
  }
}

/// Builds the graph of a context. Its rows are numbered from the first one that it holds.
class pattern_builder {
 public:
  explicit pattern_builder(graph_context& context) : context_(context), rows_(context.row_count) {}

  ~pattern_builder() {
    for (array<int>* const held : {&marker_, &merged_xadj_, &merged_adjncy_}) {
      context_.release(*held);
    }
  }

  // The order matters: the starts need the transposed pattern, and they set `adjncy_length` before
  // `alloc_data` is called. The lists are written only after it succeeds.
  int build(decltype(zeb_kiv_kiv_f_alloc_data) alloc_data) {
    sum_part_ranges();
    transpose();
    find_starts();
    if (const int error = alloc_data(&context_, adjacency_request); error != 0) return error;
    fill_lists();
    if (is_general()) merge_rows_into_lists();
    for (int i = 0; i <= context_.n; ++i) {
      context_.graph_start[i] = context_.xadj[i];
      // A symmetric row regains its diagonal here, so each start moves up by the number of rows
      // before it.
      context_.pattern_start[i] = is_general() ? context_.ia[i] : context_.xadj[i] + i;
    }
    return 0;
  }

 private:
  bool is_general() const { return context_.unsymmetric != 0; }
  int vertex_of(int row) const { return context_.row_first + row; }
  std::span<const int> entries_of(int row) const {
    return index_lists{context_.ia, context_.ja}[row];
  }

  std::span<const int> column_of(int row) const {
    return index_lists{context_.col_start.data(), context_.col_rows.data()}[vertex_of(row)];
  }

  std::span<const int> neighbours_of(int row) const {
    return index_lists{context_.xadj.data(), context_.adjncy.data()}[row];
  }

  // The ranges include both ends: 0 to 4 and 5 to 7 give the offsets 0, 5, 8.
  void sum_part_ranges() const {
    int *const ranges = context_.part_ranges.data(), *const offsets = context_.part_offsets.data();
    ranges[0] = context_.row_first;
    ranges[1] = context_.row_last;
    offsets[0] = 0;
    for (int part = 0; part < context_.part_count; ++part) {
      offsets[part + 1] = offsets[part] + ranges[2 * part + 1] - ranges[2 * part] + 1;
    }
    std::fill_n(context_.part_work.data(), offset{rows_} * context_.part_count, 0);
  }

  void transpose() const {
    const int n = context_.n;
    int *const start = context_.col_start.data(), *const filled = context_.fill_counts.data();
    std::fill_n(start, n + 1, 0);
    std::fill_n(context_.col_rows.data(), context_.entry_count, 0);
    std::fill_n(filled, n, 0);
    // Each count goes one place further on, so that the running sum yields starts: columns 0, 1, 1
    // give 0, 1, 2 and then 0, 1, 3.
    for (int e = context_.ia[0]; e < context_.ia[rows_]; ++e) ++start[context_.ja[e] + 1];
    std::partial_sum(start, start + n + 1, start);
    for (int row = 0; row < rows_; ++row) {
      for (const int column : entries_of(row)) {
        if (column < 0 || column >= n) continue;
        // Rows are visited upward, so every column lists its rows in ascending order, which
        // `merge` needs.
        context_.col_rows[start[column] + filled[column]++] = vertex_of(row);
      }
    }
  }

  /// Of a general pattern only the columns are counted for now.
  void find_starts() const {
    const int* const column_start = &context_.col_start[context_.row_first];
    for (int i = 0; i <= rows_; ++i) {
      // A symmetric row loses two diagonals, one from its column and one from its stored row. A
      // general one loses only the column's, and its starts are shifted to begin at 0.
      const int other = is_general() ? -column_start[0] : context_.ia[i] - i;
      context_.xadj[i] = column_start[i] - i + other;
    }
    context_.adjncy_length = context_.xadj[rows_];
  }

  void fill_lists() const {
    for (int row = 0; row < rows_; ++row) {
      const std::span<const int> column = column_of(row), entries = entries_of(row);
      int* const list = context_.adjncy.data() + context_.xadj[row];
      int* end = std::remove_copy(column.begin(), column.end(), list, vertex_of(row));
      // The stored row begins with its diagonal, which is skipped.
      if (!is_general()) end = std::copy(entries.begin() + 1, entries.end(), end);
      context_.fill_counts[row] = static_cast<int>(end - list);
    }
    context_.fill_counts[rows_] = 0;
  }

  void merge_rows_into_lists() {
    merged_xadj_ = context_.obtain<int>(rows_ + 2);
    count_merged_lists();
    // The extra element keeps the address taken for an empty last row inside the array.
    merged_adjncy_ = context_.obtain<int>(merged_xadj_[rows_] + 1);
    for (int row = 0; row < rows_; ++row) merge(row, &merged_adjncy_[merged_xadj_[row]]);
    // The old arrays pass to the members, and the destructor releases them.
    context_.xadj.swap(merged_xadj_);
    context_.adjncy.swap(merged_adjncy_);
  }

  void count_merged_lists() {
    marker_ = context_.obtain<int>(context_.n + 1);
    marker_.fill(0);
    offset total = merged_xadj_[0] = 0;
    for (int row = 0; row < rows_; ++row) {
      total += std::ssize(neighbours_of(row));
      // Marking with row + 1 makes older marks invalid by themselves, so the array is cleared
      // once. Neighbours 1, 2 and entries 0, 2, 3 of vertex 0 add 2 + 1.
      for (const int vertex : neighbours_of(row)) marker_[vertex] = row + 1;
      for (const int column : entries_of(row)) {
        total += column != vertex_of(row) && marker_[column] != row + 1;
      }
      // Stopping at `INT_MAX` itself leaves room for the one more element that is requested for
      // the lists.
      if (total >= INT_MAX) throw std::bad_alloc();
      merged_xadj_[row + 1] = static_cast<int>(total);
    }
    context_.release(marker_);
  }

  /// Below the diagonal and above it apart, since only the row holds the diagonal.
  void merge(int row, int* out) const {
    const std::span<const int> column = neighbours_of(row), entries = entries_of(row);
    const auto column_middle = std::ranges::lower_bound(column, vertex_of(row));
    const auto diagonal = std::equal_range(entries.begin(), entries.end(), vertex_of(row));
    out = std::set_union(column.begin(), column_middle, entries.begin(), diagonal.first, out);
    std::set_union(column_middle, column.end(), diagonal.second, entries.end(), out);
  }

  graph_context& context_;
  const int rows_;
  array<int> marker_, merged_xadj_, merged_adjncy_;
};

template <auto alloc_data>
int create_pattern_for_metis(zeb_kiv_context* context) {
  return unless_refused(ZEB_KIV_NO_MEMORY, [&] {
    // The builder is a temporary, so its work arrays are released whether `build` returns or
    // throws.
    return pattern_builder(static_cast<graph_context&>(*context))
        .build(lazily_bound<alloc_data>::call);
  });
}

}  // namespace
}  // namespace zeb::direct_solver

ZEB_DEFINE_LONG(ZEB_KIV_LADJ_MOD(zeb_kiv_ladj_mod_vortane),
                zeb::direct_solver::ladj_mod({*n, ia, ja, xadj, adjncy}, *mode, serial, work))
ZEB_DEFINE(zeb_kiv_kiv_create_pattern_for_metis_omp, 1,
           zeb::direct_solver::create_pattern_for_metis<zeb_kiv_kiv_f_alloc_data>)
ZEB_DEFINE(zeb_kiv_sp_kiv_create_pattern_for_metis_omp, 1,
           zeb::direct_solver::create_pattern_for_metis<zeb_kiv_sp_kiv_f_alloc_data>)
