/// The core's part of Gauss-Seidel beside the sweep kernels: the step without an analysis, and
/// products with one.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb_core/sparse/analysis.hpp"

/// The step of zeb/sparse/gauss_seidel.h on the arrays as they are stored, on the calling thread.
/// Returns INVALID for a missing or zero diagonal element, or NO_MEMORY, before x changes.
#define ZEB_SYMGS_OPERANDS(T)                                                            \
  int rows, int index_base, const T *values, const int *rows_start, const int *rows_end, \
      const int *col_indx, T alpha, const T *b, T *x
#define ZEB_SYMGS_DEF(name, T, R) int name(ZEB_SYMGS_OPERANDS(T), int type, int fill, int diag)
#define ZEB_SYMGS_MV_DEF(name, T, R) \
  int name(ZEB_SYMGS_OPERANDS(T), T* y, int type, int fill, int diag)
ZEB_DECLARE_ALL(ZEB_SYMGS_DEF, zeb_sparse_, _csr__g_n_symgs_def_i4)
ZEB_DECLARE_ALL(ZEB_SYMGS_MV_DEF, zeb_sparse_, _csr__g_n_symgs_mv_def_i4)

/// From the slices of an analysis: y := A x or, for a triangular `type`, y += (L + D) x with the
/// lower `fill` and y := (D + U) x with the upper. dotmv adds conj(x) y to `dot`. Both may go
/// parallel.
#define ZEB_MV_SYMGS_OPERANDS(T)                                                                  \
  const zeb::sparse::sparse_exec_record *exec, const zeb::sparse::sparse_trsv_analysis *analysis, \
      int type, int fill, int diag, const T *x, T *y, int unused
#define ZEB_MV_SYMGS_KER(name, T, R) void name(ZEB_MV_SYMGS_OPERANDS(T))
#define ZEB_DOTMV_SYMGS_KER(name, T, R) void name(ZEB_MV_SYMGS_OPERANDS(T), T* dot)
ZEB_DECLARE_ALL(ZEB_MV_SYMGS_KER, zeb_sparse_, _mv_symgs_ker_i4)
ZEB_DECLARE_ALL(ZEB_DOTMV_SYMGS_KER, zeb_sparse_, _dotmv_symgs_ker_i4)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_symgs_def_i4)> symgs_def;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_symgs_mv_def_i4)> symgs_mv_def;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _mv_symgs_ker_i4)> mv_symgs_ker;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _dotmv_symgs_ker_i4)> dotmv_symgs_ker;

}  // namespace zeb::core
