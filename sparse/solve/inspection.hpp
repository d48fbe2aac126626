/// The steps that the inspectors of trsv and symgs share. A step that fails leaves what earlier
/// hints rely on as it was.
#pragma once

#include "sparse/handle/diagonal.hpp"
#include "sparse/handle/sort.hpp"
#include "sparse/products/tri_struct.hpp"
#include "sparse/solve/block_graph.hpp"
#include "sparse/solve/chunks.hpp"

namespace zeb::sparse {

/// Sorts the own record and prepares its diagonal. Every hint needs this anew, since an earlier one
/// may have had the other kind of diagonal. A refused execution record gives `refused`.
template <class T>
int prepare_own_record(sparse_matrix_handle& a, sparse_matrix_descr descr, int refused) {
  if (const int error = ensure_sorted(a)) return error;
  sparse_storage_record& own = *a.own_record;
  // The sweeps would take the second one for an entry right of the diagonal.
  if (has_repeated_diagonal(own)) return status::unsupported;
  if (ensure_record(own.exec_record) == nullptr) return refused;
  if (const int error = diag_prepare<T>(own, descr)) return error;
  // The default path divides.
  const bool divides_by_multiplying = descr.diag == diag_type::non_unit;
  return divides_by_multiplying && !has_accurate_reciprocals<T>(own) ? status::unsupported
                                                                     : status::ok;
}

/// Sees to it that the triangle of a prepared own record has been mirrored, and lends the mirror
/// the diagonal. A refused storage record gives `refused`.
template <class T>
int ensure_mirrored(sparse_matrix_handle& a, sparse_matrix_descr descr, int refused) {
  auto& mirrored = derived_record(a, descr.fill, derived_kind::solve);
  if (!mirrored) {
    auto record = unless_refused({}, [] { return storage_record_create(); });
    if (!record) return refused;
    if (tri_struct<T>(a.own_record.get(), record.get(), descr, false) != 0) return status::failed;
    mirrored = std::move(record);
  }
  const sparse_exec_record& lender = *a.own_record->exec_record;
  sparse_exec_record& borrower = *mirrored->exec_record;
  borrower.owns_diag_arrays = false;
  borrower.diag_values = lender.diag_values;
  borrower.diag_inverse = lender.diag_inverse;
  return status::ok;
}

/// Analyses a record and attaches the result, unless keeps(analysis) says no to its block graph.
template <class T, class Keeps>
int analyse(const sparse_matrix_handle& a, sparse_storage_record& record, Keeps keeps) {
  if (a.chunk_length < 1 || a.chunk_length > longest_chunk) return status::failed;
  if (ensure_record(record.opt_data) == nullptr) return status::no_memory;
  return unless_refused(status::failed, [&] {
    auto analysis = make_record<sparse_trsv_analysis>();
    analysis->chunk = a.chunk_length;
    if (std::is_same_v<T, double> && a.prefers_chunk_layout()) {
      analysis->kernel_variant = in_chunk_layout::chunks;
    }
    block_graph(record, *analysis);
    if (!keeps(*analysis)) return status::ok;

    analysis->work_array.template allocate<T>(2 * std::size_t(record.rows));
    prune_links(*analysis);
    trsv_chunks<T>(record, *analysis);
    record.opt_data->analysis = std::move(analysis);
    return status::ok;
  });
}

}  // namespace zeb::sparse
