/*
 * Brings a range of supernodes up to date while the factor itself is kept on disk. assemble_range
 * may first load the range from the matrix, then lists the earlier supernodes that update it;
 * stream_sources passes their panels through a panel_window, batch by batch, while threads share
 * out the targets. obtain_factor_on_disk has to run beforehand, since it creates the store that
 * files_of looks up and divides the budget between the buffers and that window. The entry points
 * at the end move extents between a caller's buffer and the same files.
 */
#include "core/direct_solver/factorization/panel_ranges.hpp"

#include <algorithm>
#include <atomic>

#include "core/direct_solver/factorization/memory.hpp"
#include "core/parallel.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/supernode_queue.hpp"

namespace zeb::direct_solver {
namespace {

/// The part of a stream's budget that is kept for the earlier panels.
offset window_size(const solver_state_base& state, offset element_size) {
  // The floor of largest_panel lets the largest panel fit whole. Without it `fitting` could return
  // nothing, and the 0 from `load` would pass for a failed read. A budget of 1000 with a largest
  // panel of 300 gives 300, not 250.
  return std::max(budget_per_stream(state, element_size) / 4, state.largest_panel);
}

/// Which earlier supernodes update a range, and which of its own they reach. Both lists ascend.
struct incoming_updates {
  incoming_updates(const factor_structure& structure, supernode_range range,
                   supernode_range earlier) {
    // Flags, because a source may update several targets but is to be read once, and because the
    // scan below then yields ascending order. With earlier 1 to 3, target 5 updated by 2 and 4,
    // and target 6 by 2 and 3, the sources are 2, 3 and the targets 5, 6.
    array<char> is_source(structure.nsuper, 0);
    for (int target = range.first; target <= range.last; ++target) {
      bool is_reached = false;
      for (int e = structure.update_start[target - 1]; e < structure.update_start[target]; ++e) {
        if (!earlier.holds(structure.update_super[e])) continue;
        is_source[structure.update_super[e] - 1] = 1;
        is_reached = true;
      }
      if (is_reached) targets.push_back(target);
    }
    for (int source = earlier.first; source <= earlier.last; ++source) {
      if (is_source[source - 1] != 0) sources.push_back(source);
    }
  }

  array<int> sources, targets;
};

/// Earlier panels, as many at a time as fit. A U panel has the place of its L panel in an array of
/// its own.
class panel_window {
 public:
  panel_window(const factor_structure& structure, const panel_files& files, int streams,
               offset element_size, offset room)
      : layout_(structure.layout()),
        files_(files),
        streams_(streams),
        element_size_(element_size),
        room_(room),
        values_(streams * room * element_size),
        places_(structure.nsuper) {}

  /// Reads the first of these supernodes and announces the next ones. Returns how many it holds; 0
  /// after a failure.
  int load(std::span<const int> supernodes, int threads) {
    const std::span<const int> held = fitting(supernodes);
    // Places are set before the threads start, since `read` finds its destination through
    // panel_of. Panels of 10, 20 and 5 values get places 0, 10 and 30. U panels reuse them, so
    // none may outgrow its L panel.
    offset place = 0;
    for (const int supernode : held) {
      places_[supernode - 1] = std::exchange(place, place + values_of(l_stream, supernode));
    }
    std::atomic<bool> has_failed = false;
    core::share_out_pieces(threads, static_cast<int>(held.size()), [&](int item) {
      if (!read(held[item])) has_failed = true;
    });
    // This is the batch that the next call will hold, provided the caller goes on right behind the
    // panels held now.
    for (const int supernode : fitting(supernodes.subspan(held.size()))) announce(supernode);
    return has_failed ? 0 : static_cast<int>(held.size());
  }

  void* panel_of(int stream, int supernode) const {
    // Valid only for supernodes of the latest load, as older places are not cleared. With room for
    // 100 values of 8 bytes, place 10 in stream 1 is byte 880.
    return values_.data() + (stream * room_ + places_[supernode - 1]) * element_size_;
  }

  offset bytes() const { return values_.bytes(); }

 private:
  offset values_of(int stream, int supernode) const {
    return stream_size(layout_, stream, {supernode, supernode});
  }

  std::span<const int> fitting(std::span<const int> supernodes) const {
    std::size_t count = 0;
    // The break skips the increment, so the panel that overflows is not counted: with room for
    // 100, sizes 40, 50 and 30 give 2.
    for (offset values = 0; count < supernodes.size(); ++count) {
      values += values_of(l_stream, supernodes[count]);
      if (values > room_) break;
    }
    return supernodes.first(count);
  }

  bool read(int supernode) const {
    for (int stream = 0; stream < streams_; ++stream) {
      const file_extent panel =
          file_extent_of(layout_, stream, {supernode, supernode}, element_size_);
      if (!files_.read(panel, panel_of(stream, supernode))) return false;
    }
    return true;
  }

  void announce(int supernode) const {
    for (int stream = 0; stream < streams_; ++stream) {
      files_.announce(file_extent_of(layout_, stream, {supernode, supernode}, element_size_));
    }
  }

  factor_layout layout_;
  const panel_files& files_;
  int streams_;
  offset element_size_, room_;
  array<std::byte> values_;
  array<offset> places_;
};

template <class T>
void load_range(const factorization<T>& job, supernode_range range, int threads) {
  core::share_out_pieces(threads, range.last - range.first + 1, [&](int item) {
    const supernode_view<T> s = job.factor.supernode(range.first + item);
    panel_loader<T>(job.matrix, job.factor.layout, range.first + item, s).load();
  });
}

/// Applies the updates of the descendants in `held`, all of which the window has.
template <class T>
void update_from_window(const factorization<T>& job, supernode_step<T>& step, int target,
                        const panel_window& window, supernode_range held) {
  const update_lists& lists = job.updates;
  bool has_begun = false;
  for (int entry = lists.start[target - 1]; entry < lists.start[target]; ++entry) {
    const int descendant = lists.super[entry];
    // A range test is enough because the sources ascend without gaps: whatever updates a target
    // and lies between the first and last panel held is itself held. This relies on job.updates
    // naming the same sources as the structure does.
    if (!held.holds(descendant)) continue;
    // Begins a target once, and not at all if this batch has nothing for it.
    if (!std::exchange(has_begun, true)) step.begin(target);
    const supernode_shape shape = job.factor.layout.shape_of(descendant);
    const supernode_view<T> source{
        shape,
        job.factor.layout.rows_of(descendant),
        static_cast<T*>(window.panel_of(l_stream, descendant)),
        job.has_u != 0 ? static_cast<T*>(window.panel_of(u_stream, descendant)) : nullptr,
        job.factor.pivots + shape.first_row,
        nullptr};
    int never_fails = 0;
    step.apply_update(descendant, source, lists.rows[entry], never_fails);
  }
}

/// False after a failed read.
template <class T>
bool stream_sources(solver_context<T>& context, const factorization<T>& job,
                    const incoming_updates& incoming, int threads) {
  const solver_state_base& state = *context.owner;
  panel_window window(state, files_of(context), 1 + job.has_u, sizeof(T),
                      window_size(state, sizeof(T)));
  // Only the peak counts the window, which is gone again when this function returns.
  context.mem_peak = std::max(context.mem_peak, context.mem_current + window.bytes());

  for (std::span<const int> rest = incoming.sources; !rest.empty();) {
    const int count = window.load(rest, threads);
    if (count == 0) return false;
    const int targets = static_cast<int>(incoming.targets.size());
    // Sections draw targets from this counter, so within a batch no two of them update the same
    // target.
    std::atomic<int> next = 0;
    refusal_relay relay;
    core::run_sections(std::min(threads, targets), [&](int, int) {
      relay.guard([&] {
        const step_memory<T> memory(job);
        if (!memory) throw std::bad_alloc();
        supernode_step<T> step(job, memory.workspace());
        for (int item; (item = next++) < targets;) {
          update_from_window(job, step, incoming.targets[item], window, {rest[0], rest[count - 1]});
        }
      });
    });
    // Comes after all sections have ended, and before the next load overwrites the panels they
    // were reading.
    relay.pass_on();
    rest = rest.subspan(count);
  }
  return true;
}

// Position and count are in elements: 100 and 20 of size 8 become bytes 800 and 160. A failure is
// reported only through the context, and turns later calls into no-ops.
template <bool writes>
void transfer(zeb_kiv_context* handle, int stream, void* buffer, offset position, offset count,
              int size) {
  context_base& context = context_of(handle);
  if (context.failure != 0) return;
  const file_extent extent{stream, position * size, count * size};
  panel_files& files = files_of(context);
  if (!(writes ? files.write(extent, buffer) : files.read(extent, buffer))) {
    context.failure = ZEB_KIV_DISK;
  }
}

}  // namespace

template <class T>
void obtain_factor_on_disk(solver_state<T>& state) {
  numeric_factor<T>& factor = *state.fact_cur;
  if (!factor.store) factor.store = make_owned<panel_files>();
  static_cast<panel_files&>(*factor.store).start_over();
  const offset budget = budget_per_stream(state, sizeof(T));
  ooc_buffers<T>& ooc = state.context.ooc;
  // With a budget of 1000 and a largest panel of 100, an L of 900 values gets a buffer of 900,
  // while one of 5000 gets 750 and leaves 250 to the window.
  ooc.panel_limit =
      state.l_size() <= budget ? state.l_size() : budget - window_size(state, sizeof(T));
  ooc.panel_map = array<int>(state.nsuper, 0);
  const auto obtain = [&](array<T>& buffer, array<int>& pivots) {
    if (!pivots) pivots = no_interchanges(state);
    if (!buffer) buffer = state.context.template obtain<T>(ooc.panel_limit);
  };
  obtain(ooc.l_buffer, factor.pivots);
  // Other types get no U buffer here, and in_buffers sets u_values only where there is one.
  if (is_unsymmetric(state.type)) obtain(ooc.u_buffer, factor.column_pivots);
}

template <class T>
int assemble_range(solver_context<T>& context, const factorization<T>& job, supernode_range range,
                   bool loads, supernode_range earlier, int threads) noexcept {
  if (loads) load_range(job, range, threads);
  return unless_refused(ZEB_KIV_NO_MEMORY, [&] {
    const incoming_updates incoming(*context.owner, range, earlier);
    // Without sources no window is allocated and no file is touched.
    return incoming.sources.empty() || stream_sources(context, job, incoming, threads)
               ? ZEB_KIV_SUCCESS
               : ZEB_KIV_DISK;
  });
}

#define ZEB_INSTANTIATE(p, T, R)                                                                  \
  template void obtain_factor_on_disk(solver_state<T>&);                                          \
  template int assemble_range(solver_context<T>&, const factorization<T>&, supernode_range, bool, \
                              supernode_range, int) noexcept;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver

// The element size arrives as an argument, so one template serves both families of names.
ZEB_DEFINE(zeb_kiv_kiv_ooc_read, 6, zeb::direct_solver::transfer<false>)
ZEB_DEFINE(zeb_kiv_kiv_ooc_write, 6, zeb::direct_solver::transfer<true>)
ZEB_DEFINE(zeb_kiv_sp_kiv_ooc_read, 6, zeb::direct_solver::transfer<false>)
ZEB_DEFINE(zeb_kiv_sp_kiv_ooc_write, 6, zeb::direct_solver::transfer<true>)
