/// The full square matrix that one stored triangle stands for.
#pragma once

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

/// Fills `destination` with the triangle of the square `source` that `descr.fill` names, its mirror
/// image (conjugated if asked), and one diagonal entry in every row. The source may be unsorted and
/// in four arrays, and must have values; its other triangle is not read.
///
/// The result is zero-based, in the source's blocks, the same on any number of threads, and sorted
/// if the source is. A row lists its lower entries, its diagonal entry, then its upper entries. The
/// diagonal entry is the sum of those that are stored; in a block only the named triangle of that
/// sum counts and is mirrored, and for a unit diagonal the elements of the main diagonal are 1.
///
/// The destination's execution record gets `diag_pos`, and borrows the source's diagonal values and
/// factors. Returns 0, or 1 for a null record, the fill mode `full`, a source without an execution
/// record, refused memory, or more entries than an int counts.
template <class T>
int tri_struct(const sparse_storage_record* source, sparse_storage_record* destination,
               sparse_matrix_descr descr, bool conjugated) noexcept;

}  // namespace zeb::sparse
