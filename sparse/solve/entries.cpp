/// trsv and trsm: their checks, and the choice of a road.

#include "sparse/solve/executors.hpp"
#include "sparse/solve/fallback.hpp"
#include "zeb/sparse/solve.h"
#include "zeb_core/define.hpp"

namespace zeb::sparse {
namespace {

// The first failing test decides the status. The handle's fields are read only after has_record
// has accepted it, and callers have already ruled out null pointers.
template <class T>
int check(const solve_call<T>& call) {
  const sparse_matrix_handle& a = call.a;
  if (const int error = check_operation_and_descr(call.operation, call.descr)) return error;
  if (!is_layout(call.layout)) return status::invalid;
  if (call.columns < 1 || call.ldx < 0 || call.ldy < 0) return status::invalid;
  if (!has_record(a)) return status::failed;
  if (a.rows != a.cols) return status::invalid;
  if (a.bsr_mode != 0 || a.value_type != value_type_of<T>) return status::unsupported;
  return status::ok;
}

/// A Gauss-Seidel analysis of the matrix as stored holds both of its triangles.
template <class T>
bool fits_gauss_seidel_analysis(const solve_call<T>& call) {
  // trsv_sweep takes no alpha and always uses the inverted diagonal, so any other alpha or a unit
  // diagonal must go by format.
  if (call.alpha != T{1} || call.descr.diag != diag_type::non_unit) return false;
  const sparse_hint_record* const hint = full_symgs_hint(call.a, call.operation);
  return hint != nullptr && hint->descr.type == call.descr.type && is_one_triangle(call.descr.fill);
}

// A matching hint comes first, then a Gauss-Seidel analysis, and last the drivers for the format.
template <class T>
int trsv(int operation, T alpha, const sparse_matrix_handle* a, sparse_matrix_descr descr,
         const T* x, T* y) {
  if (a == nullptr || x == nullptr || y == nullptr) return status::null_argument;
  const solve_call<T> call{operation, alpha, *a, descr, x, y};
  if (const int error = check(call)) return error;

  if (const auto* hint = find_hint(*a, hint_list::trsv, operation, descr)) {
    return run_executor(hint->executor, *hint, call);
  }
  if (!fits_gauss_seidel_analysis(call)) return trsv_by_format(call);

  // The sweep follows the analysis without a test of its own, so its absence must be caught here.
  if (analysis_of(a->own_record.get()) == nullptr) return status::failed;
  // The lower triangle starts from the first row, the upper one from the last.
  const auto way = descr.fill == fill_mode::lower ? direction::forward : direction::backward;
  trsv_sweep(*a->own_record, way, x, y);
  return status::ok;
}

// The hint must match the layout too. No Gauss-Seidel analysis is tried, because trsv_sweep solves
// for one vector only.
template <class T>
int trsm(int operation, T alpha, const sparse_matrix_handle* a, sparse_matrix_descr descr,
         int layout, const T* x, int columns, int ldx, T* y, int ldy) {
  if (a == nullptr || x == nullptr || y == nullptr) return status::null_argument;
  const solve_call<T> call{operation, alpha, *a, descr, x, y, layout, columns, ldx, ldy};
  if (const int error = check(call)) return error;

  if (const auto* hint = find_hint(*a, hint_list::trsm, operation, descr, layout)) {
    return run_executor(hint->executor, *hint, call);
  }
  return trsm_by_format(call);
}

}  // namespace
}  // namespace zeb::sparse

// The numbers 6 and 10 are the parameter counts of trsv and trsm, and must change with their
// signatures.
#define ZEB_EXPORT_SOLVES(p, T, R)                              \
  ZEB_DEFINE(zeb_sparse_##p##_trsv_i4, 6, zeb::sparse::trsv<T>) \
  ZEB_DEFINE(zeb_sparse_##p##_trsm_i4, 10, zeb::sparse::trsm<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SOLVES)
