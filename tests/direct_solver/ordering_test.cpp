/*
 * Runs the nested dissection ordering on many graphs and judges it by its permutations, its tree
 * of position ranges, the fill that follows and its conduct when memory is refused. An ordering
 * object makes one call in its constructor and keeps the results, which check_tree and the
 * recursive check_node then walk. The gk_malloc defined here counts down a budget shared by the
 * whole process, so a test that lowers it has to restore it. The dissection_step tests call inner
 * routines directly, on records that step_records sets up and frees.
 */
#include "zeb_core/direct_solver/ordering.hpp"

#include <atomic>
#include <bit>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <numeric>
#include <thread>

#include "tests/direct_solver/graphs.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"

extern "C" void gk_randinit(std::uint64_t seed);
extern "C" std::uint32_t gk_randint32();
extern "C" void gk_errexit(int signal, const char* format, ...);

namespace {
// Requests still to be granted, atomic because orderings may run on several threads. From 2, two
// requests succeed, the third brings it to -1 and is refused, and so are those after it.
std::atomic<int> metis_requests_left = INT_MAX;
}

/// METIS obtains its memory here, and ends like this when there is none.
ZEB_API void* gk_malloc(std::size_t bytes, const char* purpose) {
  // The refusal has to leave through gk_errexit: if that returned, the next line would grant the
  // request after all.
  if (--metis_requests_left < 0) gk_errexit(SIGABRT, "no memory for %s", purpose);
  return ZEB_CORES_OWN(gk_malloc)(bytes, purpose);
}

namespace zeb::test {
namespace {

using options = std::array<int, ZEB_KIV_ORDERING_OPTION_COUNT>;
constexpr options defaults = {0, 9, 9, 9, 9, 9, 9, 9};

// The leading 1 makes the other entries count. The flags are entry 5 and the pruning factor entry
// 6; entry 4 is where the test of the printed times puts its flag.
constexpr options with(int flags, int pruning = -1) { return {1, 3, 1, 2, 0, flags, pruning, 1}; }

/// The results of one call.
struct ordering {
  // A vertex or position left unwritten shows as -7. The tree needs four ints for each part once
  // the count is rounded up to a power of two: 5 wanted parts make 8, thus 16 records of two ints.
  // Counts below 1 are taken as 1.
  explicit ordering(const graph& g, int wanted = 4, const options& settings = defaults,
                    int base = 0)
      : perm(g.n(), -7),
        iperm(g.n(), -7),
        tree(4 * std::bit_ceil<unsigned>(std::max(wanted, 1)), 99),
        parts(wanted) {
    // The routine works on a second copy through writable pointers, and the comparison at the end
    // demands that copy back unchanged, after a failed call as well.
    const graph given = {plus(g.xadj, base), plus(g.adjncy, base)};
    graph used = given;
    const int n = g.n(), spare = 1;
    zeb_kiv_metis_nodend_vortane_vyn(&n, used.xadj.data(), used.adjncy.data(), &base,
                                     settings.data(), perm.data(), iperm.data(), &spare,
                                     tree.data(), &parts, &error);
    EXPECT_TRUE(used == given);
  }

  std::pair<int, int> record(int index) const { return {tree[2 * index], tree[2 * index + 1]}; }

  std::vector<int> perm, iperm, tree;
  int parts, error = 0;
};

std::size_t fill_of(const graph& g, const std::vector<int>& iperm) {
  std::size_t entries = 0;
  for (const std::set<int>& rows : factor_columns(g, iperm)) entries += rows.size();
  return entries;
}

/// Checks that the records below a node tile the positions from `first` on, with no edge between
/// two parts, and returns where they end.
int check_node(const graph& g, const ordering& result, int first, int slot, int parts, int base) {
  // Leaves are records 0 to parts - 1, then comes a marker, then the separators in preorder. With
  // 4 parts the top call has base 4 and reads record 5, its left half has base 5 and reads 6, its
  // right half has base 4 + 2 and reads 7.
  const auto [low, high] = result.record(parts == 1 ? slot : base + 1);
  if (parts == 1) {
    if (low > high) return first;
    EXPECT_EQ(low, first);
    return high + 1;
  }
  const int middle = check_node(g, result, first, slot, parts / 2, base + 1);
  const int end = check_node(g, result, middle, slot + parts / 2, parts / 2, base + parts / 2);
  // Looking from the left half is enough, since an edge is listed at both ends. The range from
  // middle to end includes the separators inside the right half, which must not touch the left
  // half either.
  for (int position = first; position < middle; ++position) {
    for (const int other : g[result.perm[position]]) {
      EXPECT_FALSE(result.iperm[other] >= middle && result.iperm[other] < end);
    }
  }
  // The second condition catches records such as (-1, -1), which the first would take for one
  // position.
  if (low > high || low < 0) return end;
  EXPECT_EQ(low, end);
  return high + 1;
}

void check_tree(const graph& g, const ordering& result) {
  ASSERT_EQ(result.error, 0);
  // Must precede the walk and stop on failure, because check_node uses the entries of perm and
  // iperm as indices.
  ASSERT_EQ(inverse_of(result.perm), result.iperm);
  EXPECT_EQ(check_node(g, result, 0, 0, result.parts, result.parts), g.n());
  EXPECT_EQ(result.record(result.parts), std::pair(-1, -1));
}

graph grid_graph(const grid& shape) { return graph_of(grid_matrix(shape)); }
graph clique(int n) {
  return graph_where(n, [](int, int) { return true; });
}
graph without_edges(int n) {
  return graph_where(n, [](int, int) { return false; });
}

/// A grid of 20 columns whose vertex 7 is everybody's neighbour.
graph grid_with_hub(int n) {
  // The test of j % 20 keeps the rows apart: 19 ends one row and 20 begins the next, so they are
  // not joined.
  return graph_where(
      n, [](int i, int j) { return i == 7 || j == i + 20 || (j == i + 1 && j % 20 != 0); });
}

/// Paths of 450, 300 and 3 vertices and single vertices, mixed.
graph scattered_paths() {
  // Consecutive places are joined, except where the later one is 450, a multiple of 3 from 750 on,
  // or at least 900. This leaves places 0 to 449, 450 to 749, fifty triples such as 750 to 752,
  // and 100 single vertices.
  const std::vector<int> place = shuffled_indices(1000, 3);
  return graph_where(1000, [&](int i, int j) {
    return place[j] == place[i] + 1 && place[j] != 450 && place[j] < 900 &&
           (place[j] < 750 || place[j] % 3 != 0);
  });
}

TEST(ordering, tree_tiles_the_positions_with_true_separators) {
  const std::vector<graph> graphs = {
      without_edges(0),     without_edges(1),
      without_edges(700),   clique(2),
      clique(10),           clique(260),
      grid_graph({9, 9}),   grid_graph({50, 45}),
      grid_graph({900}),    scattered_paths(),
      grid_with_hub(600),   grid_graph({.nx = 30, .ny = 30, .unknowns = 3}),
      grid_graph({60, 60}), grid_graph({.nx = 13, .ny = 13, .nz = 13, .with_corners = true})};
  for (const graph& g : graphs) {
    for (const int parts : {-3, 1, 2, 3, 4, 5, 16}) {
      for (const options& settings : {defaults, with(0), options{1, 1, 2, 1, 0, 1, 0, 3}}) {
        SCOPED_TRACE(describe(g.n(), "vertices", parts, "parts", settings[1], settings[5]));
        const ordering result(g, parts, settings);
        EXPECT_EQ(result.parts, std::bit_ceil<unsigned>(std::max(parts, 1)));
        check_tree(g, result);
      }
    }
  }
}

TEST(ordering, small_part_stands_in_place_of_its_separator) {
  // Records 6 and 7 are the lower separators of four parts, records 0 and 1 the leaves of two.
  // Where a part is too small to be cut again, its range moves up into the separator's record and
  // its leaves become the empty range (1, 0).
  const ordering two(grid_graph({9, 9}), 2), four(grid_graph({9, 9}), 4);
  EXPECT_EQ(four.record(6), two.record(0));
  EXPECT_EQ(four.record(7), two.record(1));
  EXPECT_EQ(four.record(5), two.record(3));
  for (int leaf = 0; leaf < 4; ++leaf) EXPECT_EQ(four.record(leaf), std::pair(1, 0));
}

TEST(ordering, clique_that_compresses_to_one_vertex_keeps_its_leaves_empty) {
  const ordering result(clique(10));
  for (int leaf = 0; leaf < 4; ++leaf) EXPECT_EQ(result.record(leaf), std::pair(0, -1));
}

TEST(ordering, fill_is_that_of_a_good_dissection) {
  // The natural order of this grid has 216,000 entries, and a path needs no more than twice its
  // own.
  const graph plane = grid_graph({60, 60}), path = grid_graph({3000});
  EXPECT_LT(fill_of(plane, ordering(plane).iperm), 60'000);
  EXPECT_LT(fill_of(path, ordering(path).iperm), 6'000);
}

TEST(ordering, alike_vertices_stay_together) {
  const ordering result(grid_graph({.nx = 25, .ny = 25, .unknowns = 3}));
  for (int vertex = 0; vertex < 25 * 25 * 3; ++vertex) {
    ASSERT_EQ(result.iperm[vertex], result.iperm[vertex - vertex % 3] + vertex % 3);
  }
}

TEST(ordering, pruned_vertices_end_the_top_separator) {
  const graph star = graph_where(500, [](int i, int) { return i == 7; });
  for (const graph& g : {grid_with_hub(600), star}) {
    const ordering result(g, 4, with(1, 200));
    check_tree(g, result);
    EXPECT_EQ(result.perm.back(), 7);
    // With a single part the marker record carries the news of pruning: (-1, n - 1) in place of
    // (-1, -1). That is why check_tree is not used on this result.
    EXPECT_EQ(ordering(g, 1, with(1, 200)).record(1), std::pair(-1, g.n() - 1));
  }
  check_tree(grid_graph({30, 30}), ordering(grid_graph({30, 30}), 4, with(1, 200)));
  for (const int n : {1, 5}) {
    const ordering all_pruned(without_edges(n), 4, with(1, 200));
    EXPECT_EQ(inverse_of(all_pruned.perm), all_pruned.iperm);
  }
}

TEST(ordering, components_take_positions_of_their_own) {
  const graph g = scattered_paths();
  const ordering result(g, 2, with(ZEB_KIV_ORDERING_COMPONENTS));
  ASSERT_EQ(inverse_of(result.perm), result.iperm);
  EXPECT_EQ(result.tree, (std::vector{0, 999, 999, 998, -1, -1, -1, -1}));
  // The bound is twice the 848 edges: 449 and 299 in the long paths and two in each of the fifty
  // triples.
  EXPECT_LT(fill_of(g, result.iperm), g.adjncy.size());

  const std::vector<int> vertex_at = inverse_of(shuffled_indices(1000, 3));
  std::set<int> positions;
  for (int place = 0; place < 450; ++place) positions.insert(result.iperm[vertex_at[place]]);
  // The 450 positions are distinct, so a span of 449 leaves no room for a vertex of another
  // component.
  EXPECT_EQ(*positions.rbegin() - *positions.begin(), 449);
}

TEST(ordering, one_based_results_are_one_higher) {
  const graph g = grid_graph({30, 30});
  const ordering zero(g), one(g, 4, defaults, 1);
  EXPECT_EQ(one.perm, plus(zero.perm, 1));
  EXPECT_EQ(one.iperm, plus(zero.iperm, 1));
  EXPECT_EQ(one.tree, plus(zero.tree, 1));
}

TEST(ordering, is_the_same_on_all_thread_counts_and_beside_another_ordering) {
  const graph g = grid_graph({24, 24, 16});
  const ordering expected(g);
  // Orders another graph over and over until its destructor requests the stop and joins, so that
  // state shared between calls could change the results below. The expected ordering is finished
  // before it starts.
  const std::jthread neighbour([](std::stop_token stop) {
    const graph other = grid_graph({40, 40});
    while (!stop.stop_requested()) ordering{other};
  });
  on_each_thread_count([&] { EXPECT_EQ(ordering(g).perm, expected.perm); });
}

/// The plane is first cut between groups of vertices.
TEST(ordering, large_graphs_get_true_and_short_separators_on_all_thread_counts) {
  constexpr int n = 110'000;
  graph edgeless{std::vector<int>(n + 1), {}}, star = edgeless;
  // Vertex 0 gets the first n - 1 entries and each other vertex one entry, which is 0.
  for (int i = 0; i < n; ++i) star.xadj[i + 1] = n - 1 + i;
  star.adjncy.assign(2 * (n - 1), 0);
  std::iota(star.adjncy.begin(), star.adjncy.begin() + n - 1, 1);
  graph tree;
  for (int i = 0; i < n; ++i) {
    // The parent is written (i + 1) / 2 - 1 because (i - 1) / 2 truncates to 0 at the root and
    // would join it to itself; this form gives -1 there, which is skipped.
    for (const int other : {(i + 1) / 2 - 1, 2 * i + 1, 2 * i + 2}) {
      if (other >= 0 && other < n) tree.adjncy.push_back(other);
    }
    tree.xadj.push_back(static_cast<int>(tree.adjncy.size()));
  }
  for (const graph& g : {edgeless, star, tree}) check_tree(g, ordering(g));

  const graph plane = grid_graph({370, 300});
  const ordering expected(plane);
  check_tree(plane, expected);
  const auto [first, last] = expected.record(5);
  EXPECT_LE(last - first + 1, 330);
  on_each_thread_count([&] { EXPECT_EQ(ordering(plane).perm, expected.perm); });
}

/// Between groups, the ends of its shortcuts are hard to separate.
TEST(ordering, a_large_ring_with_shortcuts_gets_a_short_separator) {
  constexpr int n = 200'000, reach = 3;
  std::vector<std::vector<int>> lists(n);
  const auto join = [&](int i, int j) {
    lists[i].push_back(j);
    lists[j].push_back(i);
  };
  for (int i = 0; i < n; ++i) {
    for (int step = 1; step <= reach; ++step) join(i, (i + step) % n);
  }
  std::uint32_t random = 1;
  const auto any_vertex = [&] { return (random = random * 1664525 + 1013904223) % n; };
  for (int k = 0; k < n / 100; ++k) {
    const int i = any_vertex(), j = any_vertex();
    if (std::ranges::find(lists[i], j) == lists[i].end() && i != j) join(i, j);
  }
  graph ring;
  for (const std::vector<int>& list : lists) {
    ring.adjncy.insert(ring.adjncy.end(), list.begin(), list.end());
    ring.xadj.push_back(static_cast<int>(ring.adjncy.size()));
  }
  const auto [first, last] = ordering(ring).record(5);
  // Two cuts through the ring take 2 * 3 vertices, and each shortcut between the halves needs one
  // of its ends. There are at most 2,000 shortcuts, so the bound rules out taking an end of nearly
  // each one.
  EXPECT_LE(last - first + 1, 1400);
}

TEST(ordering, leaves_the_applications_random_numbers_alone) {
  std::srand(5);
  // The first number after seed 5, drawn before the ordering. The comparison works only as long as
  // gk_randinit and gk_randint32 stand on srand and rand.
  const std::uint32_t expected = std::rand();
  gk_randinit(5);
  ordering{grid_graph({60, 60})};
  EXPECT_EQ(gk_randint32(), expected);
}

TEST(ordering, refused_memory_restores_the_graph_and_leaks_nothing) {
  const thread_override one_thread(1);
  const std::pair<graph, options> cases[] = {
      {grid_graph({.nx = 22, .ny = 22, .unknowns = 2}), defaults},
      {grid_with_hub(600), with(1, 200)},
      {scattered_paths(), with(ZEB_KIV_ORDERING_COMPONENTS)}};
  for (const auto& problem : cases) {
    refusing_each_request([&](const core_watch& watch) {
      const ordering result(problem.first, 4, problem.second, 1);
      EXPECT_EQ(result.error, watch.has_refused() ? ZEB_KIV_NO_MEMORY : 0);
    });
  }
}

TEST(ordering, reports_the_memory_that_metis_is_refused) {
  const thread_override one_thread(1);
  const graph g = grid_graph({60, 60});
  int refusals = 0;
  // The budget grows by one up to 8 and then by about an eighth, as in 8, 10, 12, 14, 16, 19. The
  // loop ends with the first call that leaves it at 0 or above, which means that nothing was
  // refused.
  for (int granted = 0;; granted += 1 + granted / 8) {
    metis_requests_left = granted;
    const int error = ordering(g).error;
    if (metis_requests_left >= 0) break;
    EXPECT_EQ(error, ZEB_KIV_NO_MEMORY);
    ++refusals;
  }
  metis_requests_left = INT_MAX;
  EXPECT_GT(refusals, 10);
  EXPECT_EQ(ordering(g).error, 0);
}

TEST(ordering, refusal_on_one_thread_ends_the_others) {
  const graph g = grid_graph({70, 70});
  const thread_override threads(4);
  for (int refused = 10; refused < 100; refused += 7) {
    const core_watch watch(refused);
    EXPECT_EQ(ordering(g).error, ZEB_KIV_NO_MEMORY);
  }
}

TEST(ordering, prints_its_times_on_request) {
  testing::internal::CaptureStdout();
  ordering{clique(3), 1, {1, 3, 1, 2, ZEB_KIV_ORDERING_TIMED, 1, -1, 1}};
  EXPECT_TRUE(testing::internal::GetCapturedStdout().starts_with("Ordering: 0."));
}

/// The records with which a caller of the recursive step sets out.
struct step_records {
  step_records(const graph& g, int optype) : control{.optype = optype} {
    zeb_kiv_metis_setupgraph(&record, optype, g.n(), 1, g.xadj.data(), g.adjncy.data(), nullptr,
                             nullptr, 0, &error);
    zeb_kiv_metis_allocateworkspace(&control, &record, 2, &error);
  }
  // Runs before the members are destroyed, so the workspace is released while control and record
  // still exist.
  ~step_records() { zeb_kiv_metis_freeworkspace(&control, &record); }

  zeb_kiv_metis_control control;
  direct_solver::scoped_graph record;
  int error = 0;
};

TEST(dissection_step, orders_by_edge_bisections) {
  const core_watch leaks;
  for (const graph& g : {grid_graph({60, 60}), clique(450), without_edges(450)}) {
    ordering result(g);
    // The constructor's call serves only to size the arrays. Clearing the tree makes the marker
    // (-1, -1) that check_tree expects, as well as any record the step does not write.
    std::ranges::fill(result.tree, -1);
    step_records step(g, direct_solver::by_edge_bisection);
    zeb_kiv_metis_mlevelnesteddissection_vortane(&step.control, &step.record, result.iperm.data(),
                                                 1.1f, g.n(), result.tree.data(), 0, 4, 1, 1, 4,
                                                 &result.error);
    EXPECT_EQ(step.record.label, nullptr);
    result.perm = inverse_of(result.iperm);
    ASSERT_EQ(std::ranges::count(result.perm, -1), 0);
    if (g.n() < 3600) continue;
    check_tree(g, result);
    EXPECT_LT(fill_of(g, result.iperm), 75'000);
  }
}

TEST(dissection_step, cover_is_the_smallest_of_all) {
  constexpr int n = 12;
  for (int seed = 0; seed < 60; ++seed) {
    random_numbers numbers(seed);
    const graph g = graph_where(n, [&](int, int) { return numbers() > 0.7; });
    step_records step(g, direct_solver::by_edge_bisection);
    const int targets[] = {n / 2, n / 2};
    zeb_kiv_metis_mleveledgebisection(&step.control, &step.record, targets, 1.1f, &step.error);
    std::vector<unsigned> cut_edges;
    for (int i = 0; i < n; ++i) {
      // Replaces the sides the bisection chose by even against odd, so that the cut edges are
      // known here.
      step.record.where[i] = i % 2;
      for (const int j : g[i]) {
        // An edge is a mask of its two ends: 2 and 5 give 4 + 32 = 36, and a set covers it when
        // they share a bit. Edges enter twice, once from each end, which does not alter the cover.
        if (i % 2 != j % 2) cut_edges.push_back(1u << i | 1u << j);
      }
    }
    const auto covers = [&](unsigned set) {
      return std::ranges::all_of(cut_edges, [&](unsigned edge) { return (edge & set) != 0; });
    };
    int smallest = n;
    for (unsigned set = 0; set < 1u << n; ++set) {
      if (covers(set)) smallest = std::min(smallest, std::popcount(set));
    }

    zeb_kiv_metis_constructmincoverseparator(&step.control, &step.record, 1.1f, &step.error);
    unsigned found = 0;
    for (int k = 0; k < step.record.nbnd; ++k) found |= 1u << step.record.bndind[k];
    EXPECT_TRUE(covers(found));
    EXPECT_EQ(step.record.nbnd, smallest);
  }
}

}  // namespace
}  // namespace zeb::test
