/// Phase 33 of the sparse direct solver, after a first solve and without refinement unless said.

#include "bench/direct_solver/problems.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::bench {
namespace {

using direct_solver::supernode_range;

/// The most that the tree allows one column to gain: all entries over the sum of each level's
/// heaviest node.
double cap_of(const direct_solver::factor_structure& structure) {
  const direct_solver::factor_layout layout = structure.layout();
  // Supernode numbers start at 1, hence the shift. The result is where the entries of the
  // supernode's first column begin in L.
  const auto start_of = [&](int supernode) {
    return layout.l_start_of(layout.super_start[supernode - 1]);
  };
  double path = 0;
  for (int level = 0; level < direct_solver::tree_levels_of(structure.parts); ++level) {
    direct_solver::offset heaviest = 0;
    for (int leaf = 0; leaf < structure.parts; leaf += 1 << level) {
      const supernode_range node =
          direct_solver::tree_node(structure.ddist.data(), structure.parts, leaf, level);
      // The nodes of one level can be worked on side by side, so only the heaviest counts towards
      // the path.
      heaviest = std::max(heaviest, start_of(node.last + 1) - start_of(node.first));
    }
    path += heaviest;
  }
  // If the heaviest nodes of three levels hold 10, 20 and 50 entries out of 200, the cap is 200 /
  // 80 = 2.5.
  return structure.l_size() / path;
}

// This returns seconds, and leaves OpenBLAS on one thread.
double on_one_thread(const action& work) {
  openblas_set_num_threads(1);
  return test::best_seconds(work, {}, 0.03, 1);
}

// One matrix with its factor, shared by the rows measured on it. Routes and refinement steps set
// for one row stay on the handle, so each method sets those that it depends on.
class factorized_problem {
 public:
  factorized_problem(int dimensions, int type)
      : name_(formatted("%d-D type %d", dimensions, type)),
        has_large_fronts_(dimensions == 3),
        a_(test::grid_matrix(solver_grid(dimensions, type), 1)),
        solver_(type, a_, {{ZEB_KIV_PIVOTING, 1}}) {
    solver_.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);
  }

  /// Threads gain nothing on small fronts, and CHOLMOD's own fight those of OpenBLAS.
  void invite_peers() {
    peers_ = peers_of(solver_, a_);
    openblas_set_num_threads(has_large_fronts_ && solver_.type != 2 ? zeb_serv_get_max_threads()
                                                                    : 1);
    // The peers factorize once, here, and measure_solve then only times their solves.
    for (const named_solver& other : peers_) other.solver->factorize();
    openblas_set_num_threads(1);
  }

  void measure_solve(const char* route_name, int route, int nrhs) {
    matrix<double> b = test::right_hand_sides<double>(a_.rows, nrhs), x = b;
    const auto first_column = [&](const matrix<double>& all) {
      return matrix<double>(a_.rows, 1).fill([&](int i, int) { return all(i, 0); });
    };
    // Our solver and the peers write to the same x, so this is the error of whoever solved last.
    const auto error = [&] { return test::backward_error(a_, first_column(x), first_column(b)); };
    solver_.set({{ZEB_KIV_SOLVE_PATH, route}});
    contest row{.problem = formatted("%s, %d column%s, %s", name_.c_str(), nrhs,
                                     nrhs > 1 ? "s" : "", route_name),
                .layer = [&] { solver_.run(ZEB_KIV_SOLVE, b.data(), x.data(), nrhs); },
                .error = error};
    // The cap speaks of a single column, so rows with more go without it.
    if (nrhs == 1)
      row.remark = [&](double) { return formatted("cap %.1f", cap_of(solver_.state())); };
    // In 2-D, or against our serial route, the peers are timed on one thread; otherwise at the
    // better thread count.
    const bool threaded = has_large_fronts_ && route != ZEB_KIV_SOLVE_SERIAL;
    for (const named_solver& other : peers_) {
      const action work = [&] { other.solver->solve(b.data(), x.data(), nrhs); };
      row.peers.push_back({.name = other.name,
                           .seconds =
                               [work, threaded] {
                                 // The action is copied because it is local to the loop body,
                                 // while the row is measured after the loop.
                                 return threaded ? at_better_thread_count(work)
                                                 : on_one_thread(work);
                               },
                           .error = error});
    }
    // A first solve on this route goes before the measurement, so what only a first run has to do
    // is not timed.
    row.layer();
    measure(row);
  }

  /// With values 1 % off those of the factor, every step has something to correct.
  void measure_refinement() {
    // This has to be the last row of a problem, since the values of the handle stay changed while
    // the factor is not renewed.
    matrix<double> b = test::right_hand_sides<double>(a_.rows), x = b;
    const auto solve_with = [&](int steps) {
      solver_.set({{ZEB_KIV_MOST_STEPS, steps}}).run(ZEB_KIV_SOLVE, b.data(), x.data(), 1);
    };
    const auto seconds_with = [&](int steps) {
      return test::best_seconds([&] { solve_with(steps); }, {}, 0, 3);
    };
    // The old factor then gives a solution about 1 % too large, and a step leaves about 0.01 % of
    // error.
    for (double& value : solver_.a.a) value *= 1.01;
    // An earlier measure_solve may have left another route on the handle.
    solver_.set({{ZEB_KIV_SOLVE_PATH, ZEB_KIV_SOLVE_AUTOMATIC}});
    measure({.problem = name_ + ", 1 column, 1 refinement step",
             .layer = [&] { solve_with(1); },
             .remark =
                 [&](double) {
                   // The difference of 3 steps and 1 cancels what refinement costs once. If 0, 1
                   // and 3 steps take 1.0, 2.2 and 4.6 ms, a step costs (4.6 - 2.2) / 2 / 1.0 =
                   // 1.2 solves.
                   return formatted("a further step costs %.2f solves",
                                    (seconds_with(3) - seconds_with(1)) / 2 / seconds_with(0));
                 }});
  }

 private:
  std::string name_;
  bool has_large_fronts_;
  // The solver is built from a_, so a_ has to be declared before it. Its values stay as they were
  // when measure_refinement scales the solver's own.
  test::csr_matrix<double> a_;
  test::solver<double> solver_;
  // Empty until invite_peers is called; rows measured without it have no peers.
  std::vector<named_solver> peers_;
};

/// The row of the serial route shows one thread against one of each peer.
template <int dimensions, int type, int nrhs>
void against_peers() {
  factorized_problem problem(dimensions, type);
  problem.invite_peers();
  problem.measure_solve("default", ZEB_KIV_SOLVE_AUTOMATIC, nrhs);
  if (nrhs == 1) problem.measure_solve("serial", ZEB_KIV_SOLVE_SERIAL, nrhs);
}

template <int dimensions, int type>
void other_routes() {
  factorized_problem problem(dimensions, type);
  problem.measure_solve("levels", ZEB_KIV_SOLVE_LEVELS, 1);
  problem.measure_solve("context", ZEB_KIV_SOLVE_CONTEXT, 1);
  problem.measure_solve("context", ZEB_KIV_SOLVE_CONTEXT, 64);
  // It comes last because it changes the matrix under the factor.
  problem.measure_refinement();
}

/// The file is cached, and the budget a quarter of the factor.
template <int dimensions, int type>
void from_the_panel_store() {
  const auto a = test::grid_matrix(solver_grid(dimensions, type), 1);
  matrix<double> b = test::right_hand_sides<double>(a.rows), x = b;
  // This solver has two uses: its report gives the size from which the budget follows, and its
  // solve is a peer of the row.
  test::solver<double> in_memory(type, a, {{ZEB_KIV_PIVOTING, 1}});
  in_memory.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);
  // A factor of 67108864 entries takes 512 MiB, so the budget is 131072 KiB. The division comes
  // before the cast, which keeps the number small enough for an int.
  const auto kib = static_cast<int>(in_memory.report().factor_entries * sizeof(double) / 4 / 1024);
  test::solver<double> stored(type, a, {{ZEB_KIV_PIVOTING, 1}, {ZEB_KIV_MEMORY_KIB, kib}});
  // The store is chosen before the analysis and factorization run, so the factor is written under
  // that setting.
  stored.set({{ZEB_KIV_OUT_OF_CORE, ZEB_KIV_PANEL_STORE}}).run(ZEB_KIV_ANALYSE_AND_FACTORIZE);

  const auto solve_by = [&](test::solver<double>& s) {
    s.run(ZEB_KIV_SOLVE, b.data(), x.data(), 1);
  };
  const action on_one_thread_in_memory = [&] {
    const thread_override one(1);
    solve_by(in_memory);
  };
  contest row{.problem = formatted("%d-D type %d, 1 column, panel store", dimensions, type),
              .layer = [&] { solve_by(stored); },
              .peers = {{"one thread in memory", on_one_thread_in_memory}},
              .error = [&] { return test::backward_error(a, x, b); }};
  peer_system system{type, a, {}};
  // Our permutation counts from 1 and the peer's order from 0. With the same ordering MUMPS has
  // comparable work.
  for (const int column : stored.state().perm) system.order.push_back(column - 1);
  // Declared outside the branch because the row's action refers to it until measure returns.
  std::unique_ptr<peer_solver> mumps;
  if constexpr (ZEB_WITH_MUMPS) {
    mumps = mumps_solver(system, true);
    mumps->factorize();
    const action work = [&] { mumps->solve(b.data(), x.data(), 1); };
    row.peers.push_back(
        {.name = "MUMPS on disk", .seconds = [work] { return on_one_thread(work); }});
  }
  measure(row);
}

template <int dimensions, int type>
struct families_of {
  // The object holds nothing: constructing it makes the four families of one problem, with the
  // template arguments choosing the matrix and the string completing the names.
  explicit families_of(const std::string& problem) {
    family(("direct_solver/solve1/" + problem).c_str(), against_peers<dimensions, type, 1>);
    family(("direct_solver/solve64/" + problem).c_str(), against_peers<dimensions, type, 64>);
    family(("direct_solver/solve_routes/" + problem).c_str(), other_routes<dimensions, type>);
    family(("direct_solver/solve_store/" + problem).c_str(),
           from_the_panel_store<dimensions, type>);
  }
};

// Each constant makes four families through its constructor, 24 in all, so none may be dropped for
// looking unused.
const families_of<2, 2> plane_cholesky("2d/cholesky");
const families_of<3, 2> solid_cholesky("3d/cholesky");
const families_of<2, -2> plane_ldl("2d/ldl");
const families_of<3, -2> solid_ldl("3d/ldl");
const families_of<2, 11> plane_lu("2d/lu");
const families_of<3, 11> solid_lu("3d/lu");

}  // namespace
}  // namespace zeb::bench
