/// The solve by chunks of columns: each goes through all its steps, on the kernels of the fused
/// routines, before the next one begins.

#include <algorithm>

#include "direct_solver/fused/diagonal_step.hpp"
#include "direct_solver/fused/factor_and_solve.hpp"
#include "zeb/direct_solver/threads.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/substitution.hpp"
#include "zeb_core/direct_solver/work_array.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/verbose.hpp"

namespace zeb::direct_solver {
namespace {

/// The factor with the kernels for one system. Where that is the conjugate one, Bunch-Kaufman's
/// diagonal blocks are conjugated for as long as this lives.
template <class T>
class chunk_solver {
 public:
  // The twin takes the sequential kernels. The test on the pivoting holds for 1 and 3 alone,
  // because `& ~2` drops the one bit in which they differ.
  chunk_solver(solver_state<T>& state, const int* params, fused_row row, bool is_twin)
      : state_(state),
        factor_(state.view_of(*state.fact_cur)),
        kernels_(is_twin ? member_of<T>(row).several.seq : member_of<T>(row).several.par),
        kind_(row.kind<T>()),
        conjugates_(kind_.is_bunch_kaufman() && kind_.conjugated &&
                    (params[ZEB_KIV_PIVOTING] & ~2) == 1) {
    conjugate_blocks();
  }

  // Conjugating a second time restores the blocks, which belong to the factor and outlive this
  // object.
  ~chunk_solver() { conjugate_blocks(); }

  // A copy would conjugate the shared blocks once more on its destruction and leave them wrong for
  // the next solve.
  chunk_solver(const chunk_solver&) = delete;
  chunk_solver& operator=(const chunk_solver&) = delete;

  void solve(vectors<T> x, T* scratch) const {
    // One range covers all supernodes, so the products for later rows go straight into x, which is
    // therefore passed twice; no separate areas are needed.
    kernels_.forward(1, state_.nsuper, 0, 1, scratch, x.data, x.data, &state_, x.count);
    // The flag is false because the constructor has conjugated the blocks already; with true, each
    // would be turned back just before its use.
    if (is_indefinite(state_.control[control_entry::type])) diagonal_step(state_, kind_, x, false);
    kernels_.backward(1, state_.nsuper, scratch, x.data, &state_, x.count);
  }

 private:
  void conjugate_blocks() const {
    for (int number = 1; conjugates_ && number <= state_.nsuper; ++number) {
      conjugate_diagonal_block(factor_.supernode(number));
    }
  }

  solver_state<T>& state_;
  factor_view<T> factor_;
  kernel_set<T> kernels_;
  solve_kind kind_;
  bool conjugates_;
};

/// A system that has no kernels is only gathered and scattered.
template <class T>
void solve_each_chunk(const fused_arguments<T>& call, int chunks, T* scratch, bool is_twin) {
  solver_state<T>& state = state_of<T>(call.handle);
  const int n = state.n, type = state.control[control_entry::type];
  const bool is_exchanged = is_unsymmetric(type) && call.params[ZEB_KIV_SYSTEM] != 0;
  const row_transfer<T> transfer(state, is_exchanged ? row_rule::exchanged : row_rule::plain);
  // One vector of n is enough, since the chunks take turns and each column is copied back before
  // the next is scattered.
  T* const unscaled = work_array<T>(state).areas(chunks);
  std::optional<chunk_solver<T>> solver;
  if (const std::optional<fused_row> row = fused_row_for<T>(type, call.params)) {
    // Built in place, as the solver cannot be copied. It lives through all chunks, so the blocks
    // are conjugated once and not for each chunk.
    solver.emplace(state, call.params, *row, is_twin);
  }

  for (int index = 0; index < chunks; ++index) {
    const share columns = even_share(index, chunks, state.nrhs);
    const vectors<T> x = vectors<T>{call.x, state.nrhs, n}.columns(columns);
    for (int j = 0; j < x.count; ++j) {
      // `x` counts its columns from the start of the chunk, `b` from the first of all: in a chunk
      // that begins at column 4, j = 1 reads column 5 of `b`.
      transfer.gather({0, n}, at(call.b, n, 0, columns.first + j), x.column(j));
    }
    if (solver) {
      // One panel height is skipped for every column before the chunk.
      solver->solve(x, at(scratch, state.control[control_entry::panel_height], 0, columns.first));
    }
    // Scattering changes the order of the rows, so the solution takes a detour through `unscaled`
    // instead of being permuted within x.
    for (int j = 0; j < x.count; ++j) {
      transfer.scatter({0, n}, x.column(j), unscaled);
      transfer.copy_out(unscaled, x.column(j));
    }
  }
}

/// Returns the error.
template <class T>
int solve_by_chunks(const fused_arguments<T>& call, bool is_twin) {
  // Comes first, because everything below reads the handle as a state of this type.
  if (!is_ready_for_fused<T>(call.handle, *call.matrix_number)) return ZEB_KIV_WRONG_PHASE;
  solver_state<T>& state = state_of<T>(call.handle);
  if (state.nrhs < 1) return ZEB_KIV_SUCCESS;
  const report_clock clock(*call.msg_level);
  const double start = clock.now();

  int threads = 1;
  zeb_kiv_kiv_get_num_threads(&threads);
  // The threads only set the number of chunks, which never exceeds that of the columns: 3 columns
  // and 8 threads give 3 chunks.
  const int chunks = std::min(state.nrhs, threads);
  const malloc_scratch<T> scratch(elements(state.control[control_entry::panel_height], state.nrhs) *
                                  chunks);
  // Returns before the current factor is switched, so a refusal leaves the state as it was.
  if (!scratch) return ZEB_KIV_NO_MEMORY;
  state.fact_cur = &state.factors[*call.matrix_number - 1];
  announce_matrix(state, call);
  state.fused_flag = 0;

  solve_each_chunk(call, chunks, scratch.data(), is_twin);
  if (clock.is_running()) {
    zeb_serv_printf_s("\n\nForward and Backward substitution time : %1.7f sec",
                      clock.now() - start);
  }
  return ZEB_KIV_SUCCESS;
}

template <class T>
void slv_nrhs(const fused_arguments<T>& call, bool is_twin) {
  *call.error = solve_by_chunks(call, is_twin);
}

}  // namespace
}  // namespace zeb::direct_solver

#define ZEB_EXPORT_CHUNKS(field, T)                                            \
  ZEB_DEFINE_LONG(ZEB_KIV_FUSED(zeb_kiv_kiv_slv_nrhs_par##field, T),           \
                  zeb::direct_solver::slv_nrhs<T>(ZEB_FUSED_ARGUMENTS, false)) \
  ZEB_DEFINE_LONG(ZEB_KIV_FUSED(zeb_kiv_kiv_slv_nrhs_seq##field, T),           \
                  zeb::direct_solver::slv_nrhs<T>(ZEB_FUSED_ARGUMENTS, true))
ZEB_EXPORT_CHUNKS(_real, double)
ZEB_EXPORT_CHUNKS(_cmplx, zeb_complex_double)
