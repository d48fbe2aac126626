/// The store's services. It knows the structure, so it has no use for the start arrays and order
/// lists that they are passed.

#include <algorithm>
#include <chrono>
#include <cstring>

#include "core/direct_solver/store/panel_store.hpp"
#include "zeb_core/define.hpp"

namespace zeb::direct_solver {
namespace {

// The services write their status only on failure, so a later success does not hide an earlier
// failure.
enum store_failure : int { read_failed = -1, write_failed = -2, no_room = -3 };

panel_store& store_of(attachment* store) { return static_cast<panel_store&>(*store); }

bool is_panel(int selector) {
  return selector == panel_selector::l_panel || selector == panel_selector::u_panel;
}

int stream_of(int selector) { return selector == panel_selector::u_panel ? u_stream : l_stream; }

/// Whether the arrays of this selector take turns in their buffer.
bool is_moved(const panel_store& store, int selector) {
  return is_panel(selector) && !store.is_resident();
}

/// Where a row list or a panel begins in the numbering of the whole factor.
offset position_of(const panel_store& store, int selector, int supernode) {
  // Both answers count from 1: stream_start begins at 0, hence the added one, while index_start
  // needs none.
  return is_panel(selector) ? stream_start(store.layout, stream_of(selector), supernode) + 1
                            : store.layout.index_start[supernode - 1];
}

/// The list of a supernode, for any selector but the panels'.
std::span<const std::byte> list_of(const panel_store& store, int selector, int supernode) {
  const factor_structure& s = store.structure;
  const auto by_supernode = [&](const array<int>& start, const array<int>& entries) {
    return std::as_bytes(std::span(entries.data() + start[supernode - 1] - 1,
                                   entries.data() + start[supernode] - 1));
  };
  // A supernode's entries run from the start of its first column to that of the next supernode's
  // first. If supernode 2 has columns 4 to 6, they lie from start[3] - 1 up to start[6] - 1.
  const auto by_column = [&](const array<int>& start, const auto* entries) {
    return std::as_bytes(std::span(entries + start[s.super_start[supernode - 1] - 1] - 1,
                                   entries + start[s.super_start[supernode] - 1] - 1));
  };
  const int l_entries = s.assembly_start.back() - 1;
  switch (selector) {
    case panel_selector::rows:
      return by_supernode(s.index_start, s.row_index);
    case panel_selector::assembly_target:
      return by_column(s.assembly_start, s.assembly_target.data());
    case panel_selector::u_assembly_target:
      return by_column(s.u_assembly_start, s.u_assembly_target.data());
    case panel_selector::assembly_source:
      return by_column(s.assembly_start, s.assembly_source.data());
    // U's entries follow L's in the same array, but U's starts count from 1 again; hence the shift
    // by l_entries.
    case panel_selector::u_assembly_source:
      return by_column(s.u_assembly_start, s.assembly_source.data() + l_entries);
    case panel_selector::assembly_scale:
      return by_column(s.assembly_start, s.assembly_scale.data());
    case panel_selector::u_assembly_scale:
      return by_column(s.u_assembly_start, s.assembly_scale.data() + l_entries);
    case panel_selector::target_column:
      return by_supernode(store.targets.start, store.targets.column);
    default:
      return by_supernode(store.targets.start, store.targets.trail);
  }
}

void copy_unless_in_place(std::span<const std::byte> from, void* to) {
  if (from.data() != to) std::ranges::copy(from, static_cast<std::byte*>(to));
}

/// One read brings the tails with the gaps between them, which are then closed.
bool read_tails(const panel_store& store, int stream, int supernode, int count, int length,
                int columns, std::byte* destination) {
  // For length 5, count 3 and 2 columns the gap is 2, and one read brings 8 values: a tail at 0,
  // the gap at 3, and a tail at 5 that then moves to 3. The destination needs room for the gaps
  // too, not just for the 6 values that remain.
  const offset size = store.element_size, gap = length - count;
  const offset first = stream_start(store.layout, stream, supernode) + gap;
  const file_extent extent{stream, first * size, (offset{length} * columns - gap) * size};
  if (!store.files.read(extent, destination)) return false;
  for (int j = 1; j < columns && gap > 0; ++j) {
    // Source and target can overlap, hence memmove. Going up through the columns, no tail is
    // overwritten before it has moved.
    std::memmove(destination + size * count * j, destination + size * length * j, size * count);
  }
  return true;
}

void read_kpanel(attachment* handle, int selector, int supernode, int count, int length,
                 int columns, void* destination, int*, int& status) {
  const panel_store& store = store_of(handle);
  // This also keeps a zero length away from the division below.
  if (count == 0) return;
  if (!is_panel(selector)) {
    const std::span<const std::byte> list = list_of(store, selector, supernode);
    // The size of an entry follows from the list itself: 20 bytes over length 5 make 4, so count 3
    // takes the last 12 bytes.
    copy_unless_in_place(list.last(list.size() / length * count), destination);
  } else if (!read_tails(store, stream_of(selector), supernode, count, length, columns,
                         static_cast<std::byte*>(destination))) {
    status = read_failed;
  }
}

void write_jpanel(attachment* handle, int selector, int supernode, offset count, const void* source,
                  int*, int& status) {
  panel_store& store = store_of(handle);
  if (!is_moved(store, selector)) return;
  const int stream = stream_of(selector);
  constexpr offset least_bytes = panel_files::files_per_stream * panel_files::stripe_bytes;
  const offset size = store.element_size;
  // The threshold is 4 MiB, one stripe for each file. Panels held back earlier lie directly ahead
  // of this one in the buffer as in the file, so one write takes them all: with count 20 and due
  // 110 it begins 90 values before source. If nothing is due, the extent is empty and the write
  // succeeds.
  const offset due = store.buffers[stream].due_after(supernode, least_bytes / size);
  const offset end = stream_start(store.layout, stream, supernode) + count;
  const std::byte* const first = static_cast<const std::byte*>(source) + (count - due) * size;
  if (!store.files.write({stream, (end - due) * size, due * size}, first)) status = write_failed;
}

void read_npanels(attachment* handle, int selector, int, int first, int last, const void*,
                  const int*, void* destination, const int*, int*, int& status) {
  panel_store& store = store_of(handle);
  if (selector == panel_selector::rows) {
    const std::span lists(store.layout.rows_of(first), store.layout.rows_of(last + 1));
    return copy_unless_in_place(std::as_bytes(lists), destination);
  }
  if (!is_moved(store, selector)) return;
  const int stream = stream_of(selector);
  if (!store.files.read(store.extent_of(stream, {first, last}), destination)) {
    // The window was set before the read, so place_of would go on finding panels that never
    // arrived.
    store.buffers[stream].clear_window();
    status = read_failed;
  }
}

void set_branch(attachment* handle, int selector, int count, const int* nodes,
                const int* node_range, const int*, const offset*, int*, int& status) {
  panel_store& store = store_of(handle);
  if (!is_moved(store, selector)) return;
  panel_buffer& buffer = store.buffers[stream_of(selector)];
  buffer.clear_window();
  buffer.clear_branch();
  // The nodes are listed from the leaf up, but the buffer wants the top one first: only then do
  // the nodes that the next branch shares keep their place.
  for (int level = count - 1; level >= 0; --level) {
    if (!buffer.add_node(pair_at(node_range, nodes[level] - 1))) status = no_room;
  }
}

int look_set_pnls(attachment* handle, int selector, int first, const int*, const void*, int& last,
                  const int*, offset& position, int*, int& count, const int*, int*, int) {
  panel_store& store = store_of(handle);
  // The argument count is both question and answer, so -1 has to be noted before it is
  // overwritten.
  const bool only_asks = count == -1, moves = is_moved(store, selector);
  panel_buffer& buffer = store.buffers[stream_of(selector)];
  // If 10 to 40 are wanted and the room ends with 25, count becomes 16 and last 25. The window is
  // only reserved here; read_npanels fills it.
  const supernode_range wanted{first, last}, held = moves ? buffer.fitting(wanted, true) : wanted;
  count = held.last - held.first + 1;
  if (only_asks) return 0;
  last = held.last;
  position = moves ? buffer.set_window(held) + 1 : position_of(store, selector, first);
  return 0;
}

int look_kpanel(attachment* handle, int selector, int supernode, int, offset& position, int& ld,
                int*, int*) {
  const panel_store& store = store_of(handle);
  if (!is_panel(selector)) return 1;
  const supernode_shape shape = store.layout.shape_of(supernode);
  ld = selector == panel_selector::l_panel ? shape.height : shape.below();
  if (store.is_resident()) return 1;
  const offset place = store.buffers[stream_of(selector)].place_of(supernode);
  if (place < 0) return 0;
  // The position comes in the numbering of the whole factor and leaves in the buffer's. For a
  // panel that begins at 1001 there and at place 200 here, 1005 becomes 1005 + 201 - 1001 = 205,
  // still its fifth value.
  position += place + 1 - position_of(store, selector, supernode);
  return 1;
}

/// A window holds only finished panels, so what the last call left in it still serves.
void ini_struc(attachment* handle, int selector, int, int, int*) {
  if (is_panel(selector)) store_of(handle).buffers[stream_of(selector)].clear_branch();
}

int look_set_fb(attachment* handle, int selector, int supernode, const int*, const void*,
                int nsuper, int direction, offset& read_position, offset& position, int& count,
                const int*, int*, int) {
  panel_store& store = store_of(handle);
  const int stream = stream_of(selector);
  panel_buffer& buffer = store.buffers[stream];
  count = 1;
  // A panel that is not in memory has place -1, which becomes position 0 and fails the test below.
  // Result 1 means that there is nothing to read, 0 that count panels have to be read to
  // read_position.
  read_position = position = is_moved(store, selector) ? buffer.place_of(supernode) + 1
                                                       : position_of(store, selector, supernode);
  if (position > 0) return 1;

  const bool forward = direction == 'F';
  const auto run_from = [&](int next) {
    return buffer.fitting(forward ? supernode_range{next, nsuper} : supernode_range{1, next},
                          forward);
  };
  const supernode_range run = run_from(supernode);
  // The branch alone limits what fits, so the run after this one is known already, and the system
  // can fetch it while this one is in use.
  const supernode_range following = run_from(forward ? run.last + 1 : run.first - 1);
  store.files.announce(store.extent_of(stream, following));
  count = run.last - run.first + 1;
  // A backward run ends with the supernode asked for: for 9 and a run of 5 to 9, panel 5 goes to
  // read_position and panel 9 begins at position.
  read_position = buffer.set_window(run) + 1;
  position = buffer.place_of(supernode) + 1;
  return 0;
}

void* structure_array(int key, void* const* structure_id) {
  // The id must have been stored as a panel_store*, as the constructor does, since a void* has to
  // be cast back to the type it came from. The arrays are handed out uncopied and last as long as
  // the store.
  const panel_store& store = *static_cast<panel_store*>(*structure_id);
  switch (key) {
    case structure_key::stage_levels:
      return store.plan.stage_levels.data();
    case structure_key::branch_nodes:
      return store.plan.branch_nodes.data();
    case structure_key::final_visit:
      return store.plan.final_visit.data();
    case structure_key::window_node:
      return store.plan.window_node.data();
    case structure_key::window_depth:
      return store.plan.window_depth.data();
    case structure_key::diagonal_record:
      return store.diagonal_record.data();
    default:
      return nullptr;
  }
}

void copy_ints(int count, const int* x, int* y) { std::copy_n(x, count, y); }

}  // namespace
}  // namespace zeb::direct_solver

ZEB_DEFINE(zeb_kiv_vortane_read_kpanel_ooc, 9, zeb::direct_solver::read_kpanel)
ZEB_DEFINE(zeb_kiv_vortane_write_jpanel_ooc, 7, zeb::direct_solver::write_jpanel)
ZEB_DEFINE(zeb_kiv_vortane_read_npanels_ooc, 11, zeb::direct_solver::read_npanels)
ZEB_DEFINE(zeb_kiv_ooc_set_branch, 9, zeb::direct_solver::set_branch)
ZEB_DEFINE(zeb_kiv_ooc_look_set_pnls, 13, zeb::direct_solver::look_set_pnls)
ZEB_DEFINE(zeb_kiv_ooc_look_kpanel, 8, zeb::direct_solver::look_kpanel)
ZEB_DEFINE(zeb_kiv_ooc_ini_struc, 5, zeb::direct_solver::ini_struc)
ZEB_DEFINE(zeb_kiv_ooc_look_set_fb, 13, zeb::direct_solver::look_set_fb)
ZEB_DEFINE(zeb_kiv_get_from_c_structure, 2, zeb::direct_solver::structure_array)
ZEB_DEFINE(zeb_kiv_sp_get_from_c_structure, 2, zeb::direct_solver::structure_array)
ZEB_DEFINE(zeb_kiv_pimovxy, 3, zeb::direct_solver::copy_ints)
ZEB_DEFINE(zeb_kiv_sp_pimovxy, 3, zeb::direct_solver::copy_ints)

void* zeb_kiv_pmalloc(const zeb_kiv_offset* bytes) noexcept {
  return zeb_serv_malloc(*bytes, zeb::array<std::byte>::default_alignment);
}

// The caller's pointer is null afterwards.
void zeb_kiv_pfree(void** block) noexcept { zeb_serv_free(std::exchange(*block, nullptr)); }

void zeb_kiv_timer_vortane(double* seconds) noexcept {
  // This clock never goes back, but its zero is arbitrary, so only the difference between two
  // calls means anything.
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  *seconds = std::chrono::duration<double>(now).count();
}
