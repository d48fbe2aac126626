/*
 * Carries out one part's share of a phase over a range of supernodes. The forward sweep takes them
 * in rising order and the backward sweep in falling order, as the substitutions depend on one
 * another. In a tree, a part first collects what the leaves below it have left for its rows, then
 * puts its own updates to rows past its range into the slice of its first leaf, where a higher
 * level finds them. In the plain schedule there is no such detour.
 */
#include "direct_solver/threaded_solve/sweep.hpp"

#include <algorithm>

#include "direct_solver/threaded_solve/steps.hpp"
#include "zeb_core/define.hpp"

namespace zeb::direct_solver {
namespace {

/// The place in row_index, from 1, of a supernode's first block row from `end_block` on; or 0.
template <class T>
int split_entry(const factor_layout& layout, const supernode_view<T>& s, int end_block) {
  const int* const end = s.rows + s.list_length;
  // The row list ascends, so its last entry tells whether any row reaches end_block. With rows 7,
  // 9, 12 at offsets 20 to 22 and end_block 9, the search stops at offset 21 and 22 is returned.
  if (end[-1] < end_block) return 0;
  return static_cast<int>(std::lower_bound(s.rows_below(), end, end_block) - layout.row_index) + 1;
}

}  // namespace

template <class T>
supernode_range sssslv_sweep<T>::range_of(int level, int part, int widening_kind) const {
  if (tree != nullptr) return tree->node(level, part);
  return partial_kind == widening_kind ? supernode_range{1, record.nsuper} : record.range;
}

template <class T>
void sssslv_sweep<T>::forward(int level, int part) const {
  const supernode_range range = range_of(level, part, 3);
  if (range.empty()) return;
  const factor_layout& layout = record.factor.layout;
  const share own = rows_of(layout, range), leaves = leaves_below(level, part);
  // The sums must be in x before the first substitution reads these rows. Level 0 has nothing
  // below it to collect.
  if (level > 0) work2.collect(leaves, own, x.from_row(own.first));

  const bool is_split = tree != nullptr;
  const rows_beyond<T> beyond = is_split ? work2.beyond(leaves.first, own.end()) : rows_beyond<T>{};
  const solve_kind kind = steps_of(record.kind);
  for (int number = range.first; number <= range.last; ++number) {
    const supernode_view<T> s = record.factor.supernode(number);
    forward_step(kind, layout, s, x, slice_of(part), beyond);
    // Supernodes count from 1 but super_start is indexed from 0, so entry range.last is the first
    // block row after this part.
    record.supernode_marks[number - 1] =
        is_split ? split_entry(layout, s, layout.super_start[range.last]) : 0;
  }
}

template <class T>
void sssslv_sweep<T>::diagonal() const {
  // This phase is not divided into parts, and a partial kind does not widen it.
  const supernode_range range = record.range;
  const solve_kind kind = steps_of(record.kind);
  for (int number = range.first; number <= range.last; ++number) {
    fetch_diagonal_ahead(record.factor, number, range.last);
    diagonal_step(kind, record.factor.supernode(number), x);
  }
}

template <class T>
void sssslv_sweep<T>::backward(int level, int part) const {
  const supernode_range range = range_of(level, part, 2);
  const solve_kind kind = steps_of(record.kind);
  for (int number = range.last; number >= range.first; --number) {
    backward_step(kind, record.factor.layout, record.factor.supernode(number), x, slice_of(part));
  }
}

#define ZEB_INSTANTIATE(p, T, R) template struct sssslv_sweep<T>;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
