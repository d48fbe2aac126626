/// The arguments that the task queue and the many-core drivers have in common, as a record.
#pragma once

#include "zeb_core/direct_solver/supernode_step.hpp"

/// The `factorization` of an entry, from its parameters by their names.
#define ZEB_KIV_FACTORIZATION(T)                                                  \
  zeb::direct_solver::factorization<T> {                                          \
    .factor = {.layout = {.super_start = super_start,                             \
                          .index_start = index_start,                             \
                          .row_index = row_index,                                 \
                          .value_start = value_start,                             \
                          .u_value_start = *has_u != 0 ? u_value_start : nullptr, \
                          .block_size = *block_size},                             \
               .factor_values = factor_values,                                    \
               .u_values = u_values,                                              \
               .pivots = pivots,                                                  \
               .column_pivots = column_pivots},                                   \
    .column_super = column_super,                                                 \
    .updates = {update_count, update_start, update_super, update_rows},           \
    .matrix = {.n = *n,                                                           \
               .a_values = a_values,                                              \
               .start = assembly_start,                                           \
               .target = assembly_target,                                         \
               .u_start = *has_u != 0 ? u_assembly_start : nullptr,               \
               .u_target = u_assembly_target,                                     \
               .u_value_start = u_value_start,                                    \
               .source = assembly_source,                                         \
               .scale = *factor_kind == 2 && *scale_flag > 0 ? scale : nullptr,   \
               .scale_index = assembly_scale,                                     \
               .value_scale_index = value_scale_index,                            \
               .perm = perm,                                                      \
               .conj_sign = *conj_sign,                                           \
               .block_orientation = *nsuper > 0 ? ready[0] : 0},                  \
    .has_u = *has_u, .factor_kind = *factor_kind, .conj_sign = *conj_sign,        \
    .diagonal_pivoting = *diagonal_pivoting, .pivot_threshold = *pivot_threshold, \
    .update_buffer_blocks = *update_buffer_blocks                                 \
  }

/// The same for an entry with variable blocks.
#define ZEB_KIV_VBSR_FACTORIZATION(T)                                                            \
  zeb::direct_solver::with_variable_blocks(ZEB_KIV_FACTORIZATION(T), vbsr_xlnz, vbsr_row_offset, \
                                           vbsr_a_start, vbsr_starts)

namespace zeb::direct_solver {

// Completes a record that ZEB_KIV_FACTORIZATION has begun: the designated initializers there name
// none of the vbsr members, so without this step they keep their defaults. The record comes in by
// value and goes out as a changed copy, and T is deduced from it. Just the pointers are stored, so
// the caller's arrays must outlive each use of the returned record.
template <class T>
factorization<T> with_variable_blocks(factorization<T> job, const offset* vbsr_xlnz,
                                      const int* vbsr_row_offset, const offset* vbsr_a_start,
                                      const int* vbsr_starts) {
  // Three of the arrays go into the layout of the factor, where code that is handed the layout but
  // not the matrix can reach them.
  job.factor.layout.vbsr_xlnz = vbsr_xlnz;
  job.factor.layout.vbsr_row_offset = vbsr_row_offset;
  job.factor.layout.vbsr_starts = vbsr_starts;
  // This one goes beside a_values in the matrix record, not into the layout. It has the same type
  // as vbsr_xlnz, so arguments given in the wrong order would still compile.
  job.matrix.vbsr_a_start = vbsr_a_start;
  return job;
}

/// Where a driver leaves its outcome.
struct factor_outputs {
  // All four must point to an int, for store writes through each of them without a test for null.
  // The record does not own them.
  int *error, *perturbed, *positive, *negative;

  // It can be const because it changes what the pointers refer to, not the pointers. The counts
  // are written whatever the status is, and they replace what was there instead of adding to it: a
  // stored 5 followed by counts.perturbed of 2 leaves 2.
  void store(int status, const pivot_counts& counts) const {
    *perturbed = counts.perturbed;
    *positive = counts.positive;
    *negative = counts.negative;
    *error = status;
  }
};

}  // namespace zeb::direct_solver
