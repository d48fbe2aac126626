/// The solver's records. The entry owns them, and has the core fill in the structure of the factor;
/// the layer reads them, and fills the factor and the work arrays.
///
/// Arrays are indexed from 0, and what they hold counts from 1 unless said. With blocks, n counts
/// blocks and N rows. What does not depend on the element type stands in a base of its own.
#pragma once

#include <algorithm>
#include <array>
#include <mutex>
#include <optional>

#include "zeb_core/array.hpp"
#include "zeb_core/direct_solver/codes.hpp"
#include "zeb_core/direct_solver/supernode.hpp"
#include "zeb_core/magnitude.hpp"

/// What the exported drivers are handed; every one is a solver_context.
struct zeb_kiv_context {};

namespace zeb::direct_solver {

struct solver_state_base;

/// A pattern in CSR.
struct matrix_pattern {
  array<int> ia, ja;
};

/// What the analysis knows of the factor.
struct factor_structure {
  int n = 0;
  int nrows = 0;  ///< N.
  int nsuper = 0;
  int block_size = 1;  ///< 1 with variable blocks.
  int ns = 0;          ///< The marked rows. They come last, and begin a supernode.

  array<int> perm, iperm;    ///< The caller's column at each factor position, and the inverse.
  array<int> expanded_perm;  ///< With blocks only: see row_perm().

  array<int> super_start;             ///< The first column of each supernode; nsuper + 1.
  array<int> column_super;            ///< The supernode of each column.
  array<int> super_parent;            ///< 0 for a root.
  array<int> index_start, row_index;  ///< The row lists.
  /// The first value of each column, in blocks; n + 1. The second is empty without U.
  array<offset> value_start, u_value_start;

  /// Variable blocks: the first row of each, in the factor's order and in the caller's; n + 1.
  array<int> vbsr_starts, row_block_start;
  array<offset> vbsr_xlnz, vbsr_xunz;  ///< As value_start and u_value_start, in values.
  array<int> vbsr_row_offset;          ///< For each entry of row_index its panel row, from 0.
  int largest_block = 1;

  /// The descendants that update a supernode, in the sequence of `order`, and how many entries of
  /// each one's row list lie in or below that supernode. update_start counts from 0.
  array<int> update_start, update_count, update_super, update_rows;

  /// Where the entries of A go, by column of the factor: to value |target| (in blocks; mirrored if
  /// the target is negative) from entry `source`, which lies in the caller's row `scale`. For L U
  /// the whole diagonal block belongs to L, no target is negative, and the sources and rows of U's
  /// entries follow those of L's in the same two arrays.
  array<int> assembly_start, assembly_source, assembly_scale;
  array<offset> assembly_target;
  array<int> u_assembly_start;
  array<offset> u_assembly_target;

  /// The supernodes in the sequence in which workers take them: descendants first, marked last.
  array<int> order;
  int parts = 1;     ///< P, the leaves of the tree.
  array<int> ddist;  ///< See tree.hpp.

  int tallest_panel = 0, widest_panel = 0;  ///< In rows.
  int longest_list = 0;
  offset largest_panel = 0;   ///< The values of an L panel.
  offset largest_update = 0;  ///< The values that one descendant adds to one L panel.
  offset factor_entries = 0, operations = 0;

  bool has_variable_blocks() const { return !vbsr_starts.empty(); }
  bool has_blocks() const { return block_size > 1 || has_variable_blocks(); }

  /// The caller's row at each of the N rows of the factor.
  const int* row_perm() const { return has_blocks() ? expanded_perm.data() : perm.data(); }

  /// nsuper + 1 if no row is marked.
  int first_marked_supernode() const { return ns > 0 ? column_super[n - ns] : nsuper + 1; }

  /// The values of all L panels, and of all U panels.
  offset l_size() const { return layout().l_start_of(n + 1); }
  offset u_size() const { return layout().u_start_of(n + 1); }

  factor_layout layout() const {
    return {.super_start = super_start.data(),
            .index_start = index_start.data(),
            .row_index = row_index.data(),
            .value_start = value_start.data(),
            .u_value_start = has_variable_blocks() ? vbsr_xunz.data() : u_value_start.data(),
            .block_size = block_size,
            .vbsr_starts = vbsr_starts.data(),
            .vbsr_xlnz = vbsr_xlnz.data(),
            .vbsr_row_offset = vbsr_row_offset.data()};
  }
};

/// A record of the core's inside that hangs on a shared one, and goes with it.
struct attachment {
  virtual ~attachment() = default;
};

/// How far pivots lie apart in size.
struct pivot_spread {
  double first = 0;
  double ratio = 1;  ///< Of the first one and the one that differs most from it.

  /// Of a pair of pivots the element that joins them counts.
  template <class T>
  void add(int order, const T* d, int ldd, const int* pivots) {
    if (first == 0) first = cabs1(d[0]);
    for (int k = 0; k < order; k += pivots[k] < 0 ? 2 : 1) {
      const double size = cabs1(*at(d, ldd, k + (pivots[k] < 0), k));
      ratio = std::max({ratio, size / first, first / size});
    }
  }
};

/// What is known of the factor under one matrix number.
struct factor_status {
  factor_route route = factor_route::none;  ///< None unless the factor is sound.
  int pivoting = 0;                         ///< Parameter 20 as the factorization had it: 0 or 1.
  int perturbation = 0;                     ///< Parameter 9, likewise.
  int perturbed = 0, positive = 0, negative = 0;
  pivot_spread spread = {};         ///< Of a factor on disk, which takes long to read.
  bool has_outgrown_scale = false;  ///< The scale factors do not fit its values.
  bool values_saved = false;        ///< The fused route's saved values belong to this factor.
  /// Of A and of its transpose: a fingerprint of the values for which an unrefined solution was
  /// good, and whether no other needs a measure.
  std::array<std::optional<std::size_t>, 2> tested_with = {};
  std::array<bool, 2> is_proven = {};
  bool has_failed = false;              ///< One was not good.
  std::optional<bool> is_regular = {};  ///< As far as that was asked for.
  bool serves_marked_rows = true;       ///< Without refinement.
};

template <class T>
struct numeric_factor : factor_status {
  /// The panels. In memory, factor_values has room behind them for the fused route's copy of the
  /// matrix. On the diagonal route it holds the diagonal.
  array<T> factor_values, u_values;
  array<int> pivots, column_pivots;  ///< N each.
  owned<attachment> store;           ///< Of a factor on disk.
};

/// The bytes that a solver holds, and the most that it has held.
struct memory_account {
  offset mem_current = 0, mem_peak = 0;

  void add_bytes(offset bytes) {
    mem_current += bytes;
    mem_peak = std::max(mem_peak, mem_current);
  }

  /// An array that is counted until `release` gets it; throws like any other.
  template <class Element>
  array<Element> obtain(std::size_t count) {
    array<Element> result(count);
    add_bytes(result.bytes());
    return result;
  }

  template <class Element>
  void release(array<Element>& held) noexcept {
    mem_current -= held.bytes();
    held.reset();
  }
};

/// The part of the context on which the structure routines work. Its arrays count from 0.
struct graph_context : zeb_kiv_context, memory_account {
  int part_index = 0, part_count = 1;  ///< One process holds all rows.
  int thread_parts = 1;
  int list_numbering = -1;  ///< -1: the lists of the graph are indexed by node less row_first.
  int unsymmetric = 0;      ///< 0: the matrix is an upper triangle, each diagonal entry first.
  int* params = nullptr;    ///< The private copy.

  /// The matched pattern; in a refinement the clean copy, which counts from 1.
  const int *ia = nullptr, *ja = nullptr;
  int entry_count = 0;
  /// These count blocks once the variable blocks are made, and the node_ members keep the rows.
  int n = 0, row_count = 0, row_first = 0, row_last = -1;
  int node_n = 0, node_row_count = 0, node_row_first = 0, node_row_last = -1;
  array<int> part_ranges, part_work, part_offsets, node_part_offsets;

  array<int> xadj, adjncy;  ///< The graph.
  int adjncy_length = 0;
  array<int> col_start, col_rows;  ///< The transposed pattern.
  /// The starts of lists without and with the diagonal; n + 2.
  array<int> graph_start, pattern_start, node_graph_start, node_pattern_start;
  array<int> full_ja;
  array<int> fill_counts, block_marker, vbsr_scratch;

  array<int> perm, iperm;
  array<int> node_order, vbsr_iperm;  ///< With variable blocks, the same two for the N rows.
  array<int> tree_parent, column_count;

  int vbsr_flag = 0;
  array<int> node_flags;  ///< 1 keeps a marked row a block of its own.
  array<int> node_block, vbsr_block_start;
  array<int> block_ia, block_ja;              ///< The blocks of an unsymmetric matrix,
  array<int> vbsr_block_ptr, vbsr_block_ind;  ///< and those of a symmetric one.
  array<offset> vbsr_value_offsets;           ///< Where each block row begins in vbsr_values.
  offset vbsr_value_count = 0;

  /// The length of a vector.
  int rows() const { return vbsr_flag != 0 ? node_n : n; }
};

struct context_base : graph_context {
  solver_state_base* owner = nullptr;  ///< Through it the core finds lists, store and route.
  int failure = 0;  ///< The first error of a kernel, a read or a write; the drivers ignore it.

  int mtype = 0, msglvl = 0, phase = 0;
  int matrix_index = 0;  ///< From 0.
  int nrhs = 0, solve_mode = 0;
  int transpose = 0;          ///< As parameter 11.
  int diagonal_pivoting = 1;  ///< 0 for Bunch-Kaufman.
  int double_scratch = 0;

  /// The state's arrays.
  factor_layout layout;
  const int* column_super = nullptr;
  int nsuper = 0;
  array<offset> vbsr_row_prefix;  ///< The sums of the panel heights of the n block columns, from 1.

  /// Pairs of supernodes, from 0 between calls: the front of ddist; an empty one for each thread.
  array<int> range_table_a, range_table_b;
  int range_count_a = 1, range_count_b = 1;

  int ns = 0;  ///< The marked rows, of a Schur complement or of partial solves.
  int schur_pass = 0, schur_sparse = 0;
  array<int> schur_ia, schur_ja;
  array<offset> inv_block_offsets;
};

/// The buffers through which the context drivers move a factor on disk.
template <class T>
struct ooc_buffers {
  offset panel_limit = 0;  ///< The values that a buffer holds.
  array<int> panel_map;    ///< -1 for a supernode that has been written.
  array<T> l_buffer, u_buffer;
};

/// The one argument of the context drivers, of their permutations and of refinement.
template <class T>
struct solver_context : context_base {
  numeric_factor<T>* factors = nullptr;  ///< The state's, one for each matrix number.
  const T* matrix_values = nullptr;
  /// With variable blocks, the matrix in blocks: row after row, each over all blocks of its list.
  array<T> vbsr_values;

  T *rhs = nullptr, *sol = nullptr, *work_rhs = nullptr;  ///< N x nrhs each.
  array<T> aux_values, work1, work2;                      ///< Scratch that the drivers clear.
  T* schur_dense = nullptr;
  array<T> schur_values, inv_block_values;
  ooc_buffers<T> ooc;

  numeric_factor<T>& factor() const { return factors[matrix_index]; }
};

inline context_base& context_of(zeb_kiv_context* context) {
  return static_cast<context_base&>(*context);
}

template <class T>
solver_context<T>& context_of(zeb_kiv_context* context) {
  return static_cast<solver_context<T>&>(*context);
}

/// What the drivers of the panel store are told.
struct ooc_control {
  offset panel_bound = 0;              ///< The values of the largest panel.
  int index_bound = 0, row_bound = 0;  ///< Both the longest row list.
  int u_value_offset = 0;              ///< The longest L assembly list of a supernode.
  int status = 0, phase_word = 0;
  /// 0 only for a factorization that does the forward pass, and for the solve that completes it.
  int fused_switch = 1;
  int storage_mode = 0, tree_levels = 1, stage_count = 1;
  attachment* ooc_state = nullptr;  ///< The store.
  void* structure_id = nullptr;     ///< For zeb_kiv_get_from_c_structure.
};

/// What only the fused routines and their kernels use; it is filled when their route is first
/// taken.
struct fused_state {
  int thread_slots = 0, work_factor = 1;
  int nparts = 1;         ///< The leaves that the fused frame follows.
  int work_capacity = 0;  ///< The right-hand sides for which `work` was obtained.
  int fused_mode = 1, fused_flag = 0;
  int last_phase = 0, last_matrix = 0, match_used = 0, scaling_used = 0;
  array<int> snode_sched, snode_status, fact_iwork;
  array<std::byte> work;
};

/// The parameter entries that the analysis read; they hold until the next one.
struct analysis_settings {
  bool single = false;
  bool zero_based = false;
  bool matching = false;  ///< False where it has no effect.
  bool partial = false;
  int schur = 0;
  bool schur_as_csr = false;
  int blocks = 0;
  bool inverse = false;
  bool row_pivots_only = false;  ///< False unless the type is unsymmetric.
  offset memory_bytes = 0;       ///< The budget of a factor on disk; the default is filled in.
  int tree_parts = 0, panel_width = 0;
  int out_of_core = 0;
};

struct solver_state_base : factor_structure, fused_state {
  int type = 0;
  analysis_settings settings;

  /// The clean copy of the caller's pattern: rows sorted, no place twice, the diagonal stored in
  /// every row that the matching does not move.
  matrix_pattern pattern;
  /// For each of the caller's entries its place in the copy, from 0. Empty if the two are alike.
  array<int> clean_position;
  bool is_diagonal = false;
  int block_orientation = 0;  ///< 1 if the caller's blocks are row-major.

  /// Row j of the matched matrix is the caller's row match_perm(j); the inverse. They are there
  /// together with `scale`, or not at all.
  array<int> match_perm, match_iperm;

  /// With variable blocks: whether the context's routines made them. The sources of the assembly
  /// lists are then the blocks of the context's vbsr_values, else those of `vbsr_pattern`.
  bool blocks_in_context = false;
  matrix_pattern vbsr_pattern;
  array<offset> vbsr_a_start;  ///< Where each block begins among the values, from 0.
  array<int> vbsr_a_stride;    ///< In the context only: the distance between the rows of a block.
  matrix_pattern zero_based_pattern;  ///< In the context only: the clean copy, from 0.

  /// The private copy of the parameters, and the control array; both are filled for every phase.
  solver_params params = {};
  solver_control control = {};
  int nrhs = 0;
  std::mutex solving;  ///< Held by a phase that only solves.
  /// Of A and of its transpose. The first check of a solution counts their entries, and finds out.
  std::array<bool, 2> may_have_long_rows = {true, true};
  array<int> supernode_marks;  ///< Scratch of the solves; at least two.

  int last_factorized = 0;  ///< The matrix number that the accessors tell of, or 0.
  zeb_kiv_report report = {.factor_route = 0,
                           .solve_route = 0,
                           .factor_entries = 0,
                           .operations = 0,
                           .peak_bytes = 0,
                           .schur_entries = 0,
                           .backward_error = -1};

  bool is_scaled() const { return !match_perm.empty(); }
  int entries() const { return static_cast<int>(pattern.ja.size()); }
};

template <class T>
struct solver_state : solver_state_base {
  /// The factors of the N columns, then those of the N rows, as the caller numbers them.
  array<real_t<T>> scale;

  array<numeric_factor<T>> factors;       ///< One for each matrix number.
  numeric_factor<T>* fact_cur = nullptr;  ///< That of the call.

  array<T> clean_values;   ///< The values in the order of the clean copy, unless the two are alike.
  array<T> vbsr_a_values;  ///< The blocks of vbsr_pattern, each column-major.
  array<T> fact_dwork;
  /// The delta of parameter 9, for the factorization under way. On the context route marked rows
  /// have one of their own, unless they are scaled like the others.
  real_t<T> pivot_threshold = 0, marked_pivot_threshold = 0;
  /// Of the last factorization, in the factor's order; empty if they were not asked for.
  array<T> matrix_diagonal, factor_diagonal;

  solver_context<T> context;

  factor_view<T> view_of(const numeric_factor<T>& factor) const {
    return {layout(), factor.factor_values.data(), factor.u_values.data(), factor.pivots.data(),
            factor.column_pivots.data()};
  }
};

/// The entries of the caller's handle that are in use.
namespace handle_entry {
enum : int {
  state = 1,   ///< A solver_state_base, or null.
  pattern = 3  ///< Its clean copy.
};
}  // namespace handle_entry

inline solver_state_base* state_of(void* const* handle) {
  return static_cast<solver_state_base*>(handle[handle_entry::state]);
}

template <class T>
solver_state<T>& state_of(void* const* handle) {
  return static_cast<solver_state<T>&>(*state_of(handle));
}

/// What body(T{}) returns for the element type T of a matrix type and a precision.
template <class Body>
auto with_element_type(int type, bool single, Body body) {
  if (is_complex_type(type)) return single ? body(zeb_complex_float{}) : body(zeb_complex_double{});
  return single ? body(float{}) : body(double{});
}

/// What body(state) returns for the whole solver_state.
template <class Body>
auto with_whole_state(solver_state_base& state, Body body) {
  return with_element_type(state.type, state.settings.single,
                           [&]<class T>(T) { return body(static_cast<solver_state<T>&>(state)); });
}

}  // namespace zeb::direct_solver
