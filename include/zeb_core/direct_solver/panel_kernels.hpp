/// The core's kernels for the factorizations on the panel store. Those drivers are serial, so the
/// updates and the solve for the rows below a block may go parallel.
#pragma once

#include "zeb_core/direct_solver/solve_kernels.hpp"

/// Stores in row_map(row) the place, from 0, of each row of a list.
ZEB_DECLARE(void zeb_kiv_ldindx_vortane(const int* length, const int* rows, int* row_map))

/// The update kernels subtract from a supernode's panels what the last `trail` rows of a finished
/// descendant contribute. Positions count from 1 in `factor_values`, `u_values` and `row_index`;
/// the source's are those of the first of these rows. `row_map` is that of the target, and `work`
/// holds the source's panel. They never fail.
#define ZEB_KIV_KMODJ_FRONT                                                               \
  const int *height, const int *width, const int *first_column, const int *last_column,   \
      const zeb_kiv_offset *l_start, const zeb_kiv_offset *l_position,                    \
      const zeb_kiv_offset *row_position, const int *trail, const int *source_width,      \
      const zeb_kiv_offset *source_l_position, const zeb_kiv_offset *source_row_position, \
      const int *source_ldl, const int *diagonal_pivoting, const int *pivots,             \
      const int *source_first_column
#define ZEB_KIV_KMODJ_BACK(T)                                                                     \
  const int *thread, const int *slice_count, const int *int_work_len, T *factor_values,           \
      const int *row_index, const zeb_kiv_offset *value_start, const int *row_map, int *int_work, \
      const zeb_kiv_offset *work_len, T *work, const int *unused, int *error

#define ZEB_KIV_KMODJ(name, T) void name(ZEB_KIV_KMODJ_FRONT, ZEB_KIV_KMODJ_BACK(T))

/// D comes from the record: one entry a column, or two if `diagonal_pivoting` is 0.
#define ZEB_KIV_KMODJDL(name, T) \
  void name(ZEB_KIV_KMODJ_FRONT, const T* diagonal_record, const int* two, ZEB_KIV_KMODJ_BACK(T))

#define ZEB_KIV_KMODJU(name, T)                                                                   \
  void name(ZEB_KIV_KMODJ_FRONT, const zeb_kiv_offset* u_start, const zeb_kiv_offset* u_position, \
            const zeb_kiv_offset* source_u_position, const zeb_kiv_offset* u_value_start,         \
            T* u_values, const int* source_ldu, ZEB_KIV_KMODJ_BACK(T))

/// Bunch and Kaufman's factorization of a lower triangle. Like the next two it adds to its counts,
/// perturbs small pivots, and answers a pivot that cannot serve with an `info` of -1.
#define ZEB_KIV_SYTF2(name, T, R)                                                              \
  void name(const char* uplo, const int* n, T* a, const int* lda, int* pivots, int* perturbed, \
            int* positive, int* negative, const R* pivot_threshold, int* info)

/// L U of a whole symmetric or Hermitian block, whose rows and columns are exchanged alike.
#define ZEB_KIV_GETF2(name, T, R)                                                             \
  void name(const int* m, const int* n, T* a, const int* lda, int* pivots, int* perturbed,    \
            int* positive, int* negative, const R* pivot_threshold, const T* matrix_diagonal, \
            const int* diagonal_flag, int* info)

/// L U with complete pivoting. With `diagonal_flag` 1 it stores the diagonal of `block_copy` in
/// `matrix_diagonal`.
#define ZEB_KIV_GETC2(name, T, R)                                                                \
  void name(const int* n, T* a, const int* lda, int* pivots, int* column_pivots, int* perturbed, \
            const R* pivot_threshold, T* matrix_diagonal, const T* block_copy,                   \
            const int* diagonal_flag, int* info)

/// Exchanges the columns of an m x n array as the pivots say, in their order.
#define ZEB_KIV_LUSP(name, T, R) \
  void name(const int* m, const int* n, T* a, const int* lda, const int* pivots)

#define ZEB_KIV_DECLARE_PANEL_KERNELS(sp, R, C)                  \
  ZEB_DECLARE(ZEB_KIV_KMODJ(zeb_kiv_##sp##kmodj, R))             \
  ZEB_DECLARE(ZEB_KIV_KMODJ(zeb_kiv_##sp##ch_kmodj, C))          \
  ZEB_DECLARE(ZEB_KIV_KMODJDL(zeb_kiv_##sp##kmodjdl, R))         \
  ZEB_DECLARE(ZEB_KIV_KMODJDL(zeb_kiv_##sp##c_kmodj, C))         \
  ZEB_DECLARE(ZEB_KIV_KMODJDL(zeb_kiv_##sp##ch_kmodjdl, C))      \
  ZEB_DECLARE(ZEB_KIV_KMODJU(zeb_kiv_##sp##kmodju, R))           \
  ZEB_DECLARE(ZEB_KIV_KMODJU(zeb_kiv_##sp##c_kmodju, C))         \
  ZEB_DECLARE(ZEB_KIV_SYTF2(zeb_kiv_##sp##dsytf2_vortane, R, R)) \
  ZEB_DECLARE(ZEB_KIV_SYTF2(zeb_kiv_##sp##zsytf2_vortane, C, R)) \
  ZEB_DECLARE(ZEB_KIV_SYTF2(zeb_kiv_##sp##zhetf2_vortane, C, R)) \
  ZEB_DECLARE(ZEB_KIV_GETF2(zeb_kiv_##sp##dgetf2_vortane, R, R)) \
  ZEB_DECLARE(ZEB_KIV_GETF2(zeb_kiv_##sp##zgetf2_vortane, C, R)) \
  ZEB_DECLARE(ZEB_KIV_GETC2(zeb_kiv_##sp##dgetc2_vortane, R, R)) \
  ZEB_DECLARE(ZEB_KIV_GETC2(zeb_kiv_##sp##zgetc2_vortane, C, R))
ZEB_KIV_DECLARE_PANEL_KERNELS(, double, zeb_complex_double)
ZEB_KIV_DECLARE_PANEL_KERNELS(sp_, float, zeb_complex_float)
ZEB_KIV_DECLARE_PREFIXED(ZEB_KIV_LUSP, lusp_vortane)
ZEB_KIV_DECLARE_PREFIXED(ZEB_KIV_LUSP, luspym_vortane)

/// bklfw_noscal and then bkl_scal.
ZEB_KIV_FOR_BUNCH_KAUFMAN(ZEB_KIV_DECLARE_BUNCH_KAUFMAN, bklfw)

/// A family's real and complex members, in both precisions.
#define ZEB_KIV_BY_FIELD(real, complex) ZEB_KIV_PRECISIONS(real), ZEB_KIV_PRECISIONS(complex)

namespace zeb::direct_solver {

inline constexpr overloads<ZEB_KIV_BY_FIELD(kmodj, ch_kmodj)> kmodj;
inline constexpr overloads<ZEB_KIV_BY_FIELD(kmodjdl, c_kmodj)> kmodjdl;
inline constexpr overloads<ZEB_KIV_BY_FIELD(kmodjdl, ch_kmodjdl)> hermitian_kmodjdl;
inline constexpr overloads<ZEB_KIV_PREFIXED(kmodju)> kmodju;
inline constexpr overloads<ZEB_KIV_BY_FIELD(dsytf2_vortane, zsytf2_vortane)> sytf2;
inline constexpr overloads<ZEB_KIV_BY_FIELD(dsytf2_vortane, zhetf2_vortane)> hetf2;
inline constexpr overloads<ZEB_KIV_BY_FIELD(dgetf2_vortane, zgetf2_vortane)> getf2;
inline constexpr overloads<ZEB_KIV_BY_FIELD(dgetc2_vortane, zgetc2_vortane)> getc2;
inline constexpr overloads<ZEB_KIV_PREFIXED(lusp_vortane)> lusp;
inline constexpr overloads<ZEB_KIV_PREFIXED(luspym_vortane)> luspym;
ZEB_KIV_BUNCH_KAUFMAN_STEP(bklfw)

}  // namespace zeb::direct_solver
