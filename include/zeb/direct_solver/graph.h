/// The graph of a sparse matrix, and the number of entries in the rows and columns of its factor.
/// Nothing is checked.
#pragma once

#include "zeb/direct_solver.h"

/// Lists the neighbours of every vertex, the vertex itself left out; all counts from 1.
///
///   mode     1: ia and ja hold the upper triangle, the diagonal first in each row; adjncy needs
///            2 (entries - n) ints. Else both triangles and the diagonal; it needs entries - n
///   serial   in mode 1, 0 fills the lists from two blocks of rows, and needs 2 n + 2 ints of
///   `work`
#define ZEB_KIV_LADJ_MOD(name)                                                               \
  void name(const int* n, const void* unused2, const void* unused3, const void* unused4,     \
            const int* serial, const int* ia, const int* ja, const void* unused8, int* xadj, \
            int* adjncy, int* work, const int* mode)
ZEB_DECLARE(ZEB_KIV_LADJ_MOD(zeb_kiv_ladj_mod_vortane))

/// Builds the graph of the context's matrix, or of its sum with its transpose, in `xadj` and
/// `adjncy`. The rows must be sorted and hold their diagonal. The caller provides, and this fills:
///
///   xadj, col_start, graph_start, pattern_start, fill_counts    at least n + 1 ints each
///   col_rows                                                    entry_count
///   part_ranges, part_offsets, part_work                        2 K, K + 1, n K for K parts
///
/// Returns 0, or -2 if memory is refused.
ZEB_DECLARE(int zeb_kiv_kiv_create_pattern_for_metis_omp(zeb_kiv_context* context))
ZEB_DECLARE(int zeb_kiv_sp_kiv_create_pattern_for_metis_omp(zeb_kiv_context* context))

/// Counts the entries of the Cholesky factor of the permuted matrix, on all cores whatever the
/// thread count. Indices count from 1.
///
///   ia, ja       both triangles, with or without the diagonal
///   perm, invp   the input row at each position, and the inverse
///   parent       the elimination tree; a root has n or more
///   out          receives n
///   rowcnt       receives the entries of each row left of the diagonal
///   colcnt       zeros on entry; receives the entries of each column with the diagonal
///   error        receives 0, or 1 if memory was refused
///
/// For n below 2, `out` and `error` are not written.
#define ZEB_KIV_LNNT(name)                                                                \
  void name(const int* n, const int* ia, const int* ja, const int* perm, const int* invp, \
            const int* parent, int* out, int* rowcnt, int* colcnt, const void* unused, int* error)
ZEB_DECLARE(ZEB_KIV_LNNT(zeb_kiv_lnnt_vortane))

/// The same column counts on the calling thread, from the context's `xadj`, `adjncy`, `perm`,
/// `iperm` and `tree_parent` into its `column_count`, for which the caller provides n ints. Only
/// the rows from `row_first` to `row_last` are counted. Returns 0, or -2 if memory is refused.
ZEB_DECLARE(int zeb_kiv_kiv_nnz_count_omp(zeb_kiv_context* context))
ZEB_DECLARE(int zeb_kiv_sp_kiv_nnz_count_omp(zeb_kiv_context* context))
