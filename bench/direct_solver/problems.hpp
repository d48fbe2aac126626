/// The problems on which the sparse direct solver is measured.
#pragma once

#include <cstdio>
#include <string>

#include "bench/bench.hpp"
#include "tests/direct_solver/solver.hpp"

namespace zeb::bench {

/// The Laplacian in 2 or 3 dimensions: as it is (types 2 and 4), shifted (-2, -4), damped (6), or
/// with convection (11, 13).
inline test::grid solver_grid(int dimensions, int type) {
  const int side = dimensions == 2 ? 1000 : direct_solver::is_complex_type(type) ? 40 : 60;
  return {.nx = side,
          .ny = side,
          .nz = dimensions == 2 ? 1 : side,
          .shift = type < 0 ? 0.3 : 0,
          .damping = type == 6 || type == 13 ? 0.5 : 0,
          .convection = direct_solver::is_unsymmetric(type) ? 2.0 : 0};
}

/// The problem for block storage.
constexpr test::grid block_grid = {
    .nx = 30, .ny = 30, .nz = 30, .with_corners = true, .unknowns = 3};

inline double seconds_of_one_run(const action& work) { return test::best_seconds(work, {}, 0, 1); }

/// One matrix and a handle on it. The analysis takes longest, so many rows share one.
template <class T = double>
struct solver_problem {
  solver_problem(std::string title, int type, const test::grid& shape,
                 const test::solver_settings& settings = {})
      : name(std::move(title)), a(test::grid_matrix<T>(shape, 1)), solver(type, a, settings) {
    solver.set({{ZEB_KIV_PIVOTING, 1}});
  }

  solver_problem(int dimensions, int type, const test::solver_settings& settings = {})
      : solver_problem(formatted("%d-D type %d", dimensions, type), type,
                       solver_grid(dimensions, type), settings) {}

  /// The right-hand sides of the runs that follow.
  void set_columns(int columns) { x = b = test::right_hand_sides<T>(a.rows, columns); }

  void run(int phase) {
    const int columns = phase % 10 == 3 ? b.columns() : 0;
    const int error = solver.run(phase, b.data(), x.data(), columns);
    if (error != 0 && error != ZEB_KIV_INACCURATE) std::printf("  FAILED with %d\n", error);
  }

  /// A run of a phase with these settings, which then stay.
  action phase(int number, const test::solver_settings& settings = {}) {
    return [this, number, settings] {
      solver.set(settings);
      run(number);
    };
  }

  /// The backward error of the first column of x.
  double error() const {
    const auto first_of = [&](const matrix<T>& all) {
      return matrix<T>(a.rows, 1).fill([&](int i, int) { return all(i, 0); });
    };
    return test::backward_error(a, first_of(x), first_of(b));
  }

  std::string name;
  test::csr_matrix<T> a;  ///< Both triangles.
  test::solver<T> solver;
  matrix<T> b = test::right_hand_sides<T>(a.rows), x = b;
};

inline action on_one_thread(const action& work) {
  return [work] {
    const thread_override one(1);
    work();
  };
}

/// A row for one way of the solver's, whose peer is another of its own.
inline void compare(const std::string& problem, const action& work, const char* other,
                    const action& others_work) {
  measure(
      {.problem = problem, .layer = work, .has_serial = false, .peers = {{other, others_work}}});
}

}  // namespace zeb::bench
