/// The inspectors of mv, dotmv and mm. Each prepares the record on which a hinted product will run
/// and stores its executor in the hint, only on success. Whatever exists already is used as it is.

#include "sparse/multiply/dia.hpp"
#include "sparse/multiply/esb.hpp"
#include "sparse/multiply/executors.hpp"
#include "sparse/multiply/expand.hpp"
#include "sparse/multiply/format_choice.hpp"
#include "zeb/sparse/multiply.h"

namespace zeb::sparse {
namespace {

/// Sees to it that `slot` holds a partition of the record's rows, which has one part.
int ensure_partition(const sparse_storage_record& a, owned<sparse_partition_block>& slot) {
  if (slot) return status::ok;
  if (ensure_record(slot) == nullptr) return status::no_memory;
  if (a.rows_start == nullptr) return status::failed;
  slot->count = 1;
  slot->bounds[1] = a.rows;
  return status::ok;
}

int ensure_partition(sparse_storage_record& a) {
  if (ensure_record(a.opt_data) == nullptr) return status::no_memory;
  return ensure_partition(a, a.opt_data->partition);
}

/// Whether the record of an operation is there, with the values for it and in three arrays.
template <class T>
int check_product_record(const sparse_matrix_handle& a, int operation) {
  const sparse_storage_record* const record = record_for(a, operation);
  if (record == nullptr || record->values_for<T>(operation) == nullptr) return status::failed;
  return record->three_array ? status::ok : status::unsupported;
}

/// Whether a hint is served by the symmetric matrix in full.
bool asks_for_expansion(const sparse_hint_record& hint) {
  return hint.descr.type == matrix_type::symmetric && hint.descr.diag == diag_type::non_unit &&
         hint.operation != op::conjugate_transposed;
}

/// Sees to it that the handle has that matrix, with its partition.
template <class T>
int prepare_expanded_record(sparse_matrix_handle& a, int fill) {
  if (a.rows != a.cols) return status::unsupported;
  auto& full = derived_record(a, fill, derived_kind::product);
  if (!full && expand_to_full<T>(full, a, fill == fill_mode::lower) != status::ok)
    return status::no_memory;
  return ensure_partition(*full);
}

/// Stores the executor if its preparation has succeeded, and passes the status of that on.
int install(sparse_hint_record& hint, int prepared, any_function executor) {
  if (prepared == status::ok) hint.executor = executor;
  return prepared;
}

/// The executors of one storage form, by the record on which they run.
struct executor_set {
  any_function for_operation(int operation) const { return operation == op::plain ? a : t; }
  any_function for_fill(int fill) const { return fill == fill_mode::lower ? lo : up; }

  any_function a = {}, t = {}, lo = {}, up = {};
};

#define ZEB_BY_OPERATION(executor) .a = executor<T, source::a>, .t = executor<T, source::t>
#define ZEB_BY_FILL(executor, lower, upper) \
  .lo = executor<T, source::lower>, .up = executor<T, source::upper>

/// A general matrix on the record of its operation, or a symmetric one in full.
template <class T>
int optimize_as_general(sparse_matrix_handle& a, sparse_hint_record& hint,
                        const executor_set& executors) {
  if (asks_for_expansion(hint)) {
    return install(hint, prepare_expanded_record<T>(a, hint.descr.fill),
                   executors.for_fill(hint.descr.fill));
  }
  if (hint.descr.type != matrix_type::general) return status::unsupported;
  if (const int error = check_product_record<T>(a, hint.operation)) return error;
  return install(hint, ensure_partition(*record_for(a, hint.operation)),
                 executors.for_operation(hint.operation));
}

mv_format format_for_hint(sparse_matrix_handle& a, const sparse_hint_record& hint,
                          int value_bytes) {
  if (hint.descr.type != matrix_type::general || a.memory_hint != ZEB_SPARSE_MEMORY_AGGRESSIVE)
    return mv_format::csr;
  if (hint.expected_calls == ZEB_SPARSE_CALLS_FOR_ESB) return mv_format::esb;
  if (hint.expected_calls == ZEB_SPARSE_CALLS_FOR_DIA) return mv_format::dia;
  return choose_mv_format(a, hint.operation, value_bytes);
}

/// mv or dotmv on CSR. A product that has no executors for DIA stays in CSR instead.
template <class T>
int optimize_csr_vector(sparse_matrix_handle& a, sparse_hint_record& hint, const executor_set& csr,
                        const executor_set& esb, const executor_set& dia = {}) {
  const int operation = hint.descr.type == matrix_type::symmetric ? op::plain : hint.operation;
  sparse_storage_record* const record = record_for(a, operation);
  if (record == nullptr) return status::failed;
  if (ensure_record(record->opt_data) == nullptr) return status::no_memory;
  if (const int error = check_product_record<T>(a, operation)) return error;

  const mv_format format = format_for_hint(a, hint, sizeof(T));
  if (format == mv_format::esb || (format == mv_format::dia && dia.a)) {
    const int converted =
        format == mv_format::esb
            ? install(hint, esb_convert_run<T>(a, operation), esb.for_operation(operation))
            : install(hint, convert_to_dia<T>(a, operation), dia.for_operation(operation));
    // After a failure CSR steps in, unless the record has been prepared for it before.
    if (converted == status::ok || record->opt_data->partition) return converted;
  }
  return optimize_as_general<T>(a, hint, csr);
}

template <class T>
int optimize_csr_mv(sparse_matrix_handle& a, sparse_hint_record& hint) {
  return optimize_csr_vector<T>(a, hint,
                                {ZEB_BY_OPERATION(csr_mv_exec), ZEB_BY_FILL(csr_mv_exec, lo, up)},
                                {ZEB_BY_OPERATION(esb_mv_exec)}, {ZEB_BY_OPERATION(dia_mv_exec)});
}

template <class T>
int optimize_csr_dotmv(sparse_matrix_handle& a, sparse_hint_record& hint) {
  return optimize_csr_vector<T>(
      a, hint, {ZEB_BY_OPERATION(csr_dotmv_exec), ZEB_BY_FILL(csr_dotmv_exec, lo, up)},
      {ZEB_BY_OPERATION(esb_dotmv_exec)});
}

/// A triangular or block-triangular matrix, which gets a partition for its triangle.
template <class T>
int optimize_bsr_triangle(sparse_matrix_handle& a, sparse_hint_record& hint) {
  if (!mv_fits_shape(a, hint.operation, hint.descr)) return status::unsupported;
  if (const int error = check_product_record<T>(a, hint.operation)) return error;
  sparse_storage_record& record = *record_for(a, hint.operation);
  sparse_opt_data* const data = ensure_record(record.opt_data);
  if (data == nullptr) return status::no_memory;
  const bool lower = (hint.descr.fill == fill_mode::lower) == (hint.operation == op::plain);
  if (const int error =
          ensure_partition(record, lower ? data->lower_partition : data->upper_partition))
    return error;

  executor_set executors{ZEB_BY_OPERATION(bsr_nblt_mv_exec)};
  if (hint.descr.type == matrix_type::triangular) {
    if (hint.descr.diag == diag_type::unit || hint.operation == op::conjugate_transposed)
      return status::unsupported;
    executors = {ZEB_BY_OPERATION(bsr_nt_mv_exec)};
  }
  return install(hint, status::ok, executors.for_operation(hint.operation));
}

template <class T>
int optimize_bsr_mv(sparse_matrix_handle& a, sparse_hint_record& hint) {
  const int type = hint.descr.type;
  if (type == matrix_type::triangular || type == matrix_type::block_triangular)
    return optimize_bsr_triangle<T>(a, hint);
  if (type == matrix_type::symmetric && a.bsr_mode == 1) return status::unsupported;
  return optimize_as_general<T>(
      a, hint, {ZEB_BY_OPERATION(bsr_ng_mv_exec), ZEB_BY_FILL(bsr_ng_mv_exec, fill, fill)});
}

/// The types that are not multiplied as a general matrix get their classic kernels.
template <class T>
int optimize_csr_mm(sparse_matrix_handle& a, sparse_hint_record& hint) {
  const int type = hint.descr.type;
  if (type == matrix_type::general || asks_for_expansion(hint)) {
    return optimize_as_general<T>(
        a, hint, {ZEB_BY_OPERATION(csr_mm_exec), ZEB_BY_FILL(csr_mm_exec, fill, fill)});
  }
  if (type == matrix_type::block_triangular || type == matrix_type::block_diagonal ||
      !mm_fits_shape(a, hint.operation, hint.descr))
    return status::unsupported;

  const auto kernel_for = [&](int layout) {
    return csr_mm_kernel_for<T>(hint.operation, hint.descr, a.own_record->index_base, layout);
  };
  hint.row_major_kernel = kernel_for(dense_layout::row_major);
  hint.column_major_kernel = kernel_for(dense_layout::column_major);
  return install(hint, status::ok, csr_mm_wrapper_exec<T>);
}

template <class T>
int optimize_bsr_mm(sparse_matrix_handle& a, sparse_hint_record& hint) {
  return optimize_as_general<T>(
      a, hint, {ZEB_BY_OPERATION(bsr_mm_exec), ZEB_BY_FILL(bsr_mm_exec, fill, fill)});
}

/// What every inspector asks first; then body(T{}) for the element type.
template <class Body>
int inspect(const sparse_matrix_handle* a, const sparse_hint_record* hint, sparse_format format,
            Body body) {
  if (a == nullptr || hint == nullptr) return status::null_argument;
  return dispatch(a->value_type, [&]<class T>(T element) {
    if (const int error = check_values(*a, value_type_of<T>)) return error;
    return a->format == format ? body(element) : status::unsupported;
  });
}

}  // namespace
}  // namespace zeb::sparse

using namespace zeb::sparse;

#define ZEB_EXPORT_INSPECTOR(format, call)                                                 \
  int zeb_sparse_optimize_##format##_##call##_i4(sparse_matrix_handle* a,                  \
                                                 sparse_hint_record* hint, int) noexcept { \
    return inspect(a, hint, sparse_format::format,                                         \
                   [&]<class T>(T) { return optimize_##format##_##call<T>(*a, *hint); });  \
  }
ZEB_EXPORT_INSPECTOR(csr, mv)
ZEB_EXPORT_INSPECTOR(csr, dotmv)
ZEB_EXPORT_INSPECTOR(csr, mm)
ZEB_EXPORT_INSPECTOR(bsr, mv)
ZEB_EXPORT_INSPECTOR(bsr, mm)
