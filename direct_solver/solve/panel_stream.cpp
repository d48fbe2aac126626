/*
 * Finds the array of a supernode in its window and reads it from the store if it is missing. The
 * constructor registers each kind of array with the store, place_of() looks up and reads, and the
 * destructor turns a failure into the status of the control record. After a failure each lookup
 * returns at once.
 */
#include "direct_solver/solve/panel_stream.hpp"

#include <numeric>

namespace zeb::direct_solver {

constexpr offset order_bytes_per_supernode = 8;

panel_stream::panel_stream(ooc_control& control, int nsuper, const int* super_start, bool has_u)
    : control_(control),
      nsuper_(nsuper),
      super_start_(super_start),
      row_order_(order_bytes_per_supernode * nsuper),
      value_order_(order_bytes_per_supernode * nsuper) {
  if (!*this) return;
  for (int* const order : {row_order_.data(), value_order_.data()}) {
    std::iota(order, order + nsuper, 1);
  }
  // Only an LU factor has U panels to register.
  const int zero = 0, last = has_u ? panel_selector::u_panel : panel_selector::l_panel;
  for (int selector = panel_selector::rows; selector <= last; ++selector) {
    zeb_kiv_ooc_ini_struc(control.ooc_state, &selector, &nsuper, &zero, &error_);
  }
}

panel_stream::~panel_stream() {
  if (!*this) control_.status = ZEB_KIV_NO_MEMORY;
  // A status is written only on failure; otherwise the caller's value stays.
  if (is_store_failure(carried_)) control_.status = ZEB_KIV_DISK;
}

offset panel_stream::place_of(int selector, const void* starts, void* window, offset element_size,
                              int supernode, sweep_direction direction) {
  if (has_failed()) return 0;
  const int* const order = (selector == panel_selector::rows ? row_order_ : value_order_).data();
  const int letter = static_cast<int>(direction);
  offset read_position = 1, position = 1;
  const bool is_resident =
      zeb_kiv_ooc_look_set_fb(control_.ooc_state, &selector, &supernode, super_start_, starts,
                              &nsuper_, &letter, &read_position, &position, &run_length_, order,
                              &error_, 1) != 0;
  if (has_failed()) return 0;
  // Positions from the store count from 1, offsets into the window from 0.
  if (is_resident) return position - 1;

  // The run extends in the direction of the sweep. For supernode 9 and a run of 3, a forward sweep
  // reads 9 to 11 and a backward one reads 7 to 9.
  const int first = direction == sweep_direction::forward ? supernode : supernode - run_length_ + 1;
  const int last = first + run_length_ - 1;
  const bool is_timed = selector != panel_selector::u_panel;
  double started, ended;
  if (is_timed) zeb_kiv_timer_vortane(&started);
  zeb_kiv_vortane_read_npanels_ooc(
      control_.ooc_state, &selector, &nsuper_, &first, &last, starts, super_start_,
      static_cast<std::byte*>(window) + (read_position - 1) * element_size, order, &transfer_word_,
      &error_);
  if (is_timed) zeb_kiv_timer_vortane(&ended);
  return position - 1;
}

}  // namespace zeb::direct_solver
