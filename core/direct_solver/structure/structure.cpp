/// The steps of the symbolic factorization in their order, and the places of the factor's values.

#include "core/direct_solver/structure/fronts.hpp"

namespace zeb::direct_solver {
namespace {

/// Where each column starts, from 1, if it holds size_of(its supernode, column) values.
template <class SizeOf>
array<offset> column_starts(const factor_structure& factor, SizeOf size_of) {
  array<offset> start(factor.n + 1);
  for (int column = 1; column <= factor.n; ++column) {
    // Sizes go in at index column, so after sum_up column c starts at start[c - 1], and start[n]
    // is one past the last value: sizes 3, 3, 2 give 1, 4, 7, 9.
    start[column] = size_of(factor.column_super[column - 1], column);
  }
  sum_up(start, 1);
  return start;
}

/// The panel row of every entry of the row lists, and the starts in values.
void place_variable_blocks(bool has_u, factor_structure& factor) {
  const factor_layout layout = factor.layout();
  factor.vbsr_row_offset.resize(factor.row_index.size());
  array<int> height(factor.nsuper, 0);
  for (int s = 0; s < factor.nsuper; ++s) {
    for (int e = factor.index_start[s] - 1; e < factor.index_start[s + 1] - 1; ++e) {
      // The scalar rows above this block in its panel: blocks of 2, 3 and 1 rows get 0, 2 and 5,
      // and height[s] ends as 6.
      factor.vbsr_row_offset[e] = height[s];
      height[s] += layout.rows_in(factor.row_index[e]);
    }
  }
  factor.vbsr_xlnz = column_starts(
      factor, [&](int s, int column) { return offset{height[s - 1]} * layout.rows_in(column); });
  if (!has_u) return;
  // The layout is taken anew, since the one at the top dates from before vbsr_row_offset and
  // vbsr_xlnz were filled.
  factor.vbsr_xunz = column_starts(factor, [&, placed = factor.layout()](int s, int column) {
    return offset{placed.shape_of(s).below()} * layout.rows_in(column);
  });
}

/// 1 + 4 + ... + count^2.
double sum_of_squares(double count) { return count * (count + 1) * (2 * count + 1) / 6; }

void measure(int type, bool factors_marked, factor_structure& factor) {
  const factor_layout layout = factor.layout();
  double operations = 0;
  for (int s = 1; s <= factor.nsuper; ++s) {
    const supernode_shape shape = layout.shape_of(s);
    factor.tallest_panel = std::max(factor.tallest_panel, shape.height);
    factor.widest_panel = std::max(factor.widest_panel, shape.width);
    factor.longest_list = std::max(factor.longest_list, shape.list_length);
    factor.largest_panel = std::max(factor.largest_panel, shape.l_size());
    // In a symmetric factor the part of the panel above its diagonal is not counted as entries;
    // for width 4 that is 6 fewer.
    const offset above_diagonal = offset{shape.width} * (shape.width - 1) / 2;
    factor.factor_entries +=
        shape.l_size() + (is_unsymmetric(type) ? shape.u_size() : -above_diagonal);
    // A Schur complement left as it is adds no operations, though its entries and panel sizes
    // still count.
    const bool is_factored = factors_marked || s < factor.first_marked_supernode();
    if (is_factored) operations += operations_of(shape, type);
  }
  // Capped while still a double, because converting a value that the integer cannot hold is
  // undefined.
  factor.operations = static_cast<offset>(std::min(operations, 0x1p62));
}

void place_values(int type, factor_structure& factor) {
  const auto length_of = [&](int s) { return factor.index_start[s] - factor.index_start[s - 1]; };
  factor.value_start = column_starts(factor, [&](int s, int) { return length_of(s); });
  if (is_unsymmetric(type)) {
    factor.u_value_start = column_starts(factor, [&](int s, int) {
      // The supernode's own columns are held in L alone: a list of 10 with 4 own columns gives
      // each column 10 places in L and 6 in U.
      return length_of(s) - (factor.super_start[s] - factor.super_start[s - 1]);
    });
  }
  if (factor.has_variable_blocks()) place_variable_blocks(is_unsymmetric(type), factor);
}

}  // namespace

double operations_of(const supernode_shape& shape, int type) {
  const int weight = (is_unsymmetric(type) ? 2 : 1) * (is_complex_type(type) ? 4 : 1);
  // Each column adds the square of the rows still left, itself included. Height 5 with 3 below
  // gives 55 - 14 = 41, which is 25 + 16; a complex unsymmetric type multiplies that by 8.
  return weight * (sum_of_squares(shape.height) - sum_of_squares(shape.below()));
}

void build_structure(const graph_context& graph, const structure_options& options,
                     factor_structure& factor) {
  factor.ns = options.marked;
  const front_forest forest = find_fronts(graph, options, double(factor.nrows) / factor.n);
  const tree_cut cut = cut_tree(forest, options.parts, options.most_blocks_in_leaf);
  lay_out_supernodes(graph, options, forest, cut, factor);
  place_values(options.type, factor);
  measure(options.type, options.factors_marked, factor);
  plan_updates(factor);
}

}  // namespace zeb::direct_solver
