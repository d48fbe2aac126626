/// The entries on sparse handles as overloads by element type.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/sparse.h"

namespace zeb::layer {

// Turns four C entries per family into one callable object: ZEB_ALL pastes in the letters s, d, c
// and z, overloads inherits one call operator for each, and the compiler picks by argument types.
// The objects hold no state, and a call returns the C entry's status unchanged. A new family must
// be declared noexcept, since detail::overload is defined for no other function.
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _create_csr_i4)> sparse_create_csr;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _create_csc_i4)> sparse_create_csc;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _create_bsr_i4)> sparse_create_bsr;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _create_coo_i4)> sparse_create_coo;
// The type of the values address, T**, alone selects the member, so a bare nullptr there would be
// ambiguous.
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _export_csr_data_i4)> sparse_export_csr_data;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _convert_coo_to_csr_i4)> sparse_convert_coo_to_csr;
// Sizes may be passed as plain int values, but exactly int. The count call needs a typed pointer
// for at least one value array: nullptr for both fits all four members.
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csrbsr_i4)> sparse_csrbsr;

// The handle has one type for every precision, so it takes no part in the choice; scalars and
// vectors decide.
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _mv_i4)> sparse_mv;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _dotmv_i4)> sparse_dotmv;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _dot_i4)> sparse_dot;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _mm_i4)> sparse_mm;

inline constexpr overloads<ZEB_ALL(zeb_sparse_, _add_i4)> sparse_add;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _sp2md_i4)> sparse_sp2md;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _syprd_i4)> sparse_syprd;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _syrkd_i4)> sparse_syrkd;
// Storage format is chosen by the object's name, CSR or BSR; overloading settles only the element
// type.
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_spmm_i4)> sparse_csr_spmm;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_spmm_i4)> sparse_bsr_spmm;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_sypr_i4)> sparse_csr_sypr;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_sypr_i4)> sparse_bsr_sypr;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr__g_n_syrk_i4)> sparse_csr_syrk;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr__g_n_syrk_i4)> sparse_bsr_syrk;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _csr_ng_n_spmmd_i4)> sparse_csr_spmmd;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _bsr_ng_n_spmmd_i4)> sparse_bsr_spmmd;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _trsv_i4)> sparse_trsv;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _trsm_i4)> sparse_trsm;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _symgs_i4)> sparse_symgs;
inline constexpr overloads<ZEB_ALL(zeb_sparse_, _symgs_mv_i4)> sparse_symgs_mv;

// ZEB_REAL supplies only the s and d members from here on, so complex arrays fail to compile.
inline constexpr overloads<ZEB_REAL(zeb_sparse_, _qr_i4)> sparse_qr;
inline constexpr overloads<ZEB_REAL(zeb_sparse_, _qr_factorize_i4)> sparse_qr_factorize;
inline constexpr overloads<ZEB_REAL(zeb_sparse_, _qr_solve_i4)> sparse_qr_solve;
inline constexpr overloads<ZEB_REAL(zeb_sparse_, _qr_qmult_i4)> sparse_qr_qmult;
inline constexpr overloads<ZEB_REAL(zeb_sparse_, _qr_rsolve_i4)> sparse_qr_rsolve;
inline constexpr overloads<ZEB_REAL(zeb_sparse_, _ev_i4)> sparse_ev;
inline constexpr overloads<ZEB_REAL(zeb_sparse_, _gv_i4)> sparse_gv;
inline constexpr overloads<ZEB_REAL(zeb_sparse_, _svd_i4)> sparse_svd;

}  // namespace zeb::layer
