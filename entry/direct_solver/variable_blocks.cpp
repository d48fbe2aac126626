/*
 * Groups the rows of a sparse matrix into dense blocks of varying size, and refills those blocks
 * when new values come. The blocks are made either by a converter that reads the matrix itself or
 * from the adjacency graph in the context, and blocks_in_context records which. Either way the
 * state ends up with one-based block starts and a one-based block pattern, from which the place of
 * each block's values is computed. Values can be refilled once one of the two has run, since the
 * refill reuses its arrays.
 */
#include "entry/direct_solver/variable_blocks.hpp"

#include "zeb/direct_solver/variable_blocks.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/names.hpp"

namespace zeb::direct_solver {
namespace {

/// The four arrays of a conversion; those that are null are obtained by it.
template <class T>
struct block_arrays {
  T* values = nullptr;
  int *ia = nullptr, *ja = nullptr, *start = nullptr;
  // A block count still 0 after the conversion is how convert recognizes a failure.
  int blocks = 0, largest = 0;
  offset value_count = 0;
};

// The converter gets the addresses of the pointers in `out`, so it can fill the given arrays or
// set the null ones. Complex values are passed as arrays of reals, with reals_in<T> giving the
// number of reals in each. New arrays belong to the caller.
template <class T>
block_arrays<T> convert(const solver_state<T>& state, const T* values, block_arrays<T> out) {
  using R = real_t<T>;
  R* block_values = reinterpret_cast<R*>(out.values);
  member_for<T, ZEB_KIV_PRECISIONS(convert_to_vbsr)>(
      &state.nrows, reinterpret_cast<const R*>(values), state.pattern.ia.data(),
      state.pattern.ja.data(), &out.blocks, &block_values, &out.ia, &out.ja, &out.start,
      &out.largest, -state.settings.blocks, &out.value_count, reals_in<T>);
  if (out.blocks == 0) throw std::bad_alloc();
  out.values = reinterpret_cast<T*>(block_values);
  return out;
}

// `block` counts from 1. With starts 1, 3, 6, block 2 has 6 - 3 = 3 rows.
int rows_in(const solver_state_base& state, int block) {
  return state.row_block_start[block] - state.row_block_start[block - 1];
}

/// Each block is column-major, and follows the one before.
void place_converted_blocks(solver_state_base& state) {
  const matrix_pattern& blocks = state.vbsr_pattern;
  state.vbsr_a_start.resize(blocks.ja.size());
  // With blocks of 2 and 3 rows and the pattern (1,1), (1,2), (2,2), the sizes are 4, 6 and 9, so
  // the starts are 0, 4 and 10.
  offset start = 0;
  for (int row = 1; row <= state.n; ++row) {
    for (int e = blocks.ia[row - 1] - 1; e < blocks.ia[row] - 1; ++e) {
      state.vbsr_a_start[e] = start;
      start += offset{rows_in(state, row)} * rows_in(state, blocks.ja[e]);
    }
  }
}

/// The blocks of a block row, side by side, are one row-major matrix.
void place_context_blocks(solver_state_base& state, context_base& context) {
  const matrix_pattern& blocks = state.vbsr_pattern;
  state.vbsr_a_start.resize(blocks.ja.size());
  state.vbsr_a_stride.resize(blocks.ja.size());
  array<offset>& row_start = context.vbsr_value_offsets = array<offset>(state.n + 1, 0);
  for (int row = 1; row <= state.n; ++row) {
    const int first = blocks.ia[row - 1] - 1, end = blocks.ia[row] - 1;
    int columns = 0;
    for (int e = first; e < end; ++e) {
      // A block starts as far into the first row as the blocks before it are wide. Two rows with
      // blocks of 2 and 3 columns give starts 0 and 2, stride 5, and 10 as the start of the next
      // block row.
      state.vbsr_a_start[e] = row_start[row - 1] + columns;
      columns += rows_in(state, blocks.ja[e]);
    }
    // The stride is the full width of the block row, known only once all its blocks have been
    // passed.
    std::fill(&state.vbsr_a_stride[first], &state.vbsr_a_stride[end], columns);
    row_start[row] = row_start[row - 1] + offset{columns} * rows_in(state, row);
  }
  context.vbsr_value_count = row_start.back();
}

/// The blocks of a symmetric matrix: each one itself, and its later neighbours.
void list_upper_blocks(context_base& context) {
  array<int>& start = context.vbsr_block_ptr;
  array<int>& list = context.vbsr_block_ind;
  // A symmetric graph holds each edge twice, so half the entries and one diagonal block per row
  // are enough. The chain 0-1-2 has 4 entries and gives 3 + 2 = 5 blocks: the list 0 1 1 2 2 with
  // starts 0, 2, 4, 5.
  list.reserve(context.n + context.xadj[context.n] / 2);
  start = array<int>(context.n + 1, 0);
  for (int block = 0; block < context.n; ++block) {
    list.push_back(block);
    for (int e = context.xadj[block]; e < context.xadj[block + 1]; ++e) {
      if (context.adjncy[e] > block) list.push_back(context.adjncy[e]);
    }
    start[block + 1] = static_cast<int>(list.size());
  }
}

}  // namespace

template <class T>
void convert_to_variable_blocks(solver_call<T>& call) {
  solver_state<T>& state = call.state;
  // Without values from the caller, zeros let the pattern be converted all the same.
  const array<T> zeros(call.callers_values == nullptr ? state.entries() : 0, T{0});
  const block_arrays<T> made = convert(state, zeros.empty() ? call.values() : zeros.data(), {});
  // From here on n counts blocks, while nrows still counts rows.
  state.n = made.blocks;
  state.vbsr_a_values = array<T>::adopting(made.values, made.value_count);
  state.row_block_start = array<int>::adopting(made.start, made.blocks + 1);
  // The pattern is one-based, so its last row pointer is one more than the number of blocks
  // stored.
  state.vbsr_pattern = {array<int>::adopting(made.ia, made.blocks + 1),
                        array<int>::adopting(made.ja, made.ia[made.blocks] - 1)};
  place_converted_blocks(state);
}

void create_variable_blocks(const int* marks, solver_state_base& state, context_base& context) {
  // Rows without neighbours count as alike: a run of them would be one dense block. So they are
  // marked too, and marks count only where a partial solve is announced.
  array<int>& marked = context.node_flags =
      marks != nullptr ? shifted(marks, state.nrows, 0) : array<int>(state.nrows, 0);
  for (int row = 0; row < state.nrows; ++row) {
    if (context.xadj[row] == context.xadj[row + 1]) marked[row] = 1;
  }
  state.params[ZEB_KIV_PARTIAL] = 1;
  const int error = state.settings.single ? zeb_kiv_sp_kiv_create_vbsr_omp(&context)
                                          : zeb_kiv_kiv_create_vbsr_omp(&context);
  if (error != 0) throw std::bad_alloc();
  // This has to follow the creation, since it reads n and the graph as those of the blocks.
  if (context.unsymmetric == 0) list_upper_blocks(context);

  const int n = state.n = context.n;
  const array<int>& ia = context.unsymmetric != 0 ? context.block_ia : context.vbsr_block_ptr;
  const array<int>& ja = context.unsymmetric != 0 ? context.block_ja : context.vbsr_block_ind;
  state.blocks_in_context = true;
  // The context counts from 0 and the state from 1, so starts 0, 2, 4, 5 become 1, 3, 5, 6. The
  // placing below reads both these starts and the pattern, and so comes last.
  state.row_block_start = shifted(context.vbsr_block_start.data(), n + 1, 1);
  state.vbsr_pattern = {shifted(ia.data(), n + 1, 1), shifted(ja.data(), ia[n], 1)};
  place_context_blocks(state, context);
}

// The pointer returned leads into arrays of the state or the context, so the caller must not free
// it, and the next refill overwrites the values.
template <class T>
const T* values_in_variable_blocks(solver_call<T>& call) {
  solver_state<T>& state = call.state;
  if (!state.blocks_in_context) {
    // With no pointer null, the conversion writes into the arrays of the analysis. They fit
    // because the pattern is still the one they were made for.
    return convert(state, call.values(),
                   {.values = state.vbsr_a_values.data(),
                    .ia = state.vbsr_pattern.ia.data(),
                    .ja = state.vbsr_pattern.ja.data(),
                    .start = state.row_block_start.data()})
        .values;
  }
  solver_context<T>& context = state.context;
  context.ia = state.zero_based_pattern.ia.data();
  context.ja = state.zero_based_pattern.ja.data();
  context.matrix_values = call.values();
  constexpr auto copy_values = member_for<T, ZEB_KIV_SUFFIXED(kiv_copy_a2l_value_omp)>;
  if (copy_values(&context) != 0) throw std::bad_alloc();
  return context.vbsr_values.data();
}

#define ZEB_INSTANTIATE(p, T, R)                             \
  template void convert_to_variable_blocks(solver_call<T>&); \
  template const T* values_in_variable_blocks(solver_call<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
