/// What a factorization needs in order to do only what has changed: the values of the one before,
/// which lie behind the factor's panels, and a mark for each supernode that a new value reaches.
#pragma once

#include <algorithm>

#include "zeb_core/direct_solver/fused_rows.hpp"
#include "zeb_core/direct_solver/tree.hpp"
#include "zeb_core/direct_solver/work_array.hpp"

namespace zeb::direct_solver {

/// The caller's list, which is read only in mode 1 of ZEB_KIV_CHANGED_ROWS.
class changed_rows {
 public:
  changed_rows(int mode, const int* list) : mode_(mode), list_(list) {}

  int mode() const { return mode_; }
  bool is_in_force() const { return mode_ == 1; }
  bool says_nothing_changed() const { return is_in_force() && count() == 0; }

  int count() const { return is_in_force() ? list_[0] : 0; }
  int operator[](int index) const { return list_[1 + 2 * std::ptrdiff_t{index}]; }

 private:
  int mode_;
  const int* list_;
};

template <class T>
class changed_values {
 public:
  /// The state has its work array, and its current factor its panels.
  changed_values(solver_state<T>& state, const fused_arguments<T>& call, changed_rows rows)
      : state_(state),
        call_(call),
        rows_(rows),
        base_(call.row_ptr[0]),
        marks_(work_array<T>(state).marks()),
        saved_(state.fact_cur->factor_values.data() + state.l_size()) {}

  /// Marks the supernodes that hold a new value of a listed row, and no others. A NaN is always
  /// new.
  void mark() const {
    std::fill_n(marks_, state_.nsuper, 0);
    for (int index = 0; index < rows_.count(); ++index) {
      const int row = rows_[index];
      for (int entry = start_of(row); entry < start_of(row + 1); ++entry) {
        if (call_.values[entry] == saved_[entry]) continue;
        marks_[supernode_of(row, call_.col_idx[entry] - base_) - 1] = 1;
      }
    }
  }

  /// Marks what a marked supernode updates. The marks before the range are complete.
  void spread(supernode_range range) const {
    const int* const starts = update_starts_in_iwork(state_);
    const int* const sources = state_.update_super.data();
    const auto is_marked = [&](int supernode) { return marks_[supernode - 1] == 1; };
    for (int s = range.first; s <= range.last; ++s) {
      if (is_marked(s)) continue;
      marks_[s - 1] = std::any_of(sources + starts[s - 1], sources + starts[s], is_marked);
    }
  }

  /// Saves all values in mode 0, else those of the listed rows. False if ZEB_KIV_CHECK_VALUES is
  /// set and one of them is a NaN.
  bool save() const {
    if (rows_.mode() == 0) return save_rows(0, state_.n);
    bool are_numbers = true;
    for (int index = 0; index < rows_.count(); ++index) {
      are_numbers &= save_rows(rows_[index], rows_[index] + 1);
    }
    return are_numbers;
  }

 private:
  int start_of(int row) const { return call_.row_ptr[row] - base_; }

  /// An entry lies in the panels of its row or of its column, whichever comes first.
  int supernode_of(int row, int column) const {
    if (state_.control[control_entry::matched] > 0) row = state_.match_iperm[row] - 1;
    return state_.column_super[std::min(state_.iperm[row], state_.iperm[column]) - 1];
  }

  bool save_rows(int first_row, int end_row) const {
    const T* const first = call_.values + start_of(first_row);
    const T* const end = call_.values + start_of(end_row);
    std::copy(first, end, saved_ + start_of(first_row));
    return call_.params[ZEB_KIV_CHECK_VALUES] != 1 ||
           std::all_of(first, end, [](T value) { return value == value; });
  }

  const solver_state<T>& state_;
  const fused_arguments<T>& call_;
  changed_rows rows_;
  int base_;
  int* marks_;
  T* saved_;
};

}  // namespace zeb::direct_solver
