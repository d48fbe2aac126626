/// R is the Cholesky factor of A'A. So the columns are ordered on the graph of that product, and
/// its elimination tree and counts are those of R.

#include "sparse/qr/reorder.hpp"

#include <algorithm>
#include <numeric>
#include <span>

#include "sparse/qr/symbolic.hpp"
#include "zeb/direct_solver/ordering.h"

namespace zeb::sparse::qr {
namespace {

/// Columns with one entry are the first vertices of the graph, and longer ones follow. Empty
/// columns get the last numbers, which are no vertices.
int* vertex_of_column(const sparse_qr_context& c) { return c.scratch.data() + c.cols; }
int* column_of_vertex(const sparse_qr_context& c) { return vertex_of_column(c) + c.cols + 1; }

/// Of each row, once the columns have their names back.
int* leading_position(const sparse_qr_context& c) { return column_of_vertex(c); }

template <class Body>
void for_each_entry(const sparse_qr_context& c, Body body) {
  const row_pattern a = c.pattern();
  for (int row = 0; row < c.rows; ++row) {
    for (int e = a.begin(row); e < a.end(row); ++e) body(row, a.column(e));
  }
}

/// Lists the rows of each column in `entry_order`, and numbers the vertices.
void count_columns(sparse_qr_context& c) {
  int* const starts = c.csc_col_ptr.data();
  int* const lengths = c.scratch.data();
  c.csc_col_ptr.fill(0);
  std::fill_n(lengths, c.cols, 0);
  for_each_entry(c, [&](int, int column) { ++starts[column + 1]; });
  std::partial_sum(starts, c.csc_col_ptr.end(), starts);
  for_each_entry(
      c, [&](int row, int column) { c.entry_order[starts[column] + lengths[column]++] = row; });

  c.singleton_cols = static_cast<int>(std::count(lengths, lengths + c.cols, 1));
  c.empty_cols = static_cast<int>(std::count(lengths, lengths + c.cols, 0));
  int next_by_length[] = {c.live_cols(), 0, c.singleton_cols};
  for (int column = 0; column < c.cols; ++column) {
    const int vertex = next_by_length[std::min(lengths[column], 2)]++;
    vertex_of_column(c)[column] = vertex;
    column_of_vertex(c)[vertex] = column;
  }
}

/// The vertices of each row of A, listed up to the one whose turn it is. So each pair meets once.
class row_meetings {
 public:
  explicit row_meetings(const sparse_qr_context& c)
      : c_(c),
        starts_(work_array<int>(c.rows)),
        ends_(work_array<int>(c.rows)),
        members_(work_array<int>(c.nnz)),
        met_by_(zeroed_array<int>(c.cols)),
        met_(work_array<int>(c.cols)) {
    const row_pattern a = c.pattern();
    for (int row = 0, next = 0; row < c.rows; ++row) {
      starts_[row] = ends_[row] = next;
      next += a.length(row);
    }
  }

  /// The earlier vertices that share a row with this one. The vertices must have their turns in
  /// order.
  std::span<const int> take_turn(int vertex) const {
    const int column = column_of_vertex(c_)[vertex], mark = vertex + 1;
    std::size_t count = 0;
    met_by_[vertex] = mark;
    for (int k = c_.csc_col_ptr[column]; k < c_.csc_col_ptr[column + 1]; ++k) {
      const int row = c_.entry_order[k], end = ends_[row]++;
      for (int i = starts_[row]; i < end; ++i) {
        // Without a branch, which would often be mispredicted.
        const int other = met_[count] = members_[i];
        count += std::exchange(met_by_[other], mark) != mark;
      }
      members_[end] = vertex;
    }
    return {met_.data(), count};
  }

 private:
  const sparse_qr_context& c_;
  const array<int> starts_, ends_, members_, met_by_, met_;
};

/// The graph of A'A, with sorted lists. False as soon as it has more entries than an int counts.
bool build_column_graph(sparse_qr_context& c) {
  const int vertices = c.live_cols();
  int* const starts = c.graph_xadj.data();
  const array<int> next = work_array<int>(vertices);
  const row_meetings counted(c);
  std::int64_t entries = 0;
  starts[0] = 0;
  for (int vertex = 0; vertex < vertices; ++vertex) {
    const std::span<const int> earlier = counted.take_turn(vertex);
    starts[vertex + 1] = next[vertex] = static_cast<int>(earlier.size());
    for (const int other : earlier) ++starts[other + 1];
    entries += 2 * std::ssize(earlier);
    if (!fits_int(entries)) return false;
  }
  std::partial_sum(starts, starts + vertices + 1, starts);
  c.adjacency_size = starts[vertices];
  alloc_stage(c, qr_stage::graph);

  // A list begins with room for the earlier neighbours. The later ones enter behind it, in order.
  // Then each vertex enters the lists of its own later ones, in order too.
  for (int vertex = 0; vertex < vertices; ++vertex) next[vertex] += starts[vertex];
  const row_meetings listed(c);
  for (int vertex = 0; vertex < vertices; ++vertex) {
    for (const int other : listed.take_turn(vertex)) c.graph_adjncy[next[other]++] = vertex;
  }
  std::copy_n(starts, vertices, next.data());
  for (int vertex = 0; vertex < vertices; ++vertex) {
    for (int k = next[vertex]; k < starts[vertex + 1]; ++k) {
      c.graph_adjncy[next[c.graph_adjncy[k]]++] = vertex;
    }
  }
  return true;
}

void name_columns(sparse_qr_context& c) {
  for (int k = 0; k < c.live_cols(); ++k) {
    c.col_perm[k] = column_of_vertex(c)[c.col_perm[k]];
    c.col_iperm[c.col_perm[k]] = k;
  }
}

/// A counting sort by leading position; an empty row has the one behind the last.
void order_rows(sparse_qr_context& c) {
  const int live = c.live_cols();
  int* const leading = leading_position(c);
  std::fill_n(leading, c.rows, live);
  for_each_entry(
      c, [&](int row, int column) { leading[row] = std::min(leading[row], c.col_iperm[column]); });

  int* const next = c.scratch.data() + live;
  std::fill_n(next, live + 1, 0);
  for (int row = 0; row < c.rows; ++row) ++next[leading[row]];
  c.empty_rows = next[live];
  std::exclusive_scan(next, next + live + 1, c.lead_row_ptr.data(), 0);
  std::copy_n(c.lead_row_ptr.data(), live + 1, next);
  for (int row = 0; row < c.rows; ++row) c.row_order[next[leading[row]]++] = row;
}

/// The elimination tree, and the entries in the rows of R. Column k has its entries on the paths
/// from the earlier neighbours of k up to k, which is the parent of whatever had none. The first
/// column of each row of A stands for the row's others: its elimination makes them neighbours.
void build_elimination_tree(sparse_qr_context& c) {
  const int* const leading = leading_position(c);
  int *const count = c.front_col_ptr.data() + 1, *const mark = c.scratch.data();
  c.front_col_ptr[0] = 0;
  for (int k = 0; k < c.live_cols(); ++k) {
    c.front_parent[k] = -1;
    count[k] = 1;
    mark[k] = k;
    const int column = c.col_perm[k];
    for (int e = c.csc_col_ptr[column]; e < c.csc_col_ptr[column + 1]; ++e) {
      for (int j = leading[c.entry_order[e]]; mark[j] != k; j = c.front_parent[j]) {
        if (c.front_parent[j] < 0) c.front_parent[j] = k;
        ++count[j];
        mark[j] = k;
      }
    }
  }
}

bool order_columns(sparse_qr_context& c, vertex_ordering order) {
  if (c.live_cols() > 0 && !order(c)) return false;
  name_columns(c);
  order_rows(c);
  build_elimination_tree(c);
  c.graph_xadj.reset();
  c.graph_adjncy.reset();
  return true;
}

bool analyse(sparse_qr_context& c, vertex_ordering order) {
  count_columns(c);
  if (!build_column_graph(c) || !order_columns(c, order) || !find_fronts(c)) return false;
  front_columns(c);
  symbolic(c);
  return true;
}

/// A matrix without entries needs no arrays.
bool has_arrays(const sparse_storage_record& record) {
  return record.nnz == 0 ||
         (record.values && record.col_indx && record.rows_start && record.rows_end);
}

}  // namespace

bool nested_dissection(sparse_qr_context& c) {
  const int vertices = c.live_cols();
  int largest_degree = 1;
  for (int vertex = 0; vertex < vertices; ++vertex) {
    largest_degree = std::max(largest_degree, c.graph_xadj[vertex + 1] - c.graph_xadj[vertex]);
  }
  // The second set are the defaults too, but vertices of 20 times the mean degree come last.
  constexpr int defaults[ZEB_KIV_ORDERING_OPTION_COUNT] = {};
  constexpr int pruning[ZEB_KIV_ORDERING_OPTION_COUNT] = {1, 3, 1, 2, 0, 1, 200, 1};
  const int* const options = largest_degree >= vertices / 8 ? pruning : defaults;

  const int numbering = 0, spare = 1;
  int tree[64] = {}, parts = 4, error = 0;
  zeb_kiv_metis_nodend_vortane_vyn(&vertices, c.graph_xadj.data(), c.graph_adjncy.data(),
                                   &numbering, options, c.col_perm.data(), c.col_iperm.data(),
                                   &spare, tree, &parts, &error);
  return error == 0;
}

int reorder(sparse_matrix_handle* a, sparse_matrix_descr descr, vertex_ordering order) {
  if (a == nullptr) return status::null_argument;
  if (descr.type != matrix_type::general) return status::unsupported;
  const bool is_double = a->value_type == value_type_of<double>;
  if (!is_double && a->value_type != value_type_of<float>) return status::failed;
  if (a->format != sparse_format::csr) return status::unsupported;
  if (ensure_record(a->qr_context) == nullptr) return status::no_memory;
  if (!a->own_record || !has_arrays(*a->own_record)) return status::failed;
  if (a->rows < a->cols) return status::invalid;

  sparse_qr_context& c = *a->qr_context;
  clear_arrays(c);
  c.rows = a->rows;
  c.cols = a->cols;
  c.nnz = a->own_record->nnz;
  c.value_size = is_double ? sizeof(double) : sizeof(float);
  borrow_pattern(c, *a->own_record);
  return unless_refused(status::no_memory, [&] {
    alloc_stage(c, qr_stage::pattern);
    c.analysed = unless_refused(false, [&] { return analyse(c, order); });
    return c.analysed ? status::ok : status::failed;
  });
}

}  // namespace zeb::sparse::qr
