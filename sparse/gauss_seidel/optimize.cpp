/// The inspector of Gauss-Seidel. It builds the analysis of the triangular solves, and keeps it
/// even for one level or one thread: the sweeps have no other form of the matrix.

#include "sparse/gauss_seidel/symgs.hpp"
#include "sparse/handle/arrays.hpp"
#include "sparse/solve/inspection.hpp"
#include "sparse/solve/split_rows.hpp"
#include "zeb/sparse/gauss_seidel.h"

namespace zeb::sparse {
namespace {

/// Whether the square part of a prepared record has an entry across from every entry. Blocks are
/// linked by the upper entries only, so a lower one without its partner would not be waited for.
bool has_symmetric_pattern(const sparse_storage_record& a) {
  const split_rows matrix(a);
  const row_pattern& pattern = matrix.pattern;
  // Rows are visited in order, so each meets its partners in the order of its own upper entries.
  array<int> unmatched(a.rows);
  const auto next_column = [&](int row) {
    return unmatched[row] < pattern.end(row) ? pattern.column(unmatched[row]) : a.rows;
  };
  bool symmetric = true;
  for (int row = 0; row < a.rows && symmetric; ++row) {
    unmatched[row] = matrix.right_of(row).first;
    int previous = -1;
    matrix.walk(matrix.left_of(row), [&](int column, int) {
      if (std::exchange(previous, column) == column) return;
      symmetric = symmetric && next_column(column) == row;
      while (next_column(column) == row) ++unmatched[column];
    });
  }
  for (int row = 0; row < a.rows && symmetric; ++row) symmetric = next_column(row) >= a.rows;
  return symmetric;
}

/// Sees to it that the record of the fill mode has a symmetric pattern.
template <class T>
int ensure_symmetric(sparse_matrix_handle& a, sparse_matrix_descr descr) {
  if (is_one_triangle(descr.fill)) return ensure_mirrored<T>(a, descr, status::failed);
  if (analysis_of(a.own_record.get()) != nullptr) return status::ok;
  return unless_refused(status::failed, [&] {
    return has_symmetric_pattern(*a.own_record) ? status::ok : status::unsupported;
  });
}

template <class T>
int symgs_inspect(sparse_matrix_handle& a, sparse_hint_record& hint) {
  const sparse_matrix_descr descr = hint.descr;
  if (descr.type != matrix_type::symmetric || a.format != sparse_format::csr) {
    return status::unsupported;
  }
  if (!a.own_record) return status::failed;
  if (hint.operation != op::plain || descr.diag != diag_type::non_unit) return status::unsupported;
  if (!has_shape_for_symgs(*a.own_record, descr)) return status::invalid;
  if (!has_values(a)) return status::unsupported;

  if (const int error = convert_4arrays_format(a)) return error;
  if (const int error = prepare_own_record<T>(a, descr, status::no_memory)) return error;
  if (const int error = ensure_symmetric<T>(a, descr)) return error;
  sparse_storage_record& record = *swept_record(a, descr.fill);
  if (!has_scalable_rows<T>(record)) return status::unsupported;
  if (analysis_of(&record) == nullptr) {
    if (const int error = analyse<T>(a, record, [](const auto&) { return true; })) return error;
  }
  hint.executor = symgs_executors<T>::symgs_exec_fill;
  hint.second_executor = symgs_executors<T>::symgs_mv_exec_fill;
  return status::ok;
}

}  // namespace
}  // namespace zeb::sparse

int zeb_sparse_optimize_csr_symgs_i4(sparse_matrix_handle* a, sparse_hint_record* hint,
                                     int) noexcept {
  using namespace zeb::sparse;
  if (a == nullptr || hint == nullptr) return status::null_argument;
  return dispatch(a->value_type, [&]<class T>(T) { return symgs_inspect<T>(*a, *hint); });
}
