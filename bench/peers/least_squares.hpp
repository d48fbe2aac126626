/// SuiteSparseQR without rank detection.
#pragma once

#include <cstddef>
#include <memory>

#include "tests/support/problems.hpp"

namespace zeb::bench {

class peer_qr {
 public:
  virtual ~peer_qr() = default;
  /// The single call for least squares, which keeps no factor.
  virtual void minimize(const double* b, double* x) = 0;

  /// The steps that keep Q for further right-hand sides.
  virtual void analyse() = 0;
  virtual void factorize() = 0;
  virtual void solve(const double* b, double* x) = 0;
  /// By its own count.
  virtual std::size_t peak_bytes() const = 0;
};

/// It orders by METIS, or else as it would by default.
std::unique_ptr<peer_qr> spqr(const test::csr_matrix<double>& a, bool by_metis);

}  // namespace zeb::bench
