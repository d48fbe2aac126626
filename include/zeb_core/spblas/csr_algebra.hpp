/// The core's sums and products of one-based CSR matrices in three arrays, whose rows may be in any
/// order. All stay on the calling thread.
///
/// `request` and `info` mean what zeb/spblas/csr_algebra.h tells, and `info` is written on every
/// call. op transposes, and conjugates too unless `conjugated` is 0. `sort` and the parameters
/// named `hint` are advice that this core does not need.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/types.h"

#define ZEB_CSR_A(T) const T *a, const int *ja, const int *ia
#define ZEB_CSR_B(T) const T *b, const int *jb, const int *ib
#define ZEB_CSR_RESULT(T) T *c, int *jc, int *ic, const int *nzmax

/// zeb_spblas_?sortrow: sorts the rows from `first` to `last`, counted from 1, by column.
#define ZEB_SORTROW(name, T, R) \
  void name(const int* first, const int* last, const int* ia, int* ja, T* a)
ZEB_DECLARE_ALL(ZEB_SORTROW, zeb_spblas_, sortrow)

/// zeb_spblas_?mcsradd_notr: C := A + beta B, with m sorted rows. A request of 1 leaves the length
/// of row i, counted from 1, in ic[i]; their sum fits a row pointer whatever `info` says.
#define ZEB_MCSRADD_NOTR(name, T, R)                                                          \
  void name(const int* hint, const int* m, const int* request, const int* sort, ZEB_CSR_A(T), \
            const T* beta, ZEB_CSR_B(T), ZEB_CSR_RESULT(T), int* info)
ZEB_DECLARE_ALL(ZEB_MCSRADD_NOTR, zeb_spblas_, mcsradd_notr)

/// zeb_spblas_?mcsradd_tr: the same for C := A + beta op(B), which is m x n.
#define ZEB_MCSRADD_TR(name, T, R)                                                         \
  void name(const int* conjugated, const int* m, const int* n, const int* request,         \
            const int* sort, ZEB_CSR_A(T), const T* beta, ZEB_CSR_B(T), ZEB_CSR_RESULT(T), \
            const int* hint, int* info)
ZEB_DECLARE_ALL(ZEB_MCSRADD_TR, zeb_spblas_, mcsradd_tr)

/// zeb_spblas_?mcsr_notr: C := A B, which is m x k, with unsorted rows. A request of 1 leaves the
/// lengths as the sums do. A core may turn that request into 0 to be called once more, with the row
/// pointers completed; this one does not.
#define ZEB_MCSR_NOTR(name, T, R)                                                       \
  void name(const int* hint, const int* m, const int* k, int* request, const int* sort, \
            ZEB_CSR_A(T), ZEB_CSR_B(T), ZEB_CSR_RESULT(T), const int* second_hint,      \
            const int* third_hint, int* info)
ZEB_DECLARE_ALL(ZEB_MCSR_NOTR, zeb_spblas_, mcsr_notr)

/// zeb_spblas_?multcsr_tr: C := op(A) B, with A m x n and k columns in B; the rows are sorted. A
/// request of 1 leaves complete row pointers.
#define ZEB_MULTCSR_TR(name, T, R)                                                               \
  void name(const int* conjugated, const int* m, const int* n, const int* k, const int* request, \
            const int* hint, ZEB_CSR_A(T), ZEB_CSR_B(T), ZEB_CSR_RESULT(T), int* info)
ZEB_DECLARE_ALL(ZEB_MULTCSR_TR, zeb_spblas_, multcsr_tr)

/// zeb_spblas_?multcsr_trom: the same, for a result with many rows.
#define ZEB_MULTCSR_TROM(name, T, R)                                                             \
  void name(const int* conjugated, const int* m, const int* n, const int* k, const int* request, \
            const int* sort, const int* hint, ZEB_CSR_A(T), ZEB_CSR_B(T), ZEB_CSR_RESULT(T),     \
            const int* second_hint, int* info)
ZEB_DECLARE_ALL(ZEB_MULTCSR_TROM, zeb_spblas_, multcsr_trom)

/// zeb_spblas_?csrmultd_ker: the rows from `first` to `last`, counted from 1, of the dense
/// column-major C := A B, which has k columns; A is conjugated unless `conjugated` is 0.
#define ZEB_CSRMULTD_KER(name, T, R)                                                              \
  void name(const int* conjugated, const int* first, const int* last, const int* k, ZEB_CSR_A(T), \
            ZEB_CSR_B(T), T* c, const int* ldc)
ZEB_DECLARE_ALL(ZEB_CSRMULTD_KER, zeb_spblas_, csrmultd_ker)

/// zeb_spblas_?csrmultd_ker_t: all of the dense C := op(A) B, with A m x n.
#define ZEB_CSRMULTD_KER_T(name, T, R)                                                     \
  void name(const int* conjugated, const int* m, const int* n, const int* k, ZEB_CSR_A(T), \
            ZEB_CSR_B(T), T* c, const int* ldc)
ZEB_DECLARE_ALL(ZEB_CSRMULTD_KER_T, zeb_spblas_, csrmultd_ker_t)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_spblas_, sortrow)> sortrow;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, mcsradd_notr)> mcsradd_notr;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, mcsradd_tr)> mcsradd_tr;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, mcsr_notr)> mcsr_notr;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, multcsr_tr)> multcsr_tr;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, multcsr_trom)> multcsr_trom;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, csrmultd_ker)> csrmultd_ker;
inline constexpr overloads<ZEB_ALL(zeb_spblas_, csrmultd_ker_t)> csrmultd_ker_t;

/// Turns the lengths of `rows` rows, from ic[1] on, into one-based row pointers.
inline void complete_row_pointers(int rows, int* ic) {
  ic[0] = 1;
  for (int i = 0; i < rows; ++i) ic[i + 1] += ic[i];
}

}  // namespace zeb::core
