/*
 * Solves -Δu + qu = f on rectangles, boxes and spheres and compares the result with an answer
 * known in some other way. Small functions build the problems. For most of them the solution is
 * made up first, the difference operator is applied to it to get f and the boundary values, and a
 * plan must then lead back to the solution. Solving works in place: the array that holds f on
 * entry holds u afterwards, so what is still needed is copied before. The other tests use
 * symmetry, the second precision, smooth functions or exact constants as the reference, or expect
 * a status other than success.
 */
#include "tests/support/poisson.hpp"

#include <numbers>

#include "tests/support/application.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"

namespace zeb::test {
namespace {

using std::numbers::pi;
using point = poisson_grid::point;
// The loops from dd to pp need five consecutive values in the library's own order. The first test
// also takes pairs from the digits 0 to 4, which cover all five only if ZEB_PDEPL_DD is 0.
enum { dd = ZEB_PDEPL_DD, dn, nd, nn, pp };

// An axis of n intervals has n + 1 points. The pointer is stored as it is, so the array must
// outlive every problem built from the axis. Callers that give points pass 0 for both low and
// high.
zeb_pdepl_axis axis(int intervals, double low, double high, int pair,
                    const float* points = nullptr) {
  return {intervals, low, high, pair, points};
}

// This makes 15 x 14 = 210 points. The two steps differ, 1/14 and 1.5/13, so that mixing up the
// axes would change the result.
zeb_pdepl_problem rectangle(double q, int x, int y) {
  return {ZEB_PDEPL_RECTANGLE, q, axis(14, 0, 1, x), axis(13, -1, 0.5, y), {}};
}

zeb_pdepl_problem box(double q, int x, int y, int z) {
  return {ZEB_PDEPL_BOX, q, axis(6, 0, 1, x), axis(12, 1, 2.5, y), axis(13, 0, 2, z)};
}

// The points are static because the returned problem still refers to them. Their steps vary from
// 0.05 to 0.5. Only plans in single precision take such an axis.
zeb_pdepl_problem nonuniform_box(double q, int x, int y, int z) {
  static constexpr float points[] = {0, 0.125, 0.2, 0.5, 0.55, 0.75, 1, 1.5};
  return {ZEB_PDEPL_BOX, q, axis(7, 0, 0, x, points), axis(12, 1, 2.5, y), axis(14, 0, 2, z)};
}

// Here x is the longitude around the whole circle and y the angle from pole to pole, also marked
// pp. The default gives 16 by 13 intervals; an n of 6 leaves just 3 from pole to pole.
zeb_pdepl_problem sphere(double q, int n = 16) {
  return {ZEB_PDEPL_SPHERE, q, axis(n, 0, 2 * pi, pp), axis(n - 3, 0, pi, pp), {}};
}

/// Random values of u, with random derivatives at the Neumann ends, and the f that belongs to them.
template <class T>
struct manufactured {
  explicit manufactured(const zeb_pdepl_problem& problem)
      : grid(problem), u(random_matrix<T>(grid.size(), 1)), f(u) {
    // Points that stand for the same place, such as both ends of a period, get the value of their
    // original. An original reads itself, so filling u from u is harmless.
    u.fill([&](int i, int) { return u(grid.index_of(grid.original_of(grid.point_at(i))), 0); });
    const auto derivatives = random_matrix<T>(grid.size(), 3, 2);
    f.fill([&](int i, int) {
      const point p = grid.point_at(i);
      for (int axis = 0; axis < grid.dimensions; ++axis) {
        const char condition = grid.condition(axis, p[axis]);
        if (condition == ' ') continue;
        // The low face of an axis has the index 2 * axis and the high one the next, so the high
        // end of y is face 3. A point on an edge or corner adds a value to the face of each axis
        // it ends.
        face_values[2 * axis + (p[axis] != 0)].push_back(condition == 'n' ? derivatives(i, axis)
                                                                          : u(i, 0));
      }
      // Dirichlet points and repeated points of a period get NaN instead of f. A solver that used
      // one of them would spread the NaN and fail the comparison. At a pole every copy gets its f.
      const bool counts = !grid.is_dirichlet(p) && (grid.is_pole(p) || grid.original_of(p) == p);
      return counts ? grid.apply(u, p, [&](int axis) { return derivatives(i, axis); }) : NAN;
    });
    // The addresses are taken only now because push_back may move the values while the faces grow.
    // A copy of this object would still point into the vectors of its source.
    for (int face = 0; face < 6; ++face) faces[face] = face_values[face].data();
  }

  // With q = 0 and no Dirichlet end, any constant can be added to u. The first grid point lies on
  // the low end of every axis and the last on every high end, so these two corners show all ends.
  bool is_singular() const {
    return grid.problem.q == 0 && !grid.is_dirichlet({0, 0, 0}) &&
           !grid.is_dirichlet(grid.point_at(grid.size() - 1));
  }

  // The order of these members matters: u takes its size from grid, and f starts as a copy of u.
  poisson_grid grid;
  matrix<T> u, f;
  std::vector<T> face_values[6];
  const T* faces[6];
};

// Solves for the f of a made-up u and expects that u again. In the singular case u is known only
// up to a constant, so both are first made equal at point 0.
template <class T>
void check_solves(const zeb_pdepl_problem& problem) {
  SCOPED_TRACE(describe("geometry", problem.geometry, "pairs", problem.x.pair, problem.y.pair,
                        problem.z.pair, "q", problem.q));
  const manufactured<T> p(problem);
  const poisson_plan<T> plan(problem);
  ASSERT_EQ(plan.status, ZEB_PDEPL_SUCCESS);
  // The made-up f of a singular problem has a solution. Raising it by 3 everywhere takes that
  // away, and the solver must report the 3 as the defect and solve for the rest. Otherwise the
  // defect must be about 0.
  const T imbalance = p.is_singular() ? 3 : 0;
  auto u = p.f;
  u.fill([&](int i, int) { return u(i, 0) + imbalance; });
  // NaN is near nothing, so a defect that is never written fails the check below.
  T defect = NAN;
  ASSERT_EQ(plan.solve(u.data(), p.faces, &defect), ZEB_PDEPL_SUCCESS);
  EXPECT_NEAR(defect, imbalance, 1000 * epsilon<T>);
  const T constant = p.is_singular() ? p.u(0, 0) - u(0, 0) : 0;
  EXPECT_TRUE(close(u.fill([&](int i, int) { return u(i, 0) + constant; }), p.u, 400));
}

ZEB_TYPED_SUITE(poisson, real_types);

TYPED_TEST(poisson, inverts_the_difference_operator_for_all_boundary_pairs) {
  for (const double q : {0.0, 2.5}) {
    for (int pairs = 0; pairs < 125; ++pairs) {
      // The number is read as three digits to the base 5: 38 = 3 + 2 * 5 + 1 * 25 gives nn, nd and
      // dn. The first 25 numbers have z = 0 and so run through all pairs of a rectangle once.
      const int x = pairs % 5, y = pairs / 5 % 5, z = pairs / 25;
      if (z == 0) check_solves<TypeParam>(rectangle(q, x, y));
      check_solves<TypeParam>(box(q, x, y, z));
      if (std::is_same_v<TypeParam, float>) check_solves<TypeParam>(nonuniform_box(q, x, y, z));
    }
  }
  for (int pair = dd; pair <= pp; ++pair) {
    // Two intervals are the fewest that are accepted; between Dirichlet ends they leave a single
    // unknown.
    check_solves<TypeParam>({ZEB_PDEPL_RECTANGLE, 1, axis(2, 0, 1, pair), axis(2, 0, 1, pair), {}});
    // The negative q cancels nothing here: with steps of 0.2 the smallest eigenvalue of the
    // Dirichlet axis is about 9.5, far above 0.5.
    check_solves<TypeParam>(
        {ZEB_PDEPL_RECTANGLE, -0.5, axis(74, 0, 9, pair), axis(5, 0, 1, dd), {}});
    // Long lines, whose factors soon stop changing.
    check_solves<TypeParam>(
        {ZEB_PDEPL_RECTANGLE, 1, axis(8, 0, 0.05, dd), axis(45, 0, 1, pair), {}});
    // Beside this q nothing is left of an eigenvalue.
    check_solves<TypeParam>(
        {ZEB_PDEPL_RECTANGLE, 1e16, axis(8, 0, 8, dd), axis(16, 0, 16, pair), {}});
  }
}

TYPED_TEST(poisson, inverts_it_on_the_sphere_a_band_and_a_patch) {
  for (const double q : {-0.1, 0.0, 2.5, 1e6}) {
    check_solves<TypeParam>(sphere(q, 10));
    check_solves<TypeParam>(
        {ZEB_PDEPL_SPHERE, q, axis(14, 0, 2 * pi, pp), axis(13, 0.5, 2, dd), {}});
    // This patch does not go around, and its y starts at the pole as an ordinary Dirichlet end.
    // Unlike the whole sphere, neither the band nor the patch is singular for q = 0.
    check_solves<TypeParam>({ZEB_PDEPL_SPHERE, q, axis(13, 1, 3, dd), axis(14, 0, 2, dd), {}});
  }
}

TYPED_TEST(poisson, a_negative_q_is_solved_unless_it_cancels_a_wave) {
  const zeb_pdepl_axis y = axis(7, 0, 7, dd), ring = axis(10, 0, 10, pp);
  // The waves of x have the eigenvalues 0, 1, 3 and 4 and those of z 0 and 3. To cancel the -4, y
  // would have to add 4, 3, 1 or 0, and none of its six waves does.
  check_solves<TypeParam>({ZEB_PDEPL_BOX, -4, axis(6, 0, 6, pp), y, axis(3, 0, 3, pp)});
  // Waves of 3, 6 and 12 points: the first rows alone are singular. With a q of -5 one line has no
  // waves.
  for (const double q : {-5.0, -1.0, std::sqrt(3) - 2}) {
    // With two steps of 1 and Neumann ends x has the eigenvalues 0, 2 and 4. A q of -5 thus leaves
    // -5, -3 and -1 to the lines along y: no wave, one of 3 points and one of 6. The last q leaves
    // one of 12. None of them fits into 31 intervals, so the whole lines stay solvable.
    for (int pair = dd; pair <= pp; ++pair) {
      check_solves<TypeParam>(
          {ZEB_PDEPL_RECTANGLE, q, axis(2, 0, 2, nn), axis(31, 0, 31, pair), {}});
    }
  }

  constexpr float points[] = {0, 0.1F, 0.25F, 0.45F, 0.5F, 0.8F, 1, 1.3F, 1.7F};
  // The eigenvalue of a wave with this many half waves on 10 intervals of length 1. Two give
  // 0.382, six give 2.618 and ten, the alternating wave, give 4.
  const auto eigenvalue = [](double half_waves) {
    return std::pow(2 * std::sin(pi / 2 * half_waves / 10), 2);
  };
  std::vector<zeb_pdepl_problem> singular;
  for (int pair = dd; pair <= pp; ++pair) {
    // Mixed ends hold an odd number of quarter waves, hence 6.5 half waves; 6 suits the others,
    // for pp as three whole waves. In that case q is -0.382 - 2.618 = -3.
    const double q = -eigenvalue(2) - eigenvalue(pair == dn || pair == nd ? 6.5 : 6);
    // As another formula may round it.
    const double nearly_q = q * (1 + 4 * epsilon<double>);
    singular.push_back({ZEB_PDEPL_RECTANGLE, nearly_q, ring, axis(10, 0, 10, pair), {}});
    singular.push_back({ZEB_PDEPL_BOX, q - eigenvalue(10), ring, ring, axis(10, 0, 10, pair)});
    // On unequal steps the constant is the wave that is known exactly, with the eigenvalue 0. It
    // needs ends without Dirichlet values, hence the condition pair >= nn. One ring then cancels q
    // alone.
    const zeb_pdepl_problem varying{ZEB_PDEPL_BOX, static_cast<float>(-eigenvalue(2)),
                                    axis(8, 0, 0, pair, points), ring, ring};
    if (std::is_same_v<TypeParam, float> && pair >= nn) singular.push_back(varying);
  }
  for (const zeb_pdepl_problem& problem : singular) {
    SCOPED_TRACE(&problem - singular.data());
    auto f = random_matrix<TypeParam>(poisson_grid(problem).size(), 1);
    EXPECT_EQ(poisson_plan<TypeParam>(problem).solve(f.data()), ZEB_PDEPL_ZERO_PIVOT);
  }
  zeb_pdepl_problem beside = singular[0];
  // The change is some thousand times that of nearly_q, and now the problem counts as solvable. In
  // single precision too, although a q rounded to float would lose the change.
  beside.q *= 1 + 1e-12;
  EXPECT_EQ(poisson_plan<TypeParam>(beside).solve(random_matrix<TypeParam>(121, 1).data()),
            ZEB_PDEPL_SUCCESS);
  // Between Dirichlet ends nothing is singular about the same two waves.
  check_solves<TypeParam>({ZEB_PDEPL_BOX, -eigenvalue(2) - eigenvalue(6), ring, ring, y});
}

TYPED_TEST(poisson, boundary_values_may_be_rows_of_the_grid) {
  const zeb_pdepl_problem problem = rectangle(0, dn, dd);
  manufactured<TypeParam> p(problem);
  const int row = problem.x.intervals + 1, last = p.grid.size() - row;
  auto u = p.f;
  // The first and last rows, at the two ends of y, hold the boundary values and all others hold f.
  // The faces then point into u itself, so input and output share memory.
  u.fill([&](int i, int) { return i < row || i >= last ? p.u(i, 0) : u(i, 0); });
  p.faces[2] = &u(0, 0), p.faces[3] = &u(last, 0);
  ASSERT_EQ(poisson_plan<TypeParam>(problem).solve(u.data(), p.faces), ZEB_PDEPL_SUCCESS);
  EXPECT_TRUE(close(u, p.u, 400));
}

TYPED_TEST(poisson, a_q_too_small_for_the_diagonal_still_decides_the_mean) {
  using T = TypeParam;
  std::vector<zeb_pdepl_problem> problems;
  // For a constant u of 3 the differences vanish and f is 3q. Beside the diagonal q is lost to
  // rounding, yet only q fixes the mean. Taken for 0, it would give a mean of 0 and a defect of 3q
  // in place of u = 3 and a defect of exactly 0.
  for (const T q : {epsilon<T>, -epsilon<T>}) {
    problems.insert(problems.end(), {rectangle(q, nn, nn), rectangle(q, pp, pp), box(q, pp, nn, nn),
                                     box(q, nn, pp, pp), sphere(q)});
    if (std::is_same_v<T, float>) {
      for (const int pair : {nn, pp}) problems.push_back(nonuniform_box(q, pair, nn, pp));
    }
  }
  // As a float this q would be 0, and f with it.
  if (std::is_same_v<T, double>) problems.push_back(rectangle(-1e-200, nn, nn));
  for (const zeb_pdepl_problem& problem : problems) {
    SCOPED_TRACE(&problem - problems.data());
    const T q = static_cast<T>(problem.q);
    const int size = poisson_grid(problem).size();
    matrix<T> u(size, 1, 3 * q, 0);
    T defect = NAN;
    ASSERT_EQ(poisson_plan<T>(problem).solve(u.data(), nullptr, &defect), ZEB_PDEPL_SUCCESS);
    EXPECT_TRUE(close(u, matrix<T>(size, 1, 3, 0), 10));
    EXPECT_EQ(defect, 0);
  }
}

TEST(poisson_accuracy, long_periods_cost_no_digits) {
  const int n = 16384, source = 1000;
  matrix<double> u(n + 1, 3, 0, 0);
  u(source, 1) = 1;
  const zeb_pdepl_problem ring{ZEB_PDEPL_RECTANGLE, 0, axis(n, 0, 1, pp), axis(2, 0, 1, dd), {}};
  ASSERT_EQ(poisson_plan<double>(ring).solve(u.data()), ZEB_PDEPL_SUCCESS);
  for (int k = 1; k <= source; ++k) {
    // With a single source on a ring, u falls off equally on both sides. The middle row is the
    // only one with unknowns, and the bound is relative to the peak at the source.
    ASSERT_NEAR(u(source - k, 1), u(source + k, 1), 50 * epsilon<double> * u(source, 1));
  }

  // For a constant the Laplacian is 0, so with q = 1 the solution is f itself.
  u.fill([](int, int) { return 0.1; });
  const zeb_pdepl_problem whole{
      ZEB_PDEPL_SPHERE, 1, axis(n, 0, 2 * pi, pp), axis(2, 0, pi, pp), {}};
  ASSERT_EQ(poisson_plan<double>(whole).solve(u.data()), ZEB_PDEPL_SUCCESS);
  EXPECT_TRUE(close(u, matrix<double>(n + 1, 3, 0.1, 0), 10));
}

TEST(poisson_accuracy, a_wave_keeps_its_digits_on_tiny_long_and_fine_grids) {
  constexpr float h = 1e-10F, points[] = {0, h, 2 * h, 3 * h, 4 * h, 5 * h, 6 * h, 7 * h, 8 * h};
  const auto ring = [](double length) { return axis(8, 0, length, pp); };
  float steps[201];
  // Fractions of 1024 are exact in a float, so all 200 steps are equal although they are given as
  // points.
  for (int i = 0; i <= 200; ++i) steps[i] = i / 1024.F;
  for (const zeb_pdepl_problem& problem :
       {zeb_pdepl_problem{ZEB_PDEPL_BOX, 0, axis(8, 0, 0, pp, points), ring(8e-10), ring(8e-10)},
        zeb_pdepl_problem{ZEB_PDEPL_BOX, 0, axis(200, 0, 0, pp, steps), ring(10), ring(1)},
        zeb_pdepl_problem{ZEB_PDEPL_BOX, 0, axis(200, 0, 0, nn, steps), ring(10), ring(1)},
        zeb_pdepl_problem{ZEB_PDEPL_BOX, 0, ring(1), ring(1e4), ring(1)},
        zeb_pdepl_problem{ZEB_PDEPL_RECTANGLE, 0, ring(1), axis(4096, 0, 1, pp), {}},
        zeb_pdepl_problem{ZEB_PDEPL_RECTANGLE, 0, ring(1), axis(4096, 0, 1, nn), {}}}) {
    SCOPED_TRACE(describe(problem.y.high, problem.y.pair));
    const poisson_grid grid(problem);
    // The wave runs along y in a box and along x in a rectangle. In each problem that axis is a
    // ring of 8 intervals, which holds exactly one wave of cos(pi / 4 * i).
    const int along = grid.dimensions - 2;
    const double eigenvalue = std::pow(2 * std::sin(pi / 8) / grid.coordinate(along, 1), 2);
    matrix<float> u(grid.size(), 1);
    u.fill([&](int i, int) { return std::cos(pi / 4 * grid.point_at(i)[along]); });
    auto f = u;
    f.fill([&](int i, int) { return eigenvalue * u(i, 0); });
    ASSERT_EQ(poisson_plan<float>(problem).solve(f.data()), ZEB_PDEPL_SUCCESS);
    // No constant is matched here: the wave has mean 0, and so must the solution of a singular
    // problem.
    EXPECT_TRUE(close(f, u, 500));
  }
  // The eigenvalue of a wave along y is too small for a float.
  for (const double q : {0.0, 1e-60}) {
    // The step is 1.25e24, which makes the eigenvalue about 4e-49, below the smallest float. So is
    // the q of 1e-60. The solve fails even though f is 0.
    const poisson_plan<float> singular({ZEB_PDEPL_BOX, q, ring(1), ring(1e25), ring(1)});
    EXPECT_EQ(singular.solve(std::vector<float>(9 * 9 * 9).data()), ZEB_PDEPL_ZERO_PIVOT);
  }
}

/// Solves for the same random f in both precisions.
void expect_like_double_precision(const zeb_pdepl_problem& problem, double tolerance) {
  SCOPED_TRACE(describe("pairs", problem.y.pair, problem.z.pair));
  // The copies are made before solving overwrites the values. From rounded only the shape is used;
  // it later takes the double solution, rounded to float.
  auto single = random_matrix<float>(poisson_grid(problem).size(), 1), rounded = single;
  matrix<double> u(single.rows(), 1);
  u.fill([&](int i, int) { return single(i, 0); });
  ASSERT_EQ(poisson_plan<float>(problem).solve(single.data()), ZEB_PDEPL_SUCCESS);
  ASSERT_EQ(poisson_plan<double>(problem).solve(u.data()), ZEB_PDEPL_SUCCESS);
  EXPECT_TRUE(close(single, rounded.fill([&](int i, int) { return u(i, 0); }), tolerance));
}

TEST(poisson_accuracy, waves_cost_no_digits_on_long_lines_and_where_they_nearly_cancel_q) {
  for (int pair = dd; pair <= pp; ++pair) {
    const zeb_pdepl_axis y = axis(30000, 0, 30000, pair);
    // The constant mode of x leaves waves of about 24 points along y, more than 1200 of them on
    // the line, so a small error in the wave length would add up.
    expect_like_double_precision({ZEB_PDEPL_RECTANGLE, -0.07, axis(2, 0, 2, nn), y, {}}, 8);
    // Nearly alternating: a float would not hold what the diagonal is off -4.
    for (const double q : {-6 - 1e-9, -6 - 5e-8}) {
      expect_like_double_precision({ZEB_PDEPL_RECTANGLE, q, axis(2, 0, 2, dd), y, {}}, 8);
    }
  }
  const zeb_pdepl_axis ring = axis(10, 0, 10, pp);
  // Six half waves of a ring have the eigenvalue 2.618034, which leaves only about 3.4e-5 on the
  // long lines.
  expect_like_double_precision({ZEB_PDEPL_BOX, -2.618, ring, ring, axis(400, 0, 400, nn)}, 400);
  // The first rows of a line alone are nearly singular.
  constexpr float points[] = {0, 1, 2, 3};
  const zeb_pdepl_axis side = axis(2, 0, 2, nn);
  // The first two unknowns have 2 - 1 = 1 on the diagonal and -1 beside it, so their determinant
  // is 0 but for the 1e-6. The Neumann end keeps the whole line solvable.
  check_solves<float>({ZEB_PDEPL_BOX, -1 + 1e-6, axis(3, 0, 0, dn, points), side, side});
  check_solves<float>(sphere(-36 / (pi * pi) * (1 + 1e-6), 6));
}

TEST(poisson_accuracy, fine_bands_of_the_sphere_cost_no_digits) {
  const int n = 4096;
  const zeb_pdepl_problem band{
      ZEB_PDEPL_SPHERE, 0, axis(2, 0, 2 * pi, pp), axis(n, 0.5, pi - 0.5, dd), {}};
  expect_like_double_precision(band, 20);
  matrix<double> u(3, n + 1, 1, 0);
  ASSERT_EQ(poisson_plan<double>(band).solve(u.data()), ZEB_PDEPL_SUCCESS);
  auto mirrored = u;
  // The band lies evenly about the equator and f is 1, so u must read the same from both ends.
  mirrored.fill([&](int i, int j) { return u(i, n - j); });
  EXPECT_TRUE(close(u, mirrored, 400));
}

TEST(poisson_accuracy, a_large_constant_in_f_hides_no_rest) {
  const int n = 4096;
  const zeb_pdepl_problem problem{
      ZEB_PDEPL_RECTANGLE, 0, axis(2, 0, 1, nn), axis(n, 0, 512, nn), {}};
  const auto solved = [&](double constant) {
    matrix<double> u(3, n + 1, 0, 0);
    // The rest is 1 on the first half, 0 in the middle and -1 on the second half, so its mean is 0
    // and the constant is all that must be removed. Both sums with 2^30 are exact in a double.
    u.fill([&](int, int j) { return constant + (2 * j < n) - (2 * j > n); });
    EXPECT_EQ(poisson_plan<double>(problem).solve(u.data()), ZEB_PDEPL_SUCCESS);
    return u;
  };
  EXPECT_LT(relative_error(solved(0x1p30), solved(0)), 1e-6);
}

/// The largest error against the smooth u for which f is given.
template <class Function>
double error_of(const zeb_pdepl_problem& problem, Function u, Function f) {
  // No boundary values are passed, so u must be 0 at Dirichlet ends and have the derivative 0 at
  // Neumann ends.
  const poisson_grid grid(problem);
  const auto sampled = [&](Function function) {
    return matrix<double>(grid.size(), 1).fill([&](int i, int) {
      const point p = grid.point_at(i);
      return function(grid.coordinate(0, p[0]), grid.coordinate(1, p[1]),
                      grid.dimensions == 3 ? grid.coordinate(2, p[2]) : 0);
    });
  };
  auto solution = sampled(f);
  EXPECT_EQ(poisson_plan<double>(problem).solve(solution.data()), ZEB_PDEPL_SUCCESS);
  return relative_error(solution, sampled(u));
}

TEST(poisson_order, smooth_solutions_converge_with_order_two_and_singular_ones_have_mean_zero) {
  using function = double (*)(double, double, double);
  using std::cos, std::sin;
  // Each f is -Δu + qu worked out by hand. In the box the three second derivatives give 3u and q =
  // 1 makes it 4u; on the sphere the Laplacian gives 2u and q makes it 3u.
  const struct {
    zeb_pdepl_problem (*problem)(int n);
    function u, f;
  } cases[] = {
      {[](int n) {
         return zeb_pdepl_problem{
             ZEB_PDEPL_RECTANGLE, 0, axis(n, 0, pi, nn), axis(n, 0, 2 * pi, pp), {}};
       },
       [](double x, double y, double) { return cos(x) + cos(y); },
       [](double x, double y, double) { return cos(x) + cos(y); }},
      {[](int n) {
         return zeb_pdepl_problem{ZEB_PDEPL_BOX, 1, axis(n, 0, pi, dd), axis(n, 0, pi / 2, dn),
                                  axis(n, 0, pi / 2, nd)};
       },
       [](double x, double y, double z) { return sin(x) * sin(y) * cos(z); },
       [](double x, double y, double z) { return 4 * sin(x) * sin(y) * cos(z); }},
      {[](int n) { return sphere(1, n + 4); },
       [](double phi, double theta, double) { return cos(theta) + sin(theta) * cos(phi); },
       [](double phi, double theta, double) { return 3 * (cos(theta) + sin(theta) * cos(phi)); }}};
  for (const auto& smooth : cases) {
    const double coarse = error_of(smooth.problem(32), smooth.u, smooth.f);
    EXPECT_LT(coarse, 0.01);
    // Half the step should give a quarter of the error. The sphere goes from 36 by 33 intervals to
    // 68 by 65, not quite double, so its ratio is a little below 4.
    EXPECT_NEAR(coarse / error_of(smooth.problem(64), smooth.u, smooth.f), 4, 0.6);
  }
}

TEST(poisson_threads, one_plan_gives_the_same_bits_in_any_arena_and_to_many_callers) {
  const zeb_pdepl_problem problem{ZEB_PDEPL_BOX, 0, axis(20, 0, 1, pp), axis(40, 0, 1, dn),
                                  axis(50, 0, 1, nn)};
  const manufactured<double> p(problem);
  const poisson_plan<double> plan(problem);
  // Each call solves in its own copy of f, so that concurrent callers share only the plan and the
  // boundary values, which they read.
  const auto solved = [&] {
    auto u = p.f;
    plan.solve(u.data(), p.faces);
    return u;
  };
  const auto first = solved();
  for (const int threads : {1, 3, 8})
    in_arena(threads, [&] { EXPECT_TRUE(same(solved(), first)); });
  in_application_loop(8, [&](int) { EXPECT_TRUE(same(solved(), first)); });
}

TEST(poisson_input, is_refused_with_its_status) {
  constexpr float falling[] = {0, 2, 1};
  const auto with = [](zeb_pdepl_problem problem, zeb_pdepl_axis zeb_pdepl_problem::*member,
                       zeb_pdepl_axis changed) {
    problem.*member = changed;
    return problem;
  };
  constexpr auto x = &zeb_pdepl_problem::x, y = &zeb_pdepl_problem::y;
  const zeb_pdepl_problem plain = rectangle(0, dd, dd);
  const zeb_pdepl_axis huge = axis(1 << 27, 0, 1, dd);
  // In turn: q is no number, the pair is unknown, one interval, an empty range, an odd period in
  // x, falling points, an angle beyond pi, a pole-to-pole axis that ends before pi, an unknown
  // geometry, steps whose squares overflow or underflow a float, and more points than an int can
  // count.
  for (const zeb_pdepl_problem& bad :
       {rectangle(NAN, dd, dd), rectangle(0, 5, dd), with(plain, y, axis(1, 0, 1, dd)),
        with(plain, x, axis(4, 1, 1, dd)), with(plain, x, axis(7, 0, 1, pp)),
        with(box(0, dd, dd, dd), x, axis(2, 0, 0, dd, falling)),
        with(sphere(0), y, axis(4, 0, 3.2, dd)), with(sphere(0), y, axis(4, 0, 3, pp)),
        zeb_pdepl_problem{3, 0, plain.x, plain.y, {}}, with(plain, y, axis(4, 0, 1e20, dd)),
        with(plain, y, axis(4, 0, 1e-23, dd)),
        zeb_pdepl_problem{ZEB_PDEPL_BOX, 0, huge, huge, huge}}) {
    const poisson_plan<float> plan(bad);
    EXPECT_EQ(plan.status, ZEB_PDEPL_BAD_ARGUMENT);
    EXPECT_EQ(plan, nullptr);
  }
  const zeb_pdepl_problem varying = nonuniform_box(0, dd, dd, dd);
  EXPECT_EQ(poisson_plan<double>(varying).status, ZEB_PDEPL_NOT_SUPPORTED);
  EXPECT_EQ(poisson_plan<float>(with(plain, x, varying.x)).status, ZEB_PDEPL_NOT_SUPPORTED);
  EXPECT_EQ(poisson_plan<float>(with(sphere(0), y, axis(4, 1, 2, dn))).status,
            ZEB_PDEPL_NOT_SUPPORTED);

  double grid[9] = {};
  // A plan belongs to one precision, and the solver of the other refuses it.
  EXPECT_EQ(zeb_pdepl_d_solve(poisson_plan<float>(plain), grid, nullptr, nullptr),
            ZEB_PDEPL_BAD_ARGUMENT);
  EXPECT_EQ(poisson_plan<double>(plain).solve(nullptr), ZEB_PDEPL_BAD_ARGUMENT);
  // The constant mode along x leaves -2 + 2 on the diagonal.
  const poisson_plan<double> resonant(
      {ZEB_PDEPL_RECTANGLE, -2, axis(2, 0, 2, nn), axis(2, 0, 2, dd), {}});
  EXPECT_EQ(resonant.solve(grid), ZEB_PDEPL_ZERO_PIVOT);
  const zeb_pdepl_problem whole{
      ZEB_PDEPL_SPHERE, -64 / (pi * pi), axis(2, 0, 2 * pi, pp), axis(4, 0, pi, pp), {}};
  EXPECT_EQ(poisson_plan<double>(whole).solve(std::vector<double>(15, 1).data()),
            ZEB_PDEPL_ZERO_PIVOT);
}

TEST(poisson_memory, a_refusal_is_a_status_and_leaves_the_plan_good) {
  // Lines this long are transformed in memory of the heap.
  const zeb_pdepl_problem problem{
      ZEB_PDEPL_RECTANGLE, 0, axis(1024, 0, 100, pp), axis(2, 0, 1, nn), {}};
  const manufactured<double> p(problem);
  auto expected = p.f;
  poisson_plan<double>(problem).solve(expected.data(), p.faces);
  // The expected values are computed before any request is refused. A refusal may strike while the
  // plan is made or while it solves, and status takes the first failure of the two.
  in_arena(1, [&] {
    refusing_each_request([&](const core_watch& watch) {
      const poisson_plan<double> plan(problem);
      auto u = p.f;
      const int status =
          plan.status != ZEB_PDEPL_SUCCESS ? plan.status : plan.solve(u.data(), p.faces);
      EXPECT_EQ(status, watch.has_refused() ? ZEB_PDEPL_NO_MEMORY : ZEB_PDEPL_SUCCESS);
      if (plan == nullptr) return;
      // A failed solve may have changed u, so f is restored first. The same plan must then give
      // the same bits as one that was never refused memory.
      if (status != ZEB_PDEPL_SUCCESS) plan.solve((u = p.f).data(), p.faces);
      EXPECT_TRUE(same(u, expected));
    });
  });
}

}  // namespace
}  // namespace zeb::test
