/// The entry of the threaded solve: it works out which rows and supernodes a call concerns,
/// gathers, runs one launcher, and scatters.

#include <algorithm>
#include <complex>
#include <numeric>

#include "direct_solver/threaded_solve/launcher.hpp"
#include "zeb/direct_solver/threaded_solve.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

namespace entry = control_entry;

/// Two options that the solver's own entry never sets. Any value of the second keeps a solve from
/// being distributed, and so does a 1 in the first.
constexpr int marks_option = 55, serial_option = 90;

/// The arguments of a call; the values are real or complex over R.
template <class R>
struct dispatch_args {
  int nrhs;
  void *x, *b, *scatter_work;
  factor_layout layout;  ///< As passed: which of its arrays count, the control array says.
  void *factor_values, *u_values;
  int *pivots, *column_pivots;
  const int *perm, *match_perm, *column_super, *row_block_start, *ddist;
  const R* scale;
  int* control;
  int partial_kind, partial_rows;
  int* marks;
};

/// The caller's row at each of the factor's, from `perm`, which lists blocks.
class row_permutation {
 public:
  /// `row_block_start` is null unless the blocks are variable.
  row_permutation(int n, int nrows, const int* perm, int block_size, const int* row_block_start) {
    // Without blocks `perm` already lists rows, so it is used directly. It is borrowed and must
    // outlive this object.
    if (block_size <= 1 && row_block_start == nullptr) {
      rows_ = perm;
      return;
    }
    expanded_ = malloc_scratch<int>(nrows);
    rows_ = expanded_.data();
    is_refused_ = !expanded_;
    const factor_layout callers{.block_size = block_size, .vbsr_starts = row_block_start};
    for (int i = 0, done = 0; expanded_ && i < n; ++i) {
      // Each block becomes its rows, counted from 1: with a block size of 3, block 2 gives 4, 5
      // and 6. A negative size counts as 0, so that `done` never moves back over rows already
      // written.
      const int size = std::max(callers.rows_in(perm[i]), 0);
      std::iota(&expanded_[done], &expanded_[done] + size, callers.first_row_of(perm[i]) + 1);
      done += size;
    }
  }

  bool is_refused() const { return is_refused_; }
  const int* data() const { return rows_; }

 private:
  malloc_scratch<int> expanded_;
  const int* rows_ = nullptr;
  bool is_refused_ = false;
};

/// What a partial or a split solve leaves of the whole.
struct solve_window {
  // The extent limits which supernodes are solved, and the two rows limit what is copied in and
  // out. They are set apart because a partial solve may need all of b and yet return only part of
  // x.
  solve_extent extent;
  int first_gathered = 0, first_scattered = 0;  ///< Rows from 0.
};

template <class T>
class dispatcher {
 public:
  explicit dispatcher(const dispatch_args<real_t<T>>& args) : args_(args) {}

  /// The error word: 0, or 1.
  int run() const {
    // This comes first because it can fail for want of memory, and then the call returns before
    // marks, x or b have been written.
    const row_permutation rows(n_, nrows_, args_.perm, layout_.block_size,
                               has_variable_blocks() ? args_.row_block_start : nullptr);
    if (rows.is_refused()) return 1;
    // The launchers get `marks` through the record, so both entries must be set before launch().
    args_.marks[0] = has_marks_flag();
    args_.marks[1] = std::max(args_.partial_kind, 0);

    const solve_window window = window_of_call();
    gather(rows.data(), window.first_gathered);
    const int error = launch(window);
    // After an error the scatter is left out only if the destination is 1. With any other
    // destination the caller's array is still written.
    if (error == 0 || control_[entry::destination] != 1)
      scatter(rows.data(), window.first_scattered);
    return error;
  }

 private:
  bool has_variable_blocks() const { return control_[entry::variable_blocks] == 1; }
  bool has_marks_flag() const {
    return control_[serial_option] == 1 || control_[marks_option] == 1;
  }

  int threads() const {
    // The serial option holds a solve to one thread only for a single column. Several columns may
    // still use the threads, though is_distributed() turns them down in any case.
    const bool is_kept_serial = control_[serial_option] != 0 && args_.nrhs == 1;
    // A matrix below the least order also runs on one thread, whatever number the control array
    // asks for.
    return n_ >= ZEB_KIV_LEAST_THREADED_ORDER && !is_kept_serial ? control_[entry::threads] : 1;
  }

  factor_layout layout_in_force() const {
    factor_layout layout = args_.layout;
    // Variable blocks take their sizes from the start array, so the fixed size is set to 1. Arrays
    // that do not count for this call become null, which keeps a stale pointer from the caller
    // from choosing the wrong case later.
    layout.block_size = has_variable_blocks() ? 1 : control_[entry::block_size];
    if (!has_variable_blocks()) layout.vbsr_starts = nullptr;
    if (!is_unsymmetric(control_[entry::type])) layout.u_value_start = nullptr;
    return layout;
  }

  solve_window window_of_call() const {
    const int mode = control_[entry::solve_mode], partial = args_.partial_kind;
    // The default is the whole matrix: all supernodes, with gathering and scattering from row 0.
    solve_window window{{mode, {1, nsuper_}}};
    if (partial > 0 && args_.partial_rows > 0) {
      // Partial rows are counted from the end and in blocks. With n = 10 and 3 partial rows,
      // `leading` is 7, and with a block size of 2 the first row is 14. Entry 7 of `column_super`
      // is the eighth column's, and its supernode starts the range.
      const int leading = n_ - args_.partial_rows, first_row = layout_.first_row_of(leading + 1);
      window.extent.range.first = args_.column_super[leading];
      // The backward step alone needs all of its input, however sparse b was.
      if (partial == 1 || (partial == 2 && mode != 3)) window.first_gathered = first_row;
      // Scattering starts late only if the caller wants just the trailing part of the solution.
      // The rows before it in the caller's array are then not asked for.
      if (has_partial_solution(partial)) window.first_scattered = first_row;
    }
    if (control_[entry::split] != 0 && mode != 0) {
      // A split step replaces the extent, including a range that a partial solve has just set,
      // while the rows to gather and scatter stay. With n = 10 and 4 Schur rows, entry 6 gives the
      // supernode of the seventh column, where the trailing part begins.
      const int first_trailing = args_.column_super[n_ - control_[entry::schur_rows]];
      window.extent = solve_extent::of_split_step(mode, first_trailing, nsuper_);
    }
    return window;
  }

  bool is_distributed() const {
    // If the first part holds all supernodes but the last and the second part only the last, there
    // are no separate branches to share out. For 8 supernodes these pairs are 1 to 7 and 8 to 8.
    const bool has_no_tree = pair_at(args_.ddist, 0) == supernode_range{1, nsuper_ - 1} &&
                             pair_at(args_.ddist, 1) == supernode_range{nsuper_, nsuper_};
    const bool is_whole =
        control_[entry::split] == 0 && args_.partial_kind == 0 && args_.partial_rows == 0;
    // Every part needs a thread of its own, so more parts than threads rule this out, as do
    // several columns and any partial or split solve.
    return threads() >= 2 && control_[entry::parts] <= threads() && args_.nrhs == 1 &&
           !has_no_tree && is_whole && control_[serial_option] == 0 && !has_marks_flag();
  }

  /// An unknown type solves nothing.
  int launch(const solve_window& window) const {
    const std::optional<sssslv_kind> kind =
        sssslv_kind_for(!is_complex<T>, control_[entry::type], control_[entry::pivoting],
                        control_[entry::transpose]);
    // The 0 counts as success, so run() goes on to scatter what gather() put into x.
    if (!kind) return 0;
    // Mode and range come from the window and not straight from the control array; otherwise a
    // partial or split call would run over the whole factor. `layout_` is the adjusted layout,
    // with the arrays that do not count set to null.
    const sssslv_record<T> record{
        .kind = *kind,
        .factor = {layout_, static_cast<T*>(args_.factor_values), static_cast<T*>(args_.u_values),
                   args_.pivots, args_.column_pivots},
        .nrows = nrows_,
        .nsuper = nsuper_,
        .nrhs = args_.nrhs,
        .x = x_,
        .work1_len = control_[entry::panel_height] * control_[entry::block_size],
        .solve_mode = window.extent.mode,
        .supernode_marks = args_.marks,
        .range = window.extent.range,
        .diag_with_forward = control_[entry::split] != 0};
    // The test at compile time keeps the distributed launcher from being instantiated for complex
    // values, which always take the plain one.
    if constexpr (!is_complex<T>) {
      if (is_distributed())
        return launch_distributed(record, threads(), control_[entry::parts], args_.ddist);
    }
    return launch_plain(record);
  }

  /// The rows before the first become zero.
  void gather(const int* rows, int first) const {
    const transfer_scaling scaling = transfer_scaling::of_gather(control_);
    // Both routines take the same arguments, so a generic lambda lets the list be written once.
    // The first row is passed counting from 1.
    const auto call = [&](auto routine) {
      routine(threads(), nrows_, control_[entry::type], args_.nrhs, x_, b_, rows, args_.match_perm,
              args_.scale, int{scaling.scales}, int{scaling.divides}, first + 1,
              control_[entry::transpose]);
    };
    args_.nrhs == 1 ? call(psol_fwgath_vyn) : call(psol_fwgath);
    // x may still hold values from earlier use in the rows that were not gathered, and the solve
    // must see zeros there. With `first` at 14, rows 0 to 13 of each column are cleared; with 0
    // nothing is.
    for (int j = 0; j < args_.nrhs; ++j) std::fill_n(at(x_, nrows_, 0, j), first, T{0});
  }

  void scatter(const int* rows, int first) const {
    const transfer_scaling scaling = transfer_scaling::of_scatter(control_);
    const auto call = [&](auto routine) {
      // The routine wants the count by address, so it gets a local variable of its own.
      int count = threads();
      routine(control_[entry::destination], &count, nrows_, control_[entry::type], args_.nrhs, x_,
              b_, static_cast<T*>(args_.scatter_work), rows, args_.scale, args_.match_perm,
              args_.nrhs, int{scaling.scales}, int{scaling.divides}, first + 1,
              control_[entry::transpose]);
    };
    // Complex values take the first routine for any number of columns, unlike in gather(), where
    // the number of columns alone decides.
    is_complex<T> || args_.nrhs == 1 ? call(psol_bwscat_vyn) : call(psol_bwscat);
  }

  // The order of these members matters: the layout is worked out from `args_` and `control_`, and
  // the number of rows from the layout and `n_`. The first row of the block after the last equals
  // the number of rows, so n = 10 with a block size of 2 gives 20.
  const dispatch_args<real_t<T>>& args_;
  const int* control_ = args_.control;
  T* x_ = static_cast<T*>(args_.x);
  T* b_ = static_cast<T*>(args_.b);
  int n_ = control_[entry::n], nsuper_ = control_[entry::nsuper];
  factor_layout layout_ = layout_in_force();
  int nrows_ = layout_.first_row_of(n_ + 1);
};

template <class R>
void dispatch(const dispatch_args<R>& args) {
  // Whether the untyped arrays hold real or complex values is known only at run time, so both
  // dispatchers are compiled and the control array picks one.
  const int error = args.control[entry::reals] == 1 ? dispatcher<R>(args).run()
                                                    : dispatcher<std::complex<R>>(args).run();
  args.control[entry::status] = error;
  // The status is written on every call, but this entry only after an error, so a call that
  // succeeds leaves its earlier value.
  if (error != 0) args.control[entry::failed] = -1;
}

}  // namespace
}  // namespace zeb::direct_solver

// The layout is filled by position, and the 1 in it only holds the place of the block size: the
// dispatcher puts in the value that the control array calls for.
#define ZEB_EXPORT_DISPATCHER(sp, c, T, R)                                                         \
  ZEB_DEFINE_LONG(ZEB_KIV_THREADED_SOLVE(zeb_kiv_##sp##sssslv_thr_vortane, R),                     \
                  zeb::direct_solver::dispatch<R>(                                                 \
                      {.nrhs = *nrhs,                                                              \
                       .x = x,                                                                     \
                       .b = b,                                                                     \
                       .scatter_work = scatter_work,                                               \
                       .layout = {super_start, index_start, row_index, value_start, u_value_start, \
                                  1, vbsr_starts, vbsr_xlnz, vbsr_row_offset},                     \
                       .factor_values = factor_values,                                             \
                       .u_values = u_values,                                                       \
                       .pivots = pivots,                                                           \
                       .column_pivots = column_pivots,                                             \
                       .perm = perm,                                                               \
                       .match_perm = match_perm,                                                   \
                       .column_super = column_super,                                               \
                       .row_block_start = row_block_start,                                         \
                       .ddist = ddist,                                                             \
                       .scale = scale,                                                             \
                       .control = control,                                                         \
                       .partial_kind = partial_solve_params[ZEB_KIV_PARTIAL_KIND],                 \
                       .partial_rows = partial_solve_params[ZEB_KIV_PARTIAL_ROWS],                 \
                       .marks = marks}))
ZEB_KIV_FOR_REAL_PREFIXES(ZEB_EXPORT_DISPATCHER)
