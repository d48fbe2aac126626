/// The core's kernels for the upper triangle of a dense C := alpha M M^H + beta C. They touch
/// nothing else of C, and do not read it if beta is 0.
///
/// A name has `c` for a row-major C and `f` for a column-major one; without `alf`, alpha is 1.
#pragma once

#include "zeb_core/sparse/products/operands.hpp"

/// M = A: the rows from `first` up to `end` of C. `at` is A^H, and `cursors` are those of syrk.hpp.
#define ZEB_SPARSE_SYRKD_N_PARAMETERS(T) \
  int first, int end, int order, ZEB_SPARSE_ROWS(T, a), ZEB_SPARSE_ROWS(T, at), int *cursors
#define ZEB_SPARSE_SYRKD_N(name, T, R) \
  void name(ZEB_SPARSE_SYRKD_N_PARAMETERS(T), T beta, T* c, int ldc)
#define ZEB_SPARSE_SYRKD_N_ALPHA(name, T, R) \
  void name(ZEB_SPARSE_SYRKD_N_PARAMETERS(T), T alpha, T beta, T* c, int ldc)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYRKD_N, zeb_sparse_, _csr__g_n_syrkd_c_ker_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYRKD_N, zeb_sparse_, _csr__g_n_syrkd_f_ker_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYRKD_N_ALPHA, zeb_sparse_, _csr__g_n_syrkd_alf_c_ker_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYRKD_N_ALPHA, zeb_sparse_, _csr__g_n_syrkd_alf_f_ker_i4)

/// M = A^H: all of C, from the rows from `first` up to `end` of A.
#define ZEB_SPARSE_SYRKD_T_PARAMETERS(T) int first, int end, int order, ZEB_SPARSE_ROWS(T, a)
#define ZEB_SPARSE_SYRKD_T(name, T, R) \
  void name(ZEB_SPARSE_SYRKD_T_PARAMETERS(T), T beta, T* c, int ldc)
#define ZEB_SPARSE_SYRKD_T_ALPHA(name, T, R) \
  void name(ZEB_SPARSE_SYRKD_T_PARAMETERS(T), T alpha, T beta, T* c, int ldc)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYRKD_T, zeb_sparse_, _csr__g_t_syrkd_c_ker_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYRKD_T, zeb_sparse_, _csr__g_t_syrkd_f_ker_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYRKD_T_ALPHA, zeb_sparse_, _csr__g_t_syrkd_alf_c_ker_i4)
ZEB_DECLARE_ALL(ZEB_SPARSE_SYRKD_T_ALPHA, zeb_sparse_, _csr__g_t_syrkd_alf_f_ker_i4)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_syrkd_c_ker_i4)> syrkd_n_c;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_syrkd_f_ker_i4)> syrkd_n_f;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_syrkd_alf_c_ker_i4)> syrkd_n_alf_c;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_syrkd_alf_f_ker_i4)> syrkd_n_alf_f;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_t_syrkd_c_ker_i4)> syrkd_t_c;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_t_syrkd_f_ker_i4)> syrkd_t_f;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_t_syrkd_alf_c_ker_i4)> syrkd_t_alf_c;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_t_syrkd_alf_f_ker_i4)> syrkd_t_alf_f;

}  // namespace zeb::core
