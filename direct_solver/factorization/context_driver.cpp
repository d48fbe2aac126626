/// The factorization on a context. The core's kernels do the work, and run the threads; the driver
/// hands them all supernodes at once or, on disk, one range after another. Between the main pass
/// and that over a Schur complement it gathers the complement.

#include <algorithm>
#include <array>
#include <optional>

#include "direct_solver/factorization/schur.hpp"
#include "direct_solver/one_based_ranges.hpp"
#include "zeb/direct_solver/factorization.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/factor_kernels.hpp"
#include "zeb_core/direct_solver/records.hpp"
#include "zeb_core/direct_solver/streams.hpp"
#include "zeb_core/verbose.hpp"

namespace zeb::direct_solver {
namespace {

/// What all kernel calls of one run share.
class kernel_caller {
 public:
  // Each thread part gets four cache lines of the work block: with 8 parts that is 32 lines, or
  // 2048 bytes. The block is set to zero here, once, and not between calls, so a later kernel call
  // finds what an earlier one left.
  explicit kernel_caller(context_base& context)
      : context_(context), work_block_(4 * std::size_t(context.thread_parts)) {
    for (cache_line& line : work_block_) line.word = 0;
  }

  void operator()(decltype(&zeb_kiv_kiv_fct_single_real) kernel, supernode_range range) {
    kernel(&context_, 0, context_.thread_parts, work_block_.data(), option_block_.data(),
           range.first, range.last, 0, counters_.data(), &status_);
  }

  // Belongs after the last pass. When a run ends early because a panel does not fit, this is
  // skipped and params keeps its former counts.
  void store_counters() const {
    context_.params[ZEB_KIV_PERTURBED] = counters_[0];
    context_.params[ZEB_KIV_POSITIVE] = counters_[1];
    context_.params[ZEB_KIV_NEGATIVE] = counters_[2];
  }

 private:
  // The alignment also pads the size to 64 bytes, so that no two words share a cache line and
  // threads writing neighbouring words do not slow each other down.
  struct alignas(64) cache_line {
    std::int64_t word;
  };

  context_base& context_;
  array<cache_line> work_block_;
  std::array<int, 128> option_block_ = {48};
  std::array<int, 3> counters_ = {};
  int status_ = 0;
};

/// The longest range from `first` on whose L panels fit the limit; empty if the first one does not.
supernode_range fct_driver_panel_range(const context_base& context, int first, offset limit) {
  // The loop stops at the first supernode that no longer fits, so the range ends one before it.
  // With L sizes of 40, 30 and 50 from supernode 1 on and a limit of 100, the sums are 40, 70 and
  // 120, and the result is {1, 2}. If the first size is already over the limit, the result is
  // {first, first - 1}.
  int end = first;
  for (offset values = 0; end <= context.nsuper; ++end) {
    values += context.layout.shape_of(end).l_size();
    if (values > limit) break;
  }
  return {first, end - 1};
}

// Carries out one run: it prepares the context, factors from supernode 1 on, gathers the Schur
// complement if there is one, and in mode 2 factors the complement's supernodes too. The results
// stay in the context; the object itself holds a reference to it and the bounds of the complement.
template <class T>
class context_factorization {
 public:
  explicit context_factorization(solver_context<T>& context) : context_(context) {}

  /// Returns 0, or -2 if a panel does not fit the buffer. Throws if memory is refused.
  int run() {
    std::optional<sparse_schur> sparse;
    if (has_schur() && context_.schur_sparse == 1) {
      sparse.emplace(block_, context_.layout, trailing(), context_.schur_ia.data());
    }
    kernel_caller call(context_);
    std::fill_n(context_.fill_counts.data(), context_.nsuper, 0);
    const int group = context_.part_count >= 2 ? context_.part_count : context_.thread_parts;
    const one_based_ranges tree(context_.range_table_a.data(), 2 * context_.range_count_a);
    const one_based_ranges threads(context_.range_table_b.data(), context_.range_count_b * group);
    prepare_main_pass(has_schur() && !sparse);

    if (!run_pass(call, 1)) return ZEB_KIV_NO_MEMORY;
    // The complement has to be read before the second pass, which factors the same trailing panels
    // in place.
    if (has_schur()) gather_schur(sparse);
    if (has_schur() && schur_mode() == 2) {
      // On disk this flag also makes the pass read its panels back before it works on them.
      context_.schur_pass = 1;
      if (!run_pass(call, trailing().first)) return ZEB_KIV_NO_MEMORY;
    }
    call.store_counters();
    return 0;
  }

 private:
  using kernels = factor_kernels<T>;

  int schur_mode() const { return context_.params[ZEB_KIV_SCHUR]; }
  bool has_schur() const { return (schur_mode() == 1 || schur_mode() == 2) && context_.ns >= 1; }
  bool is_on_disk() const { return context_.params[ZEB_KIV_OUT_OF_CORE] != 0; }
  bool wants_inverse() const { return !is_complex<T> && context_.params[ZEB_KIV_INVERSE] == 1; }

  // column_super is indexed from 0 by columns that count from 1: for n = 10 and ns = 3 the
  // complement begins at column 8, whose supernode is in element 7.
  supernode_range trailing() const {
    return {context_.column_super[block_.first_column - 1], context_.nsuper};
  }

  dense_schur<T> dense() const { return {block_, context_.mtype != 6, context_.schur_dense}; }

  void prepare_main_pass(bool has_dense_schur) {
    if (context_.msglvl == 1) {
      zeb_serv_printf_s("Memory allocated on phase %3d \t%4.4lf MB\n", 22,
                        static_cast<double>(context_.mem_current) / 1048576);
    }
    if (wants_inverse()) prepare_inverse_blocks();
    context_.schur_pass = 0;
    context_.aux_values.fill(T{});
    // Other parts stop here, so the dense complement is cleared, and the progress display opened,
    // by part 0 alone.
    if (context_.part_index != 0) return;
    if (has_dense_schur) dense().clear();
    const int opening = -1, percent = 0;
    if (context_.msglvl != 0) kernels::prints_per_cent(&opening, &percent);
  }

  /// The two arrays stay in the context for later runs.
  void prepare_inverse_blocks() {
    array<offset>& starts = context_.inv_block_offsets;
    if (!starts) starts = context_.template obtain<offset>(context_.n + 2);
    starts[0] = 0;
    // Each block is a full square: widths 2 and 3 give the starts 0, 4 and 13, and room for 14
    // values is asked for. The block of supernode s begins at starts[s - 1].
    for (int s = 1; s <= context_.nsuper; ++s) {
      const offset width = context_.layout.shape_of(s).columns;
      starts[s] = starts[s - 1] + width * width;
    }
    if (context_.inv_block_values) return;
    context_.inv_block_values = context_.template obtain<T>(starts[context_.nsuper] + 1);
  }

  /// Has the supernodes from `first` on factored. False if a panel does not fit the buffer.
  bool run_pass(kernel_caller& call, int first) {
    if (!is_on_disk()) {
      call(kernels::fct_single, {first, context_.nsuper});
    } else if (!run_pass_on_disk(call, first)) {
      return false;
    }
    if (wants_inverse()) call(kernels::inverse_single, {1, context_.nsuper});
    return true;
  }

  bool run_pass_on_disk(kernel_caller& call, int first) {
    while (first <= context_.nsuper) {
      const supernode_range range =
          fct_driver_panel_range(context_, first, context_.ooc.panel_limit);
      // An empty range would leave first where it is, and the loop would not end.
      if (range.empty()) return false;
      if (context_.schur_pass == 1) transfer_both(kernels::ooc_read, range);
      call(kernels::fct_right_single, range);
      call(kernels::fct_single, range);
      transfer_both(kernels::ooc_write, range);
      // The next range is loaded into the same buffer, so the map entries of the panels just
      // written are voided. The loop also moves first on to the start of that range.
      for (; first <= range.last; ++first) context_.ooc.panel_map[first - 1] = -1;
    }
    return true;
  }

  /// Reads or writes the panels of a range, through the stream's buffer.
  void transfer(decltype(&zeb_kiv_kiv_ooc_read) move, int stream, supernode_range range) const {
    const array<T>& buffer = stream == l_stream ? context_.ooc.l_buffer : context_.ooc.u_buffer;
    move(&context_, stream, buffer.data(), stream_start(context_.layout, stream, range.first),
         stream_size(context_.layout, stream, range), sizeof(T));
  }

  void transfer_both(decltype(&zeb_kiv_kiv_ooc_read) move, supernode_range range) const {
    transfer(move, l_stream, range);
    if (context_.unsymmetric != 0) transfer(move, u_stream, range);
  }

  /// On disk the panels are read into the buffers.
  supernode_view<T> fetch(int supernode) const {
    if (!is_on_disk()) {
      const numeric_factor<T>& factor = context_.factor();
      return factor_view<T>{context_.layout, factor.factor_values.data(), factor.u_values.data()}
          .supernode(supernode);
    }
    // The view returned below points into the shared buffers, so the next fetch from disk
    // overwrites its values. Finish with one supernode before fetching another.
    if (block_.has_u) transfer(kernels::ooc_read, u_stream, {supernode, supernode});
    transfer(kernels::ooc_read, l_stream, {supernode, supernode});
    return {context_.layout.shape_of(supernode),
            context_.layout.rows_of(supernode),
            context_.ooc.l_buffer.data(),
            context_.ooc.u_buffer.data(),
            nullptr,
            nullptr};
  }

  void gather_schur(const std::optional<sparse_schur>& sparse) const {
    for (int supernode = trailing().first; supernode <= context_.nsuper; ++supernode) {
      const supernode_view<T> s = fetch(supernode);
      if (sparse) {
        sparse->gather(supernode, s, context_.schur_ja.data(), context_.schur_values.data());
      } else {
        dense().gather(s);
      }
    }
  }

  solver_context<T>& context_;
  // context_ must stay declared above this member, whose initializer reads it.
  const schur_block block_{context_.ns, context_.n - context_.ns + 1,
                           is_unsymmetric(context_.mtype)};
};

template <class T>
int fct_omp_driver(zeb_kiv_context* context) {
  return unless_refused(ZEB_KIV_NO_MEMORY,
                        [&] { return context_factorization<T>(context_of<T>(context)).run(); });
}

}  // namespace
}  // namespace zeb::direct_solver

#define ZEB_EXPORT_CONTEXT_DRIVER(sp, field, T, R) \
  ZEB_DEFINE(zeb_kiv_##sp##kiv_fct_omp_driver##field, 1, zeb::direct_solver::fct_omp_driver<T>)
ZEB_KIV_FOR_ALL_TYPES(ZEB_EXPORT_CONTEXT_DRIVER)
