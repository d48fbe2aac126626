/// The steps of a nested dissection, as the layer's driver finds them in the core. Vertices count
/// from 0. A step with `error` stores ZEB_KIV_NO_MEMORY there if it is refused memory, and else
/// leaves it alone.
#pragma once

#include "zeb/direct_solver/ordering.h"
#include "zeb_core/direct_solver/codes.hpp"

namespace zeb::direct_solver {

struct dissection;
struct dissection_node;

/// The ways to a separator.
constexpr int by_edge_bisection = 3, by_node_bisection = 4;

/// Beside the two public flags: even a small graph is cut into equal parts, for the threads that
/// factorize them.
constexpr int keep_threads_busy = 4;

/// A part of at most so many vertices is ordered by minimum degree.
constexpr int largest_leaf = 200;

/// Whether it pays to order the `kept` groups of alike vertices in place of all n.
constexpr bool compression_pays(int kept, int n) { return kept < 0.85 * n; }

/// The selector with which the context is asked for its `adjncy`.
constexpr int adjacency_request = -1002;

}  // namespace zeb::direct_solver

struct zeb_kiv_metis_control {
  int coarsen_to = 100;
  int dbglvl = 0;
  int ctype = 3, itype = 1, rtype = 2;  ///< Coarsening, initial partition and refinement.
  int oflags = ZEB_KIV_ORDERING_COMPRESS;
  int pfactor = -1;
  int nseps = 1;
  int optype = zeb::direct_solver::by_node_bisection;
  int maxvwgt = 0;
  double total_timer = 0, separator_timer = 0;
  zeb::direct_solver::dissection* workspace = nullptr;  ///< Serves one graph and its parts.
};

struct zeb_kiv_metis_graph {
  int nvtxs = 0;
  /// Null in a part of a dissection that the work space holds: `node` is that part.
  const int *xadj = nullptr, *adjncy = nullptr;
  const zeb::direct_solver::dissection_node* node = nullptr;
  const int* vwgt = nullptr;

  /// After a bisection: the separator, and for a graph with lists the side of each vertex.
  int nbnd = 0;
  int *bndind = nullptr, *where = nullptr;

  /// The arrays that the graph owns, from zeb_serv_malloc, or null: the pool of its lists and
  /// weights, the pool of its bisection, and for each vertex its number in the first graph.
  int *gdata = nullptr, *rdata = nullptr, *label = nullptr;
};

/// Makes a graph count from 0; from 1 again; from 1 together with an ordering.
ZEB_DECLARE(void zeb_kiv_metis_change2cnumbering(int n, int* xadj, int* adjncy))
ZEB_DECLARE(void zeb_kiv_metis_change2fnumbering2(int n, int* xadj, int* adjncy))
ZEB_DECLARE(void zeb_kiv_metis_change2fnumberingorder(int n, int* xadj, int* adjncy, int* perm,
                                                      int* iperm))

ZEB_DECLARE(void zeb_kiv_metis_inittimers(zeb_kiv_metis_control* control))
ZEB_DECLARE(void zeb_kiv_metis_printtimers(const zeb_kiv_metis_control* control))
ZEB_DECLARE(double zeb_kiv_metis_seconds())

/// Sets the seed of the bisections that the calling thread asks for; -1 is the default one.
ZEB_DECLARE(void zeb_kiv_metis_initrandom(int seed))

ZEB_DECLARE(int* zeb_kiv_metis_idxmalloc(int count, const char* purpose, int* error))
ZEB_DECLARE(int zeb_kiv_metis_idxsum(int count, const int* values))

/// Frees and clears each pointer of a list that ends with null.
ZEB_DECLARE(void zeb_kiv_metis_gkfree(int** first, ...))

/// A graph over the caller's lists, and over its vertex weights unless these are null. There is one
/// weight for a vertex and none for an edge.
ZEB_DECLARE(void zeb_kiv_metis_setupgraph(zeb_kiv_metis_graph* graph, int optype, int n,
                                          int constraints, const int* xadj, const int* adjncy,
                                          const int* vwgt, const int* adjwgt, int weight_flag,
                                          int* error))

/// The graph of the vertices with less than `factor` times the mean degree. `piperm` lists these,
/// then the others.
ZEB_DECLARE(void zeb_kiv_metis_prunegraph(zeb_kiv_metis_control* control,
                                          zeb_kiv_metis_graph* graph, int n, const int* xadj,
                                          const int* adjncy, int* piperm, float factor, int* error))

/// The graph of the groups of vertices that have the same neighbours and each other, which cptr and
/// cind list; the whole graph unless compression_pays.
ZEB_DECLARE(void zeb_kiv_metis_compressgraph(zeb_kiv_metis_control* control,
                                             zeb_kiv_metis_graph* graph, int n, const int* xadj,
                                             const int* adjncy, int* cptr, int* cind, int* error))

/// The steps below need the work space. Freeing one that is not there does nothing.
ZEB_DECLARE(void zeb_kiv_metis_allocateworkspace(zeb_kiv_metis_control* control,
                                                 zeb_kiv_metis_graph* graph, int parts, int* error))
ZEB_DECLARE(void zeb_kiv_metis_freeworkspace(zeb_kiv_metis_control* control,
                                             zeb_kiv_metis_graph* graph))

/// Lists a separator between two parts of about equal weight. Given a graph with lists it goes
/// parallel and orders all of it at once; the later steps on its parts only read the result.
ZEB_DECLARE(void zeb_kiv_metis_mlevelnodebisectionmultiple(zeb_kiv_metis_control* control,
                                                           zeb_kiv_metis_graph* graph,
                                                           const int* targets, float imbalance,
                                                           int* error))

/// For a graph with lists: two sides of the target weights with few edges between them; then the
/// fewest vertices that cover those edges, as the separator.
ZEB_DECLARE(void zeb_kiv_metis_mleveledgebisection(zeb_kiv_metis_control* control,
                                                   zeb_kiv_metis_graph* graph, const int* targets,
                                                   float imbalance, int* error))
ZEB_DECLARE(void zeb_kiv_metis_constructmincoverseparator(zeb_kiv_metis_control* control,
                                                          zeb_kiv_metis_graph* graph,
                                                          float imbalance, int* error))

/// The two parts beside the separator. The caller releases them, also after an error.
ZEB_DECLARE(void zeb_kiv_metis_splitgraphorder(zeb_kiv_metis_control* control,
                                               zeb_kiv_metis_graph* graph,
                                               zeb_kiv_metis_graph* first,
                                               zeb_kiv_metis_graph* second, int* error))

/// Gives the vertices the positions just below `end`, by minimum degree.
ZEB_DECLARE(void zeb_kiv_metis_mmdorder(zeb_kiv_metis_control* control, zeb_kiv_metis_graph* graph,
                                        int* order, int end, int* error))

/// The same for one connected component after another, the large ones by dissection. It goes
/// parallel.
ZEB_DECLARE(void zeb_kiv_metis_mlevelnesteddissectioncc(zeb_kiv_metis_control* control,
                                                        zeb_kiv_metis_graph* graph, int* order,
                                                        float imbalance, int end, int* error))

/// For adjacency_request, gives the context an `adjncy` of `adjncy_length` ints. Returns 0 or the
/// solver's error.
ZEB_DECLARE(int zeb_kiv_kiv_f_alloc_data(zeb_kiv_context* context, int selector))
ZEB_DECLARE(int zeb_kiv_sp_kiv_f_alloc_data(zeb_kiv_context* context, int selector))

namespace zeb::direct_solver {

inline void release_arrays(zeb_kiv_metis_graph& graph) {
  zeb_kiv_metis_gkfree(&graph.gdata, &graph.rdata, &graph.label, nullptr);
}

/// A graph whose arrays are released on every way out.
struct scoped_graph : zeb_kiv_metis_graph {
  scoped_graph() = default;
  ~scoped_graph() { release_arrays(*this); }

  scoped_graph(const scoped_graph&) = delete;
  scoped_graph& operator=(const scoped_graph&) = delete;
};

}  // namespace zeb::direct_solver
