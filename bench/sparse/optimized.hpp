/// A handle after its optimize stage, and what that cost.
#pragma once

#include "bench/bench.hpp"
#include "tests/support/sparse_handle.hpp"

namespace zeb::bench {

/// Optimizes twice. The first time may have to fetch its pages from the system, which on a virtual
/// machine can take longer than all the rest; the second finds those of the first in the heap.
class optimized {
 public:
  /// set_hint(handle) announces the calls.
  template <class Hint>
  optimized(test::csr_matrix<>& matrix, Hint set_hint) {
    const action renew = [&] {
      a = test::handle_of(matrix);
      set_hint(a);
    };
    for (double* seconds : {&first_, &again_}) {
      *seconds = test::best_seconds([&] { zeb_sparse_optimize_i4(a); }, renew, 0, 1);
    }
  }

  /// The cost, counted in some work that takes so many seconds.
  std::string cost_in(const char* units, double seconds) const {
    return formatted("optimize %.0f %s, again %.0f", first_ / seconds, units, again_ / seconds);
  }

  test::handle a;

 private:
  double first_, again_;
};

}  // namespace zeb::bench
