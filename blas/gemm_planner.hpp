/// The plan of a packed product: how its threads share the three dimensions, and in which blocks.
#pragma once

#include "zeb_core/blas/kernel_interface.hpp"

namespace zeb::blas {

/// Plans a product of the given sizes for `map.threads` threads, and writes the grid, its number of
/// parts and the extents of one part into the map. Returns the block sizes: those proposed, evened
/// out over a part and rounded up to the granules. An empty dimension is planned as one of 1.
gemm_extents gemm_plan_blocking(gemm_extents sizes, gemm_extents granule, gemm_extents proposed,
                                gemm_thread_map& map);

/// The same for integers. It cuts the depth later, and gives threads that the rounding of one
/// dimension leaves idle to the other.
gemm_extents gemm_int_plan_blocking(gemm_extents sizes, gemm_extents granule, gemm_extents proposed,
                                    gemm_thread_map& map);

}  // namespace zeb::blas
