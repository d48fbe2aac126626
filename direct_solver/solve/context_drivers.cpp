/// The solves on a solver_context, with the permutations before and after them. The substitutions
/// are kernels of the core; a driver prepares them, and does the diagonal step and the interchanges
/// round a single step itself. It is written as member 0 of a team, but starts no other member.

#include "direct_solver/solve/context_drivers.hpp"

#include <algorithm>
#include <atomic>
#include <memory>

#include "direct_solver/one_based_ranges.hpp"
#include "direct_solver/solve/kernels.hpp"
#include "zeb/direct_solver/solve.h"
#include "zeb/direct_solver/threads.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/context_solve.hpp"
#include "zeb_core/direct_solver/factor_kernels.hpp"
#include "zeb_core/direct_solver/tree_levels.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/spin_wait.hpp"

namespace zeb::direct_solver {

// Solves with the factor that a context holds. permute_forward brings the right-hand sides into
// work_rhs, context_driver runs the forward, diagonal and backward steps on them in place, and
// permute_backward carries the result to sol or rhs. The two solve entries differ in the
// driver_shape they fill in, which names the kernels, the team they are told of and the number of
// barrier records. Blocks of the factor in memory may be conjugated during a run and are
// conjugated back before it ends.
void slv_spin_wait(slv_sync_record& barrier, int team) {
  if (team == 1) return;
  zeb_serv_inspector_suppress();
  // The count of arrivals is not reset here, so each wait aims team - 1 higher than the one
  // before: a team of 4 waits for 3, then 6, then 9.
  const std::uint64_t target = barrier.target + team - 1;
  spin_until([&] { return std::atomic_ref(barrier.arrivals).load() >= target; });
  barrier.target = target;
  zeb_serv_inspector_unsuppress();
}

namespace {

// The status both for barrier records that could not be allocated and for a nonzero error from a
// kernel.
constexpr int failed = -2;

/// What differs between the driver for one column and the one for several.
template <class T>
struct driver_shape {
  using kernel = ZEB_KIV_CONTEXT_SWEEP((*), T, );

  bool one_column;
  int team;
  int barriers;
  int thread_ranges;  ///< The pairs of range_table_b in each group that the kernels may read.
  kernel forward, backward;
};

template <class T>
class context_driver {
 public:
  context_driver(solver_context<T>& context, const driver_shape<T>& shape)
      : context_(context), shape_(shape) {}

  int run() {
    if (!barriers_) return failed;
    std::uninitialized_value_construct_n(barriers_.data(), shape_.barriers);
    const one_based_ranges tree(context_.range_table_a.data(), 2 * context_.range_count_a);
    // With range_count_b = 3, one part and a team of 4 the count is 12; from two parts on,
    // part_count replaces the team. The driver for several columns passes 0 thread ranges, so with
    // a single part its count is 0.
    const one_based_ranges threads(
        context_.range_table_b.data(),
        context_.range_count_b *
            (context_.part_count >= 2 ? context_.part_count : shape_.thread_ranges));
    if (shape_.one_column && !is_on_disk(context_)) clear_work_vectors();

    // Between single steps x has its interchanges undone.
    const bool is_single_step = kind_.has_diagonal() && context_.solve_mode != 0;
    // A step that starts after the forward one must first put the interchanges back into x. A lone
    // diagonal step thus applies them here and undoes them at the end, while a lone backward step
    // only applies them.
    if (is_single_step && !phases_.forward && (phases_.diagonal || phases_.backward))
      interchange(false);
    // Conjugating twice restores the values, so this call and the one after the backward step must
    // stay paired, with no return between them.
    conjugate_all_blocks();
    if (phases_.forward) substitute(shape_.forward);
    if (phases_.diagonal && kind_.has_diagonal()) diagonal_step();
    if (phases_.backward) substitute(shape_.backward);
    conjugate_all_blocks();
    if (is_single_step && context_.part_index == 0 && !phases_.backward &&
        (phases_.forward || phases_.diagonal)) {
      interchange(true);
    }
    // An error does not cut the run short: the later steps still run, and so does the second
    // conjugation.
    return error_ != 0 ? failed : 0;
  }

 private:
  /// Whatever team the kernels are told of, nobody else would arrive.
  void wait() const { slv_spin_wait(barriers_[0], 1); }

  // The row count comes from the pair at range_count_a in the first table. It is capped by the
  // size of work1, so a larger range cannot write past the end; work2 is cleared whole.
  void clear_work_vectors() const {
    const supernode_range top = pair_at(context_.range_table_a.data(), context_.range_count_a);
    const std::size_t rows = rows_of(context_.layout, top).count;
    std::fill_n(context_.work1.data(), std::min(rows, context_.work1.size()), T{0});
    context_.work2.fill(T{0});
  }

  // Applies the interchanges to x, or takes them back if `undo` is set. When the solve goes round
  // the complement, modes other than 2 stop before the first marked supernode: if that is 8 of 10,
  // only 1 to 7 take part.
  void interchange(bool undo) const {
    const bool leading_only = goes_round_complement(context_) && context_.solve_mode != 2;
    wait();
    blkslv_pivots(factor_, context_.diagonal_pivoting != 0, undo, !undo,
                  leading_only ? first_marked_supernode(context_) - 1 : context_.nsuper, x_);
    wait();
  }

  // For several columns only. The driver for one column conjugates each block just around its use
  // in diagonal_step.
  void conjugate_all_blocks() const {
    if (shape_.one_column || !conjugates_all_blocks(context_)) return;
    for (int number = 1; number <= context_.nsuper; ++number) {
      conjugate_diagonal_block(factor_.supernode(number));
    }
  }

  // The kernel may be told of a larger team, but it is called once, as member 0.
  void substitute(typename driver_shape<T>::kernel kernel) {
    wait();
    kernel(&context_, 0, shape_.team, barriers_.data(), 0, 1, context_.nsuper, 0, &error_);
    wait();
  }

  // With 10 supernodes, the first marked one being 8, the diagonal phase gives 8 to 10, the
  // forward phase 1 to 7, and a full solve 1 to 10. A range whose last lies below its first is
  // empty, and the loop over it does nothing.
  supernode_range diagonal_range() const {
    const auto is_step = [&](int phase) {
      return goes_round_complement(context_) && context_.phase == phase;
    };
    supernode_range range{1, context_.nsuper};
    if (context_.params[ZEB_KIV_PARTIAL] != 0 || is_step(ZEB_KIV_DIAGONAL_STEP)) {
      range.first = std::max(1, first_marked_supernode(context_));
    }
    if (is_step(ZEB_KIV_FORWARD_STEP))
      range.last = std::min(range.last, first_marked_supernode(context_) - 1);
    return range;
  }

  /// A failed read shows only in the context's `failure`.
  supernode_view<T> read_panel(int number) const {
    // Every panel goes into the same buffer, so a view is good only until the next read.
    const supernode_shape shape = context_.layout.shape_of(number);
    T* const buffer = context_.ooc.l_buffer.data();
    wait();
    member_for<T, ZEB_KIV_PRECISIONS(kiv_ooc_read)>(&context_, 0, buffer, shape.l_start,
                                                    shape.l_size(), sizeof(T));
    wait();
    return {shape, nullptr, buffer, nullptr, factor_.pivots + shape.first_row, nullptr};
  }

  void diagonal_step() const {
    const bool on_disk = is_on_disk(context_);
    // Covers the blocks that are conjugated one at a time, either in the factor itself or in the
    // buffer just read from disk.
    const bool conjugates_each =
        kind_.is_bunch_kaufman() && kind_.conjugated && (shape_.one_column || on_disk);
    const supernode_range range = diagonal_range();
    for (int number = range.first; number <= range.last; ++number) {
      if (!on_disk) fetch_diagonal_ahead(factor_, number, range.last);
      const supernode_view<T> s = on_disk ? read_panel(number) : factor_.supernode(number);
      if (conjugates_each) conjugate_diagonal_block(s);
      solve_with_diagonal(kind_, s, x_, diagonal_blocks::conjugated);
      // A block in memory belongs to the factor and must get its values back. With several columns
      // this flag implies a panel from disk, whose buffer the next read overwrites, so nothing is
      // restored.
      if (conjugates_each && shape_.one_column) conjugate_diagonal_block(s);
    }
  }

  // The members below are initialized from context_ and shape_ in order of declaration, so these
  // two must stay first.
  solver_context<T>& context_;
  driver_shape<T> shape_;
  factor_view<T> factor_ = factor_of(context_);
  solve_kind kind_ = kind_of(context_, context_.params[ZEB_KIV_SYSTEM]);
  solve_phases phases_ = solve_phases::of(context_.solve_mode, goes_round_complement(context_));
  // The solves work in place on work_rhs; the driver for one column takes only the first, whatever
  // nrhs says.
  vectors<T> x_{context_.work_rhs, shape_.one_column ? 1 : context_.nrhs, context_.rows()};
  malloc_scratch<slv_sync_record> barriers_{static_cast<std::size_t>(shape_.barriers)};
  int error_ = 0;
};

template <class T>
int solve_one_column(zeb_kiv_context* opaque) {
  solver_context<T>& context = context_of<T>(opaque);
  const int team = is_on_disk(context) ? 1 : context.thread_parts;
  return context_driver<T>(context,
                           {.one_column = true,
                            .team = team,
                            .barriers = 2 * context.range_count_b * team,
                            .thread_ranges = team,
                            .forward = member_for<T, ZEB_KIV_SUFFIXED(kiv_slv_fwd_single)>,
                            .backward = member_for<T, ZEB_KIV_SUFFIXED(kiv_slv_bwd_single)>})
      .run();
}

/// The team is never larger than one, so member 0 takes all columns.
template <class T>
int solve_columns(zeb_kiv_context* opaque) {
  solver_context<T>& context = context_of<T>(opaque);
  // Without columns the team would be capped to 0, leaving no barrier record for the waits to
  // refer to.
  if (context.nrhs < 1) return 0;
  int team = 1;
  zeb_kiv_kiv_get_omp_num_threads(&team);
  team = std::min(team, context.nrhs);
  return context_driver<T>(context,
                           {.one_column = false,
                            .team = team,
                            .barriers = 2 * team,
                            .thread_ranges = 0,
                            .forward = member_for<T, ZEB_KIV_SUFFIXED(kiv_slv_fwd_single_nrhs)>,
                            .backward = member_for<T, ZEB_KIV_SUFFIXED(kiv_slv_bwd_single_nrhs)>})
      .run();
}

const int* row_order(const context_base& context) {
  return (context.vbsr_flag != 0 ? context.node_order : context.perm).data();
}

template <class T>
int permute_forward(zeb_kiv_context* opaque) {
  const solver_context<T>& context = context_of<T>(opaque);
  if (context.part_index != 0) return 0;
  const int n = context.rows();
  // With n = 10 and ns = 3 only positions 7 to 9 are gathered. The seven before them are set to
  // zero, since work_rhs may still hold values of an earlier solve.
  const int first = has_partial_rhs(context.params[ZEB_KIV_PARTIAL]) ? n - context.ns : 0;
  const int* const perm = row_order(context);
  for (int j = 0; j < context.nrhs; ++j) {
    const T* const source = at(context.rhs, n, 0, j);
    T* const target = at(context.work_rhs, n, 0, j);
    std::fill_n(target, first, T{0});
    for (int i = first; i < n; ++i) target[i] = source[perm[i]];
  }
  return 0;
}

template <class T>
int permute_backward(zeb_kiv_context* opaque) {
  const solver_context<T>& context = context_of<T>(opaque);
  if (context.part_index != 0) return 0;
  const int n = context.rows();
  const int first = has_partial_solution(context.params[ZEB_KIV_PARTIAL]) ? n - context.ns : 0;
  const int* const perm = row_order(context);
  const int* const iperm = (context.vbsr_flag != 0 ? context.vbsr_iperm : context.iperm).data();
  T* const destination = context.params[ZEB_KIV_OVERWRITE_RHS] != 0 ? context.rhs : context.sol;
  for (int j = 0; j < context.nrhs; ++j) {
    const T* const source = at(context.work_rhs, n, 0, j);
    T* const target = at(destination, n, 0, j);
    // A full solution is gathered through the inverse permutation. A partial one is scattered
    // through perm from its last ns positions, so the other rows of the destination keep what they
    // held.
    if (first == 0) {
      for (int row = 0; row < n; ++row) target[row] = source[iperm[row]];
    } else {
      for (int i = first; i < n; ++i) target[perm[i]] = source[i];
    }
  }
  return 0;
}

// Hands out panel numbers from the top: a counter of 5 gives panel 5 and becomes 4. In modes other
// than 0 and 1 both stay as they are.
void draw_panel_downwards(int& panel, int& counter, int mode) {
  if (mode == 0 || mode == 1) panel = counter--;
}

}  // namespace
}  // namespace zeb::direct_solver

#define ZEB_EXPORT_CONTEXT_DRIVERS(sp, field, T, R)                                               \
  ZEB_DEFINE(zeb_kiv_##sp##kiv_slv_omp_driver##field, 1, zeb::direct_solver::solve_one_column<T>) \
  ZEB_DEFINE(zeb_kiv_##sp##kiv_slv_omp_driver_nrhs##field, 1,                                     \
             zeb::direct_solver::solve_columns<T>)                                                \
  ZEB_DEFINE(zeb_kiv_##sp##kiv_fwd_perm_sol##field, 1, zeb::direct_solver::permute_forward<T>)    \
  ZEB_DEFINE(zeb_kiv_##sp##kiv_bwd_perm_sol##field, 1, zeb::direct_solver::permute_backward<T>)
ZEB_KIV_FOR_ALL_TYPES(ZEB_EXPORT_CONTEXT_DRIVERS)

ZEB_DEFINE(zeb_kiv_get_inv_panel, 3, zeb::direct_solver::draw_panel_downwards)
ZEB_DEFINE(zeb_kiv_sp_get_inv_panel, 3, zeb::direct_solver::draw_panel_downwards)
