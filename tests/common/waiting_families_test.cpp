/// Some families spin until another thread has done its share, and the scheduler does not promise
/// that there is another thread. They must finish in whatever company an application calls them.

#include "tests/direct_solver/factor_on_disk.hpp"
#include "tests/sparse/sweep_problems.hpp"
#include "tests/support/application.hpp"
#include "tests/support/least_squares.hpp"

namespace zeb::test {
namespace {

/// A job makes its own handle, and expects the right result.
using job = std::function<void()>;

constexpr int callers = 16, planned_threads = 8, repeats = 5;

struct company {
  const char* name;
  void (*run)(const job&);
};

const company companies[] = {
    {"on_application_threads", [](const job& work) { on_threads(callers, [&](int) { work(); }); }},
    {"in_an_application_loop",
     [](const job& work) {
       in_arena(planned_threads, [&] { in_application_loop(callers, [&](int) { work(); }); });
     }},
    {"in_an_arena_of_one", [](const job& work) { in_arena(1, work); }}};

struct waiting_families : testing::TestWithParam<company> {
  /// Each caller plans for more threads than it will get.
  static void run(const job& work) {
    GetParam().run([&] {
      const thread_override count(planned_threads);
      work();
    });
  }
};

INSTANTIATE_TEST_SUITE_P(, waiting_families, testing::ValuesIn(companies),
                         [](const auto& test) { return test.param.name; });

TEST_P(waiting_families, triangular_solves_finish) {
  const auto cube = integer_cube<double>(12);
  run([&] {
    for (const sparse_matrix_descr descr : {lower, upper}) {
      inspected a(cube);
      ASSERT_TRUE(a.inspect_trsv(ZEB_SPARSE_PLAIN, descr, planned_threads).executor);
      ASSERT_GT(a.analysis(descr.fill)->nlevels, planned_threads);
      for (int i = 0; i < repeats; ++i) EXPECT_TRUE(a.solves(ZEB_SPARSE_PLAIN, descr));
    }
  });
}

TEST_P(waiting_families, gauss_seidel_finishes) {
  const auto cube = integer_cube<double>(12);

  // A step from zero solves (L + D) inv(D) (D + U) x = b, here without any rounding.
  const auto expected = integer_matrix<double>(cube.rows, 1);
  const auto d =
      triangle_times(cube, ZEB_SPARSE_PLAIN, diagonal_only, matrix<double>(cube.rows, 1, 1));
  auto between = triangle_times(cube, ZEB_SPARSE_PLAIN, upper, expected);
  between.fill([&](int i, int) { return between(i, 0) / d(i, 0); });
  const auto b = triangle_times(cube, ZEB_SPARSE_PLAIN, lower, between);

  run([&] {
    inspected a(cube);
    ASSERT_TRUE(a.inspect_symgs(as_stored, planned_threads).executor);
    ASSERT_GT(a.analysis(as_stored.fill)->nlevels, planned_threads);
    for (int i = 0; i < repeats; ++i) {
      matrix<double> x(cube.rows, 1, NAN), y = x;
      EXPECT_EQ(layer::sparse_symgs(ZEB_SPARSE_PLAIN, a, as_stored, 0.0, b.data(), x.data()), 0);
      EXPECT_TRUE(same(x, expected));
      layer::sparse_symgs_mv(ZEB_SPARSE_PLAIN, a, as_stored, 0.0, b.data(), x.data(), y.data());
      EXPECT_TRUE(same(y, times(cube, expected)));
    }
  });
}

TEST_P(waiting_families, the_direct_solver_finishes) {
  const struct {
    int type, factor_route, solve_route;
    bool with_inverse = false;
  } ways[] = {{ZEB_KIV_REAL_POSITIVE_DEFINITE, ZEB_KIV_FACTOR_TASK_QUEUE, ZEB_KIV_SOLVE_THREADED},
              {ZEB_KIV_REAL_UNSYMMETRIC, ZEB_KIV_FACTOR_TASK_QUEUE, ZEB_KIV_SOLVE_LEVELS},
              {ZEB_KIV_REAL_INDEFINITE, ZEB_KIV_FACTOR_CONTEXT, ZEB_KIV_SOLVE_CONTEXT, true},
              {ZEB_KIV_REAL_INDEFINITE, ZEB_KIV_FACTOR_FUSED, ZEB_KIV_SOLVE_FUSED}};
  for (const auto& way : ways) {
    // The threaded solve uses its threads from order 2000 on.
    const auto a = matrix_of_type<double>(way.type, grid{14, 13, 12});
    run([&] {
      solver<double> s(way.type, a,
                       {{ZEB_KIV_FACTOR_PATH, way.factor_route},
                        {ZEB_KIV_SOLVE_PATH, way.solve_route},
                        {ZEB_KIV_INVERSE, way.with_inverse}});
      for (const int phase : {ZEB_KIV_ANALYSE_TO_SOLVE, ZEB_KIV_FACTORIZE_AND_SOLVE}) {
        EXPECT_LE(s.error_of(phase, a), 50 * epsilon<double>) << describe(way.type, s.last_error);
      }
      EXPECT_EQ(s.report().factor_route, way.factor_route);
      EXPECT_EQ(s.report().solve_route, way.solve_route);
    });
  }
}

/// Within a range the workers wait for each other as they do in memory. The panel store's drivers
/// are serial, and wait for nobody.
TEST_P(waiting_families, a_factor_in_ranges_on_disk_finishes) {
  for (const int type : {ZEB_KIV_REAL_INDEFINITE, ZEB_KIV_REAL_UNSYMMETRIC}) {
    const auto a = matrix_of_type<double>(type, disk_grid);
    run([&] {
      solver<double> s(type, a, settings_for<double>(disk_way::ranges, type));
      EXPECT_LE(s.error_of(ZEB_KIV_ANALYSE_TO_SOLVE, a), 50 * epsilon<double>) << s.last_error;
      EXPECT_LE(s.error_of(ZEB_KIV_FACTORIZE_AND_SOLVE, a, 3), 50 * epsilon<double>);
      const auto& state = s.state();
      EXPECT_EQ(state.context.thread_parts, planned_threads);
      EXPECT_GT(state.l_size(), 3 * state.context.ooc.panel_limit);
    });
  }
}

TEST_P(waiting_families, sparse_qr_finishes) {
  const auto gradient = gradient_matrix<double>(16, 16, 4);
  const auto b = random_vector<double>(gradient.rows);
  run([&] {
    auto a = gradient;
    const handle owner = handle_of(a);
    std::vector<double> x(a.columns, NAN);
    ASSERT_EQ(qr_steps<double>{owner}.all(b, x), 0);
    EXPECT_LE(fit(a, x, b).error, 50 * epsilon<double>);
  });
}

}  // namespace
}  // namespace zeb::test
