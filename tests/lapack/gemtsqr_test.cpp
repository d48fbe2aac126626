/*
 * Applies the Q of a tall and skinny QR factorization to a matrix C through layer::gemtsqr and
 * compares the outcome with plain products. The factors come from some_factors or
 * factored_by_leaves, an application bundles them with one C and makes the call, and
 * expect_products sets the result against a Q that q_from_layout writes out in full. The header in
 * the first elements of T steers the routine, so several tests alter it after the reference Q is
 * built. The others cover refused arguments, refused memory and sizes beyond an int.
 */
#include <array>
#include <climits>

#include "tests/lapack/tall_skinny.hpp"
#include "tests/support/read_only.hpp"
#include "tests/support/wide_spaced.hpp"

namespace zeb::test {
namespace {

/// One call, with A and T in memory that cannot be written.
template <class T>
struct application {
  // The initializers below use the members before them, so f and width have to stay ahead of k and
  // c. C takes its rows from A for the left side and its columns for any other letter, a stray one
  // included.
  char side, trans;
  const tsqr_factors<T>& f;
  int width;
  int k = f.a.columns();
  matrix<T> c = upper_case(side) == 'L' ? random_matrix<T>(f.a.rows(), width, 2)
                                        : random_matrix<T>(width, f.a.rows(), 2);
  // Stays NaN until a run, so a length that was never reported can't pass for one.
  T answer = not_a_number<T>;
  // How much the leading dimensions passed fall short of the real ones.
  int lda_missing = 0, ldc_missing = 0;

  /// Returns info.
  int run(int lwork) {
    // The null pointer after T stands where other tests pass the length of T, so the call has to
    // do without reading it.
    auto work = workspace<T>(lwork);
    int info = 99;
    layer::gemtsqr(side, trans, c.rows(), c.columns(), k, read_only(f.a).data(),
                   f.a.ld() - lda_missing, read_only(f.t).data(), nullptr, c.data(),
                   c.ld() - ldc_missing, work.data(), lwork, &info);
    EXPECT_TRUE(work.frame_intact());
    // Kept after each run and not just after a query, because a call that does the work has to
    // report the length too.
    answer = work(0, 0);
    return info;
  }

  int query() {
    EXPECT_EQ(run(-1), 0);
    return static_cast<int>(std::real(answer));
  }
};

/// All four cases against products with the explicit Q, given `missing` elements less than asked.
template <class T>
void expect_products(const tsqr_factors<T>& f, const matrix<T>& q, int width, int k, int missing) {
  // Letters in both cases are mixed over the four combinations, so each side and each form of Q is
  // also tried in lower case.
  for (const auto [side, trans] :
       {std::array{'L', 'n'}, {'l', adjoint<T>}, {'r', 'N'}, {'R', is_complex<T> ? 'c' : 't'}}) {
    SCOPED_TRACE(describe(side, trans, "width", width, "k", k));
    application<T> call{side, trans, f, width, k};
    const char op = upper_case(trans);
    const auto expected =
        upper_case(side) == 'L' ? product(op, q, 'N', call.c) : product('N', call.c, op, q);
    // Made after the reference product, so that it counts the requests of the layer's two calls
    // alone.
    const core_watch watch;
    const int lwork = call.query();
    EXPECT_EQ(call.run(lwork - missing), 0);
    EXPECT_TRUE(close(call.c, expected, 30));
    EXPECT_EQ(call.answer, number<T>(lwork));
    // The comparison gives 0 or 1: with enough workspace no memory may be requested, and with one
    // element less exactly one request must make up for it, at no cost to the result.
    EXPECT_EQ(watch.requests, missing > 0);
    EXPECT_TRUE(watch.bad_arguments.empty());
  }
}

template <class T>
tsqr_factors<T> some_factors(const tsqr_shape& shape = {60, 5, 2, 3}) {
  return factored_by_leaves(random_matrix<T>(shape.m, shape.n), shape);
}

ZEB_TYPED_SUITE(gemtsqr, all_types);

TYPED_TEST(gemtsqr, equals_the_product_with_the_explicit_q_on_any_number_of_threads) {
  for (const tsqr_shape& shape : tsqr_shapes) {
    SCOPED_TRACE(describe(shape));
    const auto f = some_factors<TypeParam>(shape);
    const auto q = q_from_layout(f, shape.n);
    on_each_thread_count([&] {
      expect_products(f, q, 1, shape.n, 0);
      expect_products(f, q, 37, shape.n, 0);
    });
    // The short workspace is tried once for each shape, outside the loop over thread counts.
    expect_products(f, q, 7, shape.n, 1);
  }
}

// Every block has five reflectors, and k takes the first k from each. That is not the same as the
// first k columns of the full Q, so the reference is built anew for each k. With k 0 it leaves C
// as it is.
TYPED_TEST(gemtsqr, applies_only_the_first_k_reflectors_of_each_block) {
  const auto f = some_factors<TypeParam>();
  for (const int k : {0, 1, 4}) expect_products(f, q_from_layout(f, k), 7, k, 0);
}

TYPED_TEST(gemtsqr, truncates_the_header_and_does_without_its_first_two_elements) {
  using T = TypeParam;
  auto f = some_factors<T>();
  // Must come before the changes to the header.
  const auto q = q_from_layout(f, 5);
  f.t(0, 0) = f.t(1, 0) = not_a_number<T>;
  // Truncation drops the 0.9, where rounding would go up to the next integer, and the imaginary 3
  // has to be ignored. The NaN in the first two elements would show if they were used.
  for (const int i : {2, 3, 4}) f.t(i, 0) += number<T>(0.9, 3);
  expect_products(f, q, 7, 5, 0);
}

TYPED_TEST(gemtsqr, stops_after_the_first_block_when_there_is_no_room_for_chunks) {
  using T = TypeParam;
  // A 5 by 5 factor is placed on top of a matrix with 9 rows. The four rows below it are NaN in A,
  // so reading them would spoil C, and Q is the identity there.
  auto f = some_factors<T>({5, 5, 2, 1});
  auto q = identity<T>(9);
  const auto corner = q_from_layout(f, 5);
  q.fill([&](int i, int j) { return std::max(i, j) < 5 ? corner(i, j) : q(i, j); });
  f.a = matrix<T>(9, 5).fill([&](int i, int j) { return i < 5 ? f.a(i, j) : not_a_number<T>; });
  // Equal to the five columns, so a further block would bring 5 - 5 = 0 new rows.
  f.t(3, 0) = 5;
  expect_products(f, q, 7, 5, 0);
}

// Three leaves mean at most three parts, however many threads there are. With three threads the
// stacks and buffers take (15 + 3 * 10) * (5 + 7) = 540 elements, with one thread 300, and the
// larger need of the kernels is added. Both sides ask for the same.
TYPED_TEST(gemtsqr, asks_for_the_workspace_of_its_kernels_the_stacks_and_the_buffers) {
  using T = TypeParam;
  const auto f = some_factors<T>();
  const auto lwork_of = [](const auto& unmqr, int order) {
    T answer{};
    int info;
    unmqr('L', 'N', order, 7, 5, nullptr, order, nullptr, nullptr, order, &answer, -1, &info);
    return static_cast<int>(std::real(answer));
  };
  on_each_thread_count([&] {
    const int parts = std::min(3, zeb_serv_get_max_threads());
    const int kernels = std::max(parts * lwork_of(core::unmqr, 10), lwork_of(layer::unmqr, 15));
    for (const char side : {'L', 'R'}) {
      EXPECT_EQ((application<T>{side, 'N', f, 7}.query()), kernels + (15 + parts * 10) * (5 + 7));
    }
  });
}

TYPED_TEST(gemtsqr, silently_does_nothing_for_a_stray_letter_or_an_empty_c) {
  using T = TypeParam;
  const auto f = some_factors<T>();
  // The letter that belongs to the other kind of type: T for complex, C for real.
  const char foreign = is_complex<T> ? 'T' : 'C';
  on_each_thread_count([&] {
    const core_watch watch;
    application<T> calls[] = {{'L', foreign, f, 7}, {'R', foreign, f, 7}, {'L', 'X', f, 7},
                              {'X', 'N', f, 7},     {'L', 'N', f, 0},     {'R', 'N', f, 0}};
    // The default C for this stray side would be 7 by 60, as for R. This one has the 60 rows of
    // the left side.
    calls[3].c = random_matrix<T>(60, 70);
    // With a stray trans even leading dimensions that are 4 short have to go unreported.
    calls[2].lda_missing = calls[2].ldc_missing = 4;
    for (application<T>& call : calls) {
      const auto before = call.c;
      const int lwork = call.query();
      EXPECT_GT(lwork, 1);
      EXPECT_EQ(call.run(1), 0);
      EXPECT_EQ(call.answer, number<T>(lwork));
      EXPECT_TRUE(same(call.c, before));
    }
    EXPECT_TRUE(watch.bad_arguments.empty());
  });
}

// An empty A holds no reflectors, so Q is the identity of its row count, which is 4 for the 4 by 0
// matrix.
TYPED_TEST(gemtsqr, takes_the_factor_of_an_empty_matrix) {
  using T = TypeParam;
  for (const auto& a : {matrix<T>(0, 0), matrix<T>(0, 4), matrix<T>(4, 0)}) {
    const auto f = factored_by_leaves(a);
    expect_products(f, identity<T>(a.rows()), 3, a.columns(), 0);
  }
}

TYPED_TEST(gemtsqr, refuses_a_header_that_does_not_fit) {
  using T = TypeParam;
  struct damage {
    int index;
    double value;
  };
  // Zero, negative, NaN and too large values all occur. 1e12 does not fit an int at all, while 2e9
  // does but leaves no room for a product with it.
  const damage damages[] = {{4, 0},   {4, -1},  {4, 13},  {2, 4},    {2, 11}, {3, 4},
                            {2, NAN}, {3, NAN}, {4, NAN}, {3, 1e12}, {4, 2e9}};
  const core_watch watch;
  for (const auto [index, value] : damages) {
    SCOPED_TRACE(describe("T", index, "is", value));
    auto f = some_factors<T>();
    f.t(index, 0) = number<T>(value);
    for (const char side : {'L', 'R'}) {
      application<T> call{side, 'N', f, 70};
      const auto before = call.c;
      // The query is refused as well, so no length worked out from a bad header gets out.
      EXPECT_EQ(call.run(-1), -8);
      EXPECT_EQ(call.run(1), -8);
      EXPECT_TRUE(same(call.c, before));
    }
  }
  EXPECT_TRUE(watch.bad_arguments.empty());
}

TYPED_TEST(gemtsqr, refuses_the_factor_of_a_shorter_matrix_whose_t_it_would_overrun) {
  using T = TypeParam;
  // The three leaves of T have room for five blocks each, as up to 74 rows need.
  auto f = some_factors<T>();
  // 75 is the first row count beyond the room in T. T itself stays as it was, and only A grows.
  for (const int rows : {75, 600}) {
    f.a = random_matrix<T>(rows, 5);
    for (const char side : {'L', 'R'}) {
      application<T> call{side, 'N', f, 7};
      const auto before = call.c;
      EXPECT_EQ(call.run(1), -8) << describe(side, rows);
      EXPECT_TRUE(same(call.c, before));
    }
  }
}

// The matrices keep a leading dimension 3 above their rows, so 3 missing still fits and 4 is one
// too few. The large lwork leaves no other reason to fail.
TYPED_TEST(gemtsqr, refuses_a_short_leading_dimension) {
  using T = TypeParam;
  const auto f = some_factors<T>();
  for (const char side : {'L', 'R'}) {
    application<T> call{side, 'N', f, 7};
    const auto before = call.c;
    call.lda_missing = 4;
    EXPECT_EQ(call.run(99999), -7);
    call.lda_missing = 3, call.ldc_missing = 4;
    EXPECT_EQ(call.run(99999), -11);
    EXPECT_TRUE(same(call.c, before));
  }
}

// One element less than asked means a request, and its refusal gives -13. Width 0 shows that this
// holds for an empty C too. The needed length is reported all the same, so a caller can come back
// with enough.
TYPED_TEST(gemtsqr, leaves_c_alone_when_memory_is_refused) {
  using T = TypeParam;
  const auto f = some_factors<T>();
  const core_watch watch(core_watch::all);
  for (const int width : {0, 7}) {
    application<T> call{'L', 'N', f, width};
    const auto before = call.c;
    const int lwork = call.query();
    EXPECT_EQ(call.run(lwork - 1), -13);
    EXPECT_EQ(call.answer, number<T>(lwork));
    EXPECT_TRUE(same(call.c, before));
  }
  EXPECT_TRUE(watch.warnings.empty());
}

// All memory is refused and even INT_MAX elements are not enough, so the call must end before the
// null arrays are used. The answer is held at 0x7fffff80, which is 2^31 - 128, the largest float
// that still fits an int.
TEST(gemtsqr_sizes, beyond_an_int_make_every_workspace_too_short) {
  const thread_override threads(8);
  const int n = 12000, m = 32 * n;
  const double header[] = {0, 2, n, 2 * n, 8};
  const core_watch watch(core_watch::all);
  double answer;
  int info;
  layer::gemtsqr('L', 'T', m, n, n, nullptr, m, header, 5, nullptr, m, &answer, INT_MAX, &info);
  EXPECT_EQ(info, -13);
  EXPECT_EQ(answer, 0x7fffff80);
}

// The columns of a lie so far apart that offsets into it need more than 32 bits. A workspace of
// one element makes both routines take their own memory. T is written straight into f, so only A
// has to be gathered before the reference Q can be built.
TEST(tall_skinny_offsets, may_exceed_an_int) {
  const thread_override threads(3);
  const tsqr_tuned answers(2, 3);
  const int m = 60, n = 6;
  const auto original = random_matrix<float>(m, n);
  tsqr_factors<float> f(original);
  wide_spaced a(original);
  float work;
  int info;
  layer::getsqr(m, n, a.data(), a.ld(), f.t.data(), f.t.rows(), &work, 1, &info);
  f.a = a.gathered();
  const auto q = q_from_layout(f, n);
  EXPECT_TRUE(close(product('N', q, 'N', triangle_of('U', f.a)), original, 20));
  for (const char side : {'L', 'R'}) {
    for (const char trans : {'N', 'T'}) {
      // Multiplying the identity gives Q or its transpose itself, from either side, so one
      // expected matrix serves both.
      wide_spaced c(identity<float>(m));
      layer::gemtsqr(side, trans, m, m, n, a.data(), a.ld(), f.t.data(), f.t.rows(), c.data(),
                     c.ld(), &work, 1, &info);
      EXPECT_TRUE(close(c.gathered(), product(trans, q, 'N', identity<float>(m)), 20));
    }
  }
}

}  // namespace
}  // namespace zeb::test
