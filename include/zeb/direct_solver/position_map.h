/// Where the entries of a symmetric matrix go in its supernodal factor.
#pragma once

#include "zeb/direct_solver.h"

/// Lists the stored entries by the column of the factor in which they land, in the order of its row
/// list. All indices and positions count from 1, and nothing is checked or allocated.
///
///   ia, ja             one triangle, the diagonal first in every row
///   perm, invp         the input row at each position of the factor, and the inverse
///   super_first ... column_position
///                      the supernodes' first columns and row lists; where a column's values start
///   full_start, full_col, full_link
///                      receive both triangles of the permuted pattern with sorted rows: n + 1,
///                      and twice 2 nnz - n ints. A link is the entry's position in ja, negative
///                      off the diagonal if the entry is stored in this very row
///   mark, scatter, sort_work
///                      scratch of n ints each
///   factor_col_start   receives the n + 1 starts of the lists, which are
///   factor_position    the position among the values, with the sign of the link,
///   entry_position     the position in ja,
///   entry_row          and the input row of the factor's row, unless row_flag is 0
#define ZEB_KIV_INVS_PERM_MOD(name)                                                               \
  void name(const int* n, const int* ia, const int* ja, const int* perm, const int* invp,         \
            const int* supernode_count, const int* super_first, const void* unused,               \
            const int* index_start, const int* row_index, const zeb_kiv_offset* column_position,  \
            int* entry_position, int* full_start, int* full_col, int* full_link, int* mark,       \
            int* scatter, int* sort_work, int* factor_col_start, zeb_kiv_offset* factor_position, \
            int* entry_row, const int* row_flag)
ZEB_DECLARE(ZEB_KIV_INVS_PERM_MOD(zeb_kiv_invs_perm_mod_vortane))
