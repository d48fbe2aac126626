/// The serial matrix-matrix kernels take the core's own loops where they were measured to be
/// faster, and OpenBLAS everywhere else. OpenBLAS also reports the options that are wrong.
#pragma once

#include "zeb_core/simd.hpp"

namespace zeb::core {

/// Up to this size OpenBLAS's preparations cost more than any product: the loops win by 1.1 to 2.
constexpr int tiny = 4;

inline bool has_avx512() { return zeb_serv_cpu_detect() == avx512; }

inline bool is_operation(char trans) { return trans == 'N' || trans == 'T' || trans == 'C'; }
inline bool is_triangle(char uplo) { return uplo == 'U' || uplo == 'L'; }
inline bool is_side(char side) { return side == 'L' || side == 'R'; }

}  // namespace zeb::core
