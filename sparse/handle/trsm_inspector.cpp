/// The inspector of triangular solves with several right-hand sides on a BSR matrix.

#include "sparse/handle/diagonal.hpp"
#include "sparse/handle/sort.hpp"
#include "sparse/handle/transpose.hpp"
#include "sparse/solve/executors.hpp"

namespace zeb::sparse {
namespace {

/// Products add up a diagonal block that is stored twice, and only the first would be factored.
bool would_lose_a_block(const sparse_storage_record& a, sparse_matrix_descr descr) {
  return descr.type == matrix_type::block_diagonal && descr.diag == diag_type::non_unit &&
         has_repeated_diagonal(a);
}

template <class T>
int optimize_bsr_trsm(sparse_matrix_handle& a, sparse_hint_record& hint) {
  // For the remaining operations nothing is prepared here beyond sorted rows.
  if (hint.operation != op::plain && hint.operation != op::transposed) return ensure_sorted(a);
  if (!has_record(a)) return status::failed;
  if (a.format != sparse_format::bsr && a.format != sparse_format::csr) return status::unsupported;

  // The transposed record has to exist before record_for is asked for it; from then on all
  // preparation applies to that record and not to the original.
  if (hint.operation == op::transposed) {
    if (const int error = transpose_matrix(a, op::transposed)) return error;
  }
  sparse_storage_record& record = *record_for(a, hint.operation);
  // This comes before diag_prepare and the choice of an executor, so on refusal the hint keeps the
  // executor it had.
  if (would_lose_a_block(record, hint.descr)) return status::unsupported;
  if (ensure_record(record.exec_record) == nullptr) return status::failed;
  if (const int error = diag_prepare<T>(record, hint.descr)) return error;
  // Other matrix types and row-major layouts also end in `ok`, with the diagonal prepared but the
  // hint's executor unchanged.
  if (hint.descr.type == matrix_type::block_diagonal && hint.layout != dense_layout::row_major) {
    hint.executor = solve_executors<T>::bsr_ntd_trsm_exec;
  }
  return status::ok;
}

}  // namespace
}  // namespace zeb::sparse

int zeb_sparse_optimize_bsr_trsm_i4(sparse_matrix_handle* a, sparse_hint_record* hint,
                                    int) noexcept {
  using namespace zeb::sparse;
  // Both pointers are tested first, because the dispatch already reads the value type from the
  // handle.
  if (a == nullptr || hint == nullptr) return status::null_argument;
  return dispatch(a->value_type, [&]<class T>(T) { return optimize_bsr_trsm<T>(*a, *hint); });
}
