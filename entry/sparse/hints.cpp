/// The hints on a handle, and the optimize stage that takes each to its inspector.

#include "entry/sparse/tuning.hpp"
#include "zeb/sparse.h"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/qr.hpp"
#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse {
namespace {

using inspector = int (*)(sparse_matrix_handle& a, sparse_hint_record& hint);

/// An exported inspector; most of them have a third argument that nobody reads.
template <auto entry>
int exported(sparse_matrix_handle& a, sparse_hint_record& hint) {
  if constexpr (requires { entry(&a, &hint); }) {
    return entry(&a, &hint);
  } else {
    return entry(&a, &hint, 0);
  }
}

struct inspector_row {
  hint_list list;
  sparse_format format;
  inspector inspect;
};

/// A hint that has no row here is left to the default path of its call.
constexpr inspector_row inspectors[] = {
    {hint_list::trsv, sparse_format::csr, inspect_trsv_tuned},
    {hint_list::trsv, sparse_format::bsr, exported<zeb_sparse_optimize_bsr_trsv_i4>},
    {hint_list::symgs, sparse_format::csr, inspect_symgs_tuned},
    {hint_list::mv, sparse_format::csr, exported<zeb_sparse_optimize_csr_mv_i4>},
    {hint_list::mv, sparse_format::bsr, exported<zeb_sparse_optimize_bsr_mv_i4>},
    {hint_list::dotmv, sparse_format::csr, exported<zeb_sparse_optimize_csr_dotmv_i4>},
    {hint_list::mm, sparse_format::csr, exported<zeb_sparse_optimize_csr_mm_i4>},
    {hint_list::mm, sparse_format::bsr, exported<zeb_sparse_optimize_bsr_mm_i4>},
    {hint_list::trsm, sparse_format::bsr, exported<zeb_sparse_optimize_bsr_trsm_i4>},
};

/// The solves come first: they may sort the rows, which the forms of the products then inherit.
constexpr hint_list lists_in_order[] = {hint_list::trsv, hint_list::trsm,  hint_list::symgs,
                                        hint_list::mv,   hint_list::dotmv, hint_list::mm};

inspector inspector_for(hint_list list, sparse_format format) {
  for (const inspector_row& row : inspectors) {
    if (row.list == list && row.format == format) return row.inspect;
  }
  return nullptr;
}

/// The inspectors of the products read the transposed copy, but never build it.
bool expects_transposed_copy(hint_list list, sparse_format format, const sparse_hint_record& hint) {
  if (hint.operation == op::plain) return false;
  const int type = hint.descr.type;
  if (type == matrix_type::general)
    return list == hint_list::mv || list == hint_list::dotmv || list == hint_list::mm;
  return list == hint_list::mv && format == sparse_format::bsr &&
         (type == matrix_type::triangular || type == matrix_type::block_triangular);
}

/// Whether an inspector has only declined, so that the default path serves.
bool has_declined(hint_list list, int result) {
  const bool may_refuse_tiny_matrix = list == hint_list::mv || list == hint_list::dotmv;
  return result == status::unsupported || (result == status::failed && may_refuse_tiny_matrix);
}

int take_hint(sparse_matrix_handle& a, hint_list list, sparse_hint_record& hint) {
  // Inspectors refuse or misread a record in four arrays; its copy has three.
  if (!a.own_record->three_array) {
    if (const int error = zeb_sparse_copy_sparse_matrix_i4(&a)) return error;
  }

  const inspector inspect = inspector_for(list, a.format);
  if (inspect == nullptr) return status::ok;
  if (expects_transposed_copy(list, a.format, hint)) {
    if (const int error = zeb_sparse_transposeMatrix_i4(&a, hint.operation)) return error;
  }
  const int result = inspect(a, hint);
  return has_declined(list, result) ? status::ok : result;
}

int optimize(sparse_matrix_handle& a) {
  if (a.format != sparse_format::csr && a.format != sparse_format::bsr) return status::ok;
  if (!a.own_record) return status::failed;

  int first_failure = status::ok;
  for (const hint_list list : lists_in_order) {
    for (auto* hint = hints_of(a, list).get(); hint != nullptr; hint = hint->next.get()) {
      if (!hint->pending) continue;
      const int result = take_hint(a, list, *hint);
      // The inspectors of the solves answer most refusals of memory with `failed`.
      hint->pending = result == status::no_memory || result == status::failed;
      if (first_failure == status::ok) first_failure = result;
    }
  }
  return first_failure;
}

/// Renews the record of an earlier hint for the same calls, or adds one at the end of the list.
int set_hint(sparse_matrix_handle* a, hint_list list, int operation, sparse_matrix_descr descr,
             int expected_calls, int layout = 0) {
  if (a == nullptr) return status::null_argument;
  if (const int error = check_operation_and_descr(operation, descr)) return error;
  if (expected_calls < 0) return status::invalid;

  sparse_hint_record* const hint = ensure_record(hint_slot(*a, list, operation, descr, layout));
  if (hint == nullptr) return status::no_memory;
  hint->operation = operation;
  hint->descr = descr;
  hint->layout = layout;
  hint->expected_calls = expected_calls;
  hint->pending = true;
  return status::ok;
}

template <hint_list list>
int set_vector_hint(sparse_matrix_handle* a, int operation, sparse_matrix_descr descr,
                    int expected_calls) {
  return set_hint(a, list, operation, descr, expected_calls);
}

template <hint_list list>
int set_matrix_hint(sparse_matrix_handle* a, int operation, sparse_matrix_descr descr, int layout,
                    int columns, int expected_calls) {
  if (a != nullptr && (!is_layout(layout) || columns < 1)) return status::invalid;
  return set_hint(a, list, operation, descr, expected_calls, layout);
}

}  // namespace
}  // namespace zeb::sparse

using namespace zeb::sparse;

ZEB_DEFINE(zeb_sparse_set_mv_hint_i4, 4, set_vector_hint<hint_list::mv>)
ZEB_DEFINE(zeb_sparse_set_dotmv_hint_i4, 4, set_vector_hint<hint_list::dotmv>)
ZEB_DEFINE(zeb_sparse_set_sv_hint_i4, 4, set_vector_hint<hint_list::trsv>)
ZEB_DEFINE(zeb_sparse_set_symgs_hint_i4, 4, set_vector_hint<hint_list::symgs>)
ZEB_DEFINE(zeb_sparse_set_mm_hint_i4, 6, set_matrix_hint<hint_list::mm>)
ZEB_DEFINE(zeb_sparse_set_sm_hint_i4, 6, set_matrix_hint<hint_list::trsm>)

ZEB_DEFINE(zeb_sparse_optimize_csr_symgs_mv_i4, 3, zeb_sparse_optimize_csr_symgs_i4)

int zeb_sparse_set_memory_hint_i4(sparse_matrix_handle* a, int memory_hint) noexcept {
  if (a == nullptr) return status::null_argument;
  if (memory_hint != ZEB_SPARSE_MEMORY_NONE && memory_hint != ZEB_SPARSE_MEMORY_AGGRESSIVE)
    return status::invalid;
  a->memory_hint = memory_hint;
  return status::ok;
}

int zeb_sparse_set_qr_hint_i4(sparse_matrix_handle* a) noexcept {
  if (a == nullptr || !a->qr_context) return status::null_argument;
  a->qr_context->rank_detect = 1;
  return status::ok;
}

int zeb_sparse_optimize_i4(sparse_matrix_handle* a) noexcept {
  return a == nullptr ? status::null_argument : optimize(*a);
}
