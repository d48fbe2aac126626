/// The sweeps' drivers, called with what the solver's entry never gives them.

#include <array>

#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/poisson/grid.hpp"

namespace {

/// The work lines that the transforms were given, as far as `recorded_length`.
std::vector<std::vector<float>> recorded;
// While this is 0 nothing is recorded. The vector has no lock, so a length is set only around
// sweeps of a block with a single line.
int recorded_length = 0;

}  // namespace

// Stand-ins that leave the line as it is, and fail on one that holds a negative number.
void zeb_pdett_s_forward_trig_transform(float* line, const void* const*, const int*, const float*,
                                        int* stat) noexcept {
  if (recorded_length > 0) recorded.emplace_back(line, line + recorded_length);
  // The tests cause a failure by making the second entry of a line negative.
  if (line[1] < 0) *stat = 1;
}
// Since neither transform changes the line, what the tests see is the work of the drivers alone:
// folding, reversing, scaling and copying.
void zeb_pdett_s_backward_trig_transform(float*, const void* const*, const int*, const float*,
                                         int*) noexcept {}

namespace zeb::test {
namespace {

using namespace poisson;
using driver = int (*)(const pl_params*);
using line = std::vector<float>;

// Pastes the name of one driver for single precision and a comma. The arrays are indexed by
// boundary_pair, so the pairs must come in the order dd, dn, nd, nn, pp.
#define ZEB_DRIVER(p, sweep, pair) zeb_pdepl_##p##_##sweep##_##pair,
#define ZEB_DRIVERS(sweep) \
  std::array<driver, 5> { ZEB_PDEPL_FOR_PAIRS(ZEB_DRIVER, s, sweep) }

/// A block for single precision whose lines all have the diagonal c.
struct filled_block : pl_params {
  // The sizes count intervals, so values needs (x + 1)(y + 1)(z + 1) entries. The base keeps
  // pointers into the members below, so a block must not be copied or moved. There is room for 64
  // diagonals.
  filled_block(int x, int y, int z, line given, float c = 0)
      : values(std::move(given)), diagonals(64, c) {
    nx = x, ny = y, nz = z;
    grid.s = values.data();
    lu2_coef.s = lu3_coef_xz.s = diagonals.data();
    // A diagonal in three dimensions has two parts; with zeros for the second one the sum stays c.
    lu3_coef_y.s = zeros;
    real_params.s = reals;
    int_params = integers;
    for (const int position : {19, 21, 25, 27}) integers[position] = 1;
    // The index in reals at which the weights of the intervals start: entries 4 to 11 are all 1.
    integers[entry::interval_weights] = 4;
  }

  line values, diagonals;
  float zeros[64] = {}, reals[16] = {0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1};
  int integers[entry::int_params_length] = {};
};

TEST(poisson_sweeps, with_edges_the_end_points_join_the_transforms) {
  const line u{1, 2, 4, 8};
  // One entry for each pair, in the order of boundary_pair: the lines the transform is given, then
  // the values after the forward and after the backward sweep. Neumann ends arrive doubled, and dn
  // arrives reversed. For pp the four points are one period, folded into sums and differences: 2 +
  // 8 = 10 and 2 - 8 = -6. Half of these, 5 and -3, are stored, and 5 - 3 and 5 + 3 give 2 and 8
  // back.
  const struct {
    std::vector<line> given;
    line forward, back;
  } cases[] = {{{{1, 2, 4, 8}}, u, u},
               {{{16, 4, 2, 1}}, {16, 4, 2, 1}, {1, 2, 4, 16}},
               {{{2, 2, 4, 8}}, {2, 2, 4, 8}, {2, 2, 4, 8}},
               {{{2, 2, 4, 16}}, {2, 2, 4, 16}, {2, 2, 4, 16}},
               {{{2, 10, 8}, {0, -6, 0}}, {1, 5, 4, -3}, u}};
  const std::array<driver, 5> forward[] = {ZEB_DRIVERS(ft_3d_x), ZEB_DRIVERS(ft_3d_y),
                                           ZEB_DRIVERS(ft_3d_z)};
  const std::array<driver, 5> backward[] = {ZEB_DRIVERS(inv_ft_3d_x), ZEB_DRIVERS(inv_ft_3d_y),
                                            ZEB_DRIVERS(inv_ft_3d_z)};
  for (const axis along : {x_axis, y_axis, z_axis}) {
    for (const boundary_pair pair : {dd, dn, nd, nn, pp}) {
      SCOPED_TRACE(describe(along, pair));
      filled_block block(3 * (along == x_axis), 3 * (along == y_axis), 3 * (along == z_axis), u);
      block.edge_s = 1;
      recorded.clear();
      // A folded period of 4 has the entries 0 to 2. The line for dd has one more entry in front
      // of its points, which is dropped below before comparing.
      recorded_length = pair == pp ? 3 : pair == dd ? 5 : 4;
      EXPECT_EQ(forward[along][pair](&block), pair == pp ? -1 : 0);
      recorded_length = 0;
      if (pair == dd) recorded.at(0).erase(recorded[0].begin());
      EXPECT_EQ(recorded, cases[pair].given);
      EXPECT_EQ(block.values, cases[pair].forward);
      backward[along][pair](&block);
      EXPECT_EQ(block.values, cases[pair].back);
    }
  }
}

TEST(poisson_sweeps, with_edges_the_end_points_are_unknowns_and_the_sign_flag_negates) {
  // With c = 3 and weights of 1 these give u, which has zeros beyond its Dirichlet ends.
  const line u{1, 2, -1, 3}, negated{-1, -2, 1, -3};
  // Inside, f is 3u less both neighbours: 3 * 2 - 1 + 1 = 6. At a Neumann end the one neighbour
  // counts twice and the row is halved: (3 * 3 + 2) / 2 = 5.5. For pp the ends are neighbours: 3 -
  // 2 - 3 = -2.
  const line f[] = {
      {1, 6, -8, 10}, {1, 6, -8, 5.5}, {-0.5, 6, -8, 10}, {-0.5, 6, -8, 5.5}, {-2, 6, -8, 9}};
  const auto uniform = ZEB_DRIVERS(lu_3d), nonuniform = ZEB_DRIVERS(lu_nonuniform_3d);
  const auto expect_near = [](const line& actual, const line& expected) {
    for (int j = 0; j < 4; ++j) EXPECT_NEAR(actual[j], expected[j], 1e-5);
  };
  for (const boundary_pair pair : {dd, dn, nd, nn, pp}) {
    SCOPED_TRACE(pair);
    // The nonuniform sweep adds the weights of both intervals to the diagonal, so 1 + 1 + 1 there
    // matches the 3 of the uniform one. The negated flag is set for this block alone.
    filled_block along_z(0, 0, 3, f[pair], 3), along_x(3, 0, 0, f[pair], 1);
    along_z.edge_s = along_x.edge_s = along_x.integers[entry::negated] = 1;
    EXPECT_EQ(nonuniform[pair](&along_x), 0);
    expect_near(along_x.values, negated);
    EXPECT_EQ(uniform[pair](&along_z), 0);
    // The uniform cycle knows no edges.
    if (pair == pp) {
      EXPECT_EQ(along_z.values[3], along_z.values[0]);
    } else {
      expect_near(along_z.values, u);
    }
  }
}

TEST(poisson_sweeps, a_line_of_half_a_wave_fails) {
  constexpr double c = -1;
  filled_block block(0, 3, 0, {0, 1, 2, 0});
  // The diagonal becomes -1 + 2 = 1. The two unknowns between the ends then carry half of a wave
  // of 6 points, and their determinant 1 * 1 - 1 is 0. The coefficient is read in double precision
  // here.
  block.adds_2_to_diagonals = block.may_have_waves = true;
  block.lu2_coef.d = &c;
  EXPECT_EQ(zeb_pdepl_s_lu_2d_dd(&block), -1);
}

TEST(poisson_sweeps, a_zero_pivot_is_replaced_and_passes_only_where_the_rules_say) {
  // In the first case the second pivot is 1 - 1 = 0. With 1 in its place u is 2 + 1 = 3 and then 1
  // + 3 = 4, but the status tells of the failure. Whether a singular nn or pp line passes depends
  // on mode0_flag: it must be 0 for nn in the 3d and nonuniform sweeps and 1 for the others. A
  // single dn unknown with diagonal 0 passes when its f is 0 and fails when it is 5.
  const struct {
    driver solve;
    axis along;
    float c;
    int mode0_flag;
    line f, u;
    int status;
  } cases[] = {{zeb_pdepl_s_lu_2d_dd, y_axis, 1, 0, {7, 1, 2, 7}, {7, 4, 3, 7}, -1},
               {zeb_pdepl_s_lu_2d_nd, y_axis, 0, 0, {3, 7}, {3, 7}, -1},
               {zeb_pdepl_s_lu_2d_dn, y_axis, 0, 0, {7, 0}, {7, 0}, 0},
               {zeb_pdepl_s_lu_2d_dn, y_axis, 0, 1, {7, 5}, {7, 0}, -1},
               // All digits of a small diagonal count.
               {zeb_pdepl_s_lu_2d_dn, y_axis, 1e-9F, 0, {7, 1}, {7, 2e9F}, 0},
               {zeb_pdepl_s_lu_2d_nd, y_axis, 1e-9F, 0, {1, 7}, {2e9F, 7}, 0},
               {zeb_pdepl_s_lu_2d_nn, y_axis, 2, 1, {1, 5}, {1, 0}, 0},
               {zeb_pdepl_s_lu_2d_nn, y_axis, 2, 0, {1, -1}, {3, 2}, -1},
               {zeb_pdepl_s_lu_3d_nn, z_axis, 2, 0, {1, -1}, {1, 0}, 0},
               {zeb_pdepl_s_lu_3d_nn, z_axis, 2, 1, {1, 5}, {3, 2}, -1},
               {zeb_pdepl_s_lu_2d_pp,
                y_axis,
                2,
                1,
                {2, 0, 0, 0, 9, 7},
                {1.6F, 1.2F, 0.8F, 0.4F, 0, 1.6F},
                0},
               {zeb_pdepl_s_lu_3d_pp,
                z_axis,
                2,
                0,
                {2, 0, 0, 0, 9, 7},
                {1.6F, 1.2F, 0.8F, 0.4F, 0, 1.6F},
                -1},
               {zeb_pdepl_s_lu_nonuniform_3d_dd, x_axis, -2, 0, {7, 5, 7}, {7, 1, 7}, -1},
               {zeb_pdepl_s_lu_nonuniform_3d_dn, x_axis, -2, 0, {7, 5}, {7, 5}, -1},
               {zeb_pdepl_s_lu_nonuniform_3d_nn, x_axis, 0, 0, {1, -1}, {1, 0}, 0},
               {zeb_pdepl_s_lu_nonuniform_3d_nn, x_axis, 0, 1, {1, 5}, {1, 0}, -1},
               {zeb_pdepl_s_lu_nonuniform_3d_pp, x_axis, 0, 1, {27, 0, 0, 7}, {8, 5, 2, 8}, 0},
               {zeb_pdepl_s_lu_nonuniform_3d_pp, x_axis, 0, 0, {27, 0, 0, 7}, {8, 5, 2, 8}, -1},
               {zeb_pdepl_s_lu_nonuniform_3d_pp, x_axis, -1, 0, {0, 0, 0, 7}, {0, 0, 0, 0}, -1}};
  for (const auto& rule : cases) {
    SCOPED_TRACE(&rule - cases);
    const int n = static_cast<int>(rule.f.size()) - 1;
    filled_block block(n * (rule.along == x_axis), n * (rule.along == y_axis),
                       n * (rule.along == z_axis), rule.f, rule.c);
    block.mode0_flag = rule.mode0_flag;
    EXPECT_EQ(rule.solve(&block), rule.status);
    // The 7s at Dirichlet ends must survive, and the last point of a period must end up equal to
    // the first.
    for (int j = 0; j <= n; ++j) EXPECT_FLOAT_EQ(block.values[j], rule.u[j]);
  }

  // In a box the singular cycles of x index 0 pass, whatever their plane.
  for (const int nx : {0, 1}) {
    filled_block planes(nx, 1, 3, line(16), 2);
    planes.mode0_flag = 1;
    EXPECT_EQ(zeb_pdepl_s_lu_3d_pp(&planes), -nx);
  }
}

TEST(poisson_sweeps, a_sine_of_0_ends_no_meridian) {
  const float sines[] = {0, 1, 0, 1, 0};
  // The 0 in the middle is an inner row, not an end. The line must still be solved as one, with 0
  // in that row and equal values on both sides.
  filled_block block(0, 4, 0, line(5, 3), 2);
  block.sph_coef.s = sines;
  EXPECT_EQ(zeb_pdepl_s_lu_sph_2d_dd(&block), 0);
  EXPECT_EQ(block.values, (line{3, 1, 0, 1, 3}));
}

TEST(poisson_sweeps, a_uniform_line_is_solved_as_if_it_were_alone) {
  // With a diagonal of 1 the second pivot is 0.
  const float diagonals[] = {3, 2.5F, 1, 2.01F, 7, 4, 2.2F};
  const auto solvers = ZEB_DRIVERS(lu_2d);
  for (const boundary_pair pair : {dd, dn, nd, nn, pp}) {
    for (const int lines : {2, 3, 5, 7, 12, 13}) {
      for (const int n : {2, 8, 9, 17, 40}) {
        SCOPED_TRACE(describe(pair, lines, n));
        filled_block together(lines - 1, n, 0, line(lines * (n + 1)));
        for (std::size_t i = 0; i < together.values.size(); ++i) together.values[i] = i % 10;
        for (int i = 0; i < lines; ++i) together.diagonals[i] = diagonals[i % 7];
        // Kept because the sweep overwrites it; the same numbers then go to each line alone. Point
        // j of line i is at i + lines * j.
        const line f = together.values;
        const int status = solvers[pair](&together);

        int failures = 0;
        for (int i = 0; i < lines; ++i) {
          filled_block alone(0, n, 0, line(n + 1), diagonals[i % 7]);
          for (int j = 0; j <= n; ++j) alone.values[j] = f[i + lines * j];
          failures += solvers[pair](&alone);
          for (int j = 0; j <= n; ++j) {
            EXPECT_FLOAT_EQ(together.values[i + lines * j], alone.values[j]);
          }
        }
        // Both are sums of negative counts, so a failing line must not hide or add the failure of
        // another.
        EXPECT_EQ(status, failures);
      }
    }
  }
}

TEST(poisson_sweeps, failures_are_counted_by_chunks_of_six_lines_or_more) {
  // The chunks are the rows 0 to 7, 8 to 15 and 16 to 22.
  const std::pair<std::vector<int>, int> cases[] = {
      {{}, 0}, {{0, 7}, -1}, {{7, 8}, -2}, {{8, 15}, -1}, {{3, 15, 16}, -3}};
  for (const auto& [failing_rows, expected] : cases) {
    filled_block block(2, 22, 0, line(3 * 23, 1));
    // A chunk counts once however many of its rows fail: rows 0 and 7 give -1, while 7 and 8 lie
    // in two chunks and give -2.
    for (const int row : failing_rows) block.values[3 * row + 1] = -1;
    EXPECT_EQ(zeb_pdepl_s_ft_2d_nn(&block), expected);
    // A doubled Neumann end in the last row shows that the sweep went on after the failures.
    EXPECT_EQ(block.values.back(), 2);
  }

  filled_block block(2, 22, 0, line(3 * 23, 1));
  // Without memory each of the three chunks fails. A status that is already set is returned at
  // once, and in both cases the values stay untouched.
  const core_watch refusing(core_watch::all);
  EXPECT_EQ(zeb_pdepl_s_ft_2d_nn(&block), -3);
  block.status = -9;
  EXPECT_EQ(zeb_pdepl_s_ft_2d_nn(&block), -9);
  EXPECT_EQ(block.values, line(3 * 23, 1));
}

TEST(poisson_sweeps, lines_that_make_no_sense_fail_and_stay_as_they_are) {
  const line u{1, 2, 3, 4, 5, 6, 7, 8};
  // Refused are odd periods, where an edge of 1 turns 6 intervals into 7 points, an edge of 2, a
  // negative length and periods of one interval. A negative ny means that there are no lines,
  // which is no failure.
  const struct {
    driver sweep;
    int nx, ny, edge, status;
  } cases[] = {
      {zeb_pdepl_s_ft_2d_pp, 7, 0, 0, -1},   {zeb_pdepl_s_inv_ft_3d_x_pp, 6, 0, 1, -1},
      {zeb_pdepl_s_ft_3d_x_dd, 7, 0, 2, -1}, {zeb_pdepl_s_ft_2d_nn, -5, 0, 0, -1},
      {zeb_pdepl_s_lu_2d_pp, 3, 1, 0, -1},   {zeb_pdepl_s_lu_nonuniform_3d_pp, 1, 0, 0, -1},
      {zeb_pdepl_s_ft_2d_pp, 7, -1, 0, 0},   {zeb_pdepl_s_ft_2d_nn, 7, -9, 0, 0}};
  for (const auto& senseless : cases) {
    SCOPED_TRACE(&senseless - cases);
    // A diagonal of 3 gives no zero pivot, so a failure can only come from the sizes.
    filled_block block(senseless.nx, senseless.ny, 0, u, 3);
    block.edge_s = senseless.edge;
    EXPECT_EQ(senseless.sweep(&block), senseless.status);
    EXPECT_EQ(block.values, u);
  }
}

TEST(poisson_sweeps, the_thread_query_answers_1_and_0) {
  // The 7s show that both answers are really written.
  int first = 7, second = 7;
  zeb_pdepl_pl_get_max_thread(&first, &second);
  EXPECT_EQ(std::pair(first, second), std::pair(1, 0));
}

}  // namespace
}  // namespace zeb::test
