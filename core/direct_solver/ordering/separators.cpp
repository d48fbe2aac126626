#include "core/direct_solver/ordering/separators.hpp"

#include <metis.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>

#include "core/direct_solver/ordering/metis_refusals.hpp"
#include "core/direct_solver/ordering/private_random.hpp"

namespace zeb::direct_solver {
namespace {

static_assert(std::is_same_v<idx_t, int>);

std::array<int, METIS_NOPTIONS> metis_options(const bisection_options& options) {
  std::array<int, METIS_NOPTIONS> result;
  METIS_SetDefaultOptions(result.data());
  result[METIS_OPTION_CTYPE] = options.coarsens_at_random ? METIS_CTYPE_RM : METIS_CTYPE_SHEM;
  result[METIS_OPTION_SEED] = options.seed;
  return result;
}

/// In thousandths beyond an even share.
int excess_of(float imbalance) { return std::max<int>(1, std::lround(1000 * (imbalance - 1))); }

/// METIS reads its graph through pointers that are not const.
int* writable(const int* values) { return const_cast<int*>(values); }

/// Whether there is something for METIS to work on.
bool has_structure(const graph_view& graph) { return graph.n > 2 && graph.entries() > 0; }

bool one_part_has_all(const graph_view& graph, const int* sides) {
  return std::count(sides, sides + graph.n, side::first) == graph.n ||
         std::count(sides, sides + graph.n, side::second) == graph.n;
}

void cut_in_the_middle(const graph_view& graph, int* sides) {
  std::fill(std::fill_n(sides, graph.n / 2, side::first), sides + graph.n, side::second);
}

/// A largest matching among the edges from the first part to the second.
class cut_matching {
 public:
  cut_matching(const graph_view& graph, const int* sides)
      : graph_(graph), sides_(sides), mate_(graph.n, -1), reached_from_(graph.n, -1) {
    for (int vertex = 0; vertex < graph.n; ++vertex) {
      if (sides[vertex] == side::first) search_from(vertex);
    }
  }

  /// The smallest cover has one end of every matched edge: that in the second part if a path from
  /// an unmatched vertex of the first reaches it, else the other (König's theorem).
  bool covers(int vertex) const {
    if (mate_[vertex] < 0) return false;
    return sides_[vertex] == side::second ? is_reached(vertex) : !is_reached(mate_[vertex]);
  }

 private:
  bool is_reached(int vertex) const { return reached_from_[vertex] >= 0; }

  /// Looks for an alternating path to an unmatched vertex. What a search reaches in vain stays
  /// marked: no later path leads through it.
  void search_from(int start) {
    queue_.clear();
    queue_.push_back(start);
    for (std::size_t next = 0; next < queue_.size(); ++next) {
      const int vertex = queue_[next];
      for (const int other : graph_.neighbours(vertex)) {
        if (sides_[other] != side::second || is_reached(other)) continue;
        reached_from_[other] = vertex;
        if (mate_[other] < 0) return augment(other);
        queue_.push_back(mate_[other]);
      }
    }
  }

  void augment(int end) {
    for (int other = end; other >= 0;) {
      const int vertex = mate_[other] = reached_from_[other];
      other = std::exchange(mate_[vertex], other);
    }
    // The vertices that this search reached are the mates of those in its queue.
    for (const int vertex : queue_) reached_from_[mate_[vertex]] = -1;
  }

  const graph_view& graph_;
  const int* sides_;
  array<int> mate_, reached_from_, queue_;
};

/// The vertices at most so many steps from the separator. Behind them stand two that take the place
/// of the rest of either part.
class separator_band {
 public:
  separator_band(const graph_view& graph, int steps, const int* sides)
      : graph_(graph), number_(graph.n, -1) {
    int rest[] = {0, 0};
    for (int vertex = 0; vertex < graph.n; ++vertex) {
      if (sides[vertex] == side::separator) {
        reach(vertex);
      } else {
        rest[sides[vertex]] += graph.weight[vertex];
      }
    }
    for (std::size_t next = 0; steps > 0; --steps) {
      for (const std::size_t end = members_.size(); next < end; ++next) {
        for (const int neighbour : graph.neighbours(members_[next])) reach(neighbour);
      }
    }
    for (const int vertex : members_) {
      if (sides[vertex] != side::separator) rest[sides[vertex]] -= graph.weight[vertex];
    }
    write_lists(sides);
    for (const int weight : rest) lists_.weight.push_back(weight);
  }

  std::span<const int> members() const { return members_; }
  graph_view view() const { return lists_.view(); }

 private:
  void reach(int vertex) {
    if (number_[vertex] >= 0) return;
    number_[vertex] = static_cast<int>(members_.size());
    members_.push_back(vertex);
  }

  void write_lists(const int* sides) {
    array<int> next_to_rest[2];
    for (const int vertex : members_) {
      bool touches[] = {false, false};
      for (const int neighbour : graph_.neighbours(vertex)) {
        if (number_[neighbour] >= 0) {
          lists_.adjncy.push_back(number_[neighbour]);
        } else {
          touches[sides[neighbour]] = true;
        }
      }
      for (const int part : {side::first, side::second}) {
        if (!touches[part]) continue;
        lists_.adjncy.push_back(static_cast<int>(members_.size()) + part);
        next_to_rest[part].push_back(number_[vertex]);
      }
      lists_.end_list();
      lists_.weight.push_back(graph_.weight[vertex]);
    }
    for (const array<int>& list : next_to_rest) {
      for (const int member : list) lists_.adjncy.push_back(member);
      lists_.end_list();
    }
  }

  const graph_view& graph_;
  array<int> number_, members_;
  graph_lists lists_;
};

/// Makes a valid separator smaller where vertices near it can take its place.
void refine_separator(const graph_view& graph, float imbalance, int* sides) {
  const separator_band band(graph, 4, sides);
  const graph_view lists = band.view();
  array<int> band_sides(lists.n), may_move_anywhere(lists.n, -1);
  int* const rest = std::ranges::transform(band.members(), band_sides.data(), [&](int vertex) {
                      return sides[vertex];
                    }).out;
  rest[0] = side::first;
  rest[1] = side::second;

  const private_random repeatable;
  const int status = throwing_refusals([&] {
    return METIS_NodeRefine(lists.n, writable(lists.xadj), writable(lists.weight),
                            writable(lists.adjncy), band_sides.data(), may_move_anywhere.data(),
                            imbalance);
  });
  if (status != METIS_OK) return;
  // A light rest may have gone into the separator.
  if (rest[0] != side::first || rest[1] != side::second) return;
  for (int k = 0; k < lists.n - 2; ++k) sides[band.members()[k]] = band_sides[k];
}

/// False if the graph had better be cut without groups. In a mesh the separator takes a fifteenth
/// of the largest groups at most. In a hypercube it takes a fifth, and as each of its vertices
/// brought its group along, the factorization took half as many operations again.
bool cut_between_groups(const graph_view& graph, std::span<const vertex_groups> levels,
                        const bisection_options& options, int* sides) {
  if (levels.empty()) {
    find_vertex_separator(graph, options, sides);
    return std::count(sides, sides + graph.n, side::separator) <= graph.n / 12;
  }
  const vertex_groups& groups = levels.front();
  const graph_lists between_groups = contracted(graph, groups);
  array<int> side_of_group(groups.count());
  if (!cut_between_groups(between_groups.view(), levels.subspan(1), options,
                          side_of_group.data())) {
    return false;
  }
  for (int vertex = 0; vertex < graph.n; ++vertex) {
    sides[vertex] = side_of_group[groups.group_of(vertex)];
  }
  refine_separator(graph, options.imbalance, sides);
  return !one_part_has_all(graph, sides);
}

}  // namespace

void find_vertex_separator(const graph_view& graph, const bisection_options& options, int* sides) {
  if (has_structure(graph)) {
    std::array settings = metis_options(options);
    settings[METIS_OPTION_IPTYPE] = options.grows_separator ? METIS_IPTYPE_NODE : METIS_IPTYPE_EDGE;
    settings[METIS_OPTION_RTYPE] =
        options.refines_both_sides ? METIS_RTYPE_SEP2SIDED : METIS_RTYPE_SEP1SIDED;
    settings[METIS_OPTION_NSEPS] = options.tries;
    // METIS counts the separator into the weight that it halves, and does best with twice the room.
    settings[METIS_OPTION_UFACTOR] = 2 * excess_of(options.imbalance);

    const private_random repeatable;
    int n = graph.n, separator_weight;
    const int status = throwing_refusals([&] {
      return METIS_ComputeVertexSeparator(&n, writable(graph.xadj), writable(graph.adjncy),
                                          writable(graph.weight), settings.data(),
                                          &separator_weight, sides);
    });
    if (status == METIS_OK && !one_part_has_all(graph, sides)) return;
  }
  cut_in_the_middle(graph, sides);
  cover_cut_edges(graph, sides);
}

void find_vertex_separator(const graph_view& graph, std::span<const vertex_groups> levels,
                           const bisection_options& options, int* sides) {
  if (!cut_between_groups(graph, levels, options, sides)) {
    find_vertex_separator(graph, options, sides);
  }
}

void find_edge_cut(const graph_view& graph, float first_share, const bisection_options& options,
                   int* sides) {
  if (has_structure(graph)) {
    std::array settings = metis_options(options);
    settings[METIS_OPTION_NCUTS] = options.tries;
    settings[METIS_OPTION_UFACTOR] = excess_of(options.imbalance);
    ::real_t shares[] = {first_share, 1 - first_share};

    // This call replaces the process's signal handlers while it runs, and two at once would fail
    // to put them back.
    static constinit std::mutex one_at_a_time;
    const std::lock_guard lock(one_at_a_time);
    const private_random repeatable;
    int n = graph.n, constraints = 1, parts = 2, cut;
    const int status = METIS_PartGraphRecursive(
        &n, &constraints, writable(graph.xadj), writable(graph.adjncy), writable(graph.weight),
        nullptr, nullptr, &parts, shares, nullptr, settings.data(), &cut, sides);
    if (status == METIS_ERROR_MEMORY) throw std::bad_alloc();
    if (status == METIS_OK && !one_part_has_all(graph, sides)) return;
  }
  cut_in_the_middle(graph, sides);
}

void cover_cut_edges(const graph_view& graph, int* sides) {
  const cut_matching matching(graph, sides);
  for (int vertex = 0; vertex < graph.n; ++vertex) {
    if (matching.covers(vertex)) sides[vertex] = side::separator;
  }
}

}  // namespace zeb::direct_solver
