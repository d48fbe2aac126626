/*
 * Provides the arrays of a sparse QR one stage at a time, because later sizes are read from the
 * context and must have been set by then. The factors of all fronts lie in two common stores, from
 * which each front gets its own stretch. The matrix pattern is only borrowed from its record,
 * while the other arrays belong to the context. Two flags tell callers whether the factor and
 * solve memory is already there.
 */
#include "sparse/qr/context.hpp"

#include <memory>

namespace zeb::sparse::qr {
namespace {

/// Gives each front its parts of the two stores.
void carve_factors(sparse_qr_context& c) {
  // Offsets are in bytes, so a front with an r_size of 6 and values of 8 bytes moves the next one
  // on by 48. The front pointers and sizes must be set before this.
  std::byte *r = c.r_storage.data(), *v = c.v_storage.data();
  for (sparse_qr_front* front : c.front_ptrs) {
    front->r_block = r;
    front->v_block = v;
    r += front->r_size() * c.value_size;
    v += front->v_size * c.value_size;
  }
}

}  // namespace

// The context is rebuilt at the same address, so pointers to it stay valid. Its lock is rebuilt
// too, so no solve may be running.
void clear_arrays(sparse_qr_context& context) {
  std::destroy_at(&context);
  std::construct_at(&context);
}

void borrow_pattern(sparse_qr_context& context, const sparse_storage_record& record) {
  context.one_based = record.index_base != 0;
  context.row_start = record.rows_start;
  context.row_end = record.rows_end;
  context.col_index = record.col_indx;
}

void alloc_stage(sparse_qr_context& c, qr_stage stage) {
  const auto provide = [&]<class T>(array<T>& block, std::size_t count) {
    // Each array is rounded down to whole units: 100 ints add nothing. The sum grows before the
    // request, so refused and repeated requests count as well.
    c.memory_kb += count * sizeof(T) / 1024;
    block = work_array<T>(count);
  };
  const std::size_t rows = c.rows, cols = c.cols, fronts = c.front_count;

  // Set before any request, so after a refusal the context shows the stage that was refused.
  c.stage = stage;
  switch (stage) {
    case qr_stage::pattern:
      provide(c.row_position, rows);
      provide(c.row_order, rows);
      provide(c.col_perm, cols);
      provide(c.col_iperm, cols);
      provide(c.csc_col_ptr, cols + 1);
      provide(c.graph_xadj, cols + 1);
      provide(c.entry_order, c.nnz);
      provide(c.lead_row_ptr, cols + 1);
      provide(c.scratch, rows + 2 * cols + 1);
      provide(c.dead_pivot_flags, cols);
      provide(c.front_parent, cols);
      provide(c.front_col_ptr, cols + 1);
      break;
    case qr_stage::graph:
      provide(c.graph_adjncy, c.adjacency_size);
      break;
    case qr_stage::fronts:
      provide(c.front_first_col, fronts + 1);
      provide(c.child_lists, fronts);
      provide(c.front_order, fronts);
      provide(c.cb_row_offset, rows + 1);
      c.fronts = work_array<sparse_qr_front>(fronts, 64);
      c.front_ptrs = work_array<sparse_qr_front*>(fronts);
      break;
    case qr_stage::column_lists:
      provide(c.front_col_lists, c.col_list_total);
      break;
    case qr_stage::sizing:
      provide(c.front_row_slots, c.row_slot_total);
      provide(c.front_row_lists, c.row_slot_total);
      provide(c.col_row_counts, c.reflector_total);
      break;
    case qr_stage::factorize:
      provide(c.r_storage, c.r_storage_size * c.value_size);
      provide(c.v_storage, c.v_storage_size * c.value_size);
      carve_factors(c);
      // Set last, so that after a refusal the next factorization asks for the stores again.
      c.factor_memory_ready = true;
      break;
    case qr_stage::solve:
      provide(c.work1, rows * c.value_size);
      provide(c.work2, rows * c.value_size);
      c.solve_memory_ready = true;
      break;
  }
}

}  // namespace zeb::sparse::qr
