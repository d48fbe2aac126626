/// The threaded solve against the block solves on the same factor, and its forms against each
/// other.

#include "bench/direct_solver/problems.hpp"

namespace zeb::bench {
namespace {

// Factorizes once in the constructor, so the actions from solve() time the solve phase alone, all
// on that one factor. They hold `this`, so the object must outlive them and stay where it is.
template <class T>
class one_column {
 public:
  one_column(int type, const test::grid& shape, const test::solver_settings& settings = {})
      : a_(test::grid_matrix<T>(shape, 1)), solver_(type, a_, settings) {
    solver_.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);
  }

  /// With `threads` 0, on as many as the measurement has.
  action solve(int threads, int system = 0, int route = ZEB_KIV_SOLVE_THREADED) {
    return [this, threads, system, route] {
      const thread_override count(threads > 0 ? threads : zeb_serv_get_max_threads());
      // Set on each run, because the actions of one object share its solver and take turns: the
      // other side of a contest leaves its own system and path behind.
      solver_.set({{ZEB_KIV_SYSTEM, system}, {ZEB_KIV_SOLVE_PATH, route}});
      solver_.run(ZEB_KIV_SOLVE, b_.data(), x_.data(), 1);
    };
  }

 private:
  // `solver_` is built from `a_`, and `b_` from its row count, so `a_` has to stay the first
  // member.
  test::csr_matrix<T> a_;
  test::solver<T> solver_;
  matrix<T> b_ = test::right_hand_sides<T>(a_.rows), x_ = b_;
};

// The number printed for the other is its time over that of `work`: 2.00 means that `work` takes
// half as long.
void compare(const std::string& problem, const action& work, const char* other,
             const action& others_work) {
  measure({.problem = problem, .layer = work, .peers = {{.name = other, .work = others_work}}});
}

template <int dimensions>
void against_block_solves() {
  for (const int type : {2, -2}) {
    one_column<double> problem(type, solver_grid(dimensions, type), {{ZEB_KIV_PIVOTING, 1}});
    const std::string name = formatted("%d-D type %d", dimensions, type);
    compare(name, problem.solve(0), "level solve", problem.solve(0, 0, ZEB_KIV_SOLVE_LEVELS));
    compare(name + ", one thread", problem.solve(1), "serial solve",
            problem.solve(1, 0, ZEB_KIV_SOLVE_SERIAL));
  }
}

template <class T>
void against_plain_system(int type, int system, int pivoting = 0) {
  // Both sides solve with this one factor, so the ratio shows what the transposed or adjoint sweep
  // costs beside the plain one.
  one_column<T> problem(type, solver_grid(3, type), {{ZEB_KIV_PIVOTING, pivoting}});
  compare(formatted("3-D type %d%s, %s, one thread", type, pivoting != 0 ? " Bunch-Kaufman" : "",
                    system == 1 ? "adjoint" : "transpose"),
          problem.solve(1, system), "A itself", problem.solve(1));
}

void forms() {
  against_plain_system<double>(11, 2);
  against_plain_system<zeb_complex_double>(13, 1);
  against_plain_system<zeb_complex_double>(4, 2);
  // The transpose of a complex symmetric matrix is the matrix itself, so here only the adjoint
  // gives a system that differs from A.
  against_plain_system<zeb_complex_double>(6, 1, 1);

  one_column<double> points(2, block_grid), blocks(2, block_grid, {{ZEB_KIV_BLOCKS, 3}});
  compare("3 unknowns a node, in blocks, one thread", blocks.solve(1), "points", points.solve(1));
  one_column<float> in_single(2, solver_grid(3, 2));
  one_column<double> in_double(2, solver_grid(3, 2));
  compare("3-D type 2, single, one thread", in_single.solve(1), "double", in_double.solve(1));
}

const family plane("direct_solver/solve_threaded/2d", against_block_solves<2>);
const family solid("direct_solver/solve_threaded/3d", against_block_solves<3>);
const family other_forms("direct_solver/solve_threaded/forms", forms);

}  // namespace
}  // namespace zeb::bench
