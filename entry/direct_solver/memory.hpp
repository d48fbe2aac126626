/// What a handle holds, for the report and the memory line.
#pragma once

#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {

// Each size is widened before the sum, so that the total is not formed in a narrower type. The
// fold needs at least one array.
template <class... Arrays>
offset bytes_in(const Arrays&... arrays) {
  return (static_cast<offset>(arrays.bytes()) + ...);
}

// The index arrays of the analysis, which do not depend on the value type; hence no template.
inline offset bytes_of_structure(const factor_structure& s) {
  return bytes_in(s.perm, s.iperm, s.expanded_perm, s.super_start, s.column_super, s.super_parent,
                  s.index_start, s.row_index, s.value_start, s.u_value_start, s.order, s.ddist) +
         bytes_in(s.vbsr_starts, s.row_block_start, s.vbsr_xlnz, s.vbsr_xunz, s.vbsr_row_offset) +
         bytes_in(s.update_start, s.update_count, s.update_super, s.update_rows) +
         bytes_in(s.assembly_start, s.assembly_source, s.assembly_scale, s.assembly_target,
                  s.u_assembly_start, s.u_assembly_target);
}

// Each form of the matrix counts by itself: the clean copy, the one in variable blocks and the one
// from 0 may be held at the same time.
template <class T>
offset bytes_of_matrix(const solver_state<T>& s) {
  return bytes_in(s.pattern.ia, s.pattern.ja, s.clean_position, s.clean_values, s.match_perm,
                  s.match_iperm, s.scale) +
         bytes_in(s.vbsr_pattern.ia, s.vbsr_pattern.ja, s.vbsr_a_start, s.vbsr_a_stride,
                  s.vbsr_a_values, s.zero_based_pattern.ia, s.zero_based_pattern.ja);
}

template <class T>
offset bytes_of_context(const solver_context<T>& c) {
  return bytes_in(c.perm, c.iperm, c.node_order, c.vbsr_iperm, c.block_ia, c.block_ja,
                  c.vbsr_block_ptr, c.vbsr_block_ind, c.vbsr_values, c.work1, c.work2, c.schur_ja,
                  c.schur_values, c.inv_block_values, c.ooc.l_buffer, c.ooc.u_buffer);
}

/// Counts the large arrays anew. Between two counts the layer's routines add their own.
template <class T>
void count_memory(solver_state<T>& state) {
  // The state is passed as its own `factor_structure` here, so its structure arrays are counted
  // once, apart from the matrix and the context.
  offset bytes = bytes_of_structure(state) + bytes_of_matrix(state) +
                 bytes_of_context(state.context) +
                 bytes_in(state.supernode_marks, state.work, state.fact_iwork, state.fact_dwork);
  // All factors the handle keeps are counted, not only the current one.
  for (const numeric_factor<T>& factor : state.factors) {
    bytes += bytes_in(factor.factor_values, factor.u_values, factor.pivots, factor.column_pivots);
  }
  // Starting from 0 makes the new sum replace the old one instead of adding to it. The peak is not
  // reset here, and is read only after the new bytes are in.
  state.context.mem_current = 0;
  state.context.add_bytes(bytes);
  state.report.peak_bytes = state.context.mem_peak;
}

}  // namespace zeb::direct_solver
