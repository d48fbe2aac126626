/// The core's kernels and services for the factorization in memory.
///
/// Three words tell a kernel the method: `has_u` 1 is L U, with complete pivoting unless
/// `factor_kind` is 0; else `factor_kind` 0 is Cholesky, and any other L D L' with diagonal pivots
/// or, if `diagonal_pivoting` is 0, Bunch and Kaufman's. With `conj_sign` -1, ' conjugates.
///
/// A block kernel may go parallel unless `team_words` is null.
#pragma once

#include "zeb_core/direct_solver/names.hpp"
#include "zeb_core/serv.hpp"

struct zeb_kiv_context;

namespace zeb::direct_solver {
struct solver_state_base;
}

/// Obtains an array of the state's current factor unless it is there: number 8 is L and the pivots,
/// 9 is U and the column pivots. Values are not cleared, and pivots say "no interchange". After a
/// refusal of either number the factor has no L.
ZEB_DECLARE(void zeb_kiv_alloc_data(int number, int mode,
                                    zeb::direct_solver::solver_state_base* state))

/// Numbers the `length` rows of a list downwards, from length - 1 to 0, in row_map(row).
ZEB_DECLARE(void zeb_kiv_ldindx_vortane_vyn(int length, const int* rows, int* row_map))

/// Subtracts from the target with block columns `first_column` to `last_column` the update by the
/// last `row_count` entries of a descendant's row list, `count` of which are columns of the target.
/// `source_l` and `source_u` point at the first of these rows. `kind` is an `update_kind`. The
/// buffer holds the descendant's L panel and an int for each of its rows. It never fails.
#define ZEB_KIV_UPDATE_PARAMETERS(T)                                                               \
  int *team_words, int team_word_base, int team_size, int team_member, zeb_kiv_offset half_buffer, \
      int row_count, int source_columns, int first_column, int last_column,                        \
      int source_first_column, const zeb_kiv_offset *value_start,                                  \
      const zeb_kiv_offset *u_value_start, const int *rows, const int *row_map,                    \
      const int *rel_index, const T *source_l, const T *source_values, T *target_l,                \
      T *target_values, T *buffer, zeb_kiv_offset buffer_size, const int *source_pivots,           \
      int diagonal_pivoting, int factor_kind, int has_u, const T *source_u, T *target_u,           \
      T *u_values, int conj_sign, int *status, int block_size, int kind, int count
#define ZEB_KIV_UPD_BLOCK(name, T) void name(ZEB_KIV_UPDATE_PARAMETERS(T))

/// The same with variable blocks, of which the `count` blocks have `scalar_count` rows.
#define ZEB_KIV_UPD_BSR_BLOCK(name, T)                                                   \
  void name(ZEB_KIV_UPDATE_PARAMETERS(T), const zeb_kiv_offset* vbsr_xlnz,               \
            const int* vbsr_row_offset, const int* vbsr_starts, const int* column_super, \
            const int* index_start, const int* row_index, int scalar_count,              \
            const int* target_row_offset)

/// Factors a supernode and adds to the three counts, unless the status is not 0 already. A failure
/// sets it to the column, from 1, where Cholesky meets a pivot that is not positive, or else to -1.
/// For L U with `diagonal_flag` 1 it stores the diagonal of `block_copy` in `matrix_diagonal`.
#define ZEB_KIV_FCT_BLOCK(name, T, R)                                                              \
  void name(int* team_words, int team_word_base, int team_size, int team_member, int width,        \
            int height, T* l, T* u, T* buffer, R pivot_threshold, int* column_pivots, int* pivots, \
            int* perturbed, int* positive, int* negative, int diagonal_pivoting, int factor_kind,  \
            int has_u, int conj_sign, int* status, int diagonal_flag, T* matrix_diagonal,          \
            const T* block_copy)

/// The kernels of the context drivers, for the supernodes `first` to `last`. They add to the three
/// counters, may go parallel, and do nothing once the context has a `failure`, which they set.
///
///   fct_single        factors them; in the first Schur pass the trailing ones are only updated
///   fct_right_single  on disk: loads them and applies the updates from before the range
///   inverse_single    finds the diagonal blocks of the inverse
#define ZEB_KIV_CONTEXT_KERNEL(name)                                                 \
  void name(zeb_kiv_context* context, int thread, int threads, void* thread_scratch, \
            const int* options, int first, int last, int level, int* counters, int* status)

/// Moves `count` values of `size` bytes between a buffer and place `position` (from 0) of stream 0
/// (L) or 1 (U) of a factor on disk. May go parallel. A failure goes to the context's `failure`.
#define ZEB_KIV_OOC_TRANSFER(name)                                                       \
  void name(zeb_kiv_context* context, int stream, void* buffer, zeb_kiv_offset position, \
            zeb_kiv_offset count, int size)

#define ZEB_DECLARE_FACTOR_KERNELS(sp, field, T, R)                           \
  ZEB_DECLARE(ZEB_KIV_UPD_BLOCK(zeb_kiv_##sp##upd##field##_block, T))         \
  ZEB_DECLARE(ZEB_KIV_UPD_BSR_BLOCK(zeb_kiv_##sp##upd_bsr##field##_block, T)) \
  ZEB_DECLARE(ZEB_KIV_FCT_BLOCK(zeb_kiv_##sp##fct##field##_block, T, R))      \
  ZEB_DECLARE(ZEB_KIV_CONTEXT_KERNEL(zeb_kiv_##sp##kiv_fct_single##field))    \
  ZEB_DECLARE(ZEB_KIV_CONTEXT_KERNEL(zeb_kiv_##sp##kiv_fct_right_single##field))
ZEB_KIV_FOR_ALL_TYPES(ZEB_DECLARE_FACTOR_KERNELS)

ZEB_DECLARE(ZEB_KIV_CONTEXT_KERNEL(zeb_kiv_kiv_inverse_single_real))
ZEB_DECLARE(ZEB_KIV_CONTEXT_KERNEL(zeb_kiv_sp_kiv_inverse_single_real))
ZEB_DECLARE(ZEB_KIV_OOC_TRANSFER(zeb_kiv_kiv_ooc_read))
ZEB_DECLARE(ZEB_KIV_OOC_TRANSFER(zeb_kiv_kiv_ooc_write))
ZEB_DECLARE(ZEB_KIV_OOC_TRANSFER(zeb_kiv_sp_kiv_ooc_read))
ZEB_DECLARE(ZEB_KIV_OOC_TRANSFER(zeb_kiv_sp_kiv_ooc_write))

/// Fills the many-core drivers' table of a range for each of `parts` parts and `levels` levels.
/// They run only part 0, so it gets all leaves at level 0, and every other pair is empty.
ZEB_DECLARE(void zeb_kiv_new_pdist_calc(
    const int* first_part, const int* last_part, const int* first_worker, const int* parts,
    int* level_ranges, const int* top_range, const int* levels, const int* table_levels, int* error,
    const zeb_kiv_offset* value_start, const int* super_start, const int* tree_table,
    const int* workers, int* part_bounds, const int* part_step, const int* level_step,
    const int* input_a, const int* input_b, const int* column_super, const int* limit,
    const int* mode))

/// The display of a factorization's progress on standard output: mode -1 opens it, mode 1 goes on.
ZEB_DECLARE(void zeb_kiv_prints_per_cent(const int* mode, const int* percent))
ZEB_DECLARE(void zeb_kiv_sp_prints_per_cent(const int* mode, const int* percent))

namespace zeb::direct_solver {

/// How the rows of an update lie in its target, and what the caller has prepared for it.
enum update_kind : int {
  same_rows = 1,     ///< `count` is stale.
  single_column,     ///< `rel_index` holds their places less the length of the target's list.
  consecutive_rows,  ///< Nothing.
  scattered_rows     ///< `rel_index`, and the buffer is cleared.
};

/// Signs are those of the real parts; an L U factorization counts none.
struct pivot_counts {
  int perturbed = 0, positive = 0, negative = 0;

  pivot_counts& operator+=(const pivot_counts& more) {
    perturbed += more.perturbed;
    positive += more.positive;
    negative += more.negative;
    return *this;
  }
};

/// Tells the application how far a factorization is, and returns whether it wants it stopped. All
/// but the panel store's drivers count the zero byte into the length of the text.
inline bool asks_to_stop(int percent, bool counts_zero_byte = true) {
  constexpr char stage[] = "Vortane: factorization phase";
  const int thread = 0;
  return zeb_serv_progress(&thread, &percent, stage, sizeof stage - !counts_zero_byte) != 0;
}

template <class T>
struct factor_kernels;

#define ZEB_NAME_FACTOR_KERNELS(sp, field, T, R)                                               \
  template <>                                                                                  \
  struct factor_kernels<T> {                                                                   \
    static constexpr auto upd_block = zeb_kiv_##sp##upd##field##_block;                        \
    static constexpr auto upd_bsr_block = zeb_kiv_##sp##upd_bsr##field##_block;                \
    static constexpr auto fct_block = zeb_kiv_##sp##fct##field##_block;                        \
    static constexpr auto fct_single = zeb_kiv_##sp##kiv_fct_single##field;                    \
    static constexpr auto fct_right_single = zeb_kiv_##sp##kiv_fct_right_single##field;        \
    static constexpr auto inverse_single = zeb_kiv_##sp##kiv_inverse_single_real;              \
    static constexpr auto ooc_read = zeb_kiv_##sp##kiv_ooc_read;                               \
    static constexpr auto ooc_write = zeb_kiv_##sp##kiv_ooc_write;                             \
    static constexpr auto prints_per_cent = lazily_bound<zeb_kiv_##sp##prints_per_cent>::call; \
  };
ZEB_KIV_FOR_ALL_TYPES(ZEB_NAME_FACTOR_KERNELS)

}  // namespace zeb::direct_solver
