/// The steps of the layer's recursion, on its records. That recursion is serial, so its first
/// bisection does all the work at once, and the parts that it gets back have no lists: they only
/// name a node of the finished dissection.

#include <algorithm>
#include <numeric>

#include "core/direct_solver/ordering/dissection.hpp"
#include "zeb_core/direct_solver/ordering.hpp"

namespace zeb::direct_solver {
namespace {

using metis_control = zeb_kiv_metis_control;
using metis_graph = zeb_kiv_metis_graph;

// The seed belongs to a thread: zeb_kiv_metis_initrandom sets it for the bisections that the same
// thread starts later, and a thread that never called it passes on -1.
constinit thread_local int seed_of_thread = -1;

// Turns a refused allocation into an error code, since the exported functions are noexcept and an
// exception that left them would end the program. Nothing is written on success, so the caller
// must have cleared *error beforehand.
template <class Body>
void reporting_to(int* error, Body body) {
  try {
    body();
  } catch (const std::bad_alloc&) {
    *error = ZEB_KIV_NO_MEMORY;
  }
}

// The view borrows the record's lists. For a record made by record_of_node they are null, so the
// callers check for a node or for xadj first where one may arrive.
graph_view view_of(const metis_graph& graph) {
  return {graph.nvtxs, graph.xadj, graph.adjncy, graph.vwgt};
}

bisection_options options_of(const metis_control& control, float imbalance) {
  return {.coarsens_at_random = control.ctype == 1,
          .grows_separator = control.itype == 2,
          .refines_both_sides = control.rtype == 1,
          .tries = control.nseps,
          .imbalance = imbalance,
          .seed = seed_of_thread};
}

array<int> all_vertices(int n) {
  array<int> vertices(n);
  std::iota(vertices.begin(), vertices.end(), 0);
  return vertices;
}

// Entry k of the result is values[indices[k]]: the values 5, 7, 9 with the indices 2, 0 give 9, 5.
array<int> gathered(const int* values, std::span<const int> indices) {
  array<int> result(indices.size());
  std::ranges::transform(indices, result.begin(), [&](int index) { return values[index]; });
  return result;
}

/// A record over lists that stay the caller's.
metis_graph record_over(const graph_view& lists) {
  array<int> label = all_vertices(lists.n), ones;
  // Unit weights are made only if the caller has none. The initialisers run in the order written,
  // so vwgt takes its pointer from ones before release() hands the memory over to gdata.
  if (lists.weight == nullptr) ones = array<int>(lists.n, 1);
  return {.nvtxs = lists.n,
          .xadj = lists.xadj,
          .adjncy = lists.adjncy,
          .vwgt = ones ? ones.data() : lists.weight,
          .gdata = ones.release(),
          .label = label.release()};
}

/// A record with lists of its own, with one vertex for each group.
metis_graph record_of_groups(const graph_view& whole, const vertex_groups& groups,
                             array<int> label) {
  const graph_lists lists = contracted(whole, groups);
  // All three lists share one allocation, which gdata owns, so the inner pointers must not be
  // freed. With 4 entries in xadj, 4 in adjncy and 3 weights, the pool has 11 entries, adjncy
  // begins at 4 and the weights at 8.
  array<int> pool(lists.xadj.size() + lists.adjncy.size() + lists.weight.size());
  int* const adjncy = std::ranges::copy(lists.xadj, pool.data()).out;
  int* const weight = std::ranges::copy(lists.adjncy, adjncy).out;
  std::ranges::copy(lists.weight, weight);
  return {.nvtxs = groups.count(),
          .xadj = pool.data(),
          .adjncy = adjncy,
          .vwgt = weight,
          .gdata = pool.release(),
          .label = label.release()};
}

/// A record without lists, whose vertices stand in their final order.
metis_graph record_of_node(const dissection& tree, const dissection_node& node) {
  // The labels are copied, but node and vwgt point into the work space, so the record is good only
  // until the dissection is replaced or freed. The missing xadj is how later steps recognise such
  // a record.
  const share positions = node.positions;
  array<int> label(std::span<const int>(tree.label).subspan(positions.first, positions.count));
  return {.nvtxs = positions.count,
          .node = &node,
          .vwgt = tree.weight.data() + positions.first,
          .label = label.release()};
}

metis_graph pruned(const graph_view& whole, float factor, int* piperm) {
  // The limit is a multiple of the average degree. With 1000 vertices, 8000 entries and a factor
  // of 10 it is 80, and a vertex of degree 80 is already left out, as the comparison is strict.
  const double dense = double{factor} * whole.entries() / std::max(whole.n, 1);
  const vertex_groups kept =
      single_vertices(whole.n, [&](int vertex) { return whole.degree(vertex) < dense; });
  // The kept vertices come first in piperm and the dense ones follow in ascending order. The
  // smaller record labels its vertices from 0, so piperm is what leads back to the numbers of the
  // whole graph.
  int* next = std::ranges::copy(kept.members(), piperm).out;
  for (int vertex = 0; vertex < whole.n; ++vertex) {
    if (!kept.holds(vertex)) *next++ = vertex;
  }
  if (kept.count() == whole.n) return record_over(whole);
  return record_of_groups(whole, kept, all_vertices(kept.count()));
}

metis_graph compressed(const graph_view& whole, int* cptr, int* cind) {
  const vertex_groups groups = alike_vertices(whole);
  // If compression does not pay, cptr and cind stay unwritten and the record keeps all n vertices.
  // Otherwise the vertices of group g stand in cind from cptr[g] on: the groups {0, 2} and {1}
  // give cind 0, 2, 1, and the second starts at 2.
  if (!compression_pays(groups.count(), whole.n)) return record_over(whole);
  std::ranges::copy(groups.starts(), cptr);
  std::ranges::copy(groups.members(), cind);
  return record_of_groups(whole, groups, all_vertices(groups.count()));
}

/// Makes the pool of a bisection: room for the separator, then for the sides.
void make_bisection_pool(metis_graph& graph, int separator, int sides) {
  // The pool of an earlier bisection is freed first, because rdata is about to be overwritten and
  // is its only owner; bndind and where merely point into it.
  zeb_kiv_metis_gkfree(&graph.rdata, nullptr);
  // The leading std::size_t makes the sum wider than int, which two counts near the largest int
  // would overflow.
  graph.bndind = graph.rdata = array<int>(std::size_t{0} + separator + sides).release();
  graph.where = sides > 0 ? graph.rdata + separator : nullptr;
}

/// Orders the work space's roots, which hold the vertices of this graph.
void dissect_roots(const metis_control& control, const metis_graph& graph, float imbalance) {
  dissection& tree = *control.workspace;
  // A refused attempt to order the graph as a whole leaves tree.vertex and the roots as they were,
  // so dissect starts from the same input.
  if ((control.oflags & keep_threads_busy) != 0 ||
      !order_as_a_whole(view_of(graph), imbalance, tree)) {
    dissect(view_of(graph), options_of(control, imbalance), tree);
  }
  // These lists go by final position, so they can be gathered only once tree.vertex is final. The
  // labels pass through those of the graph, so they stay in the numbering that the caller's order
  // array uses.
  tree.label = gathered(graph.label, tree.vertex);
  tree.weight = gathered(graph.vwgt, tree.vertex);
}

void bisect_by_vertices(const metis_control& control, metis_graph& graph, float imbalance) {
  dissection& tree = *control.workspace;
  // A record with lists is new and gets its whole dissection here. One without lists already names
  // a node, and the work space must stay untouched, for its other nodes are still in use.
  const bool has_lists = graph.xadj != nullptr;
  if (has_lists) {
    tree.vertex = all_vertices(graph.nvtxs);
    tree.roots.clear();
    // The root must be cut even if it is small enough for a leaf, because the separator is read
    // from its second child below.
    tree.roots.push_back({.positions = {0, graph.nvtxs}, .must_be_cut = true});
    dissect_roots(control, graph, imbalance);
    graph.node = &tree.roots[0];
  }
  // The separator stands behind both parts. If a node holds the positions 0 to 99 and its parts
  // have 45 vertices each, the second ends at 90, and the separator is the last 10.
  const int separator = graph.node->positions.end() - graph.node->second->positions.end();
  make_bisection_pool(graph, separator, 0);
  graph.nbnd = separator;
  for (int k = 0; k < separator; ++k) {
    // The position counts from the start of this record. In a record of a node the vertices are
    // numbered by position already, while with lists the position must be translated into a
    // vertex.
    const int position = graph.nvtxs - 1 - k;
    graph.bndind[k] = has_lists ? tree.vertex[position] : position;
  }
}

void bisect_by_edges(const metis_control& control, metis_graph& graph, const int* targets,
                     float imbalance) {
  // A cover may hold any number of the vertices, so bndind gets room for all of them; list_cover
  // fills it later without allocating.
  make_bisection_pool(graph, graph.nvtxs, graph.nvtxs);
  // Targets of 30 and 70 give a share of 0.3. The lower bound of 1 keeps two zero targets from
  // dividing by zero.
  const float first_share = static_cast<float>(targets[0]) / std::max(targets[0] + targets[1], 1);
  find_edge_cut(view_of(graph), first_share, options_of(control, imbalance), graph.where);
}

// Needs the sides that bisect_by_edges left in where. The cover turns some vertices into
// separators there, and these are then listed in ascending order.
void list_cover(metis_graph& graph) {
  cover_cut_edges(view_of(graph), graph.where);
  graph.nbnd = 0;
  for (int vertex = 0; vertex < graph.nvtxs; ++vertex) {
    if (graph.where[vertex] == side::separator) graph.bndind[graph.nbnd++] = vertex;
  }
}

metis_graph part_of(const metis_control& control, const metis_graph& graph, int wanted) {
  // A finished dissection already has both parts as children, so no lists are built. The node must
  // not be a leaf.
  if (const dissection_node* const node = graph.node) {
    return record_of_node(*control.workspace, wanted == side::first ? *node->first : *node->second);
  }
  // Vertices of the separator match neither side and so fall out of both parts. The labels are
  // taken over from the graph, which keeps the original numbers through every split.
  const vertex_groups part =
      single_vertices(graph.nvtxs, [&](int vertex) { return graph.where[vertex] == wanted; });
  return record_of_groups(view_of(graph), part, gathered(graph.label, part.members()));
}

void order_small_part(const metis_graph& graph, int* order, int end) {
  // The part takes the positions just before end: 3 vertices with an end of 10 get 7, 8 and 9.
  const int first = end - graph.nvtxs;
  if (graph.xadj == nullptr) {
    for (int k = 0; k < graph.nvtxs; ++k) order[graph.label[k]] = first + k;
    return;
  }
  array<int> vertices = all_vertices(graph.nvtxs);
  order_by_minimum_degree(view_of(graph), vertices);
  // vertices[k] is the vertex eliminated as number k, and its label says which entry of order
  // receives the position.
  for (int k = 0; k < graph.nvtxs; ++k) order[graph.label[vertices[k]]] = first + k;
}

/// A large component is a root of its own; small ones share a leaf.
void make_roots_of_components(const graph_view& graph, dissection& tree) {
  const vertex_groups components = connected_components(graph);
  tree.vertex = array<int>(components.members());
  tree.roots.clear();
  for (int component = 0; component < components.count(); ++component) {
    const int size = static_cast<int>(components[component].size());
    // Components stand one after another in tree.vertex, so a root can grow by just raising its
    // count. If a leaf had room for 100, sizes of 60, 30 and 20 would give roots of 90 and 20.
    if (!tree.roots.empty() && tree.roots.back().positions.count + size <= largest_leaf) {
      tree.roots.back().positions.count += size;
    } else {
      tree.roots.push_back({{components.starts()[component], size}});
    }
  }
}

// The control is taken by value, so the change of optype does not reach the caller.
void order_components(metis_control control, const metis_graph& graph, int* order, float imbalance,
                      int end, int* error) {
  make_roots_of_components(view_of(graph), *control.workspace);
  dissect_roots(control, graph, imbalance);
  control.optype = by_node_bisection;
  for (const dissection_node& root : control.workspace->roots) {
    scoped_graph part;
    static_cast<metis_graph&>(part) = record_of_node(*control.workspace, root);
    // Root positions count from the first place of this graph, which is end - nvtxs. With an end
    // of 500 and 200 vertices, a root that ends at 80 ends at 380 in the whole order.
    const int part_end = end - graph.nvtxs + root.positions.end();
    if (root.is_leaf()) {
      order_small_part(part, order, part_end);
    } else {
      // The recursion comes back to the steps of this layer with a part that has no lists, so
      // bisect_by_vertices leaves the roots alone while this loop goes through them.
      zeb_kiv_metis_mlevelnesteddissection_vortane(&control, &part, order, imbalance, part_end,
                                                   nullptr, 0, 0, 1, 1, -1, error);
    }
    if (*error != 0) return;
  }
}

}  // namespace
}  // namespace zeb::direct_solver

using namespace zeb::direct_solver;

void zeb_kiv_metis_initrandom(int seed) noexcept { seed_of_thread = seed; }

void zeb_kiv_metis_setupgraph(metis_graph* graph, int, int n, int, const int* xadj,
                              const int* adjncy, const int* vwgt, const int*, int,
                              int* error) noexcept {
  // The record is assigned only when it is complete, so a refused allocation leaves *graph as it
  // was.
  reporting_to(error, [&] { *graph = record_over({n, xadj, adjncy, vwgt}); });
}

void zeb_kiv_metis_prunegraph(metis_control*, metis_graph* graph, int n, const int* xadj,
                              const int* adjncy, int* piperm, float factor, int* error) noexcept {
  reporting_to(error, [&] { *graph = pruned({n, xadj, adjncy}, factor, piperm); });
}

void zeb_kiv_metis_compressgraph(metis_control*, metis_graph* graph, int n, const int* xadj,
                                 const int* adjncy, int* cptr, int* cind, int* error) noexcept {
  reporting_to(error, [&] { *graph = compressed({n, xadj, adjncy}, cptr, cind); });
}

void zeb_kiv_metis_allocateworkspace(metis_control* control, metis_graph*, int,
                                     int* error) noexcept {
  reporting_to(error, [&] { control->workspace = zeb::make_owned<dissection>().release(); });
}

void zeb_kiv_metis_freeworkspace(metis_control* control, metis_graph*) noexcept {
  // The pointer is cleared as it is taken, so a second call finds nothing to free.
  zeb::owned<dissection>(std::exchange(control->workspace, nullptr)).reset();
}

void zeb_kiv_metis_mlevelnodebisectionmultiple(metis_control* control, metis_graph* graph,
                                               const int*, float imbalance, int* error) noexcept {
  reporting_to(error, [&] { bisect_by_vertices(*control, *graph, imbalance); });
}

void zeb_kiv_metis_mleveledgebisection(metis_control* control, metis_graph* graph,
                                       const int* targets, float imbalance, int* error) noexcept {
  reporting_to(error, [&] { bisect_by_edges(*control, *graph, targets, imbalance); });
}

void zeb_kiv_metis_constructmincoverseparator(metis_control*, metis_graph* graph, float,
                                              int* error) noexcept {
  reporting_to(error, [&] { list_cover(*graph); });
}

// Both parts are emptied first, so that after a failure each one is either complete or empty. The
// first may be complete while the second is not.
void zeb_kiv_metis_splitgraphorder(metis_control* control, metis_graph* graph, metis_graph* first,
                                   metis_graph* second, int* error) noexcept {
  *first = *second = {};
  reporting_to(error, [&] {
    *first = part_of(*control, *graph, side::first);
    *second = part_of(*control, *graph, side::second);
  });
}

void zeb_kiv_metis_mmdorder(metis_control*, metis_graph* graph, int* order, int end,
                            int* error) noexcept {
  reporting_to(error, [&] { order_small_part(*graph, order, end); });
}

void zeb_kiv_metis_mlevelnesteddissectioncc(metis_control* control, metis_graph* graph, int* order,
                                            float imbalance, int end, int* error) noexcept {
  reporting_to(error, [&] { order_components(*control, *graph, order, imbalance, end, error); });
}
