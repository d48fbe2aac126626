/// The functions that the kernel interface hands to a rank-k or rank-2k update.
#pragma once

#include "zeb_core/blas/kernel_interface.hpp"

namespace zeb::core {

/// Stores the entry and the block function. Both stay on the calling thread, and the entry
/// function never declines.
template <class T>
void choose_rank_update_functions(gemm_kernel_info& info);

}  // namespace zeb::core
