/*
 * Counts which entries of the Schur complement each trailing supernode holds, before any values
 * are there, so that `gather` can later write them straight to their CSR places without a search.
 */
#include "direct_solver/factorization/schur.hpp"

#include <numeric>

#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {

sparse_schur::sparse_schur(schur_block block, const factor_layout& layout, supernode_range trailing,
                           int* row_starts)
    : block_(block), first_supernode_(trailing.first), row_starts_(row_starts) {
  std::fill_n(row_starts, block.order + 1, 0);
  schur_snapshot_ = array<int>(elements(block.order, trailing.last - trailing.first + 3), 0);
  int* const counts = row_starts + 1;
  for (int supernode = trailing.first; supernode <= trailing.last; ++supernode) {
    block.for_each_entry(layout.shape_of(supernode), layout.rows_of(supernode),
                         [&](int row, int, bool, offset) { ++counts[row]; });
    // Taken before the sums below, so it holds counts within a row and not places in the whole
    // array.
    std::copy_n(counts, block.order, entries_before(supernode + 1));
  }
  std::partial_sum(counts, counts + block.order, counts);
}

}  // namespace zeb::direct_solver
