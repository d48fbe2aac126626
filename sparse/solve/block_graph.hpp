/// The schedule of an analysis: blocks, their dependencies, and levels. Each step throws when it is
/// refused memory.
#pragma once

#include "zeb_core/sparse/analysis.hpp"

namespace zeb::sparse {

/// Cuts the rows into blocks, links each block to the later ones that its entries right of the
/// diagonal name, and assigns the levels. On one thread all rows form one block.
void block_graph(const sparse_storage_record& matrix, sparse_trsv_analysis& analysis);

/// The last step of that: groups linked blocks into levels and sorts them by level.
void assign_levels(sparse_trsv_analysis& analysis);

/// Leaves of the links from a level to a block outside it only that of the level's last block.
void prune_links(sparse_trsv_analysis& analysis);

}  // namespace zeb::sparse
