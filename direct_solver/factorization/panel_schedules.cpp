/*
 * Factors the supernodes of a matrix whose panels are held in a store, and leaves all arithmetic
 * to a supernode_work. Both schedules share one set of steps: read the lists, assemble, apply the
 * updates of descendants, factor, write, and enter the result with its targets. The simple
 * schedule takes each supernode once and reads every descendant's tail from the store. The other
 * walks branches of the tree and lets windows of finished supernodes pass by, so a supernode
 * collects its updates over several visits. Control runs on only while the frame's error is 0;
 * store statuses are turned into that error first.
 */
#include "direct_solver/factorization/panel_schedules.hpp"

#include <algorithm>
#include <array>
#include <numeric>
#include <utility>

#include "zeb_core/direct_solver/factor_kernels.hpp"
#include "zeb_core/direct_solver/panel_kernels.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::direct_solver {
namespace {

namespace selector = panel_selector;

/// The statuses that the subtree schedule sets in the store's place.
enum schedule_failure : int {
  // The look-ups set the missing codes when the store reports no failure of its own but does not
  // have the piece. They then pass through store_is_well like any status of the store.
  own_rows_missing = -35,
  own_panel_missing = -36,
  own_u_panel_missing = -37,
  // This has the same value as own_u_panel_missing, so a -37 stands for either case.
  tail_rows_missing = -37,
  tail_missing = -38,
  empty_window = -44,
  window_refused = -45
};

/// The status with which a store may decline to set a branch.
constexpr int nothing_set = 1000;

/// The share of the L panels that is finished: for the application, and for the display.
class progress_report {
 public:
  progress_report(const panel_frame& frame, const precision_services& services)
      : frame_(frame), services_(services) {}

  // A request to stop counts here too, before any work. Only close reports 100, as add goes no
  // higher than 99.
  void open() const { act_on(report(0), -1, 0); }
  void close() const { act_on(report(100), 1, 100); }

  /// The application's answer counts only when the percentage has risen.
  void add(offset values) {
    done_ += values;
    const double share = static_cast<double>(done_ - 1) / static_cast<double>(frame_.factor_len);
    // With a factor_len of 200, 101 finished values give 100/200 and so 50 percent; all 200 give
    // 99.5, which is held at 99.
    const int percent = share * 100 < 99 ? static_cast<int>(share * 100) : 99;
    const bool stops = report(percent);
    // The last percentage starts at -1, so the first call acts even at 0 percent.
    if (percent > std::exchange(last_percent_, percent)) act_on(stops, 1, percent);
  }

 private:
  static bool report(int percent) { return asks_to_stop(percent, false); }

  void act_on(bool stops, int mode, int percent) const {
    // The supernode in hand is not interrupted: finish calls add as its last step, and the loops
    // see the error before they take the next supernode.
    if (stops) frame_.error = ZEB_KIV_STOPPED;
    if (frame_.msglvl != 0) services_.prints_per_cent(&mode, &percent);
  }

  const panel_frame& frame_;
  const precision_services& services_;
  offset done_ = 0;
  int last_percent_ = -1;
};

/// The steps of a visit that both schedules take. Those that answer say whether it may go on.
class schedule {
 protected:
  schedule(const panel_frame& arguments, const supernode_work& arithmetic,
           const precision_services& services)
      : frame(arguments), work(arithmetic), progress(arguments, services), services_(services) {}

  void open() const {
    // Makes every update list empty, since a list runs from update_first to before update_next.
    // Without it apply_updates would follow slots that nobody has filled in this run.
    services_.copy_ints(&frame.nsuper, frame.update_first, frame.update_next);
    progress.open();
    work.clear_work();
  }

  /// Turns a status into the error. One that would vanish on the way must not pass for success.
  bool store_is_well() {
    // set_branch clears nothing_set before it comes here, so a 1000 seen at this point is from
    // another call and becomes -1.
    if (status == 0) return true;
    frame.error = status != nothing_set ? carried_store_status(status) : -1;
    return false;
  }

  // Positions count from 1. Row indices are ints and can be addressed here; for values the element
  // type is unknown, so the arithmetic finds the address.
  void* buffer_at(int kind, offset position) const {
    return kind == selector::rows ? frame.row_index + (position - 1)
                                  : work.values_at(kind, position);
  }

  // Reads the last `count` entries of columns that are `length` long. With count equal to length,
  // as read_list passes them, the whole list comes in.
  void read_tail(int kind, int supernode, int count, int length, int columns, void* destination) {
    zeb_kiv_vortane_read_kpanel_ooc(store, &kind, &supernode, &count, &length, &columns,
                                    destination, &aux, &status);
  }

  // The two buffers hold the targets of one supernode at a time, and enter_with_targets takes them
  // from there. They must therefore be read for the same supernode before finish.
  bool read_targets(const placed_supernode& s) {
    read_list(selector::target_column, s, targets_of(s), frame.target_column);
    read_list(selector::target_trail, s, targets_of(s), frame.target_trail);
    return store_is_well();
  }

  bool read_assembly_lists(const placed_supernode& s) {
    read_assembly_lists(s, frame.l_lists, selector::assembly_target, selector::assembly_source,
                        selector::assembly_scale);
    if (frame.has_u()) {
      read_assembly_lists(s, frame.u_lists, selector::u_assembly_target,
                          selector::u_assembly_source, selector::u_assembly_scale);
    }
    return store_is_well();
  }

  bool assemble(const placed_supernode& s) {
    read_list(selector::rows, s, s.height, buffer_at(selector::rows, s.row_position));
    if (!read_assembly_lists(s)) return false;
    work.assemble(s);
    return true;
  }

  /// Applies the updates entered so far by the descendants that are wanted(number); place(tail)
  /// must bring them in.
  template <class Wanted, class Place>
  bool apply_updates(const placed_supernode& s, Wanted wanted, Place place) const {
    // All supernodes share the one row_map, so it has to be loaded from this supernode's rows
    // before its first update.
    zeb_kiv_ldindx_vortane(&s.height, frame.row_index + (s.row_position - 1), frame.row_map);
    const int first = frame.update_first[s.number - 1], end = frame.update_next[s.number - 1];
    // With update_first 5 and update_next 7, the loop takes the array entries 4 and 5, which are
    // two updates.
    for (int slot = first - 1; slot < end - 1; ++slot) {
      const int descendant = frame.column_super[frame.update_source[slot] - 1];
      if (!wanted(descendant)) continue;
      placed_tail tail{{frame.shape_of(descendant), descendant}, frame.update_trail[slot]};
      if (!place(tail)) return false;
      work.update(s, tail);
      // The update itself has no return value; a failure in it shows only in the frame.
      if (frame.error != 0) return false;
    }
    return true;
  }

  /// All that follows the last update. The targets have been read.
  void finish(const placed_supernode& s) {
    if (!work.factor(s)) return;
    write(selector::l_panel, s, s.l_size(), s.l_position);
    if (frame.has_u() && s.below() > 0) write(selector::u_panel, s, s.u_size(), s.u_position);
    // A supernode may be listed only once its panels are written, because its targets may have to
    // read them back from the store.
    if (!store_is_well()) return;
    enter_with_targets(s);
    work.substitute_forward(s);
    progress.add(s.l_size());
  }

  const panel_frame& frame;
  const supernode_work& work;
  progress_report progress;
  attachment* const store = frame.control.ooc_state;
  int aux = 0, status = 0;

 private:
  int targets_of(const placed_supernode& s) const {
    return frame.target_start[s.number] - frame.target_start[s.number - 1];
  }

  void read_list(int kind, const placed_supernode& s, int length, void* destination) {
    read_tail(kind, s.number, length, length, 1, destination);
  }

  void read_assembly_lists(const placed_supernode& s, const assembly_buffers& lists, int targets,
                           int sources, int scale_indices) {
    // The lists are divided by columns: for columns 4 to 6 the entries are start[6] - start[3].
    const int entries = lists.start[s.last_column()] - lists.start[s.first_column - 1];
    read_list(targets, s, entries, lists.target);
    read_list(sources, s, entries, lists.source);
    if (lists.scale_index != nullptr) read_list(scale_indices, s, entries, lists.scale_index);
  }

  void write(int kind, const placed_supernode& s, offset count, offset position) {
    zeb_kiv_vortane_write_jpanel_ooc(store, &kind, &s.number, &count, buffer_at(kind, position),
                                     &aux, &status);
  }

  void enter_with_targets(const placed_supernode& s) const {
    for (int k = 0; k < targets_of(s); ++k) {
      const int target = frame.column_super[frame.target_column[k] - 1];
      // Takes the target's next free slot and moves the end of its list: an update_next of 7 gives
      // array entry 6 and becomes 8. The source is kept as a first column, which apply_updates
      // turns back into a supernode number.
      const int slot = frame.update_next[target - 1]++ - 1;
      frame.update_source[slot] = s.first_column;
      frame.update_trail[slot] = frame.target_trail[k];
    }
  }

  const precision_services& services_;
};

class one_panel_schedule : schedule {
 public:
  one_panel_schedule(const panel_frame& arguments, const supernode_work& arithmetic,
                     const precision_services& services)
      : schedule(arguments, arithmetic, services) {}

  // Ascending order has every descendant finished and listed before its target comes up, so one
  // visit can apply all updates. A step that answers false has set the error, which ends the loop.
  void run() {
    open();
    for (int number = 1; number <= frame.nsuper && frame.error == 0; ++number) {
      const placed_supernode s{frame.shape_of(number), number};
      if (read_targets(s) && assemble(s) &&
          apply_updates(
              s, [](int) { return true; }, [this](placed_tail& tail) { return fetch(tail); })) {
        finish(s);
      }
    }
  }

 private:
  /// The tail goes behind the room of the supernode in hand.
  bool fetch(placed_tail& tail) {
    // The bounds are the most that the supernode in hand can take, so the tail cannot overwrite
    // it. L and U may use the same position because the kind goes along with it.
    tail.row_position = frame.control.index_bound + 1;
    tail.l_position = tail.u_position = frame.control.panel_bound + 1;
    const auto read = [&](int kind, int length, int columns, offset position) {
      read_tail(kind, tail.number, tail.trail, length, columns, buffer_at(kind, position));
    };
    read(selector::rows, tail.height, 1, tail.row_position);
    read(selector::l_panel, tail.height, tail.width, tail.l_position);
    if (frame.has_u()) read(selector::u_panel, tail.below(), tail.width, tail.u_position);
    return store_is_well();
  }
};

/// 0 where the power would not be an int.
constexpr int power_of_two(int exponent) {
  // Shifting by a negative count or into the sign bit is ruled out here. Callers rely on the 0: it
  // leaves them with no branches or no inner nodes.
  return exponent < 0 || exponent > 30 ? 0 : 1 << exponent;
}

/// Some levels of the path from a leaf to the root, from the bottom up.
struct branch {
  // The pointers lead into the tables of the schedule and own nothing. Entry 0 belongs to the
  // bottom node.
  int levels;
  const int* nodes;
  const int* final_visit;  ///< 1 for the nodes that this branch finishes.
};

/// A stage is a band of levels, and has a branch for each node of its lowest one. A supernode is
/// visited in every pass over every branch that holds it. Each of its descendants is resident in
/// just one of these: in a window if an earlier stage has finished it, else in the branch itself.
class subtree_schedule : schedule {
 public:
  subtree_schedule(const panel_frame& arguments, const supernode_work& arithmetic,
                   const precision_services& services)
      : schedule(arguments, arithmetic, services),
        stage_levels_(table(services, structure_key::stage_levels)),
        branch_nodes_(table(services, structure_key::branch_nodes)),
        final_visit_(table(services, structure_key::final_visit)),
        window_node_(table(services, structure_key::window_node)),
        window_depth_(table(services, structure_key::window_depth)) {}

  void run() {
    if (!order_ || !applied_updates_ || !in_branch_) {
      frame.error = ZEB_KIV_NO_MEMORY;
      return;
    }
    // The store calls that load windows take a list of supernodes; this one is the plain order 1,
    // 2, 3 and so on.
    std::iota(order_.data(), order_.data() + frame.nsuper, 1);
    std::fill_n(applied_updates_.data(), frame.nsuper, 0);
    std::fill_n(in_branch_.data(), frame.nsuper, 0);
    open();
    for (int stage = 0; stage < frame.control.stage_count; ++stage) {
      run_stage(stage_levels_[stage], stage_levels_[stage + 1]);
    }
    if (frame.error == 0) progress.close();
  }

 private:
  // An empty range holds no descendant, and it also tells pass_over that this is the last pass.
  static constexpr supernode_range no_window = {1, 0};

  const int* table(const precision_services& services, int key) const {
    return static_cast<const int*>(services.structure_array(key, frame.control.structure_id));
  }

  supernode_range supernodes_of(int first_node, int last_node) const {
    return {pair_at(frame.node_range, first_node - 1).first,
            pair_at(frame.node_range, last_node - 1).last};
  }

  // The loops over the selectors count from rows up to this one, so they need rows, l_panel and
  // u_panel to follow each other.
  int last_selector() const { return frame.has_u() ? selector::u_panel : selector::l_panel; }

  const offset* value_starts_of(int kind) const {
    return kind == selector::u_panel ? frame.u_value_start : frame.value_start;
  }

  const void* starts_of(int kind) const {
    return kind == selector::rows ? static_cast<const void*>(frame.index_start)
                                  : value_starts_of(kind);
  }

  /// A branch is named by the last leaf below its bottom node.
  void run_stage(int lowest, int end) {
    const int levels = frame.control.tree_levels;
    // This is the number of nodes on the lowest level: with 4 tree levels and a stage of levels 2
    // and 3, so end 4, it is 2 * 2 = 4. A stage without levels gives 0.
    const int branches = power_of_two(levels - end + 1) * power_of_two(end - lowest - 1);
    for (int k = 1; k <= branches && frame.error == 0; ++k) {
      // The tables have one row of `levels` entries for each leaf. With 4 levels, lowest 2 and k
      // 3, the last leaf is 6, and the path starts at (6 - 1) * 4 + 1 = 21.
      const int bottom = (k * power_of_two(lowest - 1) - 1) * levels + lowest - 1;
      run_branch({end - lowest, branch_nodes_ + bottom, final_visit_ + bottom});
    }
  }

  void run_branch(const branch& path) {
    set_branch(path);
    const int bottom = path.nodes[0], first_leaf = window_node_[bottom - 1];
    if (first_leaf >= 1) {
      // Depth 3 means 4 leaves and 2 inner nodes, the latter numbered just before the bottom node.
      // Leaves and inner nodes are streamed separately as their numbers need not adjoin. The
      // leaves go first.
      const int leaves = power_of_two(window_depth_[bottom - 1] - 1), inner_nodes = leaves - 2;
      stream(supernodes_of(first_leaf, first_leaf + leaves - 1), path);
      if (inner_nodes >= 1) stream(supernodes_of(bottom - inner_nodes, bottom - 1), path);
    }
    pass_over(path, no_window);
    // The marks must go before the next branch is set, or its visits would look for supernodes of
    // this one.
    mark(path, 0);
  }

  void set_branch(const branch& path) {
    int kind = selector::rows;
    for (; kind <= last_selector() && status == 0; ++kind) {
      zeb_kiv_ooc_set_branch(store, &kind, &path.levels, path.nodes, frame.node_range,
                             frame.super_start, value_starts_of(kind), &aux, &status);
    }
    if (kind > last_selector()) mark(path, 1);
    // A store that declines to set the branch is no failure here, so this status is cleared before
    // the check; others become the error.
    if (status == nothing_set) status = 0;
    store_is_well();
  }

  void mark(const branch& path, int value) const {
    for (int level = 0; level < path.levels; ++level) {
      const supernode_range node = supernodes_of(path.nodes[level], path.nodes[level]);
      for (int s = node.first; s <= node.last; ++s) in_branch_[s - 1] = value;
    }
  }

  /// Lets finished supernodes pass by a branch, window after window.
  void stream(supernode_range rest, const branch& path) {
    while (!rest.empty() && frame.error == 0) {
      const supernode_range window = load_window(rest);
      pass_over(path, window);
      // The next window starts behind this one. If nothing fits, load_window sets an error,
      // without which this loop would not end and pass_over would take the empty window for the
      // last pass.
      rest.first = window.last + 1;
    }
  }

  /// Each selector in turn cuts the window down to what it can hold; then all make room for that.
  supernode_range load_window(supernode_range window) {
    const int forward = 'F';
    std::array<offset, selector::u_panel + 1> position = {};
    int count = 0, answer = 0;
    const auto plan = [&](int kind) {
      answer = zeb_kiv_ooc_look_set_pnls(store, &kind, &window.first, frame.super_start,
                                         starts_of(kind), &window.last, &forward, &position[kind],
                                         &aux, &count, order_.data(), &status, 1);
    };
    for (int kind = selector::rows; kind <= last_selector(); ++kind) {
      // The -1 asks how many fit. For supernodes 11 to 40, if 20 row lists fit the window ends at
      // 30, and if only 12 L panels fit it ends at 22. The second round then plans the rows again
      // for the smaller window.
      count = -1;
      plan(kind);
      window.last = window.first + count - 1;
    }
    for (int kind = selector::rows; kind <= last_selector(); ++kind) plan(kind);
    if (answer != 0) status = window_refused;

    const int last = window.first + count - 1;
    for (int kind = selector::rows; kind <= last_selector() && status == 0; ++kind) {
      zeb_kiv_vortane_read_npanels_ooc(
          store, &kind, &frame.nsuper, &window.first, &last, starts_of(kind), frame.super_start,
          buffer_at(kind, position[kind]), order_.data(), &aux, &status);
    }
    if (status == 0 && count == 0) status = empty_window;
    store_is_well();
    return window;
  }

  /// The pass without a window is the last, and finishes what the branch is to finish.
  void pass_over(const branch& path, supernode_range window) {
    // Going from the bottom up, and by rising numbers within a node, finishes descendants in the
    // branch before their targets are visited.
    for (int level = 0; level < path.levels; ++level) {
      const supernode_range node = supernodes_of(path.nodes[level], path.nodes[level]);
      const bool is_final = window.empty() && path.final_visit[level] == 1;
      for (int number = node.first; number <= node.last && frame.error == 0; ++number) {
        visit({frame.shape_of(number), number}, window, is_final);
      }
    }
  }

  void visit(placed_supernode s, supernode_range window, bool is_final) {
    // A reference, so that the count outlives the visit. Once it is above 0 the panel carries
    // updates, and assembling it again would lose them.
    int& applied = applied_updates_[s.number - 1];
    if (!find(s) || (is_final && !read_targets(s))) return;
    if (applied == 0) {
      if (!assemble(s)) return;
    } else if (is_final && frame.method == panel_method::complete_pivots &&
               frame.diagonal_flag == 1) {
      // Since its assembly other supernodes have used the room for the copy of its block.
      if (!read_assembly_lists(s)) return;
      work.keep_matrix_entries(s);
    }
    // Updates of other descendants are passed over here and wait for the pass in which their
    // source is resident.
    const auto is_resident = [&](int descendant) {
      return window.holds(descendant) || in_branch_[descendant - 1] != 0;
    };
    const auto count_and_find = [&](placed_tail& tail) { return ++applied, find(tail); };
    if (apply_updates(s, is_resident, count_and_find) && is_final) finish(s);
  }

  /// `position` goes in as that in the whole factor.
  bool look_up(int kind, int supernode, int count, offset& position, int& ld, int if_missing) {
    // On return the position is that in the buffer, which is what buffer_at and the arithmetic
    // need.
    const int found =
        zeb_kiv_ooc_look_kpanel(store, &kind, &supernode, &count, &position, &ld, &aux, &status);
    if (status == 0 && found == 0) status = if_missing;
    return store_is_well();
  }

  bool find(placed_supernode& s) {
    s.row_position = frame.index_start[s.number - 1];
    s.l_position = s.l_start + 1;
    s.u_position = s.u_start + 1;
    int ld = 0;
    if (!look_up(selector::rows, s.number, s.height, s.row_position, ld, own_rows_missing) ||
        !look_up(selector::l_panel, s.number, s.height, s.l_position, ld, own_panel_missing)) {
      return false;
    }
    if (frame.has_u() && s.below() > 0) {
      return look_up(selector::u_panel, s.number, s.below(), s.u_position, ld, own_u_panel_missing);
    }
    // There is no U part to look up, but the position stays a valid one that counts from 1.
    s.u_position = 1;
    return true;
  }

  bool find(placed_tail& t) {
    // The tail is the last `trail` rows. With height 10, width 3 and trail 4, it begins at the 7th
    // row of L's panel and at the 4th of U's, which lacks the 3 rows of the diagonal block. The
    // leading dimensions are kept because the tail is only part of each stored column.
    t.row_position = frame.index_start[t.number] - t.trail;
    t.l_position = t.l_start + t.height - t.trail + 1;
    t.u_position = t.u_start + t.below() - t.trail + 1;
    int ld = 0;
    return look_up(selector::rows, t.number, t.trail, t.row_position, ld, tail_rows_missing) &&
           look_up(selector::l_panel, t.number, t.trail, t.l_position, t.ldl, tail_missing) &&
           (!frame.has_u() ||
            look_up(selector::u_panel, t.number, t.trail, t.u_position, t.ldu, tail_missing));
  }

  // Must stay ahead of the three blocks, since members are initialized in the order of their
  // declaration.
  const offset list_bytes_ = frame.nsuper * offset{sizeof(int)};
  const pmalloc_block<int> order_{list_bytes_};
  /// A supernode that has had no update yet is assembled anew on every visit.
  const pmalloc_block<int> applied_updates_{list_bytes_};
  // Holds 1 for the supernodes of the branch in hand and 0 for the others.
  const pmalloc_block<int> in_branch_{list_bytes_};
  const int *stage_levels_, *branch_nodes_, *final_visit_, *window_node_, *window_depth_;
};

}  // namespace

void run_one_panel_schedule(const panel_frame& frame, const supernode_work& work,
                            const precision_services& services) {
  one_panel_schedule(frame, work, services).run();
}

void run_subtree_schedule(const panel_frame& frame, const supernode_work& work,
                          const precision_services& services) {
  // The schedule lives for this call only, and its lists are released with it; the outcome is in
  // the frame's error.
  subtree_schedule(frame, work, services).run();
}

}  // namespace zeb::direct_solver
