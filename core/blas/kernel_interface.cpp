/// The core's side of the level-3 kernel interface: which blocking and which functions a call gets.

#include "zeb_core/blas/kernel_interface.hpp"

#include "core/blas/packed_gemm.hpp"
#include "core/blas/rank_update_kernels.hpp"
#include "zeb_core/define.hpp"

namespace zeb::core {
namespace {

/// Only packed operands have a shape of their own; the kernels take blocks of any shape.
template <class T>
void choose_blocking(const gemm_thread_map* map, gemm_kernel_blocking* blocking) {
  constexpr gemm_kernel_blocking any_shape{
      .granule = {1, 1, 1}, .row_rounding = 1, .column_rounding = 1};
  *blocking = map->packs_operands ? packed_blocking<T> : any_shape;
}

template <class T>
void choose_functions(const gemm_call_record*, const gemm_operand_desc*, const gemm_operand_desc*,
                      const gemm_operand_desc*, gemm_kernel_blocking blocking,
                      gemm_kernel_info* info) {
  *info = {};
  info->blocking = blocking;
  if constexpr (!is_complex<T>) {
    if (blocking.packs_operands) choose_packed_functions<T>(*info);
  }
  choose_rank_update_functions<T>(*info);
}

}  // namespace
}  // namespace zeb::core

int zeb_blas_get_kernel_api_version() noexcept { return zeb::kernel_api_version; }

int zeb_blas_get_ikernel_api_version() noexcept { return zeb::kernel_api_version; }

#define ZEB_EXPORT_KERNEL_INTERFACE(p, T, R)                                            \
  ZEB_DEFINE(zeb_blas_##p##gemm_map_thread_to_kernel, 2, zeb::core::choose_blocking<T>) \
  ZEB_DEFINE(zeb_blas_##p##gemm_initialize_kernel_info, 6, zeb::core::choose_functions<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_KERNEL_INTERFACE)
