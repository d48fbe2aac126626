/// Variable blocks in the context: its graph in blocks, its values in blocks, and its whole rows in
/// the factor's order. One process holds all nodes, and everything counts from 0.

#include "direct_solver/analysis/variable_blocks.hpp"
#include "zeb/direct_solver/variable_blocks.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {
namespace {

// create_vbsr joins neighbouring nodes with similar lists into blocks, builds the block graph
// beside the old one and then swaps it in, moving the node counts and starts into the context's
// node_ fields. After that n counts blocks, which is how copy_values_to_blocks reads it when it
// spreads the matrix over the block rows. create_full_ja works on nodes instead: it completes the
// rows of a symmetric matrix and lays all rows out in the factor's order. Refused memory comes
// back as a status, and this value marks a refusal while the block lists were being made.
constexpr int no_memory_for_lists = -1;

/// What the closed neighbourhoods of nodes u and w have in common; neither list is empty.
int count_shared(int u, std::span<const int> of_u, int w, std::span<const int> of_w) {
  int shared = 0;
  auto i = of_u.begin(), j = of_w.begin();
  while (i != of_u.end() && j != of_w.end()) {
    // A list leaves out its own node, yet the closed neighbourhood has it, so w in the list of u
    // is shared, and so is u in the list of w. Nodes 0 and 1 with lists {1, 2} and {0, 2} share 0,
    // 1 and 2: the count is 3.
    if (*i == w || *j == u) {
      ++shared;
      ++(*i == w ? i : j);
    } else {
      const int x = *i, y = *j;
      shared += x == y;
      i += x <= y;
      j += y <= x;
    }
  }
  // One list may run out before the other's w or u is met. For u = 4 with {5} and w = 5 with {4},
  // the second of the two shared nodes is found here.
  for (; i != of_u.end(); ++i) shared += *i == w || *i == of_w.back();
  for (; j != of_w.end(); ++j) shared += *j == u || *j == of_u.back();
  return shared;
}

// Says whether node w belongs in the block of node w - 1, so w must not be the first node held.
bool joins_previous(const graph_context& context, int w) {
  const int u = w - 1;
  const bool keeps_marked_apart =
      context.params[ZEB_KIV_SCHUR] != 0 || context.params[ZEB_KIV_PARTIAL] != 0;
  // Testing both neighbours leaves every marked node in a block of its own.
  if (keeps_marked_apart && (context.node_flags[u] == 1 || context.node_flags[w] == 1)) {
    return false;
  }

  const index_lists graph = {context.xadj.data(), context.adjncy.data()};
  // Nodes are numbered globally, but the lists begin with the first row held.
  const std::span<const int> of_u = graph[u - context.row_first],
                             of_w = graph[w - context.row_first];
  // Two isolated nodes join; an isolated one never joins a connected one. count_shared() relies on
  // this exit, since it reads the last entry of both lists.
  if (of_u.empty() || of_w.empty()) return of_u.empty() && of_w.empty();
  // The parameter holds the percentage negated: -80 asks for 0.8. Lists of 4 and 5 nodes pass the
  // test of lengths at 4 / 5, and then need 5 shared nodes out of 5 + 1, the 1 being the node
  // itself.
  const double threshold = -context.params[ZEB_KIV_BLOCKS] / 100.0;
  const auto shorter = static_cast<double>(std::min(of_u.size(), of_w.size()));
  const auto longer = static_cast<double>(std::max(of_u.size(), of_w.size()));
  return shorter / longer >= threshold &&
         count_shared(u, of_u, w, of_w) / (longer + 1) >= threshold;
}

/// Collects its results, and changes the graph of the context only when it has them all.
class block_graph_builder {
 public:
  explicit block_graph_builder(graph_context& context) : context_(context) {}

  // After install() these arrays hold what the context had before; after a failure they hold the
  // unfinished results. Either way they go back through the context, together with the scratch.
  ~block_graph_builder() {
    for (array<int>* const held : {&part_offsets_, &label_, &block_start_, &graph_.ia, &graph_.ja,
                                   &matrix_.ia, &matrix_.ja, &graph_start_, &pattern_start_}) {
      context_.release(*held);
    }
    release_scratch();
  }

  // Must run first: it sets the block count, the labels and the marker array that the later steps
  // use.
  void group_nodes() {
    const int n = context_.n, parts = context_.part_count;
    release_scratch();
    context_.fill_counts = context_.obtain<int>(parts * (parts + 4) + 2);
    part_offsets_ = context_.obtain<int>(2 * parts + 1);
    label_ = context_.obtain<int>(n + 1);
    context_.block_marker = context_.obtain<int>(n + 2);
    context_.vbsr_value_offsets = context_.obtain<offset>(n + 2);
    context_.vbsr_scratch = context_.obtain<int>(n + 2);

    const int first = context_.row_first, held = context_.row_last - first + 1;
    // The predicate gets a position among the held rows, which is turned into a node number here.
    blocks_ = label_blocks(held, context_.thread_parts, label_.data(),
                           [&](int k) { return joins_previous(context_, first + k); });
    part_offsets_.fill(0);
    // Part 0 owns all blocks, from 0 to blocks_; the other offsets stay zero.
    part_offsets_[1] = blocks_;
    block_start_ = context_.obtain<int>(blocks_ + 2);
    find_block_starts(held, label_.data(), blocks_, block_start_.data());
  }

  // The graph leaves out each block's link to itself, the matrix pattern keeps it. For a symmetric
  // matrix the pattern stays empty, and find_list_starts() derives its starts from the graph.
  void list_blocks() {
    list_in_blocks({context_.xadj.data(), context_.adjncy.data()}, false, graph_);
    if (context_.unsymmetric != 0) list_in_blocks({context_.ia, context_.ja}, true, matrix_);
  }

  void find_list_starts() {
    pattern_start_ = context_.obtain<int>(blocks_ + 2);
    graph_start_ = context_.obtain<int>(blocks_ + 2);
    for (int block = 0; block <= blocks_; ++block) {
      graph_start_[block] = graph_.ia[block];
      // Each earlier block adds one entry for its diagonal, which the graph lacks: graph starts 0,
      // 1, 3 become 0, 2, 5.
      pattern_start_[block] =
          context_.unsymmetric != 0 ? matrix_.ia[block] : graph_.ia[block] + block;
    }
  }

  /// What the context held in these places is released with the builder.
  void install() {
    // Only swaps and exchanges from here on, with no request for memory, so the context cannot be
    // left half changed.
    graph_context& c = context_;
    c.node_n = std::exchange(c.n, blocks_);
    c.node_row_count = std::exchange(c.row_count, blocks_);
    c.node_row_first = std::exchange(c.row_first, 0);
    c.node_row_last = std::exchange(c.row_last, blocks_ - 1);
    c.xadj.swap(graph_.ia);
    c.adjncy.swap(graph_.ja);
    c.block_ia.swap(matrix_.ia);
    c.block_ja.swap(matrix_.ja);
    c.node_block.swap(label_);
    c.vbsr_block_start.swap(block_start_);
    push_down(part_offsets_, c.part_offsets, c.node_part_offsets);
    push_down(graph_start_, c.graph_start, c.node_graph_start);
    push_down(pattern_start_, c.pattern_start, c.node_pattern_start);
  }

 private:
  static void push_down(array<int>& of_blocks, array<int>& current, array<int>& of_nodes) {
    // The order counts: the current array moves down to the nodes, the new one takes its place,
    // and the former array of the nodes ends up in the builder to be released.
    of_nodes.swap(current);
    current.swap(of_blocks);
  }

  void release_scratch() {
    context_.release(context_.fill_counts);
    context_.release(context_.block_marker);
    context_.release(context_.vbsr_value_offsets);
    context_.release(context_.vbsr_scratch);
  }

  void list_in_blocks(index_lists lists, bool keeps_own_block, matrix_pattern& out) {
    const block_pattern pattern = {lists,   label_.data(),   block_start_.data(),
                                   blocks_, keeps_own_block, context_.block_marker.data()};
    // count() writes the starts and returns the length, so ja can be requested only after it.
    out.ia = context_.obtain<int>(blocks_ + 2);
    out.ja = context_.obtain<int>(pattern.count(out.ia.data()) + 1);
    pattern.fill(out.ja.data());
  }

  graph_context& context_;
  int blocks_ = 0;
  array<int> part_offsets_, label_, block_start_, graph_start_, pattern_start_;
  matrix_pattern graph_, matrix_;
};

int create_vbsr(zeb_kiv_context* context) {
  block_graph_builder builder(context_of(context));
  // Set ahead of each stage, so that the handler knows which status belongs to the request that
  // failed.
  int refusal = ZEB_KIV_NO_MEMORY;
  try {
    builder.group_nodes();
    refusal = no_memory_for_lists;
    builder.list_blocks();
    refusal = ZEB_KIV_NO_MEMORY;
    builder.find_list_starts();
  } catch (const std::bad_alloc&) {
    return refusal;
  }
  builder.install();
  return 0;
}

/// Spreads a row over the listed blocks, and returns where its run of values ends. An entry in no
/// listed block is dropped.
template <class T>
T* copy_row(const solver_context<T>& context, int row, std::span<const int> blocks, T* run) {
  // The position only moves forward through the row, so both the columns and the listed blocks
  // must ascend.
  int entry = context.ia[row];
  for (const int block : blocks) {
    const int first = context.vbsr_block_start[block], end = context.vbsr_block_start[block + 1];
    for (; entry < context.ia[row + 1] && context.ja[entry] < end; ++entry) {
      const int column = context.ja[entry];
      // Blocks of columns 2 to 3 and 7 to 9 make a run of 5 values; column 8 lands at 2 + 1 = 3.
      if (column >= first) run[column - first] = context.matrix_values[entry];
    }
    run += end - first;
  }
  return run;
}

// Each block row is stored row by row, a row running across all its listed blocks before the next
// begins. Without the flag there is nothing to do, and that counts as success.
template <class T>
int copy_values_to_blocks(zeb_kiv_context* record) {
  solver_context<T>& context = context_of<T>(record);
  if (context.vbsr_flag == 0) return 0;
  array<T> values = array<T>::if_granted(context.vbsr_value_count + 1);
  if (!values) return ZEB_KIV_NO_MEMORY;
  context.add_bytes(values.bytes());

  const index_lists lists =
      context.unsymmetric != 0
          ? index_lists{context.block_ia.data(), context.block_ja.data()}
          : index_lists{context.vbsr_block_ptr.data(), context.vbsr_block_ind.data()};
  for (int block = 0; block < context.n; ++block) {
    T* run = &values[context.vbsr_value_offsets[block]];
    // copy_row() writes only the entries that exist, so the rest of the blocks must be zero
    // beforehand.
    std::fill(run, &values[context.vbsr_value_offsets[block + 1]], T{0});
    const int end = context.vbsr_block_start[block + 1];
    for (int row = context.vbsr_block_start[block]; row < end; ++row) {
      run = copy_row(context, row, lists[block], run);
    }
  }
  // The new values are complete before they replace the old ones, which are released after the
  // swap.
  context.vbsr_values.swap(values);
  context.release(values);
  return 0;
}

/// Each row of a symmetric matrix behind what its column holds above the diagonal.
void mirror_rows(const graph_context& context, int* out) {
  const index_lists rows = {context.ia, context.ja};
  const index_lists columns = {context.col_start.data(), context.col_rows.data()};
  for (int k = 0; k < context.node_row_count; ++k) {
    const int node = context.node_row_first + k;
    // The diagonal is dropped from the column because the row brings it. Node 2 with column {0, 2}
    // and row {2, 5} gives 0, 2, 5.
    out = std::ranges::remove_copy(columns[node], out, node).out;
    out = std::ranges::copy(rows[k], out).out;
  }
}

/// The row of a node lies where node_pattern_start says, be it mirrored or the matrix's own.
std::span<const int> whole_row(const graph_context& context, const int* rows, int node) {
  // The start of the first held node is the base, so that node's row begins at rows[0] even when
  // its number is not 0.
  const int* const start = context.node_pattern_start.data();
  return index_lists{start, rows, start[context.node_row_first]}[node];
}

/// Long rows get their places first, which makes their copies independent of each other.
void gather_rows(graph_context& context, const int* rows, int* out) {
  constexpr double long_row = 6;
  const int n = context.node_n;
  const auto row_at = [&](int k) { return whole_row(context, rows, context.node_order[k]); };
  const array<int>& start =
      context.unsymmetric != 0 ? context.node_pattern_start : context.node_graph_start;
  // With an average of up to 6 entries, 600 for 100 nodes, one pass appends row after row. Above
  // that, rows of 7 and 9 entries are first given the places 0 and 7, with 16 for the next.
  if (start[n] <= long_row * n) {
    for (int k = 0; k < n; ++k) out = std::ranges::copy(row_at(k), out).out;
    return;
  }
  array<int> place = context.obtain<int>(n + 2);
  place[0] = 0;
  for (int k = 0; k < n; ++k) place[k + 1] = place[k] + static_cast<int>(row_at(k).size());
  for (int k = 0; k < n; ++k) std::ranges::copy(row_at(k), out + place[k]);
  context.release(place);
}

int create_full_ja(zeb_kiv_context* record) {
  graph_context& context = context_of(record);
  // Room for every neighbour and one diagonal per node. Starting the sum with a size_t keeps it
  // from being added up in int.
  const std::size_t length = std::size_t{1} + context.adjncy_length + context.node_row_count;
  array<int> mirrored;
  const int status = unless_refused(ZEB_KIV_NO_MEMORY, [&]() -> int {
    if (context.unsymmetric == 0) {
      mirrored = context.obtain<int>(length);
      mirror_rows(context, mirrored.data());
    }
    // The old array goes before the new one is requested, so after a refusal the context has none.
    context.release(context.full_ja);
    context.full_ja = context.obtain<int>(length);
    gather_rows(context, mirrored ? mirrored.data() : context.ja, context.full_ja.data());
    return 0;
  });
  // Declared outside the guarded part so that it is released here after success and refusal alike.
  context.release(mirrored);
  return status;
}

}  // namespace
}  // namespace zeb::direct_solver

// Only the structure is touched, no values, so both precisions share one function.
ZEB_DEFINE(zeb_kiv_kiv_create_vbsr_omp, 1, zeb::direct_solver::create_vbsr)
ZEB_DEFINE(zeb_kiv_sp_kiv_create_vbsr_omp, 1, zeb::direct_solver::create_vbsr)
ZEB_DEFINE(zeb_kiv_kiv_create_full_ja_omp, 1, zeb::direct_solver::create_full_ja)
ZEB_DEFINE(zeb_kiv_sp_kiv_create_full_ja_omp, 1, zeb::direct_solver::create_full_ja)

#define ZEB_EXPORT_COPY(sp, kind, T, R)                     \
  ZEB_DEFINE(zeb_kiv_##sp##kiv_copy_a2l_value_omp##kind, 1, \
             zeb::direct_solver::copy_values_to_blocks<T>)
ZEB_KIV_FOR_ALL_TYPES(ZEB_EXPORT_COPY)
