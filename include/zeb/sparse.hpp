/// The entries on sparse handles as overloads by element type.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/sparse.h"

namespace zeb::layer {

inline constexpr overloads<ZEB_ALL(zeb_sparse_, _create_csr_i4)> sparse_create_csr;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _create_csc_i4)> sparse_create_csc;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _create_bsr_i4)> sparse_create_bsr;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _create_coo_i4)> sparse_create_coo;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _export_csr_data_i4)> sparse_export_csr_data;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _convert_coo_to_csr_i4)> sparse_convert_coo_to_csr;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csrbsr_i4)> sparse_csrbsr;

}  // namespace zeb::layer
