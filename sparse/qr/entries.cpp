/// The entries of the sparse QR: their checks, and the status that each failure gets.

#include "sparse/qr/numeric.hpp"
#include "sparse/qr/reorder.hpp"
#include "sparse/qr/solve.hpp"
#include "sparse/qr/symbolic.hpp"
#include "zeb/sparse/qr.h"
#include "zeb_core/define.hpp"

namespace zeb::sparse::qr {
namespace {

/// The plain factors have less room than the rank-detecting ones may need.
void size_for_dead_pivots(sparse_qr_context& c) {
  // The flag is cleared first, so that factorize asks for stores of the new sizes. The old ones
  // are released before symbolic runs, and so do not add to its memory.
  c.factor_memory_ready = false;
  c.r_storage.reset();
  c.v_storage.reset();
  symbolic(c);
}

template <class T>
int factorize(sparse_matrix_handle* a, const T* alt_values) {
  if (a == nullptr || !a->qr_context || !a->qr_context->analysed || !a->own_record)
    return status::null_argument;
  sparse_qr_context& c = *a->qr_context;
  // Values given by the caller take precedence over those of the record. A matrix without entries
  // may have none at all.
  const T* const values = alt_values != nullptr ? alt_values : a->own_record->values.as<T>();
  if (values == nullptr && c.nnz > 0) return status::null_argument;
  if (a->value_type != value_type_of<T>) return status::unsupported;

  // The record may point to other arrays than at the analysis, so the pattern is borrowed again
  // for every factorization.
  borrow_pattern(c, *a->own_record);
  // A refusal and a false result of numeric both end up here as false. That also withdraws an
  // earlier success, so solve turns the matrix away until a factorization succeeds.
  c.factorized = unless_refused(false, [&] {
    if (c.rank_detect) {
      size_for_dead_pivots(c);
      column_norms(c, values);
    }
    c.stage = qr_stage::factorize;
    // Without rank detection the stores of an earlier factorization are used again.
    if (!c.factor_memory_ready) alloc_stage(c, qr_stage::factorize);
    return numeric(c, values);
  });
  return c.factorized ? status::ok : status::failed;
}

template <class T>
struct solve_call {
  // The first test that fails decides the status, so a null pointer is reported before a bad
  // dimension.
  int check_arguments() const {
    if (a == nullptr || x == nullptr || b == nullptr) return status::null_argument;
    if (ldx < 0 || ldb < 0 || columns < 1) return status::invalid;
    if (operation != op::plain) return status::unsupported;
    // Only the pointers of x and b reach solve_core, not their steps. With a step above 1 in
    // row-major order, the elements of x would not be adjacent.
    if (layout == dense_layout::row_major && ldx > 1) return status::unsupported;
    if (layout == dense_layout::column_major && columns > 1) return status::unsupported;
    return status::ok;
  }

  int operation;
  sparse_matrix_handle* a;
  int layout, columns;
  T* x;
  int ldx;
  const T* b;
  int ldb;
};

// The modes share all checks and differ only in what solve_core is told to do.
template <class T>
int solve(qr_solve_mode mode, const solve_call<T>& call) {
  if (const int error = call.check_arguments()) return error;
  if (!call.a->qr_context || !call.a->qr_context->factorized) return status::null_argument;
  if (call.a->value_type != value_type_of<T>) return status::unsupported;

  sparse_qr_context& c = *call.a->qr_context;
  // Regions are isolated, so a thread that waits in one cannot come back here for another solve.
  const std::lock_guard turn(c.solving);
  c.stage = qr_stage::solve;
  return unless_refused(status::no_memory, [&] {
    // Tested under the lock, so of several first solves one alone obtains the work arrays, which
    // the others then reuse in turn.
    if (!c.solve_memory_ready) alloc_stage(c, qr_stage::solve);
    // The inner handler catches what is refused during the solve and answers failed. Thus
    // no_memory is left for the work arrays.
    return unless_refused(status::failed, [&] {
      solve_core(c, mode, call.b, call.x);
      return status::ok;
    });
  });
}

// The arguments of the solve are checked first, so that a bad one is found before the costly
// analysis. The null pointer makes factorize use the values of the matrix itself.
template <class T>
int all_steps(sparse_matrix_descr descr, const solve_call<T>& call) {
  if (const int error = call.check_arguments()) return error;
  if (const int error = reorder(call.a, descr)) return error;
  if (const int error = factorize<T>(call.a, nullptr)) return error;
  return solve(qr_solve_mode::solve, call);
}

}  // namespace
}  // namespace zeb::sparse::qr

using namespace zeb::sparse::qr;

int zeb_sparse_qr_reorder_i4(sparse_matrix_handle* a, sparse_matrix_descr descr) noexcept {
  return reorder(a, descr);
}

// The names are those of the exported functions' parameters, in the order of the members of
// solve_call.
#define ZEB_SOLVE_CALL(T) \
  solve_call<T> { operation, a, layout, columns, x, ldx, b, ldb }

#define ZEB_EXPORT_QR(p, T, R)                                             \
  ZEB_DEFINE(zeb_sparse_##p##_qr_factorize_i4, 2, factorize<T>)            \
  ZEB_DEFINE_LONG(ZEB_SPARSE_QR_SOLVE(zeb_sparse_##p##_qr_solve_i4, T, R), \
                  solve(qr_solve_mode::solve, ZEB_SOLVE_CALL(T)))          \
  ZEB_DEFINE_LONG(ZEB_SPARSE_QR_HALF(zeb_sparse_##p##_qr_qmult_i4, T, R),  \
                  solve(qr_solve_mode::qmult, ZEB_SOLVE_CALL(T)))          \
  ZEB_DEFINE_LONG(ZEB_SPARSE_QR_HALF(zeb_sparse_##p##_qr_rsolve_i4, T, R), \
                  solve(qr_solve_mode::rsolve, ZEB_SOLVE_CALL(T)))         \
  ZEB_DEFINE_LONG(ZEB_SPARSE_QR(zeb_sparse_##p##_qr_i4, T, R), all_steps(descr, ZEB_SOLVE_CALL(T)))
// Only real types are exported, unlike the products, which use the list of all types.
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_QR)
