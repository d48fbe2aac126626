/*
 * Carries out solves that an analysis has prepared. The executors read direction and diagonal from
 * the hint, pick the record and pass both to a sweep, a substitution or a diagonal kernel. Both
 * kinds of sweep visit the levels in order and hand each block to block_solver, which calls the
 * forward or the backward kernel. The working arrays belong to the analysis and are shared between
 * calls, so a sweep holds the lock in_use from before its first use of them until it ends.
 */
#include "sparse/solve/executors.hpp"

#include <climits>

#include "sparse/solve/kernel_calls.hpp"
#include "sparse/solve/substitution.hpp"
#include "sparse/solve/sweep.hpp"
#include "spblas/operands.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse {
namespace {

/// The mirrored triangle has the transpose on the other side of its diagonal.
direction direction_of(const sparse_hint_record& hint) {
  // Two negatives cancel: an upper triangle that is transposed gives false == false and is solved
  // forward, like a plain lower one. An upper triangle with the plain operation gives false ==
  // true and runs backward.
  const bool is_lower = (hint.descr.fill == fill_mode::lower) == (hint.operation == op::plain);
  return is_lower ? direction::forward : direction::backward;
}

bool is_unit(sparse_matrix_descr descr) { return descr.diag != diag_type::non_unit; }

/// Solves the blocks of a sweep.
template <class T>
struct block_solver {
  template <class ForwardKernel, class BackwardKernel>
  void operator()(const row_block& block, ForwardKernel forward, BackwardKernel backward) const {
    const int row = starting_row(analysis, block, way);
    // The test avoids moving a null pointer, so the kernel still gets null rather than a stray
    // address.
    const T* const own_inverse = inverse != nullptr ? inverse + row : nullptr;
    if (way == direction::forward) {
      // The kernel gets y twice: the whole vector, since stored columns count from the start of
      // the matrix, and the place where this block's results begin.
      call_forward<T>(forward, analysis, block, pointers, rhs + row, y, y + row, own_inverse);
    } else {
      call_backward<T>(backward, analysis, block, rhs + row, y, y + row, own_inverse);
    }
  }

  const sparse_trsv_analysis& analysis;
  direction way;
  chunk_pointers pointers;
  const T* inverse;  ///< May be null with a unit diagonal.
  const T* rhs;
  T* y;
};

template <class T>
void trsv_dag(direction way, bool unit, T alpha, const sparse_exec_record& exec,
              const sparse_trsv_analysis& analysis, const T* x, T* y) {
  const bool forward = way == direction::forward;
  const int grain = forward ? 1 : 10000;
  // The lock comes before the scaling because the scaled copy goes into the work vector of the
  // analysis. A second solve with the same analysis waits here until this one is done.
  const std::scoped_lock turn(analysis.in_use);
  const T* rhs = x;
  // The caller's x is const, so alpha is applied to a copy: alpha 2 and x = (3, 5) give the
  // right-hand side (6, 10). With alpha 1 the kernels read x directly.
  if (alpha != T{1}) {
    scale_vector(analysis.cols, grain, alpha, x, analysis.work<T>());
    rhs = analysis.work<T>();
  }

  const block_solver<T> solve{analysis, way, chunk_pointers::passed, exec.diag_inverse.as<T>(),
                              rhs,      y};
  const sweep blocks(analysis, way, analysis.dep_count, grain);
  const claims size = forward ? claims::single_levels : claims::scheduler_pieces;
  claim_levels(analysis.nlevels, way, size, [&](int level) {
    blocks.run(level, [&](const row_block& block) {
      // The same kernel pair is passed for either direction, and block_solver uses the one that
      // fits.
      unit ? solve(block, core::sv_fwd_ker_u, core::sv_bwd_ker0_u)
           : solve(block, core::sv_fwd_ker_n, core::sv_bwd_ker0);
    });
  });
}

}  // namespace

// The record must have both an analysis and an exec record with the inverted diagonal, since
// neither pointer is tested.
template <class T>
void trsv_sweep(const sparse_storage_record& record, direction way, const T* x, T* y) {
  // As a grain, this is larger than any level can be, so no level is divided among threads.
  constexpr int never_split = INT_MAX;
  const sparse_trsv_analysis& analysis = *analysis_of(&record);
  const T* const inverse = record.exec_record->diag_inverse.as<T>();
  const block_solver<T> solve{analysis, way, chunk_pointers::withheld, inverse, x, y};
  const std::scoped_lock turn(analysis.in_use);
  const sweep blocks(analysis, way, analysis.block_order_copy, never_split);
  for (int step = 0; step < analysis.nlevels; ++step) {
    // Backward sweeps take the levels from the last to the first, because entries right of the
    // diagonal name unknowns in later blocks.
    blocks.run(nth_level(step, analysis.nlevels, way), [&](const row_block& block) {
      analysis.has_regular_chunks()
          ? solve(block, core::sv_fwd_ker_n_high_opt, core::sv_bwd_ker0_high_opt)
          : solve(block, core::sv_fwd_ker_n, core::sv_bwd_ker0);
    });
  }
}

template <class T>
int solve_executors<T>::trsv_dag_exec(const sparse_hint_record& hint, const solve_call<T>& call) {
  const sparse_storage_record* const record = swept_record(call.a, hint.descr.fill);
  trsv_dag(direction_of(hint), is_unit(hint.descr), call.alpha, *record->exec_record,
           *analysis_of(record), call.x, call.y);
  return status::ok;
}

template <class T>
int solve_executors<T>::trsv_seq_exec(const sparse_hint_record& hint, const solve_call<T>& call) {
  constexpr auto forward = direction::forward, backward = direction::backward;
  const bool unit = is_unit(hint.descr);
  // Direction and diagonal are template arguments of the substitution, so the choice among its
  // four forms is made once, before any row is visited.
  const auto substitute = direction_of(hint) == forward
                              ? (unit ? trsv_seq<T, forward, true> : trsv_seq<T, forward, false>)
                              : (unit ? trsv_seq<T, backward, true> : trsv_seq<T, backward, false>);
  const auto& record =
      hint.operation == op::plain ? *call.a.own_record : *swept_record(call.a, hint.descr.fill);
  substitute(call.alpha, record, call.x, call.y);
  return status::ok;
}

// Only the diagonal matters here, so the own record serves without a mirror. The conjugated form
// below differs in its kernel alone.
template <class T>
int solve_executors<T>::csr_ntd_trsv_exec(const sparse_hint_record&, const solve_call<T>& call) {
  csr_ntd_sv(core::csr_ntd_sv_ker, call.alpha, *call.a.own_record, is_unit(call.descr), call.x,
             call.y);
  return status::ok;
}

template <class T>
int solve_executors<T>::csr_ctd_trsv_exec(const sparse_hint_record&, const solve_call<T>& call) {
  csr_ntd_sv(core::csr_ctd_sv_ker, call.alpha, *call.a.own_record, is_unit(call.descr), call.x,
             call.y);
  return status::ok;
}

template <class T>
int solve_executors<T>::bsr_ntd_trsm_exec(const sparse_hint_record&, const solve_call<T>& call) {
  const sparse_storage_record& record = *record_for(call.a, call.operation);
  // With a unit diagonal the solution is alpha times x, and no factors are read. The lines are
  // counted in scalars: 10 block rows of size 3 make 30.
  if (is_unit(call.descr)) {
    const auto shape = spblas::lines_of(record.rows * record.block_size, call.columns,
                                        call.layout == dense_layout::row_major);
    spblas::copy_and_scale(shape, true, call.alpha, call.x, call.ldx, call.y, call.ldy);
  } else {
    bsr_ntd_trsm_run(call.alpha, record, call.layout, call.x, call.columns, call.ldx, call.y,
                     call.ldy);
  }
  return status::ok;
}

#define ZEB_INSTANTIATE(p, T, R)      \
  template struct solve_executors<T>; \
  template void trsv_sweep(const sparse_storage_record&, direction, const T*, T*);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::sparse
