/// How a solve gets its panels from the store. Each kind of array has a window, a buffer of the
/// caller's. The store decides what lies where in it, and how long a run a read brings.
#pragma once

#include "zeb_core/direct_solver/panel_store.hpp"
#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {

enum class sweep_direction : int { forward = 'F', backward = 'B' };

/// Lives for one solve; ask it before use. When it ends, the control record's status tells of a
/// failure that it has seen.
class panel_stream {
 public:
  panel_stream(ooc_control& control, int nsuper, const int* super_start, bool has_u);
  ~panel_stream();

  explicit operator bool() const { return row_order_ && value_order_; }

  /// Where a supernode's array of the kind `selector` lies, after a read if it was missing. The
  /// address is of no use if the stream has failed.
  template <class Element>
  Element* fetch(int selector, const void* starts, Element* window, int supernode,
                 sweep_direction direction) {
    return window + place_of(selector, starts, window, sizeof(Element), supernode, direction);
  }

  /// Whether a service has failed. A failure counts only once it has been asked for.
  bool has_failed() {
    if (error_ != 0) carried_ = carried_store_status(error_);
    return carried_ != 0;
  }

 private:
  offset place_of(int selector, const void* starts, void* window, offset element_size,
                  int supernode, sweep_direction direction);

  ooc_control& control_;
  const int nsuper_;
  const int* const super_start_;
  /// The sequence of the supernodes, for the row lists and for the panels: both are the identity.
  const pmalloc_block<int> row_order_, value_order_;
  int run_length_ = 1, transfer_word_ = 0;
  int error_ = 0, carried_ = 0;
};

}  // namespace zeb::direct_solver
