#include "core/direct_solver/ordering/dissection.hpp"

#include <camd.h>

#include <algorithm>
#include <array>
#include <condition_variable>
#include <cstdlib>
#include <mutex>

#include "core/parallel.hpp"
#include "zeb_core/direct_solver/ordering.hpp"

namespace zeb::direct_solver {
namespace {

/// The vertices of a lower side come first; without sides there is one. Returns about how many
/// entries the factor has below its diagonal.
double find_minimum_degree_order(const graph_view& graph, int* sides, int* order) {
  double report[CAMD_INFO];
  if (camd_order(graph.n, graph.xadj, graph.adjncy, order, nullptr, report, sides) < CAMD_OK) {
    throw std::bad_alloc();
  }
  return report[CAMD_LNZ];
}

/// Larger parts are cut between groups of vertices first. For smaller ones there are threads
/// enough, and half this size gave irregular graphs a factor that is larger by a percent.
constexpr int largest_without_groups = 100'000;

/// Whether half of the edges join distant numbers, as in a mesh with its vertices in random order.
/// Its squares are ragged, and making them only to find that out took a quarter of the ordering.
bool is_scattered(const graph_view& graph) {
  int distant = 0;
  for (int vertex = 0; vertex < graph.n; ++vertex) {
    for (const int neighbour : graph.neighbours(vertex)) {
      distant += std::abs(neighbour - vertex) > graph.n / 8;
    }
  }
  return distant >= graph.entries() / 2;
}

/// Connected squares of up to 4 vertices, and blocks of up to 4 squares, that all parts of a graph
/// share. With groups of their own, which fit together badly behind a slanting border, they made
/// the factorization take a tenth more operations.
class shared_groups {
 public:
  shared_groups() = default;

  /// Sorts the vertices so that each group stands together. It then does so in every part. Stays
  /// empty where groups do not help.
  shared_groups(const graph_view& graph, array<int>& vertices) {
    if (is_scattered(graph)) return;
    const vertex_groups squares = compact_groups(graph);
    const graph_lists between_squares = contracted(graph, squares);
    // The squares of a mesh form another one, with a quarter of its edges: 0.25 to 0.28 of them. On
    // random geometric graphs (0.17) and beside random holes (0.33), cuts between groups led to 7
    // to 17% more operations.
    const double share = between_squares.view().entries() / static_cast<double>(graph.entries());
    if (share < 0.2 || share > 0.3) return;

    const vertex_groups blocks = compact_groups(between_squares.view());
    square_of_ = array<int>(graph.n, -1);
    block_of_ = array<int>(graph.n);
    array<int> sorted;
    sorted.reserve(graph.n);
    for (const int vertex : vertices) {
      if (square_of_[vertex] >= 0) continue;
      const int block = blocks.group_of(squares.group_of(vertex));
      for (const int square : blocks[block]) {
        for (const int member : squares[square]) {
          square_of_[member] = square;
          block_of_[member] = block;
          sorted.push_back(member);
        }
      }
    }
    vertices = std::move(sorted);
  }

  bool empty() const { return square_of_.empty(); }

  /// What a part has of the squares, and of the blocks of these.
  std::array<vertex_groups, 2> within(std::span<const int> part) const {
    const int count = static_cast<int>(part.size());
    std::array levels = {vertex_groups(count), vertex_groups(count)};
    auto& [squares, blocks] = levels;
    const auto ends_at = [&](int k, const array<int>& group_of) {
      return k + 1 == count || group_of[part[k + 1]] != group_of[part[k]];
    };
    for (int k = 0; k < count; ++k) {
      squares.add(k);
      if (!ends_at(k, square_of_)) continue;
      blocks.add(squares.count());
      squares.end_group();
      if (ends_at(k, block_of_)) blocks.end_group();
    }
    return levels;
  }

 private:
  array<int> square_of_, block_of_;
};

/// One thread's work on parts of a graph. Each part is copied out with numbers of its own.
class part_worker {
 public:
  /// The groups may be missing if no part needs them.
  explicit part_worker(const graph_view& graph, const shared_groups* groups = nullptr)
      : graph_(graph), groups_(groups), number_(graph.n, -1) {}

  /// Sorts the vertices by their sides, and returns the sizes of the two parts.
  std::pair<int, int> bisect(std::span<int> vertices, const bisection_options& options) {
    copy_out(vertices, false);
    sides_.resize(vertices.size());
    if (std::ssize(vertices) > largest_without_groups && !groups_->empty()) {
      find_vertex_separator(part_.view(), groups_->within(vertices), options, sides_.data());
    } else {
      find_vertex_separator(part_.view(), options, sides_.data());
    }

    const int first = static_cast<int>(std::ranges::count(sides_, side::first));
    const int second = static_cast<int>(std::ranges::count(sides_, side::second));
    int next[] = {0, first, first + second};
    for (int k = 0; k < std::ssize(vertices); ++k) vertices[next[sides_[k]]++] = original_[k];
    return {first, second};
  }

  /// The separators around a part count for the degrees, but are bound to come after it. Without
  /// them the vertices at its border would look like the best ones to start with.
  double order_by_minimum_degree(std::span<int> vertices) {
    const int count = static_cast<int>(vertices.size());
    copy_out(vertices, true);
    if (part_.adjncy.empty()) return 0;

    const graph_view part = part_.view();
    sides_.resize(part.n);
    for (int k = 0; k < part.n; ++k) sides_[k] = k < count ? 0 : 1;
    order_.resize(part.n);
    // The transpose is added, so the border needs no lists.
    const double factor_entries = find_minimum_degree_order(part, sides_.data(), order_.data());
    auto out = vertices.begin();
    for (const int k : order_) {
      if (k < count) *out++ = original_[k];
    }
    return factor_entries;
  }

 private:
  int give_number(int vertex) {
    number_[vertex] = static_cast<int>(original_.size());
    original_.push_back(vertex);
    return number_[vertex];
  }

  /// With the border, the neighbours outside follow as vertices with empty lists.
  void copy_out(std::span<const int> vertices, bool with_border) {
    make_room_for(vertices);
    for (const int vertex : vertices) give_number(vertex);
    for (const int vertex : vertices) {
      for (const int neighbour : graph_.neighbours(vertex)) {
        if (number_[neighbour] >= 0) {
          part_.adjncy.push_back(number_[neighbour]);
        } else if (with_border) {
          part_.adjncy.push_back(give_number(neighbour));
        }
      }
      part_.end_list();
      part_.weight.push_back(graph_.weight[vertex]);
    }
    while (part_.xadj.size() <= original_.size()) part_.end_list();
    for (const int vertex : original_) number_[vertex] = -1;
  }

  void make_room_for(std::span<const int> vertices) {
    std::size_t entries = 0;
    for (const int vertex : vertices) entries += graph_.degree(vertex);
    for (array<int>* const list : {&original_, &part_.weight, &part_.xadj, &part_.adjncy}) {
      list->clear();
      list->reserve(list == &part_.adjncy ? entries : vertices.size() + 1);
    }
    part_.end_list();
  }

  const graph_view graph_;
  const shared_groups* const groups_;
  array<int> number_;    ///< Of each vertex in the part that is being copied, else -1.
  array<int> original_;  ///< The vertex that has each number.
  graph_lists part_;
  array<int> sides_, order_;
};

/// The nodes that wait for a thread, the largest first. A thread waits here only while another one
/// is at work on a node, so the threads need not run at the same time.
class open_nodes {
 public:
  void add(dissection_node& node) {
    const std::lock_guard lock(mutex_);
    heap_.push_back(&node);
    std::ranges::push_heap(heap_, {}, size_of);
    changed_.notify_one();
  }

  /// Null when all work is done. Whoever gets a node calls `finish` after it.
  dissection_node* take() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return !heap_.empty() || at_work_ == 0; });
    if (heap_.empty()) return nullptr;
    std::ranges::pop_heap(heap_, {}, size_of);
    dissection_node* const node = heap_.back();
    heap_.pop_back();
    ++at_work_;
    return node;
  }

  void finish() {
    const std::lock_guard lock(mutex_);
    if (--at_work_ == 0) changed_.notify_all();
  }

 private:
  static int size_of(const dissection_node* node) { return node->positions.count; }

  std::mutex mutex_;
  std::condition_variable changed_;
  array<dissection_node*> heap_;
  int at_work_ = 0;
};

class dissection_team {
 public:
  dissection_team(const graph_view& graph, const bisection_options& options, dissection& tree)
      : graph_(graph), options_(options), tree_(tree) {}

  void run() {
    if (std::ranges::any_of(tree_.roots, is_large)) groups_ = shared_groups(graph_, tree_.vertex);
    for (dissection_node& root : tree_.roots) open_.add(root);
    const int threads = std::min(zeb_serv_get_max_threads(), graph_.n / largest_private_part);
    if (threads > 1) {
      core::run_sections(threads, [&](int, int) { work(); });
    } else {
      work();
    }
    relay_.pass_on();
  }

 private:
  /// Up to this size a part stays with the thread that cut it off, and in its cache.
  static constexpr int largest_private_part = 500;

  static bool is_large(const dissection_node& root) {
    return root.positions.count > largest_without_groups;
  }

  void work() {
    owned<part_worker> worker;
    while (dissection_node* const node = open_.take()) {
      relay_.guard([&] {
        if (!worker) worker = make_owned<part_worker>(graph_, &groups_);
        order(*node, *worker);
      });
      open_.finish();
    }
  }

  void order(dissection_node& node, part_worker& worker) {
    const share positions = node.positions;
    const std::span<int> vertices(tree_.vertex.data() + positions.first, positions.count);
    if (positions.count <= largest_leaf && !node.must_be_cut) {
      worker.order_by_minimum_degree(vertices);
      return;
    }
    const auto [first, second] = worker.bisect(vertices, options_);
    node.first = make_owned<dissection_node>(dissection_node{{positions.first, first}});
    node.second = make_owned<dissection_node>(dissection_node{{positions.first + first, second}});
    for (dissection_node* const part : {node.first.get(), node.second.get()}) {
      if (part->positions.count > largest_private_part) {
        open_.add(*part);
      } else {
        order(*part, worker);
      }
    }
  }

  const graph_view& graph_;
  const bisection_options& options_;
  dissection& tree_;
  shared_groups groups_;
  open_nodes open_;
  refusal_relay relay_;
};

}  // namespace

void dissect(const graph_view& graph, const bisection_options& options, dissection& tree) {
  dissection_team(graph, options, tree).run();
}

double order_by_minimum_degree(const graph_view& graph, std::span<int> vertices) {
  if (graph.entries() == 0) return 0;
  if (std::ssize(vertices) == graph.n) {
    return find_minimum_degree_order(graph, nullptr, vertices.data());
  }
  return part_worker(graph).order_by_minimum_degree(vertices);
}

}  // namespace zeb::direct_solver
