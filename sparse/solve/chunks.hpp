/// The last pass of an analysis: the copy of the matrix in slices.
#pragma once

#include "zeb_core/sparse/analysis.hpp"

namespace zeb::sparse {

/// Cuts the blocks into chunks, measures their slices and fills them. Throws when memory is
/// refused.
template <class T>
void trsv_chunks(const sparse_storage_record& matrix, sparse_trsv_analysis& analysis);

}  // namespace zeb::sparse
