/// The fused route of the sparse direct solver. Its peer is the main road, on the same handle.

#include "bench/direct_solver/problems.hpp"

namespace zeb::bench {
namespace {

class fused_contest {
 public:
  fused_contest(int dimensions, int type)
      : name_(formatted("%d-D type %d", dimensions, type)),
        a_(test::grid_matrix(solver_grid(dimensions, type), 1)),
        solver_(type, a_, {{ZEB_KIV_PIVOTING, 1}}) {
    solver_.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);
  }

  void measure_phase(int phase, int nrhs) {
    const test::solver_settings fused = {{ZEB_KIV_FACTOR_PATH, ZEB_KIV_FACTOR_FUSED},
                                         {ZEB_KIV_SOLVE_PATH, ZEB_KIV_SOLVE_FUSED}};
    const test::solver_settings main_road = {{ZEB_KIV_FACTOR_PATH, 0}, {ZEB_KIV_SOLVE_PATH, 0}};
    matrix<double> b = test::right_hand_sides<double>(a_.rows, nrhs), x = b;
    const auto run_with = [&](const test::solver_settings& settings) {
      solver_.set(settings).run(phase, b.data(), x.data(), nrhs);
    };
    measure({.problem = formatted("%s, phase %d, %d column%s", name_.c_str(), phase, nrhs,
                                  nrhs > 1 ? "s" : ""),
             .layer = [&] { run_with(fused); },
             .peers = {{.name = "main road",
                        .seconds =
                            [&] {
                              return test::best_seconds([&] { run_with(main_road); }, {}, 0.2, 2);
                            }}},
             .error = [&] { return test::backward_error(a_, x, b); }});
  }

  /// The row is a corner of the grid, whose first entry is on the diagonal.
  void measure_changed_row() {
    const auto factorize = [&](int changed_rows) {
      solver_.a.a[0] += 1;
      solver_.set({{ZEB_KIV_CHANGED_ROWS, changed_rows}}).run(ZEB_KIV_FACTORIZE);
    };
    solver_.permutation = {1, 0, 0};
    solver_.set({{ZEB_KIV_FACTOR_PATH, ZEB_KIV_FACTOR_FUSED}});
    factorize(0);
    measure({.problem = name_ + ", phase 22, one changed row",
             .layer = [&] { factorize(1); },
             .peers = {{.name = "all rows", .seconds = [&] {
                          return test::best_seconds([&] { factorize(0); }, {}, 0.2, 2);
                        }}}});
  }

 private:
  std::string name_;
  test::csr_matrix<double> a_;
  test::solver<double> solver_;
};

/// The solves come first, while the factor is the main road's and leaves the peer its own solves.
template <int dimensions, int type>
void fused_rows() {
  fused_contest problem(dimensions, type);
  problem.measure_phase(ZEB_KIV_SOLVE, 1);
  problem.measure_phase(ZEB_KIV_SOLVE, 16);
  problem.measure_phase(ZEB_KIV_FACTORIZE_AND_SOLVE, 1);
  problem.measure_changed_row();
}

const family families[] = {{"direct_solver/fused/2d/cholesky", fused_rows<2, 2>},
                           {"direct_solver/fused/2d/ldl", fused_rows<2, -2>},
                           {"direct_solver/fused/2d/lu", fused_rows<2, 11>},
                           {"direct_solver/fused/3d/cholesky", fused_rows<3, 2>}};

}  // namespace
}  // namespace zeb::bench
