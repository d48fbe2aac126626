/// Other sparse direct solvers behind one interface, for real systems and without refinement.
#pragma once

#include <memory>
#include <vector>

#include "tests/support/problems.hpp"

namespace zeb::bench {

struct peer_system {
  int type;                               ///< 2, -2 or 11.
  const test::csr_matrix<double>& whole;  ///< Both triangles, from 1.
  std::vector<int> order;                 ///< The column at each position of the factor, from 0.
};

/// It is analysed when it is made.
class peer_solver {
 public:
  virtual ~peer_solver() = default;
  virtual void factorize() = 0;
  virtual void solve(const double* b, double* x, int nrhs) = 0;
};

std::unique_ptr<peer_solver> cholmod_solver(const peer_system& system);  ///< Type 2 only.
std::unique_ptr<peer_solver> umfpack_solver(const peer_system& system);
std::unique_ptr<peer_solver> mumps_solver(const peer_system& system, bool on_disk = false);

}  // namespace zeb::bench
