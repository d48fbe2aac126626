/// A rank update by parts of k, through the core's kernel interface. Part 0 works in C, every other
/// part in a slab of its own, and the slabs are then added to C.
#pragma once

#include "blas/rank_update.hpp"

namespace zeb::blas {

/// The first region of a rank-k update: one part of the product.
template <class T>
void syrk_ksplit_body(int ithr, int nthr, const syrk_region_args<T>& args);

/// The first region of a rank-2k update: one part of both products.
template <class T>
void syr2k_ksplit_body(int ithr, int nthr, const syr2k_region_args<T>& args);

/// The second region of either: adds the slabs to this index's columns of C.
template <class T>
void syrk_ksplit_reduce_body(int ithr, int nthr, const syrk_region_args<T>& args);

}  // namespace zeb::blas
