/*
 * Checks the vector routines against their elementwise definitions, and checks when they reach a
 * kernel or ask for threads. Several kernels are defined here as wrappers that log the length and
 * pass the call on to the core's own kernel, and the thread query is replaced by one that logs the
 * domain and answers 1. The definition tests go over a shared table of lengths and increments,
 * while the last two tests read the logs that fill up during a single call.
 */
#include <array>
#include <cmath>
#include <vector>

#include "tests/blas/strided_vector.hpp"
#include "tests/support/call_log.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"

namespace {

// Filled by the replacements below. The tests look only at what a log gains during one call, so
// earlier tests do not disturb them.
zeb::test::call_log<int> kernel_lengths, domains_asked;

}  // namespace

// The answer of 1 is what keeps the long vectors of the last test in a single kernel call.
int zeb_serv_domain_get_max_threads(int domain) noexcept {
  domains_asked.add(domain);
  return 1;
}

// The trailing arguments must be the parameter names that SIGNATURE declares, in the order the
// kernel takes them. Returning the call also works for kernels without a result, since a void
// function may return a void expression.
#define ZEB_RECORD(name, SIGNATURE, T, ...)              \
  SIGNATURE(zeb_blas_x##name, T, double) noexcept {      \
    kernel_lengths.add(*n);                              \
    return ZEB_CORES_OWN(zeb_blas_x##name)(__VA_ARGS__); \
  }
ZEB_RECORD(daxpy, ZEB_AXPY, double, n, alpha, x, incx, y, incy)
ZEB_RECORD(zaxpby, ZEB_AXPBY, zeb_complex_double, n, alpha, x, incx, beta, y, incy)
ZEB_RECORD(zscal, ZEB_SCAL, zeb_complex_double, n, alpha, x, incx)
ZEB_RECORD(drotm, ZEB_ROTM, double, n, x, incx, y, incy, param)
ZEB_RECORD(ddot, ZEB_DOT, double, n, x, incx, y, incy)
ZEB_RECORD(zdotc, ZEB_DOTC, zeb_complex_double, result, n, x, incx, y, incy)
ZEB_RECORD(idamax, ZEB_IAMAX, double, n, x, incx)

namespace zeb::test {
namespace {

// Each set gathers the entries of one routine and picks by argument type, so that a typed test can
// use one name for all its types.
constexpr overloads<ZEB_ALL(zeb_blas_, axpy_direct)> axpy_direct;
constexpr overloads<ZEB_ALL(zeb_blas_, axpby)> axpby;
constexpr overloads<ZEB_REAL(zeb_blas_, rotm)> rotm;
// These rotate complex vectors by a real c and a real s, unlike layer::rot, whose s has the type
// of the elements.
constexpr overloads<zeb_blas_csrot, zeb_blas_zdrot> rot_by_real;
constexpr overloads<ZEB_REAL(zeb_blas_, dot_direct)> dot_direct;
constexpr overloads<ZEB_COMPLEX(zeb_blas_, dotc)> dotc;
constexpr overloads<ZEB_COMPLEX(zeb_blas_, dotu)> dotu;
constexpr overloads<ZEB_REAL(zeb_blas_, asum), zeb_blas_scasum, zeb_blas_dzasum> asum;
constexpr overloads<ZEB_ALL(zeb_blas_i, amin)> iamin;

struct walk {
  int n, incx, incy;
};

/// Lengths on both sides of the kernels' unrolled loops.
constexpr walk walks[] = {{1, 1, 1},    {7, 1, 1},   {37, 1, 1},  {131, 1, 1},
                          {1000, 1, 1}, {37, 2, -3}, {37, -1, 2}, {0, 1, 1}};

/// Checks that call(x, y) replaces every pair of elements by rule(x(i), y(i)).
template <class T>
void expect_update(const char* name, walk along, auto call, auto rule) {
  SCOPED_TRACE(describe(name, along.n, along.incx, along.incy));
  strided_vector<T> x(along.n, along.incx, 1), y(along.n, along.incy, 2), new_x = x, new_y = y;
  // The rule reads the untouched x and y and writes to copies, so a swap or rotation never sees a
  // half-updated pair.
  for (int i = 0; i < along.n; ++i) std::tie(new_x[i], new_y[i]) = rule(x[i], y[i]);
  call(x.data(), y.data());
  EXPECT_TRUE(same<T>(x, new_x));
  // Both vectors are compared whichever one the routine should change, so a stray write to its
  // source shows too.
  EXPECT_TRUE(same<T>(y, new_y));
}

// The BLAS measure of a complex element, which asum and iamax use instead of the modulus: 3 - 4i
// counts as 7, not 5.
template <class T>
real_t<T> size_of(T x) {
  return std::abs(std::real(x)) + std::abs(std::imag(x));
}

ZEB_TYPED_SUITE(level1, all_types);
ZEB_TYPED_SUITE(real_level1, real_types);
ZEB_TYPED_SUITE(complex_level1, complex_types);

TYPED_TEST(level1, updates_follow_their_definitions) {
  using T = TypeParam;
  const T alpha = number<T>(2, -1), beta = number<T>(-3, 2);
  const real_t<T> c = 3;
  const auto added = [&](T x, T y) { return std::pair(x, alpha * x + y); };
  for (const walk w : walks) {
    expect_update<T>(
        "axpy", w, [&](T* x, T* y) { layer::axpy(w.n, alpha, x, w.incx, y, w.incy); }, added);
    expect_update<T>(
        "axpy_direct", w, [&](T* x, T* y) { axpy_direct(w.n, alpha, x, w.incx, y, w.incy); },
        added);
    // A zero scalar may take a path of its own in the routine, so each one is zero alone and both
    // are together.
    for (const auto& scale : {std::array{alpha, beta}, {T{0}, beta}, {alpha, T{0}}, {T{0}, T{0}}}) {
      expect_update<T>(
          "axpby", w, [&](T* x, T* y) { axpby(w.n, scale[0], x, w.incx, scale[1], y, w.incy); },
          [&](T x, T y) { return std::pair(x, scale[0] * x + scale[1] * y); });
    }
    expect_update<T>(
        "copy", w, [&](T* x, T* y) { layer::copy(w.n, x, w.incx, y, w.incy); },
        [](T x, T) { return std::pair(x, x); });
    expect_update<T>(
        "swap", w, [&](T* x, T* y) { layer::swap(w.n, x, w.incx, y, w.incy); },
        [](T x, T y) { return std::pair(y, x); });
    // Scaling does not depend on the order of the elements, so the absolute increment reaches the
    // same ones as a negative walk would.
    expect_update<T>(
        "scal", w, [&](T* x, T*) { layer::scal(w.n, alpha, x, std::abs(w.incx)); },
        [&](T x, T y) { return std::pair(alpha * x, y); });
    // The second row takes the conjugate of the complex s, which keeps the rotation unitary in
    // form; for real types it changes nothing.
    expect_update<T>(
        "rot", w, [&](T* x, T* y) { layer::rot(w.n, x, w.incx, y, w.incy, c, alpha); },
        [&](T x, T y) { return std::pair(c * x + alpha * y, c * y - conjugate(alpha) * x); });
  }
}

TYPED_TEST(complex_level1, updates_by_real_scalars_follow_their_definitions) {
  using T = TypeParam;
  const real_t<T> c = 3, s = -2;
  for (const walk w : walks) {
    expect_update<T>(
        "scal", w, [&](T* x, T*) { layer::scal_by_real(w.n, c, x, std::abs(w.incx)); },
        [&](T x, T y) { return std::pair(c * x, y); });
    expect_update<T>(
        "rot", w, [&](T* x, T* y) { rot_by_real(w.n, x, w.incx, y, w.incy, c, s); },
        [&](T x, T y) { return std::pair(c * x + s * y, c * y - s * x); });
  }
}

TYPED_TEST(real_level1, the_flag_selects_the_modified_rotation) {
  using T = TypeParam;
  // After the flag comes the matrix that it should lead to, by columns. The param below always
  // holds 2, 3, 4, 5, so an entry that the flag implies must override the stored one: flag 1 gives
  // x' = 2x + y and y' = -x + 5y, not 4y and 3x.
  const std::array<T, 5> flags_and_matrices[] = {
      {-2, 1, 0, 0, 1}, {-1, 2, 3, 4, 5}, {0, 1, 3, 4, 1}, {1, 2, -1, 1, 5}};
  for (const walk w : walks) {
    for (const auto& h : flags_and_matrices) {
      const T param[] = {h[0], 2, 3, 4, 5};
      expect_update<T>(
          "rotm", w, [&](T* x, T* y) { rotm(w.n, x, w.incx, y, w.incy, +param); },
          [&](T x, T y) { return std::pair(h[1] * x + h[3] * y, h[2] * x + h[4] * y); });
    }
  }
}

TYPED_TEST(level1, sums_follow_their_definitions) {
  using T = TypeParam;
  for (const auto& [n, incx, incy] : walks) {
    SCOPED_TRACE(describe(n, incx, incy));
    const strided_vector<T> x(n, incx, 1), y(n, incy, 2);
    T plain = 0, conjugated = 0;
    real_t<T> sizes = 0, squares = 0;
    for (int i = 0; i < n; ++i) {
      plain += x[i] * y[i], conjugated += conjugate(x[i]) * y[i];
      sizes += size_of(x[i]), squares += std::norm(x[i]);
    }
    EXPECT_EQ(asum(n, x.data(), std::abs(incx)), sizes);
    // The root is not exact, so the tolerance grows with n. For n = 0 it is zero, and the norm
    // must be exactly 0.
    EXPECT_NEAR(layer::nrm2(n, x.data(), std::abs(incx)), std::sqrt(squares), n * 4 * epsilon<T>);
    if constexpr (is_complex<T>) {
      // Starting from NaN shows that the result is written and not added to, even for the walk of
      // length 0.
      T sum = not_a_number<T>;
      dotu(&sum, n, x.data(), incx, y.data(), incy);
      EXPECT_EQ(sum, plain);
      dotc(&sum, n, x.data(), incx, y.data(), incy);
      EXPECT_EQ(sum, conjugated);
    } else {
      EXPECT_EQ(layer::dot(n, x.data(), incx, y.data(), incy), plain);
      EXPECT_EQ(dot_direct(n, x.data(), incx, y.data(), incy), plain);
    }
  }
}

TYPED_TEST(level1, finds_the_first_extreme) {
  using T = TypeParam;
  for (int n = 1; n < 150; ++n) {
    for (const int incx : {1, 3}) {
      strided_vector<T> x(n, incx, n);
      int largest = 0, smallest = 0;
      for (int i = 0; i < n; ++i) {
        // Strict comparisons keep the first of equal elements, as the routines must; their answers
        // count from 1, hence the + 1 below.
        if (size_of(x[i]) > size_of(x[largest])) largest = i;
        if (size_of(x[i]) < size_of(x[smallest])) smallest = i;
      }
      ASSERT_EQ(layer::iamax(n, x.data(), incx), largest + 1) << describe(n, incx);
      ASSERT_EQ(iamin(n, x.data(), incx), smallest + 1) << describe(n, incx);
    }
  }
}

TEST(mixed_dot, sums_in_double_precision) {
  constexpr overloads<zeb_blas_dsdot> dsdot;
  constexpr overloads<zeb_blas_sdsdot> sdsdot;
  // In single precision the small terms vanish beside the first.
  std::vector<float> x(64, 1), y(64, 1);
  x[0] = 0x1p30f;
  y[63] = 2;
  // The sum is 2^30 + 62 + 2. With y reversed in the next check, the 2 meets x[0] instead, which
  // gives 2^31 + 63.
  EXPECT_EQ(dsdot(64, x.data(), 1, y.data(), 1), 0x1p30 + 64);
  EXPECT_EQ(dsdot(64, x.data(), 1, y.data(), -1), 0x1p31 + 63);
  // The start value must join the sum in double precision: floats near 2^30 lie 128 apart, so 2^30
  // + 64 would round to 2^30 and leave 0.
  EXPECT_EQ(sdsdot(64, -0x1p30f, x.data(), 1, y.data(), 1), 64);
  // Without elements the vectors and increments may be null, and sdsdot still returns its start
  // value, also for a negative length.
  EXPECT_EQ(dsdot(0, nullptr, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(sdsdot(-3, 2.5f, nullptr, nullptr, nullptr, nullptr), 2.5f);
}

TEST(early_answers, spare_the_kernel_exactly_where_nothing_is_to_do) {
  using complex = zeb_complex_double;
  double x[2] = {}, y[2] = {};
  complex u[2], v[2];
  // A call counts as reaching the kernel when exactly one length is logged, whatever that length
  // is, 0 included.
  const auto reaches_kernel = [](auto call) { return kernel_lengths.during(call).size() == 1; };
  EXPECT_FALSE(reaches_kernel([&] { layer::axpy(-1, 2.0, +x, 1, +y, 1); }));
  // Negative zero equals zero and ends the call early, whereas a NaN does not and has to spread
  // into y.
  EXPECT_FALSE(reaches_kernel([&] { layer::axpy(2, -0.0, +x, 1, +y, 1); }));
  EXPECT_TRUE(reaches_kernel([&] { layer::axpy(2, not_a_number<double>, +x, 1, +y, 1); }));
  // The direct entries go to the kernel even with nothing to do, unlike the plain ones.
  EXPECT_TRUE(reaches_kernel([&] { axpy_direct(0, 0.0, +x, 1, +y, 1); }));
  EXPECT_FALSE(reaches_kernel([&] { axpby(2, complex{0}, +u, 1, complex{1}, +v, 1); }));
  // A beta of 1 + i differs from 1 only in its imaginary part, so both parts have to be compared.
  EXPECT_TRUE(reaches_kernel([&] { axpby(2, complex{0}, +u, 1, complex{1, 1}, +v, 1); }));
  EXPECT_FALSE(reaches_kernel([&] { layer::scal(0, complex{2}, +u, 1); }));
  EXPECT_FALSE(reaches_kernel([&] { rotm(2, +x, 1, +y, 1, -2.0); }));
  EXPECT_FALSE(reaches_kernel([&] { EXPECT_EQ(layer::dot(0, +x, 1, +y, 1), 0); }));
  EXPECT_TRUE(reaches_kernel([&] { dot_direct(0, +x, 1, +y, 1); }));
  EXPECT_TRUE(reaches_kernel([&] { dotc(+v, 0, +u, 1, +u, 1); }));
  // An increment of zero or below gives 0 even for a single element; with a positive one, a single
  // element is the answer without a search.
  EXPECT_FALSE(reaches_kernel([&] { EXPECT_EQ(layer::iamax(2, +x, 0), 0); }));
  EXPECT_FALSE(reaches_kernel([&] { EXPECT_EQ(layer::iamax(1, +x, -1), 0); }));
  EXPECT_FALSE(reaches_kernel([&] { EXPECT_EQ(layer::iamax(1, +x, 1), 1); }));
}

TEST(long_vectors, ask_the_blas_domain_and_stay_in_one_piece) {
  using complex = zeb_complex_double;
  std::vector<complex> x(4096), y(4096);
  // True only if the call asks once, and for domain 1.
  const auto asks = [](auto call) { return domains_asked.during(call) == std::vector{1}; };
  EXPECT_FALSE(asks([&] { layer::scal(4095, complex{2}, x.data(), 1); }));
  // An increment of 0 keeps a call from asking, however long the vector is.
  EXPECT_FALSE(asks([&] { layer::scal(4096, complex{2}, x.data(), 0); }));
  EXPECT_TRUE(asks([&] { layer::scal(4096, complex{2}, x.data(), 1); }));
  EXPECT_FALSE(asks([&] { layer::swap(2047, x.data(), 1, y.data(), 1); }));
  // Routines on two vectors ask from 2048 elements on, half the 4096 that scal needs.
  EXPECT_TRUE(asks([&] { layer::swap(2048, x.data(), 1, y.data(), 1); }));
  EXPECT_FALSE(asks([&] { layer::rot(2048, x.data(), 1, y.data(), 0, 1.0, complex{0}); }));
  EXPECT_TRUE(asks([&] { layer::rot(2048, x.data(), 1, y.data(), 1, 1.0, complex{0}); }));
  EXPECT_EQ(kernel_lengths.during([&] { layer::scal(4096, complex{2}, x.data(), 1); }),
            std::vector{4096});
}

}  // namespace
}  // namespace zeb::test
