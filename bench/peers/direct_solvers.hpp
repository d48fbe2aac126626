/// Other sparse direct solvers behind one interface, without refinement.
#pragma once

#include <memory>
#include <vector>

#include "tests/support/problems.hpp"

namespace zeb::bench {

template <class T>
struct peer_system_of {
  int type;                          ///< 2, -2, 6, 11 or 13.
  const test::csr_matrix<T>& whole;  ///< Both triangles, from 1.
  /// The column at each position of the factor, from 0. If it is empty, the peer orders by default.
  std::vector<int> order;
};

/// What a solver has counted itself.
struct footprint {
  double stored_values = 0, peak_bytes = 0;
};

/// It is analysed when it is made.
template <class T>
class peer_solver_of {
 public:
  virtual ~peer_solver_of() = default;
  virtual void factorize() = 0;
  virtual void solve(const T* b, T* x, int nrhs) = 0;
  virtual footprint after_factorization() const = 0;
};

using peer_system = peer_system_of<double>;
using peer_solver = peer_solver_of<double>;

std::unique_ptr<peer_solver> cholmod_solver(const peer_system& system);  ///< Type 2 only.
std::unique_ptr<peer_solver> umfpack_solver(const peer_system& system);

/// For double and zeb_complex_double.
template <class T>
std::unique_ptr<peer_solver_of<T>> mumps_solver(const peer_system_of<T>& system,
                                                bool on_disk = false);

}  // namespace zeb::bench
