/// Phase 11: from the caller's pattern to the structure of the factor.

#include "core/direct_solver/matching/matching.hpp"
#include "core/direct_solver/matching/scaling.hpp"
#include "core/direct_solver/structure/structure.hpp"
#include "entry/direct_solver/memory.hpp"
#include "entry/direct_solver/ordering.hpp"
#include "entry/direct_solver/routes.hpp"
#include "entry/direct_solver/variable_blocks.hpp"
#include "zeb/direct_solver/graph.h"
#include "zeb/direct_solver/position_map.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::direct_solver {
namespace {

// Switches index lists in place between counting from 1, as the stored patterns and some routines
// do, and counting from 0, as the graph in the context does.
void shift(array<int>& indices, int by) {
  for (int& index : indices) index += by;
}

// Having n entries is not enough, as they may lie off the diagonal, so each row must start at its
// own number and hold that column. For n = 3, ja = {1, 2, 3} passes and {1, 3, 2} fails at row 2.
bool is_diagonal(const matrix_pattern& a) {
  const int n = static_cast<int>(a.ia.size()) - 1;
  if (std::ssize(a.ja) != n) return false;
  for (int row = 1; row <= n; ++row) {
    if (a.ia[row - 1] != row || a.ja[row - 1] != row) return false;
  }
  return true;
}

/// Indefinite matrices are scaled even without a matching: the threshold for small pivots, and with
/// it the inertia, means nothing otherwise.
bool wants_scaling(const solver_state_base& state, bool has_values) {
  // Without a matching, only an indefinite matrix with `blocks` equal to 0 and values at hand is
  // scaled.
  return state.settings.matching ||
         (is_indefinite(state.type) && state.settings.blocks == 0 && has_values);
}

/// The assembly lists for the upper triangle of a symmetric matrix.
void build_symmetric_lists(const matrix_pattern& pattern, factor_structure& factor) {
  // The triangle must hold its whole diagonal: each entry counts twice, but a diagonal one only
  // once. With n = 3 and 5 entries, both triangles have 7.
  const int n = factor.n, with_rows = 1;
  const std::size_t entries = pattern.ja.size(), both_triangles = 2 * entries - n;
  // Positions in the full lists are of type int, so a pattern that outgrows them is refused like
  // one that does not fit in memory.
  if (both_triangles >= INT32_MAX) throw std::bad_alloc();
  array<int> full_start(n + 1), full_col(both_triangles), full_link(both_triangles);
  array<int> mark(n), scatter(n), sort_work(n);
  // These four stay with the factor, while the full lists and the work arrays end with this
  // function. The call reads the permutation and the supernodes, so the structure must have been
  // built before.
  factor.assembly_start.resize(n + 1);
  factor.assembly_source.resize(entries);
  factor.assembly_scale.resize(entries);
  factor.assembly_target.resize(entries);
  zeb_kiv_invs_perm_mod_vortane(
      &n, pattern.ia.data(), pattern.ja.data(), factor.perm.data(), factor.iperm.data(),
      &factor.nsuper, factor.super_start.data(), nullptr, factor.index_start.data(),
      factor.row_index.data(), factor.value_start.data(), factor.assembly_source.data(),
      full_start.data(), full_col.data(), full_link.data(), mark.data(), scatter.data(),
      sort_work.data(), factor.assembly_start.data(), factor.assembly_target.data(),
      factor.assembly_scale.data(), &with_rows);
}

// Returns nothing if no scaling or matching is found, which ends the analysis with
// ZEB_KIV_SINGULAR_PATTERN. The result may also carry the partners that the ordering takes into
// account.
template <class T>
std::optional<matching> find_matching(solver_call<T>& call, const int* marks) {
  const solver_state<T>& state = call.state;
  const T* const values = call.values();
  array<double> magnitude(state.entries());
  for (int e = 0; e < state.entries(); ++e) magnitude[e] = std::abs(values[e]);
  // This only points to the pattern, the local magnitudes and the marks, so it must not outlive
  // this function. The magnitudes are reals even for complex values, and the last member gives
  // access to the values themselves.
  const matrix_magnitudes a = {state.n,
                               state.pattern.ia.data(),
                               state.pattern.ja.data(),
                               magnitude.data(),
                               marks,
                               state.settings.single,
                               [values](int e) { return std::complex<double>(values[e]); }};
  const bool is_symmetric = !is_unsymmetric(state.type);
  // Without a matching the matrix is only equilibrated. Otherwise the type decides, since the
  // symmetric case has a matching of its own.
  std::optional<matching> found = !state.settings.matching ? equilibrate(a)
                                  : is_symmetric           ? match_symmetric(a)
                                                           : match_unsymmetric(a);
  if (!found) return std::nullopt;
  if (state.settings.schur != 0) {
    fit_to_marked_rows(a, is_symmetric, *found);
  } else {
    scale_marked_rows(a, is_symmetric, *found);
  }
  return found;
}

// Takes the permutation out of `found` but leaves the partners there, which the caller moves out
// afterwards.
template <class T>
void adopt(matching& found, solver_state<T>& state) {
  // The permutation is still adopted in this case; only the scale factors lose their effect.
  if (state.settings.row_pivots_only) found.scale.fill(1);
  state.scale.resize(found.scale.size());
  std::ranges::copy(found.scale, state.scale.begin());
  state.match_perm = std::move(found.match_perm);
  // The inverse comes from the state's copy, since the one in `found` has just been moved away.
  // Both count from 1: {2, 3, 1} has the inverse {3, 1, 2}.
  state.match_iperm = inverse_of(state.match_perm, 1);
}

/// The clean copy from 0, its rows where the matching puts them. The graph counts on a whole
/// diagonal, of which a ring that stays in place may lack entries.
matrix_pattern matched_pattern(const solver_state_base& state) {
  // Each row can gain at most its diagonal entry, so n places beyond the clean entries are enough.
  const matrix_pattern& clean = state.pattern;
  matrix_pattern result = {array<int>(state.n + 1, 0), array<int>(clean.ja.size() + state.n)};
  for (int j = 0; j < state.n; ++j) {
    // Row j of the result is the row that the matching puts there, or row j itself in an unscaled
    // matrix. The diagonal counts from 1, like the columns that it is merged with.
    const int row = state.is_scaled() ? state.match_perm[j] - 1 : j, diagonal = j + 1;
    // The union relies on ascending columns in each row, and keeps a diagonal that is already
    // there only once. For j = 1, columns {1, 3} become {1, 2, 3}, which the shift at the end
    // turns into {0, 1, 2}.
    const int* const end =
        std::set_union(&clean.ja[clean.ia[row] - 1], &clean.ja[clean.ia[row + 1] - 1], &diagonal,
                       &diagonal + 1, &result.ja[result.ia[j]]);
    result.ia[j + 1] = static_cast<int>(end - result.ja.data());
  }
  result.ja.resize(result.ia[state.n]);
  shift(result.ja, -1);
  return result;
}

/// The steps that depend on the pattern alone. The graph lies in the context, and counts from 0.
class pattern_analysis {
 public:
  // Keeps references and the pointer to the marks, so all of them must outlive this object. The
  // public steps build on each other and must run in the order build_graph, order, count_columns,
  // build_factor.
  pattern_analysis(const call_plan& call, const int* marks, solver_state_base& state,
                   context_base& context)
      : call_(call), marks_(marks), state_(state), context_(context) {}

  void build_graph() {
    // The graph may hold an entry in both directions, and its indices are of type int. The product
    // is formed in the wider type, so that the test itself cannot overflow.
    if (2 * offset{state_.entries()} >= INT32_MAX) throw std::bad_alloc();
    context_.n = context_.row_count = state_.n;
    context_.row_last = state_.n - 1;
    // A symmetric matrix outside the context route needs no matched copy: its graph comes straight
    // from the stored triangle.
    if (!is_for_context() && !is_unsymmetric(state_.type)) return graph_from_triangle();

    matrix_pattern matched = matched_pattern(state_);
    graph_in_context(matched);
    if (state_.settings.blocks < 0) {
      create_variable_blocks(marks_, state_, context_);
      state_.zero_based_pattern = std::move(matched);
    }
    // These point to the entries of `matched`, which ends here or has moved to the state, so they
    // must not stay behind.
    context_.ia = context_.ja = nullptr;
    for (array<int>* const used : {&context_.col_start, &context_.col_rows, &context_.part_work}) {
      context_.release(*used);
    }
  }

  // The marks are counted by vertex, since with variable blocks a vertex may stand for several
  // rows. The tree needs the finished ordering and the number of marked vertices, which
  // build_factor uses again.
  void order(std::span<const int> partner) {
    const array<int> marks = marks_of_vertices();
    state_.ns = count_marked(marks.data(), static_cast<int>(marks.size()));
    order_graph(context_, marks.data(), partner);
    build_elimination_tree(context_, state_.ns);
  }

  void count_columns() {
    context_.column_count = array<int>(state_.n, 0);
    // Outside the context route, and unless the thread count is limited, another routine counts;
    // it needs the lists from 1.
    if (!is_for_context() && !is_limited(call_.threads)) return count_on_all_cores();
    const int error = state_.settings.single ? zeb_kiv_sp_kiv_nnz_count_omp(&context_)
                                             : zeb_kiv_kiv_nnz_count_omp(&context_);
    if (error != 0) throw std::bad_alloc();
  }

  void build_factor(std::span<const int> partner, std::size_t element_bytes) {
    const analysis_settings& settings = state_.settings;
    // The number of parts is a power of two, with an upper limit: 12 threads give 8 parts, if
    // most_tree_parts allows as many. A positive setting overrides this.
    const int automatic_parts =
        std::min<int>(std::bit_floor(static_cast<unsigned>(call_.threads)), most_tree_parts);
    build_structure(context_,
                    {.type = state_.type,
                     .marked = state_.ns,
                     .factors_marked = settings.schur != 1,
                     .partner = partner,
                     .panel_width = settings.panel_width,
                     .parts = settings.tree_parts > 0 ? settings.tree_parts : automatic_parts,
                     .most_blocks_in_leaf = most_values_in_leaf(element_bytes),
                     .threads = call_.threads},
                    state_);
    // The structure is the last to need the graph. The assembly lists go by the stored pattern, so
    // its memory is free before they are allocated.
    drop_graph();
    if (is_unsymmetric(state_.type)) {
      build_unsymmetric_lists(stored_pattern(), state_.match_iperm.data(), call_.threads, state_);
    } else {
      build_symmetric_lists(stored_pattern(), state_);
    }
    state_.supernode_marks = array<int>(std::max(state_.nsuper, 2), 0);
    state_.report.factor_entries = state_.factor_entries;
    state_.report.operations = state_.operations;
  }

 private:
  bool is_for_context() const { return call_.factor_by == factor_route::context; }

  // The assembly lists and the graph from a triangle go by this pattern, whereas the matched copy
  // is made from `state_.pattern`.
  const matrix_pattern& stored_pattern() const {
    return state_.settings.blocks < 0 ? state_.vbsr_pattern : state_.pattern;
  }

  void graph_from_triangle() {
    const matrix_pattern& a = stored_pattern();
    const int n = state_.n, one_triangle = 1, serial = call_.threads == 1;
    context_.xadj = context_.obtain<int>(n + 1);
    // Each entry off the diagonal makes two neighbours and a diagonal one makes none: with n = 3
    // and 5 entries, there are 4.
    context_.adjncy = context_.obtain<int>(2 * (a.ja.size() - n));
    // The factor of type size_t keeps 2 n from overflowing an int.
    array<int> work(2 * std::size_t{1} * n + 2);
    zeb_kiv_ladj_mod_vortane(&n, nullptr, nullptr, nullptr, &serial, a.ia.data(), a.ja.data(),
                             nullptr, context_.xadj.data(), context_.adjncy.data(), work.data(),
                             &one_triangle);
    shift(context_.xadj, -1);
    shift(context_.adjncy, -1);
  }

  // The context points into `a` from here on, so the caller must keep it until it clears these
  // pointers.
  void graph_in_context(const matrix_pattern& a) {
    graph_context& c = context_;
    c.ia = a.ia.data();
    c.ja = a.ja.data();
    c.entry_count = static_cast<int>(a.ja.size());
    for (array<int>* const of_rows :
         {&c.xadj, &c.col_start, &c.graph_start, &c.pattern_start, &c.fill_counts, &c.part_work}) {
      *of_rows = c.obtain<int>(std::size_t{2} + c.n);
    }
    c.col_rows = c.obtain<int>(c.entry_count);
    c.part_ranges = c.obtain<int>(2);
    c.part_offsets = c.obtain<int>(2);
    const int error = state_.settings.single ? zeb_kiv_sp_kiv_create_pattern_for_metis_omp(&c)
                                             : zeb_kiv_kiv_create_pattern_for_metis_omp(&c);
    if (error != 0) throw std::bad_alloc();
  }

  /// Empty without marks. A marked row is a variable block of its own.
  array<int> marks_of_vertices() const {
    if (marks_ == nullptr) return {};
    array<int> marks(state_.n);
    for (int vertex = 0; vertex < state_.n; ++vertex) {
      // The first row of a block speaks for all of it, since a marked row never shares its block.
      // With block starts {0, 2, 3}, vertex 1 takes the mark of row 2.
      marks[vertex] = marks_[state_.blocks_in_context ? context_.vbsr_block_start[vertex] : vertex];
    }
    return marks;
  }

  /// That routine counts from 1.
  void count_on_all_cores() {
    graph_context& c = context_;
    const int n = c.n;
    array<int> row_count(n);
    const auto shift_all = [&](int by) {
      // All lists of indices that the routine reads must be here. The column counts are numbers
      // rather than indices and stay as they are.
      for (array<int>* const list : {&c.xadj, &c.adjncy, &c.perm, &c.iperm, &c.tree_parent}) {
        shift(*list, by);
      }
    };
    int counted = 0, error = 0;
    shift_all(1);
    zeb_kiv_lnnt_vortane(&n, c.xadj.data(), c.adjncy.data(), c.perm.data(), c.iperm.data(),
                         c.tree_parent.data(), &counted, row_count.data(), c.column_count.data(),
                         nullptr, &error);
    // Shifting back comes before the test for an error, so that the context counts from 0 even
    // when this throws.
    shift_all(-1);
    if (error != 0) throw std::bad_alloc();
  }

  /// Of L, so that a leaf takes a quarter of the panel store's budget; 0 for no limit.
  offset most_values_in_leaf(std::size_t element_bytes) const {
    const analysis_settings& settings = state_.settings;
    if (settings.out_of_core != ZEB_KIV_PANEL_STORE || settings.tree_parts > 0) return 0;
    const offset bytes_for_one = (is_unsymmetric(state_.type) ? 2 : 1) * offset(element_bytes);
    // At least 1, since 0 would lift the limit. With 6400 bytes, 8-byte elements and an
    // unsymmetric matrix, where an entry of L counts twice for that of U, a leaf may take 6400 / 4
    // / 16 = 100.
    return std::max<offset>(settings.memory_bytes / 4 / bytes_for_one, 1);
  }

  void drop_graph() {
    graph_context& c = context_;
    for (array<int>* const used :
         {&c.xadj, &c.adjncy, &c.graph_start, &c.pattern_start, &c.node_graph_start,
          &c.node_pattern_start, &c.fill_counts, &c.tree_parent, &c.column_count}) {
      used->reset();
    }
  }

  const call_plan& call_;
  const int* marks_;
  solver_state_base& state_;
  context_base& context_;
};

void describe_variable_blocks(const solver_state_base& state, context_base& context) {
  context.vbsr_flag = 1;
  context.node_n = context.node_row_count = state.nrows;
  context.node_row_last = state.nrows - 1;
  context.node_order = shifted(state.row_perm(), state.nrows, -1);
  context.vbsr_iperm = inverse_of(context.node_order, 0);

  // Each column gets the height of its supernode, one place further on, before the heights are
  // summed: 2, 1 and 3 become 2, 3 and 6 in entries 1 to 3.
  context.vbsr_row_prefix.resize(state.n + 1);
  for (int column = 1; column <= state.n; ++column) {
    context.vbsr_row_prefix[column] =
        context.layout.shape_of(state.column_super[column - 1]).height;
  }
  sum_up(context.vbsr_row_prefix, 1);
}

/// Every route gets a context, since refinement needs one.
void describe_factor(const solver_state_base& state, context_base& context) {
  // Comes first, because describe_variable_blocks reads heights from the context's layout.
  context.layout = state.layout();
  // Points into the state rather than copying, so the array must stay in place as long as the
  // context is used.
  context.column_super = state.column_super.data();
  context.nsuper = state.nsuper;
  context.ns = state.ns;
  context.schur_sparse = state.settings.schur != 0 && state.settings.schur_as_csr;
  context.perm = shifted(state.perm.data(), state.n, -1);
  context.iperm = shifted(state.iperm.data(), state.n, -1);
  context.range_count_a = state.parts;
  context.range_table_a = shifted(state.ddist.data(), 4 * state.parts, -1);
  if (state.has_variable_blocks()) describe_variable_blocks(state, context);
}

}  // namespace

// First come the clean copy and the scaling, which may fail and end the phase; then the steps on
// the pattern alone; and last the description of the factor, which needs the finished permutations
// and supernodes.
template <class T>
int analysis_phase(solver_call<T>& call, const callers_pattern& given) {
  solver_state<T>& state = call.state;
  const analysis_settings& settings = state.settings;
  // The caller's permutation serves as marks only for a partial or Schur factorization; otherwise
  // no row is marked.
  const int* const marks = settings.partial || settings.schur != 0 ? call.permutation : nullptr;
  state.n = given.n;
  // Zero and negative settings mean no blocks of fixed size, hence size 1. Ten block rows with
  // blocks of 3 make 30 rows.
  state.block_size = std::max(settings.blocks, 1);
  state.nrows = given.n * state.block_size;
  state.block_orientation = state.block_size > 1 && settings.zero_based;
  make_clean_copy(given, settings.matching && is_unsymmetric(state.type), marks, state);
  state.is_diagonal = is_diagonal(state.pattern);

  array<int> partner;
  if (wants_scaling(state, call.callers_values != nullptr)) {
    std::optional<matching> found = find_matching(call, marks);
    if (!found) return ZEB_KIV_SINGULAR_PATTERN;
    adopt(*found, state);
    // Stays empty without scaling, and then neither the ordering nor the structure has pairs to
    // respect.
    partner = std::move(found->partner);
  }
  // On the context route, build_graph creates the variable blocks instead.
  if (settings.blocks < 0 && call.factor_by != factor_route::context) {
    convert_to_variable_blocks(call);
  }
  publish_for_analysis(call, state, state.context);
  count_memory(state);

  pattern_analysis analysis(call, marks, state, state.context);
  analysis.build_graph();
  analysis.order(partner);
  analysis.count_columns();
  analysis.build_factor(partner, sizeof(T));
  describe_factor(state, state.context);
  return ZEB_KIV_SUCCESS;
}

#define ZEB_INSTANTIATE(p, T, R) \
  template int analysis_phase(solver_call<T>&, const callers_pattern&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
