/// The core's side of the level-3 kernel interface: which blocking and which functions a call gets.

#include "zeb_core/blas/kernel_interface.hpp"

#include "zeb_core/define.hpp"

namespace zeb::core {
namespace {

/// The kernels take blocks of any shape; a padded depth starts every packed column on a cache line.
template <class T>
void choose_blocking(const gemm_thread_map*, gemm_kernel_blocking* blocking) {
  *blocking = {.granule = {8, 4, 64 / sizeof(T)}, .row_rounding = 8, .column_rounding = 4};
}

template <class T>
void choose_functions(const gemm_call_record*, const gemm_operand_desc*, const gemm_operand_desc*,
                      const gemm_operand_desc*, gemm_kernel_blocking blocking,
                      gemm_kernel_info* info) {
  *info = {};
  info->blocking = blocking;
}

}  // namespace
}  // namespace zeb::core

int zeb_blas_get_kernel_api_version() noexcept { return zeb::kernel_api_version; }

int zeb_blas_get_ikernel_api_version() noexcept { return zeb::kernel_api_version; }

#define ZEB_EXPORT_KERNEL_INTERFACE(p, T, R)                                            \
  ZEB_DEFINE(zeb_blas_##p##gemm_map_thread_to_kernel, 2, zeb::core::choose_blocking<T>) \
  ZEB_DEFINE(zeb_blas_##p##gemm_initialize_kernel_info, 6, zeb::core::choose_functions<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_KERNEL_INTERFACE)
