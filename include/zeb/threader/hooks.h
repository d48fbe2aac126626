/// What transposition and convolution code may ask of a threading layer. In this one, all of it
/// stays on the calling thread.
#pragma once

#include "zeb/types.h"

/// zeb_trans_zeb_?omatcopy2_par: B := alpha op(A), with A rows x columns and apart from B; scalars
/// by value. The ordering is C (column-major) or R; op is N, T, C, or R for the conjugate alone.
/// The elements of a column (R: of a row) lie a stride apart. Nothing is checked.
#define ZEB_OMATCOPY2_WITH(name, Option, T)                                                  \
  void name(Option ordering, Option trans, size_t rows, size_t columns, T alpha, const T* a, \
            size_t lda, size_t stride_a, T* b, size_t ldb, size_t stride_b)
#define ZEB_OMATCOPY2(name, T, R) ZEB_OMATCOPY2_WITH(name, char, T)
ZEB_DECLARE_ALL(ZEB_OMATCOPY2, zeb_trans_zeb_, omatcopy2_par)

/// zeb_trans_zeb_?imatcopy_square_t_par: the offer to transpose a square in place. Answers 0, "not
/// done", and touches nothing.
#define ZEB_IMATCOPY_SQUARE(name, T, R) int name(size_t n, T* a, size_t lda)
ZEB_DECLARE_ALL(ZEB_IMATCOPY_SQUARE, zeb_trans_zeb_, imatcopy_square_t_par)

/// Returns fn(0, 1, arg): the only part of a region.
ZEB_DECLARE(int zeb_conv_do_parallel(int (*fn)(int ithr, int nthr, void* arg), void* arg))
