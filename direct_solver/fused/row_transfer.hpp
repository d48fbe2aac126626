/// How the fused routines and the chunk solve bring a right-hand side into the factor's order, and
/// the solution back.
#pragma once

#include <algorithm>

#include "direct_solver/solve/row_map.hpp"
#include "zeb_core/direct_solver/records.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {

/// The plain rule has b on the side of the matrix's rows, with the matching and the row factors,
/// and x on that of its columns. A transposed system exchanges the two.
enum class row_rule { plain, exchanged };

/// Each step moves one column.
template <class T>
class row_transfer {
 public:
  row_transfer(const solver_state<T>& state, row_rule rule) : n_(state.n) {
    const bool is_matched = state.control[control_entry::matched] > 0;
    const bool is_scaled = state.control[control_entry::scaled] > 0;
    const row_map<double> rows{state.perm.data(), is_matched ? state.match_perm.data() : nullptr,
                               is_scaled ? state.scale.data() + n_ : nullptr};
    const row_map<double> columns{state.perm.data(), nullptr,
                                  is_scaled ? state.scale.data() : nullptr};
    of_b_ = rule == row_rule::plain ? rows : columns;
    of_x_ = rule == row_rule::plain ? columns : rows;
    if (!is_matched) of_b_.scale = nullptr;
  }

  /// Fills some positions of x.
  void gather(share positions, const T* b, T* x) const {
    for (int i = positions.first; i < positions.end(); ++i) {
      const int row = of_b_.row_at(i);
      x[i] = of_b_.scaled(b[row], row);
    }
  }

  /// Puts some positions of x where the caller wants them, not yet scaled.
  void scatter(share positions, const T* x, T* unscaled) const {
    for (int i = positions.first; i < positions.end(); ++i) unscaled[of_x_.row_at(i)] = x[i];
  }

  void copy_out(const T* unscaled, T* x) const {
    if (of_x_.scale == nullptr) {
      std::copy_n(unscaled, n_, x);
    } else {
      for (int row = 0; row < n_; ++row) x[row] = unscaled[row] * of_x_.scale[row];
    }
  }

 private:
  int n_;
  row_map<double> of_b_, of_x_;
};

}  // namespace zeb::direct_solver
