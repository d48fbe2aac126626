/// Phase 33 of the sparse direct solver, after a first solve and without refinement unless said.

#include "bench/solver_problems.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::bench {
namespace {

using direct_solver::supernode_range;

/// The most that the tree allows one column to gain: all entries over the sum of each level's
/// heaviest node.
double cap_of(const direct_solver::factor_structure& structure) {
  const direct_solver::factor_layout layout = structure.layout();
  // Supernodes count from one, their starts from zero. The number after the last is a valid
  // argument and gives the end of the entries.
  const auto start_of = [&](int supernode) {
    return layout.l_start_of(layout.super_start[supernode - 1]);
  };
  double path = 0;
  // Nodes of one level can run side by side, but a level waits for the one below, so the shortest
  // time is the sum of the heaviest nodes.
  for (int level = 0; level < direct_solver::tree_levels_of(structure.parts); ++level) {
    direct_solver::offset heaviest = 0;
    // A node at this level covers 2^level leaves and is named by its first: with four parts,
    // leaves 0 to 3 at level 0, then 0 and 2, then 0.
    for (int leaf = 0; leaf < structure.parts; leaf += 1 << level) {
      const supernode_range node =
          direct_solver::tree_node(structure.ddist.data(), structure.parts, leaf, level);
      // A node without supernodes, its last one below its first, counts as zero.
      heaviest = std::max(heaviest, start_of(node.last + 1) - start_of(node.first));
    }
    path += heaviest;
  }
  // Four leaves of 10 entries, two nodes of 10 above and a root of 20 hold 80 in all; the path is
  // 10 + 10 + 20, so the cap is 2.
  return structure.l_size() / path;
}

class factorized_problem {
 public:
  // Factorizes once for the solver and for each peer, so the rows that follow time nothing but
  // solves. The solver goes first, as peers_of takes it after its analysis.
  factorized_problem(int dimensions, int type)
      : name_(formatted("%d-D type %d", dimensions, type)),
        a_(test::grid_matrix(solver_grid(dimensions, type), 1)),
        solver_(type, a_, {{ZEB_KIV_PIVOTING, 1}}) {
    solver_.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);
    peers_ = peers_of(solver_, a_);
    // Threads gain nothing on small fronts, and CHOLMOD's own fight those of OpenBLAS.
    openblas_set_num_threads(dimensions == 3 && type != 2 ? zeb_serv_get_max_threads() : 1);
    for (const named_solver& other : peers_) other.solver->factorize();
    openblas_set_num_threads(1);
  }

  // The route stays set in solver_ until the next call changes it.
  void measure_solve(const char* route_name, int route, int nrhs, bool with_peers = true) {
    matrix<double> b = test::right_hand_sides<double>(a_.rows, nrhs), x = b;
    // The error is that of the first column, also when 64 are solved.
    const auto first_column = [&](const matrix<double>& all) {
      return matrix<double>(a_.rows, 1).fill([&](int i, int) { return all(i, 0); });
    };
    const auto error = [&] { return test::backward_error(a_, first_column(x), first_column(b)); };
    solver_.set({{ZEB_KIV_SOLVE_PATH, route}});
    contest row{.problem = formatted("%s, %d column%s, %s", name_.c_str(), nrhs,
                                     nrhs > 1 ? "s" : "", route_name),
                .layer = [&] { solver_.run(ZEB_KIV_SOLVE, b.data(), x.data(), nrhs); },
                .error = error};
    // The cap is that of a single column; several columns can also be shared out among threads.
    if (nrhs == 1)
      row.remark = [&](double) { return formatted("cap %.1f", cap_of(solver_.state())); };
    for (const named_solver& other : with_peers ? std::span(peers_) : std::span<named_solver>()) {
      const action work = [&] { other.solver->solve(b.data(), x.data(), nrhs); };
      row.peers.push_back({.name = other.name,
                           .seconds = [work] { return at_better_thread_count(work); },
                           .error = error});
    }
    // An untimed run on this route and with this many columns, so that what a first solve sets up
    // stays out of the measurement.
    row.layer();
    measure(row);
  }

  /// With values 1 % off those of the factor, every step has something to correct.
  void measure_refinement() {
    matrix<double> b = test::right_hand_sides<double>(a_.rows), x = b;
    const auto solve_with = [&](int steps) {
      solver_.set({{ZEB_KIV_MOST_STEPS, steps}}).run(ZEB_KIV_SOLVE, b.data(), x.data(), 1);
    };
    const auto seconds_with = [&](int steps) {
      return test::best_seconds([&] { solve_with(steps); }, {}, 0, 3);
    };
    // The factor stays that of the old values. The first solve leaves a residual of 1 % of b, and
    // each step takes it down by a factor of 100. The values are not put back, so no other row of
    // this problem may follow.
    for (double& value : solver_.a.a) value *= 1.01;
    solver_.set({{ZEB_KIV_SOLVE_PATH, ZEB_KIV_SOLVE_AUTOMATIC}});
    measure({.problem = name_ + ", 1 column, 1 refinement step",
             .layer = [&] { solve_with(1); },
             .remark =
                 [&](double) {
                   // The difference of three steps and one holds two steps and no setup. With 10
                   // ms for none, 25 for one and 55 for three, a step costs 30 / 2 / 10 = 1.5
                   // solves.
                   return formatted("a further step costs %.2f solves",
                                    (seconds_with(3) - seconds_with(1)) / 2 / seconds_with(0));
                 }});
  }

 private:
  std::string name_;
  test::csr_matrix<double> a_;
  test::solver<double> solver_;
  std::vector<named_solver> peers_;
};

/// The row of the serial route shows one thread against the peers.
template <int dimensions, int type>
void one_column() {
  // One factorization serves all rows. The refinement must come last because it changes the
  // solver's values.
  factorized_problem problem(dimensions, type);
  problem.measure_solve("default", ZEB_KIV_SOLVE_AUTOMATIC, 1);
  problem.measure_solve("serial", ZEB_KIV_SOLVE_SERIAL, 1);
  problem.measure_solve("levels", ZEB_KIV_SOLVE_LEVELS, 1, false);
  problem.measure_solve("context", ZEB_KIV_SOLVE_CONTEXT, 1, false);
  problem.measure_refinement();
}

// The peers run once, beside the default route; the context row is there to compare with it.
template <int dimensions, int type>
void many_columns() {
  factorized_problem problem(dimensions, type);
  problem.measure_solve("default", ZEB_KIV_SOLVE_AUTOMATIC, 64);
  problem.measure_solve("context", ZEB_KIV_SOLVE_CONTEXT, 64, false);
}

// The dimensions and the type are template arguments, so each entry is a plain function, and
// nothing is factorized before its family runs.
const family families[] = {
    {"solve1/2d/cholesky", one_column<2, 2>},    {"solve1/3d/cholesky", one_column<3, 2>},
    {"solve1/2d/ldl", one_column<2, -2>},        {"solve1/3d/ldl", one_column<3, -2>},
    {"solve1/2d/lu", one_column<2, 11>},         {"solve1/3d/lu", one_column<3, 11>},
    {"solve64/2d/cholesky", many_columns<2, 2>}, {"solve64/3d/cholesky", many_columns<3, 2>},
    {"solve64/2d/ldl", many_columns<2, -2>},     {"solve64/3d/ldl", many_columns<3, -2>},
    {"solve64/2d/lu", many_columns<2, 11>},      {"solve64/3d/lu", many_columns<3, 11>}};

}  // namespace
}  // namespace zeb::bench
