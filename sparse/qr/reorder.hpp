/// The first half of the analysis: the order of the columns, and what follows for R and the rows.
#pragma once

#include "sparse/qr/context.hpp"

namespace zeb::sparse::qr {

/// Fills `col_perm` and `col_iperm` for the vertices of the column graph; false if it cannot.
using vertex_ordering = bool (*)(sparse_qr_context&);

bool nested_dissection(sparse_qr_context& context);

/// The whole analysis behind zeb_sparse_qr_reorder_i4, and its status.
int reorder(sparse_matrix_handle* a, sparse_matrix_descr descr,
            vertex_ordering order = nested_dissection);

}  // namespace zeb::sparse::qr
