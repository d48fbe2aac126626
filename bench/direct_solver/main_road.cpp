/// The factorization and the solves on the routes taken by default, without refinement, against
/// other solvers.

#include "bench/direct_solver/other_solvers.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::bench {
namespace {

constexpr int many_columns = 64;

/// The most that the tree allows one column to gain: all entries over the sum of each level's
/// heaviest node.
double cap_of(const direct_solver::factor_structure& structure) {
  const direct_solver::factor_layout layout = structure.layout();
  // Supernodes count from 1. A node's entries are the difference of two starts, so the call for
  // node.last + 1 reads super_start[node.last].
  const auto start_of = [&](int supernode) {
    return layout.l_start_of(layout.super_start[supernode - 1]);
  };
  double path = 0;
  for (int level = 0; level < direct_solver::tree_levels_of(structure.parts); ++level) {
    direct_solver::offset heaviest = 0;
    // A node of this level spans 1 << level leaves, so the step visits each node once: with 4
    // parts, level 0 takes leaves 0 to 3 and level 1 takes 0 and 2.
    for (int leaf = 0; leaf < structure.parts; leaf += 1 << level) {
      const direct_solver::supernode_range node =
          direct_solver::tree_node(structure.ddist.data(), structure.parts, leaf, level);
      heaviest = std::max(heaviest, start_of(node.last + 1) - start_of(node.first));
    }
    path += heaviest;
  }
  // With 2 parts, leaves of 30 and 20 entries and a root of 50 give 100 / (30 + 50) = 1.25.
  return structure.l_size() / path;
}

template <class T>
class main_road {
 public:
  // The heap is sized from the analysed structure and the columns of b, so both come before it.
  // Each peer is timed and destroyed before the next is made; only its seconds and error are kept
  // for the rows.
  main_road(int dimensions, int type) : problem_(dimensions, type) {
    problem_.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);
    problem_.set_columns(is_complex<T> ? 1 : many_columns);
    const warm_heap heap(problem_);
    for (const peer_maker<T>& maker : peers_for<T>(type)) {
      const auto other = maker.make(system_for(maker.name, problem_, dimensions));
      time_peer(maker.name, *other, best_threads_in(dimensions));
    }
  }

  void measure_factorization() {
    measure({.problem = problem_.name + ", factorization",
             .layer = problem_.phase(ZEB_KIV_FACTORIZE),
             .peers = factorizing_,
             .remark = [&](double seconds) {
               // For example, 5e11 operations in 2 seconds give 250.
               return formatted("%.0f G operations/s",
                                1e-9 * problem_.solver.report().operations / seconds);
             }});
  }

  // This has to run before measure_one_column, which cuts b and x down to one column.
  void measure_many_columns() {
    problem_.run(ZEB_KIV_SOLVE);
    measure({.problem = formatted("%s, %d columns", problem_.name.c_str(), many_columns),
             .layer = problem_.phase(ZEB_KIV_SOLVE),
             .peers = solving_many_,
             .error = [&] { return problem_.error(); }});
  }

  void measure_one_column() {
    problem_.set_columns(1);
    const action solve = problem_.phase(ZEB_KIV_SOLVE);
    measure(
        {.problem = problem_.name + ", 1 column",
         .layer = solve,
         .peers = solving_,
         .error = [&] { return problem_.error(); },
         .remark = [&](double) { return formatted("cap %.1f", cap_of(problem_.solver.state())); }});
    measure({.problem = problem_.name + ", 1 column, one thread each",
             .layer = on_one_thread(solve),
             .has_serial = false,
             .peers = solving_on_one_});
  }

 private:
  void time_peer(const std::string& name, peer_solver_of<T>& other, int threads) {
    const action factorize = [&] { other.factorize(); };
    // The timed run also leaves the factor that the solves below need.
    factorizing_.push_back(timed_before(name, seconds_on(threads, factorize)));
    if (name == "CHOLMOD" && threads > 1) {
      factorizing_.push_back(timed_before(name + " on one thread", seconds_on(1, factorize)));
    }

    const auto solve = [&](int columns) -> action {
      // The count is copied because the action outlives this call; the peer and the problem are
      // only referred to.
      return [&, columns] { other.solve(problem_.b.data(), problem_.x.data(), columns); };
    };
    const double on_one = seconds_on(1, solve(1));
    // A peer is shown at the better of its two thread counts. With one thread allowed, the first
    // timing serves for both.
    const double best = threads > 1 ? std::min(on_one, seconds_on(threads, solve(1))) : on_one;
    solving_on_one_.push_back(timed_before(name, on_one));
    // The error is taken now, while x still holds this peer's solution; the next solve overwrites
    // it.
    solving_.push_back(timed_before(name, best, problem_.error()));
    // Complex problems have a single column, so there is nothing more to time and solving_many_
    // stays empty.
    if (problem_.b.columns() == 1) return;
    solving_many_.push_back(timed_before(name, seconds_on(threads, solve(many_columns))));
  }

  solver_problem<T> problem_;
  std::vector<peer> factorizing_, solving_, solving_on_one_, solving_many_;
};

template <int dimensions, int type>
void rows() {
  constexpr bool is_real = !direct_solver::is_complex_type(type);
  main_road<std::conditional_t<is_real, double, zeb_complex_double>> road(dimensions, type);
  road.measure_factorization();
  // For complex types the constructor has set up only one column, so this row would have no
  // matching peers.
  if (is_real) road.measure_many_columns();
  road.measure_one_column();
}

const family families[] = {
    {"direct_solver/main/2d/cholesky", rows<2, 2>}, {"direct_solver/main/2d/ldl", rows<2, -2>},
    {"direct_solver/main/2d/lu", rows<2, 11>},      {"direct_solver/main/3d/cholesky", rows<3, 2>},
    {"direct_solver/main/3d/ldl", rows<3, -2>},     {"direct_solver/main/3d/lu", rows<3, 11>},
    {"direct_solver/main/complex/ldl", rows<3, 6>}, {"direct_solver/main/complex/lu", rows<3, 13>}};

}  // namespace
}  // namespace zeb::bench
