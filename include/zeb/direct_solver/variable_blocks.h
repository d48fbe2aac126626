/// Variable blocks: runs of consecutive rows whose patterns are alike.
#pragma once

#include "zeb/direct_solver.h"

/// Converts a square CSR matrix with ascending rows into blocks; all indices count from 1. A row
/// joins the one before it if, in the pattern of A + A', their lengths differ and the earlier one
/// has entries of its own by at most 100 - `percent` percent of the earlier one's length.
///
/// The blocks of a block row ascend, and each is dense and column-major. An element is one real if
/// `width` is 1, else two, and `value_count` counts elements. Each of the four arrays is filled in
/// place if the pointer to it is not null; otherwise it comes from zeb_serv_malloc and belongs to
/// the caller. If memory is refused, no output is written.
#define ZEB_KIV_CONVERT_TO_VBSR(name, R)                                                   \
  void name(const int* n, const R* values, const int* ia, const int* ja, int* block_count, \
            R** block_values, int** block_ia, int** block_ja, int** block_start,           \
            int* largest_block, int percent, zeb_kiv_offset* value_count, int width)
ZEB_DECLARE(ZEB_KIV_CONVERT_TO_VBSR(zeb_kiv_convert_to_vbsr, double))
ZEB_DECLARE(ZEB_KIV_CONVERT_TO_VBSR(zeb_kiv_sp_convert_to_vbsr, float))

/// Replaces the graph of the context by the graph of its blocks, and for an unsymmetric matrix also
/// finds the pattern in blocks. A node joins the one before it if their closed neighbourhoods share
/// the percentage that ZEB_KIV_BLOCKS names. Returns 0, or if memory is refused -1 (for the block
/// lists) or -2.
ZEB_DECLARE(int zeb_kiv_kiv_create_vbsr_omp(zeb_kiv_context* context))
ZEB_DECLARE(int zeb_kiv_sp_kiv_create_vbsr_omp(zeb_kiv_context* context))

/// Copies the matrix of the context into a new array of blocks: row after row, each over all blocks
/// of its block row. Returns 0, or -2 and leaves the old array.
ZEB_DECLARE(int zeb_kiv_kiv_copy_a2l_value_omp_real(zeb_kiv_context* context))
ZEB_DECLARE(int zeb_kiv_kiv_copy_a2l_value_omp_cmplx(zeb_kiv_context* context))
ZEB_DECLARE(int zeb_kiv_sp_kiv_copy_a2l_value_omp_real(zeb_kiv_context* context))
ZEB_DECLARE(int zeb_kiv_sp_kiv_copy_a2l_value_omp_cmplx(zeb_kiv_context* context))

/// Once the blocks are made: lists the whole rows of the matrix, both triangles, one after another
/// in the order of the factor. Returns 0 or -2.
ZEB_DECLARE(int zeb_kiv_kiv_create_full_ja_omp(zeb_kiv_context* context))
ZEB_DECLARE(int zeb_kiv_sp_kiv_create_full_ja_omp(zeb_kiv_context* context))
