/// The cut of the fronts into a binary tree. Work is measured in values of the factor: those who
/// follow the cut are the solves, which read each value twice, and the panel store.

#include "core/direct_solver/structure/fronts.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::direct_solver {
namespace {

offset values_of(const front& each) { return offset{each.columns} * (each.columns + each.below); }

class cutter {
 public:
  /// The heavier of two groups may have so many percent of their work; 55 at least.
  cutter(const front_forest& forest, int largest_share)
      : forest_(forest),
        largest_share_(largest_share),
        children_(forest.children()),
        subtree_work_(forest.size(), 0) {
    for (int f = 0; f < forest.size(); ++f) {
      subtree_work_[f] += values_of(forest.fronts[f]);
      if (parent_of(f) >= 0) subtree_work_[parent_of(f)] += subtree_work_[f];
    }
  }

  tree_cut cut_into(int parts) {
    cut_ = {parts, array<int>(forest_.size(), undecided)};
    heaviest_leaf_ = 0;
    const int unmarked = forest_.size() - forest_.has_marked, top = tree_levels_of(parts) - 1;
    if (forest_.has_marked) cut_.node_of.back() = node_number(parts, 0, top);

    array<int> roots;
    for (int f = 0; f < unmarked; ++f) {
      if (parent_of(f) < 0 || parent_of(f) == unmarked) roots.push_back(f);
    }
    divide(std::move(roots), 0, top);
    for (int f = unmarked - 1; f >= 0; --f) {
      if (cut_.node_of[f] == undecided) cut_.node_of[f] = cut_.node_of[parent_of(f)];
    }
    return std::move(cut_);
  }

  offset heaviest_leaf() const { return heaviest_leaf_; }

 private:
  static constexpr int undecided = -1;

  int parent_of(int f) const { return forest_.fronts[f].parent; }

  offset work_of(const array<int>& roots) const {
    offset work = 0;
    for (const int root : roots) work += subtree_work_[root];
    return work;
  }

  auto lighter() const {
    return [this](int f, int g) {
      return std::pair(subtree_work_[f], f) < std::pair(subtree_work_[g], g);
    };
  }

  /// Whether dealing the subtrees of a heap, heaviest first, to the lighter of two groups leaves
  /// each within its share. Only subtrees above a tenth of all the work can spoil that.
  bool can_be_halved(array<int>& heap, offset work) const {
    offset group[2] = {0, 0};
    int* end = heap.end();
    for (; end != heap.begin() && 10 * subtree_work_[heap[0]] > work; --end) {
      group[group[1] < group[0]] += subtree_work_[heap[0]];
      std::pop_heap(heap.begin(), end, lighter());
    }
    while (end != heap.end()) std::push_heap(heap.begin(), ++end, lighter());
    return 100 * std::max(group[0], group[1]) <= largest_share_ * work;
  }

  /// Moves the heaviest root into the node until the subtrees that remain can be halved.
  void fill_inner_node(array<int>& roots, int node) {
    std::ranges::make_heap(roots, lighter());
    for (offset work = work_of(roots); !can_be_halved(roots, work);) {
      const int heaviest = roots[0];
      std::ranges::pop_heap(roots, lighter());
      roots.pop_back();
      cut_.node_of[heaviest] = node;
      work -= values_of(forest_.fronts[heaviest]);
      for (const int child : children_[heaviest]) {
        roots.push_back(child);
        std::ranges::push_heap(roots, lighter());
      }
    }
  }

  /// Spreads some subtrees over the node of this level above `first_leaf` and the nodes below it.
  void divide(array<int> roots, int first_leaf, int level) {
    if (level == 0) {
      for (const int root : roots) cut_.node_of[root] = first_leaf;
      heaviest_leaf_ = std::max(heaviest_leaf_, work_of(roots));
      return;
    }
    fill_inner_node(roots, node_number(cut_.parts, first_leaf, level));

    std::ranges::sort(roots, lighter());
    array<int> group[2];
    offset work[2] = {0, 0};
    for (; !roots.empty(); roots.pop_back()) {
      const int side = work[1] < work[0];
      group[side].push_back(roots.back());
      work[side] += subtree_work_[roots.back()];
    }
    divide(std::move(group[0]), first_leaf, level - 1);
    divide(std::move(group[1]), first_leaf + (1 << (level - 1)), level - 1);
  }

  const front_forest& forest_;
  int largest_share_;
  buckets children_;
  array<offset> subtree_work_;
  tree_cut cut_ = {};
  offset heaviest_leaf_ = 0;
};

}  // namespace

tree_cut cut_tree(const front_forest& forest, int parts, offset most_in_leaf) {
  // The panel store is serial: it needs nodes that fit its buffer, and no balance between them.
  cutter cuts(forest, most_in_leaf == 0 ? 55 : 75);
  for (;; parts *= 2) {
    tree_cut cut = cuts.cut_into(parts);
    const bool fits = most_in_leaf == 0 || cuts.heaviest_leaf() <= most_in_leaf;
    if (fits || parts == most_tree_parts) return cut;
  }
}

}  // namespace zeb::direct_solver
