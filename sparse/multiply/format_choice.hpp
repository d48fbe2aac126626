/// In which storage a general CSR matrix is best multiplied by a vector.
#pragma once

#include <cstdint>

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

enum class mv_format { csr, esb, dia };

/// What the choice measures of a matrix.
struct format_statistics {
  std::int64_t rows, nnz;
  std::int64_t esb_entries;     ///< With their padding.
  std::int64_t diagonals;       ///< Summed over the blocks of DIA.
  std::int64_t padded_entries;  ///< The work of CSR: rows rounded up to vectors, and one more each.
};

/// Decides by the bytes that each form would take.
mv_format format_for(const format_statistics& matrix, int value_bytes);

/// The same for the record of this operation, which is in three arrays. It cannot fail: without
/// that record or the memory to measure it, the answer is CSR.
mv_format choose_mv_format(sparse_matrix_handle& a, int operation, int value_bytes) noexcept;

}  // namespace zeb::sparse
