/// The walk over a batch: groups of problems, numbered through all groups.
#pragma once

#include <cstddef>

namespace zeb::blas {

struct batch_groups {
  int count;
  const int* sizes;

  /// Whether there is one group, of one problem.
  bool is_single_problem() const { return count == 1 && sizes[0] == 1; }

  /// Calls run(group, problem) for one problem after another.
  template <class Run>
  void for_each_problem(Run run) const {
    std::ptrdiff_t problem = 0;
    for (int group = 0; group < count; ++group) {
      for (int i = 0; i < sizes[group]; ++i) run(group, problem++);
    }
  }
};

/// Calls `call` with the entries of a group in the caller's integer arrays: with their addresses,
/// or with copies if the flag asks for them. The overloads of the kernels take either.
template <class Call, class... Arrays>
void with_integers_of(int group, int copy_flag, Call call, Arrays... arrays) {
  if (copy_flag != 0) {
    call(arrays[group]...);
  } else {
    call(&arrays[group]...);
  }
}

}  // namespace zeb::blas
