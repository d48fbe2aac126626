/// The distributed launcher of the threaded solve, on factors too small for the dispatcher to give
/// it.

#include "direct_solver/threaded_solve/launcher.hpp"
#include "tests/direct_solver/hand_factor.hpp"
#include "tests/support/application.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/dirty_memory.hpp"

namespace zeb::test {
namespace {

using namespace direct_solver;

// Calls the distributed launcher directly on small hand-built factors and checks its solutions,
// its errors and the marks that it leaves. The launch helper fills in the request from the factor,
// and expect_solved runs one or more modes on the same x and compares with the known solution. The
// marks live in the factor and outlast a launch, so the last test depends on the order of its
// calls.
template <class T>
int launch(hand_factor<T>& f, matrix<T>& x, int trans, int mode, int parts, int threads = 8) {
  return launch_distributed<T>({.kind = *sssslv_kind_for(true, f.type, f.plan.bunch_kaufman, trans),
                                .factor = f.view(),
                                .nrows = f.nrows,
                                .nsuper = f.nsuper,
                                .nrhs = x.columns(),
                                .x = x.data(),
                                .work1_len = f.tallest_panel,
                                .solve_mode = mode,
                                .supernode_marks = f.supernode_marks.data()},
                               threads, parts, f.ddist.data());
}

/// The first column finds NaN in the scratch, and the second the first one's sums.
template <class T>
void expect_solved(hand_factor<T>& f, int trans, int parts, std::vector<int> modes = {0}) {
  // Must exist before the launch, whose scratch is then not zero by chance.
  const dirty_memory dirty;
  matrix<T> x = f.times(trans, f.solution(2));
  for (const int mode : modes) EXPECT_EQ(launch(f, x, trans, mode, parts), 0);
  EXPECT_TRUE(same(x, f.solution(2)));
}

ZEB_TYPED_SUITE(distributed, real_types);

TYPED_TEST(distributed, solves_along_every_tree) {
  for (factor_plan plan : factor_plans<TypeParam>()) {
    for (const int parts : {1, 2, 4, 8}) {
      SCOPED_TRACE(describe(plan, parts));
      // Each tree gets its own widths through the seed.
      plan.parts = plan.seed = parts;
      hand_factor<TypeParam> f(plan);
      for (const int trans : {0, 1}) {
        expect_solved(f, trans, parts);
        expect_solved(f, trans, parts, {1, 2, 3});
      }
      // Still asks for 8 threads, but within an arena that has one.
      in_arena(1, [&] { expect_solved(f, 0, parts); });
      EXPECT_TRUE(f.is_intact());
    }
  }
}

TEST(distributed, refuses_no_parts_and_does_without_a_tree_that_is_none) {
  hand_factor<double> f({-2, true});
  matrix<double> x = f.solution(1);
  // Zero parts give error 1 and leave x as it was, while 3 parts, which form no binary tree, are
  // solved all the same.
  EXPECT_EQ(launch(f, x, 0, 0, 0), 1);
  EXPECT_TRUE(same(x, f.solution(1)));
  expect_solved(f, 0, 3);
}

TEST(distributed, leaves_x_alone_when_memory_is_refused) {
  hand_factor<double> f({2});
  const matrix<double> b = f.times(0, f.solution(1));
  EXPECT_EQ(refusing_each_request([&](const core_watch& watch) {
              matrix<double> x = b;
              const int error = launch(f, x, 0, 0, f.parts);
              // Each refusal has to surface as error 1, unlike in the block drivers, which may do
              // without some memory.
              EXPECT_EQ(error, watch.has_refused());
              EXPECT_TRUE(same(x, error != 0 ? b : f.solution(1)));
            }),
            3);
}

TEST(distributed, marks_where_each_row_list_leaves_its_part) {
  hand_factor<double> f({.type = 2, .storage = block_storage::variable, .parts = 2});
  matrix<double> x = f.solution(1);
  // Mode 4 does no step of the solve and shows just how the marks are prepared: 0 for one thread,
  // -1 for several.
  launch(f, x, 0, 4, 2, 1);
  EXPECT_EQ(std::ranges::count(f.supernode_marks, 0), f.nsuper);
  launch(f, x, 0, 4, 2);
  EXPECT_EQ(std::ranges::count(f.supernode_marks, -1), f.nsuper);

  // A leaf has two supernodes, and each of them has the root's first block in its list.
  launch(f, x, 0, 1, 2);
  for (int number = 1; number <= 4; ++number) {
    const int mark = f.supernode_marks[number - 1];
    // A mark is a 1-based place in the row lists. It lies behind the first entry, since a list
    // begins with the supernode's own blocks.
    EXPECT_TRUE(mark > f.index_start[number - 1] && mark < f.index_start[number]);
    EXPECT_EQ(f.row_index[mark - 1], f.super_start[4]);
  }
  // Supernode 5 is in the root, and its list never leaves that part.
  EXPECT_EQ(f.supernode_marks[4], 0);
  // The way back clears the marks that mode 1 left.
  launch(f, x, 0, 3, 2);
  EXPECT_EQ(std::ranges::count(f.supernode_marks, 0), f.nsuper);
}

}  // namespace
}  // namespace zeb::test
