/// Nested dissection: a separator takes the highest free positions, and the two parts beside it
/// are ordered in the same way below it. The driver leaves out dense vertices or merges alike ones
/// first, and records the top of the recursion as a tree of position ranges.

#include "zeb_core/direct_solver/ordering.hpp"

#include <algorithm>
#include <bit>

#include "zeb_core/define.hpp"
#include "zeb_core/serv.hpp"

namespace zeb::direct_solver {
namespace {

/// One record of the tree, in the caller's array.
struct position_range {
  int &first, &last;

  void cover(int count, int end) const {
    first = end - count;
    last = end - 1;
  }
};

position_range record_of(int* tree, int record) { return {tree[2 * record], tree[2 * record + 1]}; }

/// Adds the time for which it lives to a timer, if the control record asks for times.
class timed_section {
 public:
  timed_section(const zeb_kiv_metis_control& control, double& timer)
      : timer_((control.dbglvl & ZEB_KIV_ORDERING_TIMED) != 0 ? &timer : nullptr) {
    if (timer_ != nullptr) *timer_ -= zeb_kiv_metis_seconds();
  }

  ~timed_section() {
    if (timer_ != nullptr) *timer_ += zeb_kiv_metis_seconds();
  }

 private:
  double* timer_;
};

/// The records that belong to a part: `parts` leaves from `slot` on, its separator behind `base`.
struct tree_place {
  int slot, parts, base;
};

/// What all levels of one recursion share.
struct dissection_run {
  zeb_kiv_metis_control* control;
  int* order;
  float imbalance;
  int* tree;
  int* error;

  void nested_dissection_level(zeb_kiv_metis_graph& graph, int end, tree_place place) const {
    if (place.parts == 1 && graph.nvtxs > 0) record_of(tree, place.slot).cover(graph.nvtxs, end);
    const int half = place.parts / 2;

    find_separator(graph);
    if (*error != 0) return;
    const int separator = graph.nbnd;
    for (int k = 0; k < separator; ++k) order[graph.label[graph.bndind[k]]] = end - 1 - k;

    scoped_graph first, second;
    zeb_kiv_metis_splitgraphorder(control, &graph, &first, &second, error);
    release_arrays(graph);
    if (*error != 0) return;
    if (place.base > 0 && half > 0) record_of(tree, place.base + 1).cover(separator, end);

    const int second_end = end - separator, first_end = second_end - second.nvtxs;
    order_part(second, second_end, {place.slot + half, half, place.base + half});
    if (*error != 0) return;
    order_part(first, first_end, {place.slot, half, place.base + 1});
  }

 private:
  void find_separator(zeb_kiv_metis_graph& graph) const {
    const int weight = zeb_kiv_metis_idxsum(graph.nvtxs, graph.vwgt);
    const int targets[] = {weight / 2, weight - weight / 2};
    if (control->optype == by_node_bisection) {
      zeb_kiv_metis_mlevelnodebisectionmultiple(control, &graph, targets, imbalance, error);
    } else if (control->optype == by_edge_bisection) {
      zeb_kiv_metis_mleveledgebisection(control, &graph, targets, imbalance, error);
      if (*error != 0) return;
      const timed_section timed(*control, control->separator_timer);
      zeb_kiv_metis_constructmincoverseparator(control, &graph, imbalance, error);
    }
  }

  /// A small part that was to have several leaves is recorded in place of its separator.
  void order_part(zeb_kiv_metis_graph& part, int end, tree_place place) const {
    if (part.nvtxs > largest_leaf) {
      if (place.parts < 2) place.base = -1;
      return nested_dissection_level(part, end, place);
    }
    zeb_kiv_metis_mmdorder(control, &part, order, end, error);
    release_arrays(part);
    if (*error != 0 || place.parts <= 0 || part.nvtxs == 0) return;
    record_of(tree, place.parts == 1 ? place.slot : place.base + 1).cover(part.nvtxs, end);
  }
};

zeb_kiv_metis_control control_from(const int* options) {
  if (options[ZEB_KIV_ORDERING_GIVEN] == 0) return {};
  return {.dbglvl = options[ZEB_KIV_ORDERING_DEBUG],
          .ctype = options[ZEB_KIV_ORDERING_COARSENING],
          .itype = options[ZEB_KIV_ORDERING_INITIAL],
          .rtype = options[ZEB_KIV_ORDERING_REFINEMENT],
          .oflags = options[ZEB_KIV_ORDERING_FLAGS],
          .pfactor = options[ZEB_KIV_ORDERING_PRUNING],
          .nseps = std::max(options[ZEB_KIV_ORDERING_SEPARATORS], 1)};
}

/// The arguments of the driver, counted from 0.
struct ordering_request {
  int n;
  int *xadj, *adjncy;
  const int* options;
  int *perm, *iperm;
  int* tree;
  int* parts;
  int* error;
};

/// One call of the driver; it releases what it holds on every way out.
class ordering_driver : ordering_request {
 public:
  explicit ordering_driver(const ordering_request& request)
      : ordering_request(request),
        leaves_(static_cast<int>(std::bit_ceil<unsigned>(std::max(*parts, 1)))),
        control_(control_from(options)) {}

  ~ordering_driver() { zeb_kiv_metis_gkfree(&cptr_, &cind_, &piperm_, nullptr); }

  /// Whether it succeeded.
  bool run() {
    std::fill_n(tree, 4 * leaves_, -1);
    const bool is_timed = (control_.dbglvl & ZEB_KIV_ORDERING_TIMED) != 0;
    if (is_timed) zeb_kiv_metis_inittimers(&control_);
    if (!order()) return false;
    if (is_timed) zeb_kiv_metis_printtimers(&control_);
    return true;
  }

 private:
  static constexpr float imbalance = 1.1f;

  bool order() {
    const timed_section timed(control_, control_.total_timer);
    zeb_kiv_metis_initrandom(-1);
    set_up_graph();
    if (*error != 0) return false;
    dissect();
    if (*error != 0) return false;

    complete_tree();
    *parts = leaves_;
    if (piperm_ != nullptr) add_pruned_vertices();
    if (cptr_ != nullptr) expand_groups();
    invert(n);
    return true;
  }

  void set_up_graph() {
    if (control_.pfactor > 0) {
      prune();
    } else if ((control_.oflags & ZEB_KIV_ORDERING_COMPRESS) != 0) {
      compress();
    } else {
      zeb_kiv_metis_setupgraph(&graph_, by_node_bisection, n, 1, xadj, adjncy, nullptr, nullptr, 0,
                               error);
    }
  }

  void prune() {
    piperm_ = zeb_kiv_metis_idxmalloc(n, "ONMETIS: piperm", error);
    if (*error != 0) return;
    zeb_kiv_metis_prunegraph(&control_, &graph_, n, xadj, adjncy, piperm_,
                             static_cast<float>(0.1 * control_.pfactor), error);
  }

  void compress() {
    cptr_ = zeb_kiv_metis_idxmalloc(n + 1, "ONMETIS: cptr", error);
    if (*error != 0) return;
    cind_ = zeb_kiv_metis_idxmalloc(n, "ONMETIS: cind", error);
    if (*error != 0) return;
    zeb_kiv_metis_compressgraph(&control_, &graph_, n, xadj, adjncy, cptr_, cind_, error);
    if (*error != 0) return;

    if (!compression_pays(graph_.nvtxs, n)) {
      control_.oflags &= ~ZEB_KIV_ORDERING_COMPRESS;
      zeb_kiv_metis_gkfree(&cptr_, &cind_, nullptr);
    } else if (graph_.nvtxs < n - graph_.nvtxs && control_.nseps == 1) {
      control_.nseps = 2;  // The smaller graph leaves time for a second try.
    }
  }

  void dissect() {
    const int vertices = graph_.nvtxs;
    control_.maxvwgt =
        static_cast<int>(1.5 * (zeb_kiv_metis_idxsum(vertices, graph_.vwgt) / control_.coarsen_to));
    zeb_kiv_metis_allocateworkspace(&control_, &graph_, 2, error);
    if (*error == 0 && (control_.oflags & ZEB_KIV_ORDERING_COMPONENTS) != 0) {
      zeb_kiv_metis_mlevelnesteddissectioncc(&control_, &graph_, iperm, imbalance, vertices, error);
      if (*error == 0) record_of(tree, 0).cover(vertices, vertices);
    } else if (*error == 0) {
      dissection_run{&control_, iperm, imbalance, tree, error}.nested_dissection_level(
          graph_, vertices, {.slot = 0, .parts = leaves_, .base = leaves_});
    }
    zeb_kiv_metis_freeworkspace(&control_, &graph_);
  }

  /// Leaves without a part become empty ranges, and no range begins beyond the last position.
  void complete_tree() const {
    for (int leaf = 0, highest = 0; leaf < leaves_; ++leaf) {
      const position_range range = record_of(tree, leaf);
      if (range.first == -1) {
        range.cover(0, highest + 1);
      } else {
        highest = std::max({highest, range.first, range.last});
      }
    }
    for (int record = 0; record < 2 * leaves_; ++record) {
      const position_range range = record_of(tree, record);
      if (std::max(range.first, range.last) < graph_.nvtxs) continue;
      --range.first;
      --range.last;
    }
  }

  /// They take the last positions, as part of the top separator.
  void add_pruned_vertices() const {
    const int kept = graph_.nvtxs;
    if (kept < n) {
      zeb_serv_memcpy_unbounded_s(perm, n * sizeof(int), iperm, kept * sizeof(int));
      for (int i = 0; i < n; ++i) iperm[piperm_[i]] = i < kept ? perm[i] : i;
    }
    const position_range top = record_of(tree, leaves_ == 1 ? 1 : leaves_ + 1);
    // An empty one has been moved down, and would now swallow the last vertex of a leaf.
    if (top.first > top.last) top.first = kept;
    top.last = n - 1;
  }

  /// The members of a group take consecutive positions in its place.
  void expand_groups() const {
    invert(graph_.nvtxs);
    for (int place = 0, position = 0; place < graph_.nvtxs; ++place) {
      const int group = perm[place];
      for (int k = cptr_[group]; k < cptr_[group + 1]; ++k) iperm[cind_[k]] = position++;
    }
    for (int record = 0; record < 2 * leaves_; ++record) {
      const position_range range = record_of(tree, record);
      if (range.first >= 0) range.first = iperm[cind_[cptr_[perm[range.first]]]];
      if (range.last >= 0) range.last = iperm[cind_[cptr_[perm[range.last] + 1] - 1]];
    }
  }

  void invert(int count) const {
    for (int vertex = 0; vertex < count; ++vertex) perm[iperm[vertex]] = vertex;
  }

  const int leaves_;
  zeb_kiv_metis_control control_;
  scoped_graph graph_;
  int* piperm_ = nullptr;                  ///< After pruning: the kept vertices, then the others.
  int *cptr_ = nullptr, *cind_ = nullptr;  ///< After compression: the members of each group.
};

void nodend(const ordering_request& call, bool one_based) {
  if (one_based) zeb_kiv_metis_change2cnumbering(call.n, call.xadj, call.adjncy);
  const bool succeeded = ordering_driver(call).run();
  if (!one_based) return;
  if (!succeeded) return zeb_kiv_metis_change2fnumbering2(call.n, call.xadj, call.adjncy);
  zeb_kiv_metis_change2fnumberingorder(call.n, call.xadj, call.adjncy, call.perm, call.iperm);
  for (int k = 0; k < 4 * *call.parts; ++k) ++call.tree[k];
}

}  // namespace
}  // namespace zeb::direct_solver

ZEB_DEFINE_LONG(ZEB_KIV_METIS_NODEND(zeb_kiv_metis_nodend_vortane_vyn),
                zeb::direct_solver::nodend({.n = *n,
                                            .xadj = xadj,
                                            .adjncy = adjncy,
                                            .options = options,
                                            .perm = perm,
                                            .iperm = iperm,
                                            .tree = tree,
                                            .parts = parts,
                                            .error = error},
                                           *numbering == 1))

ZEB_DEFINE_LONG(ZEB_KIV_METIS_DISSECTION(zeb_kiv_metis_mlevelnesteddissection_vortane),
                zeb::direct_solver::dissection_run{control, order, imbalance, tree, error}
                    .nested_dissection_level(*graph, end, {slot, parts, base}))
