#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "tests/support/core_watch.hpp"
#include "tests/support/eigen.hpp"
#include "tests/support/instruction_sets.hpp"
#include "tests/support/test.hpp"
#include "tests/support/wide_spaced.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/lapack/auxiliary.hpp"

namespace {

/// The longest lines for the serial routine and for the unblocked strategy.
struct thresholds {
  // A line is a row or column running across the rotations. Up to `serial` it goes to the serial
  // routine, up to `unblocked` to the unblocked strategy, and beyond that to blocks if there are
  // enough sequences.
  int serial, unblocked;
};
constexpr thresholds all_serial{1 << 30, 1 << 30}, all_unblocked{0, 1 << 30}, all_blocked{0, 0};
thresholds tuning = all_serial;

/// What one double-precision call asked of the core.
struct {
  std::vector<std::string> queries;
  std::atomic<int> serial_calls, triangular_products;
  std::mutex mutex;
  std::vector<std::array<int, 2>> rotated_blocks;

  // Takes no lock, so no call may be running.
  void clear() {
    queries.clear();
    rotated_blocks.clear();
    serial_calls = triangular_products = 0;
  }
} seen;

}  // namespace

int zeb_lapack_ilaenv(const int* query, const char* name, const char*, const int* n1, const int*,
                      const int*, const int*) noexcept {
  seen.queries.push_back(zeb::test::describe(*query, name, *n1));
  // The two thresholds are told apart by n1 alone: 1 asks for the serial one, and other values get
  // the unblocked one.
  return *n1 == 1 ? tuning.serial : tuning.unblocked;
}

ZEB_LASR3(zeb_lapack_xdlasr3, double, double) noexcept {
  ++seen.serial_calls;
  ZEB_CORES_OWN(zeb_lapack_xdlasr3)
  (side, pivot, direct, m, n, k, cs, ldcs, a, lda, work, reserved1, reserved2);
}

ZEB_LASR(zeb_lapack_dlasr, double, double) noexcept {
  ZEB_CORES_OWN(zeb_lapack_dlasr)(side, pivot, direct, m, n, c, s, a, lda);
  // Locked only after the rotation, so that slices can still be rotated in parallel.
  const std::scoped_lock lock(seen.mutex);
  seen.rotated_blocks.push_back({*m, *n});
}

ZEB_TRMM(zeb_blas_xdtrmm, double, double) noexcept {
  ++seen.triangular_products;
  ZEB_CORES_OWN(zeb_blas_xdtrmm)(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

namespace zeb::test {
namespace {

struct problem {
  char side, pivot, direct;
  // dim counts the rows or columns that the rotations mix, so a sequence has dim - 1 rotations;
  // veclen is the length of each such line. From the left the matrix is dim by veclen, from the
  // right veclen by dim.
  int dim, veclen, k;

  bool left() const { return upper_case(side) == 'L'; }
  int m() const { return left() ? dim : veclen; }
  int n() const { return left() ? veclen : dim; }
  std::string text() const { return describe(side, pivot, direct, dim, veclen, k); }
};

/// Quarter turns, half turns and identities: they only move integers about.
template <class T>
matrix<T> exact_rotations(const problem& p) {
  random_numbers numbers(p.dim + p.k);
  // Each sequence takes two columns, cosines then sines. The clamps keep the shape valid for k =
  // -1, which the dispatch test passes.
  matrix<T> cs(std::max(p.dim - 1, 0), 2 * std::max(p.k, 0));
  for (int j = 0; j < cs.columns(); j += 2) {
    for (int i = 0; i < cs.rows(); ++i) {
      const T sign = numbers() < 0 ? -1 : 1;
      // One of the pair becomes 1 or -1 and the other stays 0, so a rotation merely swaps or
      // negates entries and never rounds.
      cs(i, numbers() < -0.4 ? j : j + 1) = sign;
    }
  }
  return cs;
}

/// The work array has exactly the promised size and holds nothing of use.
template <class T>
matrix<T> rotated(const problem& p, const matrix<T>& cs, matrix<T> a) {
  // For k = 16 and veclen = 21 this is 1024 + 336 = 1360 elements. For k = -1 and veclen = 50 it
  // would be -46, hence the clamp. The NaN would show in the result if work were read before being
  // written.
  matrix<T> work(std::max(0, 4 * p.k * p.k + p.k * p.veclen), 1, not_a_number<T>);
  seen.clear();
  layer::lasr3(p.side, p.pivot, p.direct, p.m(), p.n(), p.k, cs.data(), cs.ld(), a.data(), a.ld(),
               work.data(), nullptr, nullptr);
  EXPECT_TRUE(work.frame_intact());
  return a;
}

template <class T>
matrix<T> rotated_by_lapack(const problem& p, const matrix<T>& cs, matrix<T> a) {
  // Any side but L counts as right, and LAPACK gets a valid letter for it.
  rotate_by_lapack(p.left() ? 'L' : 'R', p.pivot, p.direct, cs, a);
  return a;
}

template <class T>
void expect_exact(const problem& p) {
  SCOPED_TRACE(p.text());
  const auto cs = exact_rotations<T>(p);
  const auto a = integer_matrix<T>(p.m(), p.n(), 1, 1000);
  EXPECT_TRUE(same(rotated(p, cs, a), rotated_by_lapack(p, cs, a)));
}

/// Calls body(side, direct) with the tuning that leads to each of the three paths.
template <class Body>
void on_each_path(Body body) {
  for (const thresholds path : {all_serial, all_unblocked, all_blocked}) {
    SCOPED_TRACE(describe("thresholds", path.serial, path.unblocked));
    // The last setting remains in force after the loop.
    tuning = path;
    for (const char side : {'L', 'R'}) {
      for (const char direct : {'F', 'B'}) body(side, direct);
    }
  }
}

ZEB_TYPED_SUITE(lasr3, real_types);

TYPED_TEST(lasr3, equals_plain_sequences_at_every_window_boundary) {
  for (const int threads : {3, 8}) {
    const thread_override count(threads);
    on_each_path([&](char side, char direct) {
      for (const int k : {1, 2, 5, 16, 19}) {
        // The sizes sit on and next to multiples of k; k = 16 gives 2, 16, 17, 31, 32, 33, 48, 49
        // and 99. With k = 1 a dim of 1 leaves nothing to rotate. Eight threads share only 5
        // lines, fewer than one each.
        for (const int dim :
             {2, k, k + 1, 2 * k - 1, 2 * k, 2 * k + 1, 3 * k, 3 * k + 1, 6 * k + 3}) {
          expect_exact<TypeParam>({side, 'V', direct, dim, threads == 8 ? 5 : 47, k});
        }
      }
      expect_exact<TypeParam>({side, 'V', direct, 70, 639, 17});
    });
  }
}

TYPED_TEST(lasr3, is_accurate_with_arbitrary_angles) {
  const thread_override threads(3);
  on_each_path([](char side, char direct) {
    for (const int dim : {15, 33, 130}) {
      const problem p{side, 'V', direct, dim, 127, 20};
      SCOPED_TRACE(p.text());
      const auto cs = random_rotations<TypeParam>(dim, p.k);
      const auto a = random_matrix<TypeParam>(p.m(), p.n());
      // Real angles round, and the blocked path combines rotations before applying them, so only
      // closeness can be asked for.
      EXPECT_TRUE(close(rotated(p, cs, a), rotated_by_lapack(p, cs, a), 20));
    }
  });
}

TYPED_TEST(lasr3, has_kernels_for_every_register_width) {
  tuning = all_serial;
  on_each_instruction_set([] {
    // 191 is odd, so lines are left over at whatever register width the kernel uses.
    for (const char side : {'L', 'R'}) expect_exact<TypeParam>({side, 'V', 'B', 70, 191, 2});
  });
}

TEST(lasr3_offsets, reach_beyond_32_bits) {
  const thread_override threads(3);
  on_each_path([](char side, char direct) {
    const problem p{side, 'V', direct, 70, 30, 16};
    const auto cs = exact_rotations<float>(p), a = integer_matrix<float>(p.m(), p.n(), 1, 1000);
    // The same integers are spread over a very large leading dimension, so offsets no longer fit
    // in 32 bits; `gathered` collects them for the comparison.
    wide_spaced<float> spaced(a);
    std::vector<float> work(4 * p.k * p.k + p.k * p.veclen);
    layer::lasr3(side, 'V', direct, p.m(), p.n(), p.k, cs.data(), cs.ld(), spaced.data(),
                 spaced.ld(), work.data(), nullptr, nullptr);
    EXPECT_TRUE(same(spaced.gathered(), rotated_by_lapack(p, cs, a))) << p.text();
  });
}

TYPED_TEST(lasr3, serves_every_option_in_either_case_on_every_path) {
  const thread_override threads(2);
  on_each_path([](char side, char direct) {
    const auto lower_case = [](char letter) { return static_cast<char>(letter - 'A' + 'a'); };
    expect_exact<TypeParam>({lower_case(side), 'v', lower_case(direct), 60, 9, 16});
    expect_exact<TypeParam>({side, 'T', direct, 60, 9, 16});
    expect_exact<TypeParam>({side, 'b', direct, 60, 9, 16});
    // An unknown side is not rejected but treated as right, in line with `problem::left`.
    expect_exact<TypeParam>({'?', 'V', direct, 60, 9, 16});
  });
}

TYPED_TEST(lasr3, an_identity_does_not_spread_an_infinity) {
  using T = TypeParam;
  tuning = all_serial;
  matrix<T> cs(2, 2), a(3, 3, T{1});
  // Both cosines are 1 and the sines stay 0. Multiplying through would form 0 * infinity, which is
  // NaN, in the neighbours of the centre element, so an identity has to be skipped.
  cs(0, 0) = cs(1, 0) = 1;
  a(1, 1) = INFINITY;
  for (const char side : {'L', 'R'})
    EXPECT_TRUE(same(rotated({side, 'V', 'F', 3, 3, 1}, cs, a), a));
}

TYPED_TEST(lasr3, the_csd_variant_rotates_alike) {
  using T = TypeParam;
  const problem p{'R', 'V', 'B', 9, 7, 3};
  const auto cs = exact_rotations<T>(p);
  auto a = integer_matrix<T>(p.m(), p.n());
  const auto expected = rotated_by_lapack(p, cs, a);
  // This variant gets no work array, yet must give the same result.
  layer::lasr3_csd(p.side, p.pivot, p.direct, p.m(), p.n(), p.k, cs.data(), cs.ld(), a.data(),
                   a.ld(), nullptr, nullptr, nullptr);
  EXPECT_TRUE(same(a, expected));
}

TEST(lasr3_dispatch, reports_a_meaningless_option_once_and_changes_nothing) {
  const thread_override threads(2);
  tuning = all_blocked;
  const core_watch watch;
  const auto a = integer_matrix<double>(40, 40);
  for (const problem p : {problem{'L', '?', 'F', 40, 40, 16}, problem{'R', 'V', '?', 40, 40, 16}}) {
    EXPECT_TRUE(same(rotated(p, exact_rotations<double>(p), a), a));
  }
  // The number is the position of the wrong argument, pivot or direct. Each call adds one entry
  // despite the two threads.
  EXPECT_EQ(watch.bad_arguments, (std::vector<std::string>{"DLASR3 2", "DLASR3 3"}));
}

TEST(lasr3_dispatch, picks_the_path_by_line_length_threads_and_sequences) {
  using texts = std::vector<std::string>;
  struct choice {
    problem p;
    int threads;
    texts queries;
    int serial_calls, triangular_products;
    bool rotates_slices;
  };
  const texts left = {"3 DBDSQR 1 ", "3 DBDSQR 3 "}, right = {"3 DSTEQR 1 ", "3 DSTEQR 3 "};
  // With thresholds 10 and 20, a line of 10 goes serial, 11 and 20 unblocked, and 21 blocked, but
  // only from 16 sequences on: 15 stay unblocked. One thread settles for the serial routine after
  // the first query. The first three cases have nothing to rotate and ask nothing.
  const choice choices[] = {
      {{'L', 'V', 'F', 1, 50, 16}, 2, {}, 0, 0, false},
      {{'R', 'V', 'F', 50, 50, 0}, 2, {}, 0, 0, false},
      {{'L', 'V', 'B', 50, 50, -1}, 2, {}, 0, 0, false},
      {{'L', 'V', 'F', 50, 10, 16}, 2, {left[0]}, 1, 0, false},
      {{'R', 'V', 'F', 50, 50, 16}, 1, {right[0]}, 1, 0, false},
      {{'R', 'V', 'F', 50, 11, 16}, 2, right, 0, 0, true},
      {{'L', 'V', 'F', 50, 20, 16}, 2, left, 0, 0, true},
      {{'L', 'V', 'F', 50, 21, 15}, 2, left, 0, 0, true},
      {{'L', 'V', 'F', 16, 21, 16}, 2, left, 0, 0, false},
      {{'R', 'V', 'B', 32, 21, 16}, 2, right, 0, 2, false},
      {{'L', 'V', 'B', 48, 21, 16}, 2, left, 0, 4, false},
      {{'R', 'V', 'F', 49, 21, 16}, 3, right, 0, 12, false},
  };
  tuning = {10, 20};
  for (const choice& expected : choices) {
    SCOPED_TRACE(expected.p.text());
    const thread_override threads(expected.threads);
    expect_exact<double>(expected.p);
    EXPECT_EQ(seen.queries, expected.queries);
    EXPECT_EQ(seen.serial_calls, expected.serial_calls);
    EXPECT_EQ(seen.triangular_products, expected.triangular_products);
    EXPECT_EQ(!seen.rotated_blocks.empty(), expected.rotates_slices);
  }
}

TEST(lasr3_dispatch, cuts_the_unblocked_work_into_these_blocks) {
  using blocks = std::vector<std::array<int, 2>>;
  // In the first case 357 columns split into 3 + 176 + 178. In the third, 7 rows split into 2 + 5,
  // and each slice appears once per sequence. In the fourth, a block of c columns holds c - 1
  // rotations, so the five blocks make 1 + 1 + 2 + 2 + 2 = 8, which is two sequences of four.
  const std::pair<problem, blocks> cuts[] = {
      {{'L', 'V', 'F', 4, 357, 1}, {{4, 3}, {4, 176}, {4, 178}}},
      {{'L', 'V', 'F', 4, 3, 1}, {{4, 3}}},
      {{'R', 'V', 'F', 4, 7, 2}, {{2, 4}, {2, 4}, {5, 4}, {5, 4}}},
      {{'R', 'V', 'F', 5, 3, 2}, {{3, 2}, {3, 2}, {3, 3}, {3, 3}, {3, 3}}},
      {{'R', 'V', 'B', 5, 3, 2}, {{3, 2}, {3, 2}, {3, 3}, {3, 3}, {3, 3}}},
  };
  const thread_override threads(2);
  tuning = all_unblocked;
  for (const auto& [p, expected] : cuts) {
    expect_exact<double>(p);
    // Threads finish in no fixed order, so the log is sorted and the expected lists are written in
    // ascending order.
    std::ranges::sort(seen.rotated_blocks);
    EXPECT_EQ(seen.rotated_blocks, expected) << p.text();
  }
}

}  // namespace
}  // namespace zeb::test
