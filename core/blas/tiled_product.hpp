/// The core's own product of large blocks of doubles, for processors with AVX-512 only. It is a
/// fifth faster than OpenBLAS's; in single precision it gained nothing.
#pragma once

#include <algorithm>

#include "core/view.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core {

/// A factor of a product, by where its entries on either side of the diagonal are found.
struct factor {
  static factor general(char trans, const double* a, int lda) {
    return {view_of(trans, a, lda), view_of(trans, a, lda), true};
  }

  static factor symmetric(char uplo, const double* a, int lda) {
    const auto lower = view_of(uplo == 'L' ? 'N' : 'T', a, lda);
    return {lower, lower.transposed()};
  }

  static factor triangular(char uplo, char trans, char diag, const double* a, int lda) {
    factor stored{.has_unit_diagonal = diag == 'U'};
    (uplo == 'L' ? stored.below : stored.above) = view_of('N', a, lda);
    return trans == 'N' ? stored : stored.transposed();
  }

  factor transposed() const {
    return {above.transposed(), below.transposed(), is_general, has_unit_diagonal};
  }

  /// A side without an origin is all zeros.
  view<const double> below = {}, above = {};
  bool is_general = false, has_unit_diagonal = false;
};

/// Up to a million products OpenBLAS copies neither factor, and wins by that. Beyond them our
/// product wins by 1.1 to 1.4, unless a size is too small to pay for the copies or for a tile.
inline bool tiles_pay(int m, int n, int k) {
  return std::min(m, n) >= 16 && k >= 24 && 1.0 * m * n * k > 1e6 &&
         zeb_serv_cpu_detect() == avx512;
}

/// On a smaller triangle too many tiles lie across the diagonal.
inline bool tiles_pay_on_triangle(int n, int k) { return n > 128 && tiles_pay(n, n, k); }

/// Up to this inner dimension C may be one of the factors: each part is copied before it changes.
constexpr int tiled_depth_limit = 512;

/// The part of C that `shape` names (U, L, or A for all) := alpha A B + beta C. All sizes are at
/// least 1, and alpha is not 0.
void multiply_by_tiles(char shape, int m, int n, int k, double alpha, const factor& a,
                       const factor& b, double beta, double* c, int ldc);

}  // namespace zeb::core
