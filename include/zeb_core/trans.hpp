/// Scaled copies and transposition.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/threader/hooks.h"

/// zeb_trans_zeb_?omatcopy: B := alpha op(A), with A rows x columns and apart from B; scalars by
/// value. The ordering is C (column-major) or R; op is N, T, C, or R for the conjugate alone.
#define ZEB_OMATCOPY(name, T, R)                                                         \
  void name(char ordering, char trans, size_t rows, size_t columns, T alpha, const T* a, \
            size_t lda, T* b, size_t ldb)
ZEB_DECLARE_ALL(ZEB_OMATCOPY, zeb_trans_zeb_, omatcopy)

/// zeb_trans_zeb_?omatcopy2_seq: the same with strides, as zeb_trans_zeb_?omatcopy2_par tells it.
#define ZEB_OMATCOPY2_SEQ(name, T, R) ZEB_OMATCOPY2_WITH(name, int, T)
ZEB_DECLARE_ALL(ZEB_OMATCOPY2_SEQ, zeb_trans_zeb_, omatcopy2_seq)

/// zeb_trans_zeb_?imatcopy: A := alpha op(A), whose leading dimension becomes ldb; what lay between
/// the columns is lost. Needs no memory. May go parallel.
#define ZEB_IMATCOPY(name, T, R)                                                               \
  void name(char ordering, char trans, size_t rows, size_t columns, T alpha, T* a, size_t lda, \
            size_t ldb)
ZEB_DECLARE_ALL(ZEB_IMATCOPY, zeb_trans_zeb_, imatcopy)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_trans_zeb_, omatcopy)> omatcopy;
inline constexpr overloads<ZEB_ALL(zeb_trans_zeb_, imatcopy)> imatcopy;

}  // namespace zeb::core
