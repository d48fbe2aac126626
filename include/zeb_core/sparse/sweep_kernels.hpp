/// The kernels that solve or multiply one block of an analysis (zeb_core/sparse/analysis.hpp). All
/// stay on the calling thread, and calls for different blocks may overlap.
///
/// A kernel gets its arrays from the chunk on that it takes first: the first chunk of the block or,
/// in a backward sweep, the last. Only `x` is a whole vector; `own_x` points into it. The padding
/// of a slice never reads x. L, D and U are the parts of the matrix.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/types.h"

/// `chunks` slices for `chunk` rows each, of which the last has `rest` rows unless that is 0.
#define ZEB_SLICES(T) int chunk, int chunks, int rest, const int *col, const T *val, const int *ptr

/// In the row layout `in_col` and `in_val` are the whole arrays. In the chunk layout `in_ptr` is
/// null, though the first two forward kernels below also know that layout by its `masks`.
#define ZEB_IN_CHUNK(T) const int *masks, const int *in_ptr, const int *in_col, const T *in_val

#define ZEB_FORWARD_SWEEP(T) \
  ZEB_SLICES(T), const int *ext_width, ZEB_IN_CHUNK(T), const T *b, const T *x, T *own_x
#define ZEB_BACKWARD_SWEEP(T) ZEB_SLICES(T), ZEB_IN_CHUNK(T), const T *b, const T *x, T *own_x

// A `_high_opt` kernel does the same as its twin, for an analysis with regular chunks.

/// x := inv(L + D) b, where b may be x. The `_u` kernel takes D as ones and reads no `inverse`.
#define ZEB_SV_FWD_KER(name, T, R) void name(ZEB_FORWARD_SWEEP(T), const T* inverse)
ZEB_DECLARE_ALL(ZEB_SV_FWD_KER, zeb_sparse_, _sv_fwd_ker_n_i4)
ZEB_DECLARE_ALL(ZEB_SV_FWD_KER, zeb_sparse_, _sv_fwd_ker_u_i4)
ZEB_DECLARE_ALL(ZEB_SV_FWD_KER, zeb_sparse_, _sv_fwd_ker_n_high_opt_i4)

/// x := inv(D + U) b, likewise.
#define ZEB_SV_BWD_KER0(name, T, R) void name(ZEB_BACKWARD_SWEEP(T), const T* inverse)
ZEB_DECLARE_ALL(ZEB_SV_BWD_KER0, zeb_sparse_, _sv_bwd_ker0_i4)
ZEB_DECLARE_ALL(ZEB_SV_BWD_KER0, zeb_sparse_, _sv_bwd_ker0_u_i4)
ZEB_DECLARE_ALL(ZEB_SV_BWD_KER0, zeb_sparse_, _sv_bwd_ker0_high_opt_i4)

/// x := inv(L + D) b, and work := b - L x.
#define ZEB_SV_FWD_KER0(name, T, R) void name(ZEB_FORWARD_SWEEP(T), T* work, const T* inverse)
ZEB_DECLARE_ALL(ZEB_SV_FWD_KER0, zeb_sparse_, _sv_fwd_ker0_i4)
ZEB_DECLARE_ALL(ZEB_SV_FWD_KER0, zeb_sparse_, _sv_fwd_ker0_high_opt_i4)

/// x := inv(L + D) (b - work_hi), and work := b - L x.
#define ZEB_SV_FWD_KER1(name, T, R) \
  void name(ZEB_FORWARD_SWEEP(T), T* work, const T* work_hi, const T* inverse)
ZEB_DECLARE_ALL(ZEB_SV_FWD_KER1, zeb_sparse_, _sv_fwd_ker1_i4)
ZEB_DECLARE_ALL(ZEB_SV_FWD_KER1, zeb_sparse_, _sv_fwd_ker1_high_opt_i4)

/// x := inv(D + U) b, and y := U x.
#define ZEB_SV_BWD_KER1(name, T, R) void name(ZEB_BACKWARD_SWEEP(T), T* y, const T* inverse)
ZEB_DECLARE_ALL(ZEB_SV_BWD_KER1, zeb_sparse_, _sv_bwd_ker1_i4)
ZEB_DECLARE_ALL(ZEB_SV_BWD_KER1, zeb_sparse_, _sv_bwd_ker1_high_opt_i4)

/// y := U x, the product that a forward sweep starts from.
#define ZEB_MV_FWD_KER(name, T, R) void name(ZEB_SLICES(T), const T* x, T* y)
ZEB_DECLARE_ALL(ZEB_MV_FWD_KER, zeb_sparse_, _mv_fwd_ker_i4)

/// y += (L + D) x, which completes the product of a backward sweep. It takes the first chunk first.
#define ZEB_MV_BWD_KER(name, T, R) \
  void name(ZEB_SLICES(T), const T* x, T* y, const T* own_x, const T* diagonal)
ZEB_DECLARE_ALL(ZEB_MV_BWD_KER, zeb_sparse_, _mv_bwd_ker_i4)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_sparse_, _sv_fwd_ker_n_i4)> sv_fwd_ker_n;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _sv_fwd_ker_u_i4)> sv_fwd_ker_u;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _sv_fwd_ker0_i4)> sv_fwd_ker0;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _sv_fwd_ker1_i4)> sv_fwd_ker1;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _sv_bwd_ker0_i4)> sv_bwd_ker0;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _sv_bwd_ker0_u_i4)> sv_bwd_ker0_u;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _sv_bwd_ker1_i4)> sv_bwd_ker1;

inline constexpr overloads<ZEB_ALL(zeb_sparse_, _sv_fwd_ker_n_high_opt_i4)> sv_fwd_ker_n_high_opt;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _sv_fwd_ker0_high_opt_i4)> sv_fwd_ker0_high_opt;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _sv_fwd_ker1_high_opt_i4)> sv_fwd_ker1_high_opt;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _sv_bwd_ker0_high_opt_i4)> sv_bwd_ker0_high_opt;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _sv_bwd_ker1_high_opt_i4)> sv_bwd_ker1_high_opt;

inline constexpr overloads<ZEB_ALL(zeb_sparse_, _mv_fwd_ker_i4)> mv_fwd_ker;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _mv_bwd_ker_i4)> mv_bwd_ker;

}  // namespace zeb::core
