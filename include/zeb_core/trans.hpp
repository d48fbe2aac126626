/// Serial transposition.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/types.h"

/// zeb_trans_zeb_?omatcopy: B := alpha op(A), with A rows x columns and apart from B; scalars by
/// value. The ordering is C (column-major) or R; op is N, T, C, or R for the conjugate alone.
#define ZEB_OMATCOPY(name, T, R)                                                         \
  void name(char ordering, char trans, size_t rows, size_t columns, T alpha, const T* a, \
            size_t lda, T* b, size_t ldb)
ZEB_DECLARE_ALL(ZEB_OMATCOPY, zeb_trans_zeb_, omatcopy)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_trans_zeb_, omatcopy)> omatcopy;

}  // namespace zeb::core
