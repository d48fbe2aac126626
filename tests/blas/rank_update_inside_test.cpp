/*
 * Tests three building blocks of the rank updates without computing an update: the sharing of a
 * triangle's columns, the choice of whether to split k, and the barrier on which a group of
 * threads waits. The first two are pure decisions, checked against tables of numbers. The barrier
 * is run by real threads, and its yields are counted by a replacement of the core's yield
 * function.
 */
#include <array>
#include <atomic>
#include <thread>
#include <vector>

#include "blas/rank_update_models.hpp"
#include "blas/spin_barrier.hpp"
#include "blas/triangle_split.hpp"
#include "tests/support/test.hpp"
#include "zeb_core/serv.hpp"

namespace {

// Atomic, because any waiting thread may count here.
std::atomic<int> yields = 0;

}  // namespace

// Stands at global scope to take the place of the core's function. It still gives up the
// processor, so a waiting thread lets the late one run.
void zeb_serv_thread_yield() noexcept {
  ++yields;
  std::this_thread::yield();
}

namespace zeb::test {
namespace {

using blas::triangle, blas::triangle_column_range;

/// The first column of every share, and the end of the last.
std::vector<int> borders_of(int shares, int n, triangle side) {
  std::vector<int> borders{0};
  for (int index = 0; index < shares; ++index) {
    const share columns = triangle_column_range(index, shares, n, side);
    // A share has to begin where the one before it ended, which rules out gaps and overlaps.
    EXPECT_EQ(columns.first, borders.back());
    borders.push_back(columns.end());
  }
  return borders;
}

TEST(triangle_column_range, balances_the_elements) {
  // Column j of the lower triangle holds 100 - j elements, so the early shares are narrow. The
  // four get 1309, 1256, 1260 and 1225 of the 5050 elements.
  EXPECT_EQ(borders_of(4, 100, triangle::lower), (std::vector{0, 14, 30, 51, 100}));
  EXPECT_EQ(borders_of(4, 100, triangle::upper), (std::vector{0, 49, 70, 86, 100}));
  EXPECT_EQ(borders_of(3, 10, triangle::lower), (std::vector{0, 2, 5, 10}));
  // With more shares than columns some are empty, here the first three.
  EXPECT_EQ(borders_of(4, 2, triangle::upper), (std::vector{0, 0, 0, 0, 2}));
  // At the largest int a product of two orders no longer fits 32 bits. The upper triangle's
  // elements grow with the square of the column, so a quarter of them ends at half the order.
  EXPECT_EQ(borders_of(4, 2147483647, triangle::upper),
            (std::vector{0, 1073741823, 1518500249, 1859775392, 2147483647}));
}

TEST(ksplit_models, decide_as_fitted) {
  using enum operation_kind;
  using blas::ksplit_pays;
  using size = std::array<int, 2>;
  // The split sizes must pay and the plain ones must not. Many of them are neighbours across a
  // limit, such as a k of 456 and 455 for ssyrk at order 16. A longer k does not suffice: cherk at
  // order 16 splits at 900 and 1200 but not at 910.
  struct model {
    const char* name;
    bool (*pays)(operation_kind, int n, int k);
    operation_kind kind;
    std::vector<size> split, plain;
  };
  const model models[] = {
      {"ssyrk",
       ksplit_pays<float>,
       symmetric_rank_k,
       {{16, 700}, {450, 6964}, {16, 456}},
       {{16, 288}, {16, 455}, {15, 9000}, {451, 9000}}},
      {"dsyrk",
       ksplit_pays<double>,
       symmetric_rank_k,
       {{30, 520}, {100, 1200}, {100, 1100}, {346, 2160}},
       {{30, 500}, {347, 2160}, {400, 1100}, {100, 1096}}},
      {"csyrk",
       ksplit_pays<zeb_complex_float>,
       symmetric_rank_k,
       {{16, 850}, {346, 2156}, {200, 1410}},
       {{100, 1000}, {16, 700}, {347, 9000}, {200, 1409}}},
      {"zsyrk",
       ksplit_pays<zeb_complex_double>,
       symmetric_rank_k,
       {{16, 530}, {244, 1214}, {300, 9500}},
       {{16, 529}, {245, 6961}, {300, 9000}}},
      {"cherk",
       ksplit_pays<zeb_complex_float>,
       hermitian_rank_k,
       {{16, 1200}, {16, 900}, {80, 1100}, {100, 1150}},
       {{50, 1000}, {16, 910}, {341, 9000}, {100, 1000}, {200, 1409}}},
      {"zherk",
       ksplit_pays<zeb_complex_double>,
       hermitian_rank_k,
       {{16, 446}, {100, 800}, {300, 9500}},
       {{16, 445}, {100, 780}, {300, 9000}, {245, 8475}}},
      {"ssyr2k",
       ksplit_pays<float>,
       symmetric_rank_2k,
       {{104, 1000}, {40, 700}, {450, 5000}, {100, 1000}},
       {{300, 1300}, {16, 480}, {100, 1050}, {104, 1090}}},
      {"dsyr2k",
       ksplit_pays<double>,
       symmetric_rank_2k,
       {{100, 1500}, {40, 700}, {340, 2500}, {200, 1500}},
       {{100, 1400}, {40, 600}, {347, 2500}}},
      {"cher2k",
       ksplit_pays<zeb_complex_float>,
       hermitian_rank_2k,
       {{100, 1500}, {60, 1400}, {60, 1260}, {40, 700}},
       {{60, 1300}, {200, 1500}, {40, 650}, {346, 9000}}},
      {"zsyr2k",
       ksplit_pays<zeb_complex_double>,
       symmetric_rank_2k,
       {{16, 740}, {16, 1977}, {100, 1850}, {300, 9210}},
       {{16, 720}, {300, 9209}, {450, 300}}},
  };
  for (const auto& [name, pays, kind, split, plain] : models) {
    for (const auto [n, k] : split) EXPECT_TRUE(pays(kind, n, k)) << describe(name, n, k);
    for (const auto [n, k] : plain) EXPECT_FALSE(pays(kind, n, k)) << describe(name, n, k);
  }
}

TEST(spin_barrier, keeps_a_group_in_step) {
  constexpr int members = 4, rounds = 200;
  blas::spin_barrier barrier;
  int lock_word = 0;
  std::array<int, members> round_of{};
  const auto take_part = [&](int member) {
    for (int round = 1; round <= rounds; ++round) {
      round_of[member] = round;
      // After this wait every member must see the round of all the others.
      blas::spin_barrier_wait(barrier, member, members, lock_word, blas::barrier_spin_limit);
      for (const int seen : round_of) EXPECT_EQ(seen, round);
      // The second wait keeps a fast member from writing the next round while others still read
      // this one.
      blas::spin_barrier_wait(barrier, member, members, lock_word, blas::barrier_spin_limit);
    }
  };
  {
    std::vector<std::jthread> group;
    for (int member = 0; member < members; ++member) group.emplace_back(take_part, member);
  }
  // Two waits in 200 rounds, with three arrivals counted in each, make 1200.
  EXPECT_EQ(barrier.arrivals, 2 * rounds * (members - 1));
  EXPECT_EQ(barrier.generation, barrier.arrivals);
}

TEST(spin_barrier, yields_while_a_member_is_late) {
  blas::spin_barrier barrier;
  int lock_word = 0;
  // Yields of an earlier test would otherwise release the late member at once.
  yields = 0;
  // Stays away until three yields are counted. Its own yields go straight to the standard library
  // and do not count, so they must come from the member at the barrier.
  const std::jthread late([&] {
    while (yields < 3) std::this_thread::yield();
    blas::spin_barrier_wait(barrier, 1, 2, lock_word, blas::barrier_spin_limit);
  });
  blas::spin_barrier_wait(barrier, 0, 2, lock_word, blas::barrier_spin_limit);
  EXPECT_GE(yields, 3);
}

}  // namespace
}  // namespace zeb::test
