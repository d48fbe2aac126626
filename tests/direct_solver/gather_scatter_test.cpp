/// The way into the factor's order and back, and the solve with a diagonal matrix.

#include <vector>

#include "tests/support/test.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"

namespace zeb::test {
namespace {

using namespace direct_solver;

// Runs the gather, scatter and diagonal solve routines on two to four rows and compares with
// results worked out by hand. Real and complex types share one table of cases, since two_columns
// and numbers turn three plain doubles into two columns of the tested type. Outputs that must
// partly stay untouched start as 9, so a surviving 9 shows that nothing was written there.
template <class T>
std::vector<T> numbers(std::vector<double> values) {
  std::vector<T> result;
  for (const double value : values) result.push_back(number<T>(value, -2 * value));
  return result;
}

/// Two columns, the second twice the first; 9 marks an entry that is not written.
template <class T>
std::vector<T> two_columns(std::vector<double> first) {
  for (int i = 0; i < 3; ++i) first.push_back(first[i] == 9 ? 9 : 2 * first[i]);
  return numbers<T>(first);
}

struct transfer_case {
  int type, trans, scaling, divide, first;
  std::vector<double> expected;
};

// Both count from 1 and undo each other: match_perm[perm[i]] runs through 1, 2, 3, so a transfer
// that applies both keeps the order.
constexpr int perm[] = {3, 1, 2}, match_perm[] = {2, 3, 1};

// Powers of two keep the scaled values exact for EXPECT_EQ. Cases that go through match_perm use
// the last three factors, the others the first three.
template <class T>
constexpr real_t<T> scale[] = {2, 4, 8, 16, 32, 64};

ZEB_TYPED_SUITE(transfer, all_types);

TYPED_TEST(transfer, gathers_by_the_rule_of_type_and_system) {
  using T = TypeParam;
  // From {1, 3, 5}, type -2 gives 5 * 8, 1 * 2, 3 * 4, and type 6 divides: 1 / 2, 3 / 4. Type 11
  // with scaling gives 1 * 16, 3 * 32, 5 * 64 although divide is set. A first of 4 is past the end
  // and writes nothing.
  const transfer_case cases[] = {{11, 0, 0, 1, 1, {5, 1, 3}},     {-2, 1, 1, 0, 1, {40, 2, 12}},
                                 {6, 0, 1, 1, 2, {9, 0.5, 0.75}}, {11, 0, 1, 1, 1, {16, 96, 320}},
                                 {13, 2, 1, 1, 1, {40, 2, 12}},   {2, 0, 1, 0, 4, {9, 9, 9}}};
  for (const transfer_case& c : cases) {
    const auto run = [&](auto gather) {
      std::vector<T> x = two_columns<T>({9, 9, 9});
      gather(nullptr, 3, c.type, 2, x.data(), two_columns<T>({1, 3, 5}).data(), perm, match_perm,
             scale<T>, c.scaling, c.divide, c.first, c.trans);
      EXPECT_EQ(x, two_columns<T>(c.expected)) << describe(c.type, c.trans);
    };
    run(psol_fwgath);
    run(psol_fwgath_vyn);
  }
}

TYPED_TEST(transfer, scatters_into_b_or_in_place) {
  using T = TypeParam;
  // Here first counts in the factor's order: with 2, solved[0] is skipped, and its target, perm[0]
  // = 3, keeps the 9.
  const transfer_case cases[] = {
      {11, 1, 0, 0, 1, {3, 5, 1}},          {-2, 1, 1, 0, 1, {6, 20, 8}},
      {11, 0, 1, 1, 1, {1.5, 1.25, 0.125}}, {13, 2, 1, 0, 1, {16, 96, 320}},
      {11, 1, 1, 0, 3, {9, 9, 320}},        {2, 0, 0, 0, 2, {3, 5, 9}}};
  const std::vector<double> solved{1, 3, 5};
  for (const transfer_case& c : cases) {
    // Destination 0 writes x, 1 writes b, and 2 writes neither.
    for (const int destination : {0, 1, 2}) {
      SCOPED_TRACE(describe(c.type, c.trans, c.first, "destination", destination));
      std::vector<double> in_place = c.expected;
      for (int i = 0; i < 3; ++i) in_place[i] = in_place[i] == 9 ? solved[i] : in_place[i];
      const auto threads_after = [&](auto scatter) {
        std::vector<T> x = two_columns<T>(solved), b = two_columns<T>({9, 9, 9}), work(3);
        int threads = 8;
        scatter(destination, &threads, 3, c.type, 2, x.data(), b.data(), work.data(), perm,
                scale<T>, match_perm, 4, c.scaling, c.divide, c.first, c.trans);
        EXPECT_EQ(x, two_columns<T>(destination == 0 ? in_place : solved));
        EXPECT_EQ(b, two_columns<T>(destination == 1 ? c.expected : std::vector<double>{9, 9, 9}));
        return threads;
      };
      EXPECT_EQ(threads_after(psol_bwscat), 2);
      EXPECT_EQ(threads_after(psol_bwscat_vyn), 8);
    }
  }
}

TEST(diagonal, counts_the_signs_and_stops_at_a_zero) {
  using values = std::vector<double>;
  values d{2, -1, -0.0, 4}, b{2, 3, 8, 4, 4, 5, 0, 8}, x(8, 9);
  int error = 9, positive = 9, negative = 9;
  const auto run = [&](int copy_back, int solve, int parts) {
    diag_vortane(4, 2, nullptr, nullptr, d.data(), b.data(), x.data(), &error, copy_back, solve,
                 parts, &positive, &negative);
    return std::tuple(error, positive, negative);
  };
  // The error is minus the position of the zero, counted from 1, and only the signs before it are
  // counted.
  EXPECT_EQ(run(1, 1, 1), std::tuple(-3, 1, 1));
  d[2] = NAN;
  // NaN does not stop the count and goes with the negative ones. A solve of 2 leaves x alone.
  EXPECT_EQ(run(1, 2, 1), std::tuple(0, 2, 2));
  EXPECT_EQ(x, values(8, 9));

  d[2] = 8;
  // More parts than rows must work too. A copy_back of 2 keeps b, which the next run needs as its
  // right-hand sides.
  EXPECT_EQ(run(2, 1, 7), std::tuple(0, 3, 1));
  EXPECT_EQ(x, (values{1, -3, 1, 1, 2, -5, 0, 2}));
  EXPECT_NE(b, x);
  run(1, 1, 3);
  EXPECT_EQ(b, x);
}

ZEB_TYPED_SUITE(complex_diagonal, complex_types);

TYPED_TEST(complex_diagonal, divides_beyond_the_range_of_the_square) {
  using T = TypeParam;
  using limits = std::numeric_limits<real_t<T>>;
  // The squares of these parts underflow to 0 or overflow to infinity, so a division by way of the
  // squared magnitude would fail.
  const T tiny{limits::min(), limits::min()}, huge{0, limits::max()};
  std::vector<T> d{tiny, huge}, b = d, x(2);
  int error = 9;
  diag_vortane(2, 1, nullptr, nullptr, d.data(), b.data(), x.data(), &error, 0, 1, 1, 0, nullptr);
  EXPECT_EQ(x, (std::vector<T>{1, 1}));
  // The 1 before nullptr asks for division by the conjugate: (1 + i) / (1 - i) = i, and i / -i =
  // -1.
  diag_vortane(2, 1, nullptr, nullptr, d.data(), b.data(), x.data(), &error, 1, 1, 1, 1, nullptr);
  EXPECT_EQ(b, (std::vector<T>{{0, 1}, -1}));
  EXPECT_EQ(error, 0);
  d[1] = 0;
  diag_vortane(2, 1, nullptr, nullptr, d.data(), b.data(), x.data(), &error, 0, 1, 1, 0, nullptr);
  EXPECT_EQ(error, -2);
}

}  // namespace
}  // namespace zeb::test
