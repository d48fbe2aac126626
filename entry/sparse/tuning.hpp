/// The inspectors of trsv and symgs on CSR as optimize calls them: with the layout and the number
/// of threads under which the calls will be fastest.
#pragma once

#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {

int inspect_trsv_tuned(sparse_matrix_handle& a, sparse_hint_record& hint);
int inspect_symgs_tuned(sparse_matrix_handle& a, sparse_hint_record& hint);

}  // namespace zeb::sparse
