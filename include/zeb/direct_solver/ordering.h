/// A fill-reducing ordering by nested dissection.
///
/// The ordering is the same on every run and for every thread count, provided that the loader finds
/// libzeb_core before METIS. If not, it is still right, but it may differ from run to run and draws
/// on the program's `rand`, and METIS ends the process when it is refused memory.
#pragma once

#include "zeb/types.h"

/// The entries of the options array.
enum {
  ZEB_KIV_ORDERING_GIVEN = 0,       ///< 0: the other entries are not read, and the defaults hold.
  ZEB_KIV_ORDERING_COARSENING = 1,  ///< 1 along random edges, else along heavy ones; default 3.
  ZEB_KIV_ORDERING_INITIAL = 2,     ///< 2 grows a separator, else an edge cut; default 1.
  ZEB_KIV_ORDERING_REFINEMENT = 3,  ///< 1 two-sided, else one-sided; default 2.
  ZEB_KIV_ORDERING_DEBUG = 4,       ///< ZEB_KIV_ORDERING_TIMED or 0, the default.
  ZEB_KIV_ORDERING_FLAGS = 5,       ///< Of the two below; by default it compresses.
  /// k above 0: vertices with at least k / 10 times the mean degree come last, and nothing is
  /// compressed. Default -1.
  ZEB_KIV_ORDERING_PRUNING = 6,
  ZEB_KIV_ORDERING_SEPARATORS = 7,  ///< The tries for each separator; default 1.
  ZEB_KIV_ORDERING_OPTION_COUNT = 8
};

enum {
  ZEB_KIV_ORDERING_COMPRESS = 1,    ///< Vertices with the same neighbours are ordered as one.
  ZEB_KIV_ORDERING_COMPONENTS = 2,  ///< Components are ordered apart; the tree is one leaf.
  ZEB_KIV_ORDERING_TIMED = 1        ///< The times are printed.
};

/// Orders the graph of a symmetric pattern without its diagonal.
///
///   numbering    1: graph and results count from 1, and the graph is changed during the call
///   perm, iperm  receive the vertex at each position, and the position of each vertex
///   parts        the leaves wanted; receives P, the next power of two
///   tree         receives 2 P pairs (first position, last position): the P leaves, one pair that
///                is not used, and the separators above the leaves in preorder. A pair with first >
///                last is empty, and one that is not set lies below the first position. A part of
///                at most 200 vertices is not cut again, and stands in place of its separator
///   error        0 on entry; receives -2 if memory is refused
#define ZEB_KIV_METIS_NODEND(name)                                                          \
  void name(const int* n, int* xadj, int* adjncy, const int* numbering, const int* options, \
            int* perm, int* iperm, const int* spare, int* tree, int* parts, int* error)
ZEB_DECLARE(ZEB_KIV_METIS_NODEND(zeb_kiv_metis_nodend_vortane_vyn))

/// The records that the core's routines fill, in the sources in
/// zeb_core/direct_solver/ordering.hpp.
typedef struct zeb_kiv_metis_control zeb_kiv_metis_control;
typedef struct zeb_kiv_metis_graph zeb_kiv_metis_graph;

/// The recursive step of the ordering. It gives the vertices of `graph` the positions below `end`,
/// in `order` by their labels, and releases the graph's arrays. It records `parts` leaves in the
/// pairs of `tree` from `slot` on, and their separators behind pair `base`; for 0 parts none.
#define ZEB_KIV_METIS_DISSECTION(name)                                                  \
  void name(zeb_kiv_metis_control* control, zeb_kiv_metis_graph* graph, int* order,     \
            float imbalance, int end, int* tree, int slot, int parts, int level_weight, \
            int unused, int base, int* error)
ZEB_DECLARE(ZEB_KIV_METIS_DISSECTION(zeb_kiv_metis_mlevelnesteddissection_vortane))
