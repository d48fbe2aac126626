/// The executors that the inspectors store in a hint. Each hands one record of the handle to a
/// routine of runs.hpp; it relies on what its inspector has built, and decides nothing.
#pragma once

#include "sparse/calls.hpp"
#include "sparse/classic.hpp"
#include "sparse/multiply/runs.hpp"

namespace zeb::sparse {

/// The record on which an executor runs.
enum class source {
  a,    ///< The handle's own.
  t,    ///< The transposed copy.
  lo,   ///< The symmetric matrix of the lower triangle, in full.
  up,   ///< That of the upper triangle.
  fill  ///< The one of these two that the hint names.
};

template <source from>
const sparse_storage_record* record_of(const sparse_matrix_handle& a,
                                       const sparse_hint_record& hint) {
  if (from == source::a) return a.own_record.get();
  if (from == source::t) return a.transposed_record.get();
  const int fill = from == source::fill ? hint.descr.fill
                   : from == source::lo ? fill_mode::lower
                                        : fill_mode::upper;
  return derived_record(a, fill, derived_kind::product).get();
}

/// The values of a record or a form. Only a transposed copy has others for the conjugate transpose.
template <source from, class Form, class T>
const T* values_of(const Form& form, const mv_call<T>& call) {
  return form.template values_for<T>(from == source::t ? call.operation : op::plain);
}

inline const sparse_partition_block* triangle_partition(const sparse_storage_record& a, int fill) {
  return (fill == fill_mode::lower ? a.opt_data->lower_partition : a.opt_data->upper_partition)
      .get();
}

/// The triangle of A is the other one of its transposed copy.
constexpr int transposed_fill(int fill) {
  return fill == fill_mode::lower ? fill_mode::upper : fill_mode::lower;
}

/// The ESB form of a record.
template <source from, class T>
esb_arrays<T> slices_of(const sparse_esb_data& esb, int rows, const mv_call<T>& call) {
  return {rows,
          esb.slice_height,
          esb.slice_count,
          esb.slice_start.data(),
          esb.slice_cols.data(),
          values_of<from>(esb, call)};
}

template <class T, source from>
int csr_mv_exec(const sparse_hint_record& hint, const mv_call<T>& call) {
  const sparse_storage_record& a = *record_of<from>(call.a, hint);
  return csr_mv_run(a.rows, a, values_of<from>(a, call), call);
}

template <class T, source from>
int esb_mv_exec(const sparse_hint_record& hint, const mv_call<T>& call) {
  const sparse_storage_record& a = *record_of<from>(call.a, hint);
  return esb_mv_run(slices_of<from>(*a.opt_data->esb, a.rows, call), call);
}

template <class T, source from>
int dia_mv_exec(const sparse_hint_record& hint, const mv_call<T>& call) {
  const sparse_storage_record& a = *record_of<from>(call.a, hint);
  const sparse_dia_data& dia = *a.opt_data->dia;
  return dia_mv_run(a.cols, dia, values_of<from>(dia, call), call);
}

template <class T, source from>
int bsr_ng_mv_exec(const sparse_hint_record& hint, const mv_call<T>& call) {
  const sparse_storage_record& a = *record_of<from>(call.a, hint);
  return bsr_mv_run(a, values_of<from>(a, call), call);
}

template <source from>
sparse_matrix_descr descriptor_for(sparse_matrix_descr descr) {
  if (from == source::t) descr.fill = transposed_fill(descr.fill);
  return descr;
}

template <class T, source from>
int bsr_nt_mv_exec(const sparse_hint_record& hint, const mv_call<T>& call) {
  const sparse_storage_record& a = *record_of<from>(call.a, hint);
  return bsr_nt_mv_serial(a, values_of<from>(a, call), call, triangle_partition(a, call.descr.fill),
                          descriptor_for<from>(call.descr));
}

template <class T, source from>
int bsr_nblt_mv_exec(const sparse_hint_record& hint, const mv_call<T>& call) {
  const sparse_storage_record& a = *record_of<from>(call.a, hint);
  const sparse_matrix_descr descr = descriptor_for<from>(call.descr);
  return bsr_nblt_mv_serial(a, values_of<from>(a, call), call, triangle_partition(a, descr.fill),
                            descr);
}

template <class T, source from>
int csr_dotmv_exec(const sparse_hint_record& hint, const dotmv_call<T>& call) {
  const sparse_storage_record& a = *record_of<from>(call.a, hint);
  return csr_dotmv_serial(a, values_of<from>(a, call), call, a.opt_data->partition.get());
}

template <class T, source from>
int esb_dotmv_exec(const sparse_hint_record& hint, const dotmv_call<T>& call) {
  const sparse_storage_record& a = *record_of<from>(call.a, hint);
  const sparse_esb_data& esb = *a.opt_data->esb;
  return esb_dotmv_serial(slices_of<from>(esb, a.rows, call), call, esb.slice_partition.get());
}

template <class T, source from>
int csr_mm_exec(const sparse_hint_record& hint, const mm_call<T>& call) {
  const sparse_storage_record* const a = record_of<from>(call.a, hint);
  return a != nullptr ? csr_mm_run(*a, values_of<from>(*a, call), call) : status::failed;
}

template <class T, source from>
int bsr_mm_exec(const sparse_hint_record& hint, const mm_call<T>& call) {
  const sparse_storage_record* const a = record_of<from>(call.a, hint);
  return a != nullptr ? bsr_mm_run(*a, values_of<from>(*a, call), call) : status::failed;
}

/// Calls the classic kernel that the inspector has chosen; that applies the operation itself.
template <class T>
int csr_mm_wrapper_exec(const sparse_hint_record& hint, const mm_call<T>& call) {
  if (!call.a.own_record) return status::failed;
  const any_function kernel = call.row_major() ? hint.row_major_kernel : hint.column_major_kernel;
  return call_csr_mm_kernel(kernel.as<csr_mm_kernel<T>>(), call);
}

}  // namespace zeb::sparse
