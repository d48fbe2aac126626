/*
 * Checks eigenvectors of symmetric tridiagonal matrices found by inverse iteration. A `problem`
 * holds the matrix, its eigenvalues and their division into blocks, which mostly come from
 * OpenBLAS's bisection; `solved` runs a given routine on it in framed buffers.
 * `expect_eigenvectors` then judges the result by residual, orthogonality and sign, without a
 * reference. The tests go from split and clustered matrices to failed convergence, trivial orders
 * and wrong arguments.
 */
#include <numbers>
#include <vector>

#include "tests/support/core_watch.hpp"
#include "tests/support/dense.hpp"
#include "zeb/lapack.hpp"

#define ZEB_STEBZ(name, T, R)                                                                 \
  void name(const char* range, const char* order, const int* n, const T* vl, const T* vu,     \
            const int* il, const int* iu, const T* tolerance, const T* d, const T* e, int* m, \
            int* nsplit, T* w, int* iblock, int* isplit, T* work, int* iwork, int* info)
ZEB_OPENBLAS_REAL(ZEB_STEBZ, stebz)
ZEB_OPENBLAS_REAL(ZEB_STEIN, stein)

namespace zeb::test {
namespace {

template <class T>
struct problem {
  // The entries of w and iblock belong together, one pair for each wanted vector. Block numbers
  // count from 1, and isplit holds the last row of each block, also counted from 1. Since n and m
  // follow from the sizes of d and w, d and e must be filled before the eigenvalues are asked for.
  std::vector<T> d, e, w = {};
  std::vector<int> iblock = {}, isplit = {};

  int n() const { return static_cast<int>(d.size()); }
  int m() const { return static_cast<int>(w.size()); }

  /// Asks for all eigenvalues, as bisection finds them.
  problem& with_all_eigenvalues() {
    w.resize(n());
    iblock.resize(n());
    isplit.resize(n());
    std::vector<T> work(4 * n());
    std::vector<int> iwork(3 * n());
    int found = 0, blocks = 0, info = 0;
    // 'B' orders the eigenvalues by block and ascending within each block, as stein demands; 'A'
    // makes the bounds and indices irrelevant.
    openblas::stebz('A', 'B', n(), T{0}, T{0}, 0, 0, T{0}, d.data(), e.data(), &found, &blocks,
                    w.data(), iblock.data(), isplit.data(), work.data(), iwork.data(), &info);
    EXPECT_EQ(found, n());
    return *this;
  }
};

template <class T>
struct solution {
  matrix<T> z;
  std::vector<int> ifail;
  int info = 77;
};

template <class T>
solution<T> solved(const problem<T>& p, auto stein) {
  // The NaNs and 77s reveal results that were never written, and NaN in the workspace reveals a
  // read before a write.
  solution<T> result{matrix<T>(p.n(), p.m(), not_a_number<T>), std::vector<int>(p.m(), 77)};
  matrix<T> work(5 * p.n(), 1, not_a_number<T>);
  matrix<int> iwork(p.n(), 1);
  stein(p.n(), p.d.data(), p.e.data(), p.m(), p.w.data(), p.iblock.data(), p.isplit.data(),
        result.z.data(), result.z.ld(), work.data(), iwork.data(), result.ifail.data(),
        &result.info);
  EXPECT_TRUE(work.frame_intact() && iwork.frame_intact() && result.z.frame_intact());
  return result;
}

template <class T>
matrix<T> expect_eigenvectors(const problem<T>& p) {
  const auto [z, ifail, info] = solved(p, layer::stein);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(ifail, std::vector<int>(p.m(), 0));
  const auto t = matrix<T>(p.n(), p.n()).fill([&](int i, int j) {
    return i == j ? p.d[i] : std::abs(i - j) == 1 ? p.e[std::min(i, j)] : T{0};
  });
  // Z times the diagonal matrix of w, the right side of T Z = Z W.
  const auto scaled =
      matrix<T>(p.n(), p.m()).fill([&, &z = z](int i, int j) { return z(i, j) * p.w[j]; });
  EXPECT_TRUE(close(product('N', t, 'N', z), scaled, 100));
  EXPECT_TRUE(orthonormal(z, 100));
  for (int j = 0; j < p.m(); ++j) {
    // The entry of largest magnitude must be positive: (-0.6, 0.8) passes and (-0.8, 0.6) does
    // not.
    const auto [least, most] = std::minmax_element(&z(0, j), &z(p.n(), j));
    EXPECT_GE(*most, -*least) << "column " << j;
  }
  return z;
}

ZEB_TYPED_SUITE(stein, real_types);

TYPED_TEST(stein, finds_the_vectors_of_lapack_block_by_block) {
  using T = TypeParam;
  random_numbers numbers(3);
  problem<T> p;
  for (int i = 0; i < 40; ++i) {
    p.d.push_back(numbers.next<T>());
    p.e.push_back(i == 9 || i == 10 || i == 12 || i == 24 ? 0 : 1 + numbers.next<T>() / 2);
  }
  p.with_all_eigenvalues();
  // No eigenvalue of the fourth block, and only some of the last.
  const auto drop = [&](int first, int end) {
    p.w.erase(p.w.begin() + first, p.w.begin() + end);
    p.iblock.erase(p.iblock.begin() + first, p.iblock.begin() + end);
  };
  // The zeros in e end blocks after rows 9, 10, 12 and 24, so the blocks have 10, 1, 2, 12 and 15
  // rows. Columns 13 to 24 are the whole fourth block and 25 to 29 the first five of the last,
  // which leaves 23 columns. isplit stays, as the rows are still there.
  drop(13, 30);

  const auto z = expect_eigenvectors(p);
  EXPECT_TRUE(close(z, solved(p, openblas::stein).z, 100));
  for (int j = 0; j < p.m(); ++j) {
    // A last row counted from 1 is also the end of the block counted from 0. The third block has
    // isplit 11 before it and 13 as its own, hence rows 11 and 12.
    const int block = p.iblock[j] - 1, first = block == 0 ? 0 : p.isplit[block - 1];
    for (int i = 0; i < p.n(); ++i) {
      if (i < first || i >= p.isplit[block]) {
        EXPECT_EQ(z(i, j), 0) << describe(i, j);
      }
    }
  }
  // Column 10 belongs to the block of one row, so its vector is exactly 1 there.
  EXPECT_EQ(z(10, 10), 1);
  EXPECT_TRUE(same(solved(p, layer::stein).z, z));
}

TYPED_TEST(stein, keeps_the_vectors_of_clusters_orthogonal) {
  using T = TypeParam;
  // Wilkinson's matrix: its largest eigenvalues come in pairs that agree to every digit.
  problem<T> p{.d = {}, .e = std::vector<T>(40, 1)};
  for (int i = -20; i <= 20; ++i) p.d.push_back(std::abs(i));
  p.with_all_eigenvalues();
  // With two equal shifts, inverse iteration alone tends to the same vector twice, so the routine
  // has to separate them itself.
  p.w[40] = p.w[39];
  expect_eigenvectors(p);
}

TYPED_TEST(stein, lists_the_vectors_that_do_not_converge_and_normalises_them) {
  using T = TypeParam;
  // The eigenvalues are 0 and plus or minus root(2) times the scale; at this scale the iterate of a
  // shift that is none of them stays small.
  const T scale = T(0.001), root = std::numbers::sqrt2_v<T> * scale;
  // Only the middle shift, 0, is an eigenvalue. ifail therefore lists columns 1 and 3, counted
  // from 1, and pads with 0.
  const problem<T> p{{0, 0, 0}, {scale, scale}, {-root / 2, 0, root / 2}, {1, 1, 1}, {3}};
  const auto [z, ifail, info] = solved(p, layer::stein);
  EXPECT_EQ(info, 2);
  EXPECT_EQ(ifail, (std::vector{1, 3, 0}));
  for (int j = 0; j < 3; ++j) EXPECT_TRUE(orthonormal(block_of(z, 3, 1, 0, j), 4));
}

TYPED_TEST(stein, does_not_call_a_vector_of_nan_converged) {
  using T = TypeParam;
  // Comparisons with NaN are false, so a test for "still too small" would not catch such an
  // iterate.
  for (const int n : {2, 70}) {
    const problem<T> p{std::vector<T>(n, not_a_number<T>), std::vector<T>(n, 1), {1}, {1}, {n}};
    const auto [z, ifail, info] = solved(p, layer::stein);
    EXPECT_EQ(info, 1);
    EXPECT_EQ(ifail[0], 1);
  }
}

TYPED_TEST(stein, answers_trivial_problems) {
  using T = TypeParam;
  // For order one the vector is 1 whatever the eigenvalue: 9 is not that of the matrix (5).
  const auto of_order_one = solved<T>({{5}, {}, {9}, {0}, {}}, layer::stein);
  EXPECT_EQ(of_order_one.info, 0);
  EXPECT_EQ(of_order_one.z(0, 0), 1);

  const auto without_blocks = solved<T>({{1, 2}, {1}, {1, 2}, {0, 0}, {}}, layer::stein);
  EXPECT_EQ(without_blocks.info, 0);
  EXPECT_TRUE(same(without_blocks.z, matrix<T>(2, 2)));
}

TYPED_TEST(stein, clears_ifail_and_then_reports_the_first_wrong_argument) {
  using T = TypeParam;
  struct call {
    int n, m, ldz;
    std::vector<int> iblock;
    std::vector<T> w;
    int position;
  };
  // "First" means the order of the checks, not of the positions: in the fifth case ldz (9) goes
  // before the falling block numbers (6). Eigenvalues may fall from one block to the next, as 3 to
  // 2 in the sixth case, but not within a block, as 2 to 1 in the seventh.
  for (const auto& [n, m, ldz, iblock, w, position] :
       std::vector<call>{{-1, 2, 0, {}, {}, 1},
                         {2, -1, 0, {}, {}, 4},
                         {2, 3, 0, {}, {}, 4},
                         {0, 0, 0, {}, {}, 9},
                         {3, 2, 2, {2, 1}, {1, 2}, 9},
                         {3, 3, 3, {1, 2, 1}, {3, 2, 1}, 6},
                         {3, 3, 3, {2, 2, 1}, {2, 1, 3}, 5},
                         {0, 0, 1, {}, {}, 0},
                         {3, 0, 3, {}, {}, 0}}) {
    SCOPED_TRACE(describe(n, m, ldz));
    const core_watch watch;
    // The checks may read only w and iblock; a read through these null pointers would crash.
    T* const untouched = nullptr;
    std::vector<int> ifail(4, 77);
    int info = 77;
    layer::stein(n, untouched, untouched, m, w.data(), iblock.data(), nullptr, untouched, ldz,
                 untouched, nullptr, ifail.data(), &info);
    EXPECT_EQ(info, -position);
    EXPECT_TRUE(watch.has_reported(routine_name<T>("STEIN"), position));
    // The first m entries are cleared even when the call is refused, and none for m = -1.
    for (int j = 0; j < 4; ++j) EXPECT_EQ(ifail[j], j < m ? 0 : 77);
  }
}

}  // namespace
}  // namespace zeb::test
