/// The inspectors of trsv.

#include "sparse/solve/executors.hpp"
#include "sparse/solve/inspection.hpp"
#include "zeb/serv.h"
#include "zeb/sparse/solve.h"

namespace zeb::sparse {
namespace {

// Plain and transposed hints share one executor, since transposing a diagonal matrix changes
// nothing. For a real T, a conjugate-transposed hint gets its diagonal prepared but keeps the
// executor it came with.
template <class T>
int optimize_diagonal(sparse_matrix_handle& a, sparse_hint_record& hint) {
  if (const int error = prepare_own_record<T>(a, hint.descr, status::no_memory)) return error;
  if (hint.operation != op::conjugate_transposed) {
    hint.executor = solve_executors<T>::csr_ntd_trsv_exec;
  } else if (is_complex<T>) {
    hint.executor = solve_executors<T>::csr_ctd_trsv_exec;
  }
  return status::ok;
}

// All three conditions must hold. A hint that expects 3 calls stays sequential on any number of
// threads.
bool asks_for_threads(const sparse_matrix_handle& a, const sparse_hint_record& hint) {
  return a.memory_hint != ZEB_SPARSE_MEMORY_NONE && zeb_serv_get_max_threads() > 1 &&
         hint.expected_calls >= 4;
}

/// The higher thresholds of entry/sparse/tuning.cpp, where a user's hints come from, overrule this.
bool has_work_for_threads(const sparse_trsv_analysis& analysis) {
  // The division rounds down: 1000 rows in 250 levels give 4 and pass, 999 give 3 and do not.
  // Testing nlevels first also keeps a zero out of the divisor.
  return analysis.nlevels > 1 && analysis.rows / analysis.nlevels >= 4;
}

/// A triangle is analysed once; every later hint on it takes that analysis, whatever it asks for.
template <class T>
int optimize_triangle(sparse_matrix_handle& a, sparse_hint_record& hint) {
  if (hint.operation == op::conjugate_transposed) return ensure_sorted(a);
  if (const int error = prepare_own_record<T>(a, hint.descr, status::failed)) return error;
  const int fill = hint.descr.fill;
  if (!is_one_triangle(fill)) return status::ok;

  // This is asked anew each time, since analyse() may attach an analysis in between.
  const auto is_analysed = [&] { return analysis_of(swept_record(a, fill)) != nullptr; };
  const bool in_parallel = is_analysed() || asks_for_threads(a, hint);
  // An existing mirror is not rebuilt, but it must borrow the diagonal again, which
  // prepare_own_record() has just prepared for this hint.
  if (in_parallel || hint.operation != op::plain) {
    if (const int error = ensure_mirrored<T>(a, hint.descr, status::no_memory)) return error;
  }
  if (in_parallel && hint.descr.diag == diag_type::non_unit &&
      !has_scalable_rows<T>(*swept_record(a, fill))) {
    return status::unsupported;
  }
  if (in_parallel && !is_analysed()) {
    if (const int error = analyse<T>(a, *swept_record(a, fill), has_work_for_threads)) return error;
  }
  // The analysis decides here, not in_parallel: analyse() also returns ok when
  // has_work_for_threads() turns the levels down. With 1000 rows in 500 levels nothing is
  // attached, and the hint gets the sequential executor.
  hint.executor =
      is_analysed() ? solve_executors<T>::trsv_dag_exec : solve_executors<T>::trsv_seq_exec;
  return status::ok;
}

template <class T>
int optimize_csr_trsv(sparse_matrix_handle& a, sparse_hint_record& hint) {
  if (hint.descr.fill == fill_mode::full || a.format != sparse_format::csr) {
    return status::unsupported;
  }
  // This has to precede the look at rows and cols, which goes through the pointer.
  if (!a.own_record) return status::failed;
  if (a.own_record->rows != a.own_record->cols) return status::invalid;
  if (!has_values(a)) return status::unsupported;
  return is_diagonal(hint.descr.type) ? optimize_diagonal<T>(a, hint)
                                      : optimize_triangle<T>(a, hint);
}

}  // namespace
}  // namespace zeb::sparse

using namespace zeb::sparse;

int zeb_sparse_optimize_csr_trsv_i4(sparse_matrix_handle* a, sparse_hint_record* hint,
                                    int) noexcept {
  if (a == nullptr || hint == nullptr) return status::null_argument;
  return dispatch(a->value_type, [&]<class T>(T) { return optimize_csr_trsv<T>(*a, *hint); });
}

// For BSR only the rows are sorted. The hint must not be null, but nothing is written to it.
int zeb_sparse_optimize_bsr_trsv_i4(sparse_matrix_handle* a, sparse_hint_record* hint,
                                    int) noexcept {
  if (a == nullptr || hint == nullptr) return status::null_argument;
  return dispatch(a->value_type, [&](auto) { return ensure_sorted(*a); });
}
