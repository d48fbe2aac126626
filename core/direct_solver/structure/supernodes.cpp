/// The final numbering of the columns, the supernodes and their row lists.
///
/// One worker owns a supernode, so a wide front is cut into pieces, which the workers then factor
/// as a pipeline. The row list of a piece is a tail of that of its front.

#include <numeric>

#include "core/direct_solver/structure/fronts.hpp"
#include "core/parallel.hpp"
#include "zeb_core/direct_solver/tree.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {
namespace {

/// Wider pieces give faster products, and in a very tall front still enough of them.
int automatic_width(double height) { return height < 4096 ? 128 : height < 8192 ? 192 : 256; }

class supernode_builder {
 public:
  supernode_builder(const graph_context& graph, const structure_options& options,
                    const front_forest& forest, const tree_cut& cut, factor_structure& factor)
      : graph_(graph),
        options_(options),
        forest_(forest),
        factor_(factor),
        nodes_(forest.size(), 2 * cut.parts - 1, [&](int f) { return cut.node_of[f]; }),
        children_(forest.children()),
        pieces_(forest.size()) {
    factor.parts = cut.parts;
  }

  /// Front after front; inside one the columns keep their order.
  void number_columns() {
    array<int> next_column(forest_.size());
    int columns = 0;
    for (const int f : nodes_.all()) {
      next_column[f] = columns;
      columns += forest_.fronts[f].columns;
    }
    factor_.perm.resize(columns);
    factor_.iperm.resize(columns);
    for (int old = 0; old < columns; ++old) {
      const int column = next_column[forest_.front_of[old]]++, vertex = graph_.perm[old];
      factor_.perm[column] = vertex + 1;
      factor_.iperm[vertex] = column + 1;
    }
    if (factor_.block_size > 1 || !factor_.row_block_start.empty()) expand_blocks();
  }

  void cut_fronts() {
    factor_.super_start.push_back(1);
    factor_.index_start.push_back(0);
    factor_.column_super.resize(factor_.n);
    array<int> node_start;
    for (int node = 0; node < 2 * factor_.parts - 1; ++node) {
      node_start.push_back(factor_.nsuper + 1);
      for (const int f : nodes_[node]) cut_front(f);
    }
    node_start.push_back(factor_.nsuper + 1);
    factor_.ddist = make_ddist(node_start);
    sum_up(factor_.index_start, 1);
  }

  /// The leaves side by side, then the inner nodes.
  void fill_row_lists() {
    factor_.row_index.resize(factor_.index_start.back() - 1);
    factor_.super_parent.resize(factor_.nsuper);
    const int parts = factor_.parts;
    refusal_relay relay;
    core::run_sections(std::min(parts, options_.threads), [&](int index, int sections) {
      relay.guard([&] { fill_nodes(balanced_share(index, sections, parts)); });
    });
    relay.pass_on();
    if (parts > 1) fill_nodes({parts, parts - 1});
  }

 private:
  void expand_blocks() {
    const array<int>& caller_start = factor_.row_block_start;
    const bool is_variable = !caller_start.empty();
    array<int>& rows = factor_.expanded_perm;
    rows.reserve(factor_.nrows);
    if (is_variable) factor_.vbsr_starts.push_back(1);
    for (const int block : factor_.perm) {
      const int first =
          is_variable ? caller_start[block - 1] : (block - 1) * factor_.block_size + 1;
      const int size = is_variable ? caller_start[block] - first : factor_.block_size;
      for (int row = first; row < first + size; ++row) rows.push_back(row);
      if (is_variable) factor_.vbsr_starts.push_back(static_cast<int>(rows.size()) + 1);
      factor_.largest_block = std::max(factor_.largest_block, size);
    }
  }

  /// The column behind one that no cut may part from it. Columns count from 1 from here on.
  int next_cut_after(int column) const {
    const bool is_paired =
        !options_.partner.empty() && column < factor_.n &&
        options_.partner[factor_.perm[column - 1] - 1] + 1 == factor_.perm[column];
    return column + (is_paired ? 2 : 1);
  }

  /// Where the first of equal pieces of at most `widest` rows ends.
  int end_of_piece(int first, int end, int widest) const {
    const factor_layout layout = factor_.layout();
    const auto rows_before = [&](int column) {
      return layout.first_row_of(column) - layout.first_row_of(first);
    };
    const int rows = rows_before(end);
    if (rows <= widest) return end;
    const int wanted = blocks_for(rows, blocks_for(rows, widest));
    int cut = next_cut_after(first);
    while (cut < end && rows_before(next_cut_after(cut)) <= wanted) cut = next_cut_after(cut);
    return cut;
  }

  void cut_front(int f) {
    const front& whole = forest_.fronts[f];
    const double height = (whole.columns + whole.below) * (double(factor_.nrows) / factor_.n);
    const int widest = options_.panel_width > 0 ? options_.panel_width : automatic_width(height);
    const int end = factor_.super_start.back() + whole.columns;
    pieces_[f].first = factor_.nsuper + 1;
    for (int first = factor_.super_start.back(); first < end; first = factor_.super_start.back()) {
      const int cut = end_of_piece(first, end, widest);
      std::fill_n(&factor_.column_super[first - 1], cut - first, ++factor_.nsuper);
      factor_.super_start.push_back(cut);
      factor_.index_start.push_back(end - first + whole.below);
    }
    pieces_[f].last = factor_.nsuper;
  }

  /// The tail of the list of its last piece.
  std::span<int> rows_below(int f) const {
    const int count = forest_.fronts[f].below;
    return {factor_.row_index.data() + (factor_.index_start[pieces_[f].last] - 1 - count),
            static_cast<std::size_t>(count)};
  }

  /// The rows below a front are those of the matrix in its columns, and those of its children.
  void collect_rows_below(int f, array<int>& seen_by) const {
    const int first = factor_.super_start[pieces_[f].first - 1];
    const int end = factor_.super_start[pieces_[f].last];
    const std::span<int> below = rows_below(f);
    std::size_t found = 0;
    const auto add = [&](int row) {
      if (row >= end && std::exchange(seen_by[row - 1], f) != f) below[found++] = row;
    };
    for (const int child : children_[f]) std::ranges::for_each(rows_below(child), add);
    for (int column = first; column < end && found < below.size(); ++column) {
      const int vertex = factor_.perm[column - 1] - 1;
      for (int e = graph_.xadj[vertex]; e < graph_.xadj[vertex + 1]; ++e) {
        add(factor_.iperm[graph_.adjncy[e]]);
      }
    }
    std::ranges::sort(below);
  }

  void complete_pieces(int f) const {
    const supernode_range pieces = pieces_[f];
    const int end = factor_.super_start[pieces.last];
    const std::span<const int> below = rows_below(f);
    for (int piece = pieces.first; piece <= pieces.last; ++piece) {
      const int first = factor_.super_start[piece - 1];
      int* const list = &factor_.row_index[factor_.index_start[piece - 1] - 1];
      std::iota(list, list + (end - first), first);
      if (piece < pieces.last) std::ranges::copy(below, list + (end - first));
      factor_.super_parent[piece - 1] = piece + 1;
    }
    factor_.super_parent[pieces.last - 1] = below.empty() ? 0 : factor_.column_super[below[0] - 1];
  }

  void fill_nodes(share nodes) const {
    array<int> seen_by(factor_.n, -1);
    for (int node = nodes.first; node < nodes.end(); ++node) {
      for (const int f : nodes_[node]) {
        collect_rows_below(f, seen_by);
        complete_pieces(f);
      }
    }
  }

  const graph_context& graph_;
  const structure_options& options_;
  const front_forest& forest_;
  factor_structure& factor_;
  buckets nodes_, children_;       ///< The fronts of each node, and below each front.
  array<supernode_range> pieces_;  ///< Of each front.
};

}  // namespace

void lay_out_supernodes(const graph_context& graph, const structure_options& options,
                        const front_forest& forest, const tree_cut& cut, factor_structure& factor) {
  supernode_builder builder(graph, options, forest, cut, factor);
  builder.number_columns();
  builder.cut_fronts();
  builder.fill_row_lists();
}

}  // namespace zeb::direct_solver
