/*
 * Provides transposition and conversion hooks without starting threads here: omatcopy2 forwards to
 * its sequential counterpart, imatcopy_square_t is just 0, and zeb_conv_do_parallel calls fn once,
 * with 0 and 1, and returns its result.
 */
#include "zeb/threader/hooks.h"

#include "zeb_core/define.hpp"
#include "zeb_core/trans.hpp"

#define ZEB_EXPORT_TRANSPOSITION_HOOKS(p, T, R)                                                   \
  ZEB_DEFINE_LONG(ZEB_OMATCOPY2(zeb_trans_zeb_##p##omatcopy2_par, T, R),                          \
                  zeb_trans_zeb_##p##omatcopy2_seq(ordering, trans, rows, columns, alpha, a, lda, \
                                                   stride_a, b, ldb, stride_b))                   \
  ZEB_DEFINE_LONG(ZEB_IMATCOPY_SQUARE(zeb_trans_zeb_##p##imatcopy_square_t_par, T, R), 0)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_TRANSPOSITION_HOOKS)

int zeb_conv_do_parallel(int (*fn)(int, int, void*), void* arg) noexcept { return fn(0, 1, arg); }
