/// The entry keeps the range tables of a context from 0, and the kernels want them from 1.
#pragma once

#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::direct_solver {

/// Has the pairs of a range table count from 1 while it lives. Empty pairs stay as they are.
class one_based_ranges {
 public:
  one_based_ranges(int* table, int pairs) : table_(table), pairs_(pairs) { shift(1); }
  ~one_based_ranges() { shift(-1); }

  one_based_ranges(const one_based_ranges&) = delete;
  one_based_ranges& operator=(const one_based_ranges&) = delete;

 private:
  void shift(int by) const {
    for (int index = 0; index < pairs_; ++index) {
      if (pair_at(table_, index).empty()) continue;
      table_[2 * index] += by;
      table_[2 * index + 1] += by;
    }
  }

  int* table_;
  int pairs_;
};

}  // namespace zeb::direct_solver
