/*
 * Checks the relatives of gemm: the direct, triangular, batched, 3m and mixed real and complex
 * forms. One group of tests compares their results for equality with OpenBLAS on integer operands,
 * which leave no rounding. The other looks at the route: several double precision functions of the
 * core are replaced by ones that log their name and then call the original, so a test can tell
 * which of them a routine chose. Only the outermost call is logged, which depends on a shared
 * count of the recorded functions still running.
 */
#include "zeb_core/blas/gemm_variants.hpp"

#include <array>
#include <atomic>
#include <string>
#include <vector>

#include "core/openblas.hpp"
#include "tests/support/call_log.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"

namespace {

using route = std::vector<std::string>;

/// The functions that the routine under test calls itself; not those that they call in turn.
zeb::test::call_log<std::string> calls;
// How many recorded functions are running now. It is atomic because kernels may be entered from
// several threads.
std::atomic<int> open_calls = 0;

template <class Function, class... Arguments>
void record(const char* name, Function own, Arguments... arguments) {
  // Tests and counts in one step. If dgemm calls xdgemm, the count is already 1 by then, so only
  // dgemm is logged.
  if (open_calls++ == 0) calls.add(name);
  own(arguments...);
  // Must follow the call: lowered earlier, it would let nested calls be logged as calls of the
  // routine itself.
  --open_calls;
}

}  // namespace

// Defines the replacement for one function. The arguments after SIGNATURE must be the parameter
// names which that signature macro declares, in its order.
#define ZEB_RECORD(name, SIGNATURE, ...)                        \
  SIGNATURE(zeb_blas_##name, double, double) noexcept {         \
    record(#name, ZEB_CORES_OWN(zeb_blas_##name), __VA_ARGS__); \
  }
ZEB_RECORD(dgemm, ZEB_GEMM, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc)
ZEB_RECORD(xdgemm, ZEB_GEMM, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc)
ZEB_RECORD(zeb_dgemm_jit, ZEB_GEMM_JIT, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c,
           ldc, flag)
ZEB_RECORD(xdgemmt, ZEB_GEMMT, uplo, transa, transb, n, k, alpha, a, lda, b, ldb, beta, c, ldc)
ZEB_RECORD(dgemv, ZEB_GEMV, trans, m, n, alpha, a, lda, x, incx, beta, y, incy)
ZEB_RECORD(xdgemv, ZEB_GEMV, trans, m, n, alpha, a, lda, x, incx, beta, y, incy)

namespace zeb::test {
namespace {

constexpr overloads<ZEB_ALL(zeb_blas_, gemm_direct)> gemm_direct;
constexpr overloads<ZEB_ALL(zeb_blas_, gemmt)> gemmt;
constexpr overloads<ZEB_ALL(zeb_blas_, gemm_batch)> gemm_batch;
constexpr overloads<ZEB_COMPLEX(zeb_blas_, gemm3m)> gemm3m;
constexpr overloads<ZEB_COMPLEX(zeb_blas_, gemm3m_direct)> gemm3m_direct;
constexpr overloads<ZEB_COMPLEX(zeb_blas_, gemm3m_batch)> gemm3m_batch;
constexpr overloads<ZEB_REAL(zeb_blas_zeb_, gemm_direct_jit)> gemm_direct_jit;
// A real A with a complex B, in single and in double precision; the argument types select the
// function.
constexpr overloads<zeb_blas_scgemm, zeb_blas_dzgemm> mixed_gemm;

struct shape {
  char transa, transb;
  int m, n, k;
};

// The operands of one product, with C as it is before the call. The routines work on copies of C,
// so one product can be given to several of them.
template <class T>
struct product {
  // Uses the seeds from seed to seed + 2. With beta zero, C is NaN, so a routine that reads it
  // gives itself away.
  product(shape sizes, T alpha_value, T beta_value, int seed = 1)
      : size(sizes),
        alpha(alpha_value),
        beta(beta_value),
        a(integer_operand<T>(size.transa, size.m, size.k, seed)),
        b(integer_operand<T>(size.transb, size.k, size.n, seed + 1)),
        c(beta == T{0} ? matrix<T>(size.m, size.n, not_a_number<T>)
                       : integer_matrix<T>(size.m, size.n, seed + 2)) {}

  /// What a routine with the arguments of gemm, and perhaps more, makes of C.
  matrix<T> by(const auto& routine, auto... more) const {
    matrix<T> result = c;
    // The pack more carries what some routines take after ldc, such as the flag of
    // gemm_direct_jit.
    routine(size.transa, size.transb, size.m, size.n, size.k, alpha, a.data(), a.ld(), b.data(),
            b.ld(), beta, result.data(), result.ld(), more...);
    return result;
  }

  // Takes n for both dimensions of the result, so the product must have m equal to n.
  matrix<T> triangle(char uplo) const {
    matrix<T> result = c;
    gemmt(uplo, size.transa, size.transb, size.n, size.k, alpha, a.data(), a.ld(), b.data(), b.ld(),
          beta, result.data(), result.ld());
    return result;
  }

  // Has to stay ahead of the matrices, as alpha and beta do: members are initialized in the order
  // of declaration, and the matrices are built from these.
  shape size;
  T alpha, beta;
  matrix<T> a, b, c;
};

/// Calls body(product) for sizes around the kernels' tiles, and for the special scalars.
template <class T, class Body>
void on_each_product(bool square, Body body) {
  const shape shapes[] = {{'N', 'n', 5, 3, 4},      {'t', 'C', 32, 9, 64}, {'c', 'N', 33, 16, 65},
                          {'n', 'T', 150, 70, 131}, {'N', 'N', 70, 4, 0},  {'N', 'N', 0, 4, 4}};
  const std::array<T, 2> scalars[] = {{number<T>(2, -1), number<T>(-3, 1)},
                                      {T{1}, T{0}},
                                      {number<T>(0, 1), T{1}},
                                      {T{0}, T{0}},
                                      {T{0}, number<T>(1, 1)}};
  for (shape size : shapes) {
    // The triangular routine needs a square C. size is a copy, so the list of shapes is not
    // changed.
    if (square) size.n = size.m;
    for (const auto& [alpha, beta] : scalars) {
      SCOPED_TRACE(describe(size.transa, size.transb, size.m, size.n, size.k, alpha, beta));
      body(product<T>(size, alpha, beta));
    }
  }
}

ZEB_TYPED_SUITE(gemm_variants, all_types);
ZEB_TYPED_SUITE(complex_gemm_variants, complex_types);

TYPED_TEST(gemm_variants, direct_entries_equal_gemm) {
  using T = TypeParam;
  on_each_product<T>(false, [](const product<T>& p) {
    const auto expected = p.by(openblas::gemm);
    EXPECT_TRUE(same(p.by(gemm_direct), expected));
    // The 3m forms exist only for complex types and the jit entry only for real ones.
    if constexpr (is_complex<T>) {
      EXPECT_TRUE(same(p.by(gemm3m), expected));
      EXPECT_TRUE(same(p.by(gemm3m_direct), expected));
    } else {
      EXPECT_TRUE(same(p.by(gemm_direct_jit, 0), expected));
    }
  });
}

TYPED_TEST(gemm_variants, gemmt_writes_one_triangle) {
  using T = TypeParam;
  on_each_product<T>(true, [](const product<T>& p) {
    const auto whole = p.by(openblas::gemm);
    auto expected = whole;
    // Outside the triangle the old C is expected, and for beta zero that means its NaNs. The
    // diagonal belongs to both triangles.
    expected.fill([&](int i, int j) { return i >= j ? whole(i, j) : p.c(i, j); });
    EXPECT_TRUE(same(p.triangle('l'), expected));
    expected.fill([&](int i, int j) { return i <= j ? whole(i, j) : p.c(i, j); });
    EXPECT_TRUE(same(p.triangle('U'), expected));
  });
}

TYPED_TEST(complex_gemm_variants, a_real_operand_counts_as_complex) {
  using T = TypeParam;
  // Takes the product by value because A is replaced by a real matrix, written with zero imaginary
  // parts for the reference call.
  on_each_product<T>(false, [](product<T> p) {
    const auto real_a = integer_matrix<real_t<T>>(p.a.rows(), p.a.columns());
    p.a.fill([&](int i, int j) { return real_a(i, j); });
    auto c = p.c;
    mixed_gemm(p.size.transa, p.size.transb, p.size.m, p.size.n, p.size.k, p.alpha, real_a.data(),
               real_a.ld(), p.b.data(), p.b.ld(), p.beta, c.data(), c.ld());
    EXPECT_TRUE(same(c, p.by(openblas::gemm)));
  });
}

TEST(gemm_routes, gemmt_skips_the_kernel_only_when_nothing_would_change) {
  const auto reaches_kernel = [](int n, int k, double alpha, double beta) {
    const product<double> p({'N', 'N', n, n, k}, alpha, beta);
    // True if the kernel is the one logged call; an empty log means that the routine returned
    // early.
    return calls.during([&] { p.triangle('L'); }) == route{"xdgemmt"};
  };
  EXPECT_FALSE(reaches_kernel(0, 3, 2, 2));
  EXPECT_FALSE(reaches_kernel(3, 3, 0, 1));
  EXPECT_FALSE(reaches_kernel(3, 0, 2, 1));
  // With alpha zero, beta = 2 still has to scale C. In the next case alpha is NaN, which is not
  // zero, so the kernel must run and spread it.
  EXPECT_TRUE(reaches_kernel(3, 3, 0, 2));
  EXPECT_TRUE(reaches_kernel(3, 3, NAN, 1));
}

TEST(gemm_routes, the_size_chooses_among_three) {
  struct choice {
    int m, n, k, flag;
    const char* target;
  };
  // Neighbouring cases sit on either side of a limit: 34 * 34 * 34 = 39304 goes to xdgemm, while
  // 34 * 35 * 34 = 40460 goes to dgemm. The same size can also change its target with the flag, as
  // the last two cases show.
  const choice choices[] = {
      {16, 16, 16, 1, "zeb_dgemm_jit"}, {17, 4, 4, 0, "xdgemm"},  {4, 4, 17, 0, "xdgemm"},
      {34, 34, 34, 0, "xdgemm"},        {34, 35, 34, 0, "dgemm"}, {60, 10, 10, 0, "xdgemm"},
      {60, 2, 10, 0, "xdgemm"},         {61, 10, 10, 0, "dgemm"}, {60, 11, 10, 0, "dgemm"},
      {60, 10, 11, 0, "dgemm"},         {60, 1, 10, 0, "dgemm"},  {100, 100, 100, 1, "xdgemm"},
      {100, 100, 100, 2, "dgemm"}};
  for (const choice& expected : choices) {
    SCOPED_TRACE(describe(expected.m, expected.n, expected.k, expected.flag));
    const product<double> p({'N', 'N', expected.m, expected.n, expected.k}, 1, 1);
    EXPECT_EQ(calls.during([&] { p.by(gemm_direct_jit, expected.flag); }), route{expected.target});
  }
}

// Products that share their shape and scalars. A size of zero or less adds no product.
struct group {
  int size;
  shape sizes;
};

/// Runs a batch whose groups differ in their scalars too, and checks every product.
template <class T>
void expect_exact_batch(const auto& routine, const std::vector<group>& groups, int copy_flag) {
  std::string transa, transb;
  std::vector<int> m, n, k, lda, ldb, ldc, sizes;
  std::vector<T> alpha, beta;
  std::vector<product<T>> products;
  for (const auto& [size, s] : groups) {
    // Supplies only the scalars and leading dimensions of the group. sizes has not grown yet, so
    // its length is the index of the group: alpha is made from 1 and -1 in the first, from 2 and
    // -1 in the second.
    const product<T> sample(s, number<T>(1 + sizes.size(), -1), number<T>(2 + sizes.size(), 1));
    transa += s.transa, transb += s.transb;
    m.push_back(s.m), n.push_back(s.n), k.push_back(s.k), sizes.push_back(size);
    lda.push_back(sample.a.ld()), ldb.push_back(sample.b.ld()), ldc.push_back(sample.c.ld());
    alpha.push_back(sample.alpha), beta.push_back(sample.beta);
    // Does not run for a size of zero or less, yet the group stays in the argument arrays, so the
    // routine has to skip it itself. Steps of three keep the seeds of the products apart.
    for (int i = 0; i < size; ++i)
      products.emplace_back(s, sample.alpha, sample.beta, 3 * products.size());
  }
  std::vector<const T*> a, b;
  std::vector<T*> c;
  std::vector<matrix<T>> expected;
  // The pointers are collected only now because growing the vector of products can move its
  // elements.
  for (product<T>& p : products) {
    a.push_back(p.a.data()), b.push_back(p.b.data()), c.push_back(p.c.data());
    // Computed before the batch runs, which overwrites each C in place.
    expected.push_back(p.by(openblas::gemm));
  }
  routine(transa.data(), transb.data(), m.data(), n.data(), k.data(), alpha.data(), a.data(),
          lda.data(), b.data(), ldb.data(), beta.data(), c.data(), ldc.data(),
          static_cast<int>(groups.size()), sizes.data(), copy_flag);
  for (std::size_t i = 0; i < products.size(); ++i)
    EXPECT_TRUE(same(products[i].c, expected[i])) << i;
}

struct batch_route {
  std::vector<group> groups;
  route in_double;
};

// Sizes of 2, 0, -2 and 1 make three calls. A single column goes to a gemv if B is not transposed
// and no group has k = 0; otherwise the whole batch goes to gemm. The 300 by 40 product takes
// dgemv, the smaller ones xdgemv.
const batch_route batches[] = {
    {{}, {}},
    {{{1, {'T', 'C', 40, 30, 20}}}, {"dgemm"}},
    {{{2, {'N', 'T', 5, 6, 7}},
      {0, {'N', 'N', 9, 9, 9}},
      {-2, {'N', 'N', 8, 8, 8}},
      {1, {'c', 'n', 3, 1, 2}}},
     {"dgemm", "dgemm", "dgemm"}},
    {{{1, {'n', 'n', 300, 1, 40}}}, {"dgemv"}},
    {{{2, {'c', 'N', 6, 1, 9}}, {1, {'N', 'n', 7, 1, 3}}}, {"xdgemv", "xdgemv", "xdgemv"}},
    {{{1, {'T', 'N', 6, 1, 9}}, {0, {'N', 'N', 7, 1, 3}}}, {"xdgemv"}},
    {{{1, {'N', 'N', 6, 1, 9}}, {1, {'N', 'N', 6, 1, 0}}}, {"dgemm", "dgemm"}},
    {{{1, {'N', 'T', 6, 1, 9}}}, {"dgemm"}},
};

TYPED_TEST(gemm_variants, batches_compute_every_product) {
  using T = TypeParam;
  for (const batch_route& batch : batches) {
    for (const int copy_flag : {0, 1}) {
      SCOPED_TRACE(describe("batch", &batch - batches, "copy flag", copy_flag));
      expect_exact_batch<T>(gemm_batch, batch.groups, copy_flag);
      if constexpr (is_complex<T>) expect_exact_batch<T>(gemm3m_batch, batch.groups, copy_flag);
    }
  }
}

TEST(gemm_routes, a_batch_takes_gemv_only_if_every_group_can) {
  for (const batch_route& batch : batches) {
    // The OpenBLAS reference calls leave no entry in the log, so the route is that of the batch
    // alone.
    EXPECT_EQ(calls.during([&] { expect_exact_batch<double>(gemm_batch, batch.groups, 0); }),
              batch.in_double)
        << "batch " << &batch - batches;
  }
}

TEST(gemm_routes, products_of_a_batch_may_share_their_result) {
  const double two = 2, three = 3, one = 1, ten = 10;
  double sum = 1;
  const double* const factors[] = {&two, &three};
  double* const results[] = {&sum, &sum};
  // One group of two products that write to the same number. The first gives 10 * 1 + 2 * 2 = 14,
  // the second 10 * 14 + 3 * 3 = 149. In the other order the result would be 194, so the products
  // must run one after the other, in sequence.
  gemm_batch("N", "T", 1, 1, 1, one, +factors, 1, +factors, 1, ten, +results, 1, 1, 2, 0);
  EXPECT_EQ(sum, (10 + 2 * 2) * 10 + 3 * 3);
}

}  // namespace
}  // namespace zeb::test
