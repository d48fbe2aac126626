/// The core's DIA kernels, named as zeb_core/spblas/letters.hpp tells. M stands for the matrix that
/// the code of a kernel makes of the stored one; M is m x k, or m x m in a solve. Element (i, d) of
/// `val` is the stored entry (i, i + idiag[d]). All stay on the calling thread.
#pragma once

#include "zeb_core/spblas/letters.hpp"

#define ZEB_DIA_ARRAYS(T) const T *val, const int *lval, const int *idiag, const int *ndiag

/// Where a triangular solve finds its diagonals in `idiag`: two stretches, counted from 0 and
/// without their ends, that hold all those off the main one and all copies of the main one.
#define ZEB_DIA_LAYOUT \
  const int *off_first, const int *off_end, const int *main_first, const int *main_end

/// zeb_spblas_find_diag_par_ln, _lu, _un, _uu: finds that layout for a triangle and a diagonal
/// letter, and the `count` of diagonals that the solve will use.
#define ZEB_FIND_DIAG(name)                                                                    \
  void name(const int* idiag, const int* ndiag, int* off_first, int* off_end, int* main_first, \
            int* main_end, int* count)
ZEB_DECLARE(ZEB_FIND_DIAG(zeb_spblas_find_diag_par_ln))
ZEB_DECLARE(ZEB_FIND_DIAG(zeb_spblas_find_diag_par_lu))
ZEB_DECLARE(ZEB_FIND_DIAG(zeb_spblas_find_diag_par_un))
ZEB_DECLARE(ZEB_FIND_DIAG(zeb_spblas_find_diag_par_uu))

/// mv: y += alpha M x for the rows of y that the range counts.
#define ZEB_DIA_MV_OPERANDS(T) \
  const int *m, const int *k, const T *alpha, ZEB_DIA_ARRAYS(T), const T *x, T *y

/// mm: C += alpha M B for the columns that the range counts; beta is ignored.
#define ZEB_DIA_MM_OPERANDS(T)                                                               \
  const int *m, const int *k, const T *alpha, ZEB_DIA_ARRAYS(T), const T *b, const int *ldb, \
      const T *beta, T *c, const int *ldc

/// sv and sm of type t: y := inv(M) y, and the same for the columns of C that the range counts.
#define ZEB_DIA_SV_OPERANDS(T) \
  const int *m, const T *val, const int *lval, const int *idiag, T *y, ZEB_DIA_LAYOUT
#define ZEB_DIA_SM_OPERANDS(T) const int *m, ZEB_DIA_ARRAYS(T), T *c, const int *ldc, ZEB_DIA_LAYOUT

/// sv and sm of type d: the same, for all n columns.
#define ZEB_DIA_DIAGONAL_SV_OPERANDS(T) const int *m, ZEB_DIA_ARRAYS(T), T *y
#define ZEB_DIA_DIAGONAL_SM_OPERANDS(T) \
  const int *m, const int *n, ZEB_DIA_ARRAYS(T), T *c, const int *ldc

// clang-format off
#define ZEB_DIA_TRIANGLE_CODES(p, ...)                                                      \
  ZEB_TRIANGLES(nt, p, __VA_ARGS__) ZEB_TRIANGLES(tt, p, __VA_ARGS__)                       \
  ZEB_IF_COMPLEX(p, ZEB_TRIANGLES(ct, p, __VA_ARGS__))
#define ZEB_DIA_DIAGONAL_CODES(p, ...)                                                      \
  ZEB_CODE(nd_n, p, __VA_ARGS__) ZEB_IF_COMPLEX(p, ZEB_CODE(cd_n, p, __VA_ARGS__))
#define ZEB_DIA_PRODUCT_CODES(p, ...)                                                       \
  ZEB_CODE(ng__, p, __VA_ARGS__) ZEB_CODE(tg__, p, __VA_ARGS__)                             \
  ZEB_TRIANGLES(ns, p, __VA_ARGS__) ZEB_STRICT_TRIANGLES(na, p, __VA_ARGS__)                \
  ZEB_DIA_TRIANGLE_CODES(p, __VA_ARGS__) ZEB_DIA_DIAGONAL_CODES(p, __VA_ARGS__)             \
  ZEB_IF_COMPLEX(p, ZEB_CODE(cg__, p, __VA_ARGS__) ZEB_TRIANGLES(cs, p, __VA_ARGS__)        \
                    ZEB_TRIANGLES(nh, p, __VA_ARGS__) ZEB_TRIANGLES(th, p, __VA_ARGS__)     \
                    ZEB_STRICT_TRIANGLES(ca, p, __VA_ARGS__))

#define ZEB_DIA_MV_PAR_KERNELS(X, p, T) \
  ZEB_ONE_BASED(ZEB_DIA_PRODUCT_CODES, p, T, X, dia, mvout_par)
#define ZEB_DIA_MM_PAR_KERNELS(X, p, T) \
  ZEB_ONE_BASED(ZEB_DIA_PRODUCT_CODES, p, T, X, dia, mmout_par)
#define ZEB_DIA_SV_SEQ_KERNELS(X, p, T) \
  ZEB_ONE_BASED(ZEB_DIA_TRIANGLE_CODES, p, T, X, dia, svout_seq)
#define ZEB_DIA_SM_PAR_KERNELS(X, p, T) \
  ZEB_ONE_BASED(ZEB_DIA_TRIANGLE_CODES, p, T, X, dia, smout_par)
#define ZEB_DIA_DIAGONAL_SV_KERNELS(X, p, T) \
  ZEB_ONE_BASED(ZEB_DIA_DIAGONAL_CODES, p, T, X, dia, svout_seq)
#define ZEB_DIA_DIAGONAL_SM_KERNELS(X, p, T) \
  ZEB_ONE_BASED(ZEB_DIA_DIAGONAL_CODES, p, T, X, dia, smout_seq)

#define ZEB_DIA_MV_PAR(name, letters, T) ZEB_DECLARE(void name(ZEB_RANGE, ZEB_DIA_MV_OPERANDS(T)))
#define ZEB_DIA_MM_PAR(name, letters, T) ZEB_DECLARE(void name(ZEB_RANGE, ZEB_DIA_MM_OPERANDS(T)))
#define ZEB_DIA_SV_SEQ(name, letters, T) ZEB_DECLARE(void name(ZEB_DIA_SV_OPERANDS(T)))
#define ZEB_DIA_SM_PAR(name, letters, T) ZEB_DECLARE(void name(ZEB_RANGE, ZEB_DIA_SM_OPERANDS(T)))
#define ZEB_DIA_DIAGONAL_SV(name, letters, T) \
  ZEB_DECLARE(void name(ZEB_DIA_DIAGONAL_SV_OPERANDS(T)))
#define ZEB_DIA_DIAGONAL_SM(name, letters, T) \
  ZEB_DECLARE(void name(ZEB_DIA_DIAGONAL_SM_OPERANDS(T)))

ZEB_EACH_KERNEL(ZEB_DIA_MV_PAR_KERNELS, ZEB_DIA_MV_PAR)
ZEB_EACH_KERNEL(ZEB_DIA_MM_PAR_KERNELS, ZEB_DIA_MM_PAR)
ZEB_EACH_KERNEL(ZEB_DIA_SV_SEQ_KERNELS, ZEB_DIA_SV_SEQ)
ZEB_EACH_KERNEL(ZEB_DIA_SM_PAR_KERNELS, ZEB_DIA_SM_PAR)
ZEB_EACH_KERNEL(ZEB_DIA_DIAGONAL_SV_KERNELS, ZEB_DIA_DIAGONAL_SV)
ZEB_EACH_KERNEL(ZEB_DIA_DIAGONAL_SM_KERNELS, ZEB_DIA_DIAGONAL_SM)
// clang-format on
