/*
 * Compares discrete Fourier transforms with the direct sum over many shapes, and checks that large
 * ones give equal bits on different numbers of threads. A real_problem pairs a real input with the
 * half spectrum expected of it, and serves the tests of the half spectrum, of the packed form and
 * of refused memory. Settings on a descriptor count from the next commit, so each test sets,
 * commits and then computes. The remaining tests look at the status codes for bad arguments and
 * calls in the wrong state.
 */
#include <climits>

#include "tests/dft/fourier.hpp"
#include "tests/support/instruction_sets.hpp"

namespace zeb::test {
namespace {

// The list includes powers of two, the prime 1009, products of small primes such as 1155 = 3 * 5 *
// 7 * 11, and lengths of 1 beside others. The loop adds each single length up to 64.
std::vector<std::vector<int>> shapes() {
  std::vector<std::vector<int>> all{{100},   {256},    {1000},    {1009},      {1024},
                                    {1155},  {2310},   {74, 37},  {1, 1},      {1, 20},
                                    {20, 1}, {32, 48}, {7, 9, 5}, {18, 4, 17}, {2, 3, 1, 5}};
  for (int n = 1; n <= 64; ++n) all.push_back({n});
  return all;
}

/// A real array, and its half spectrum by the direct sum.
template <class T, class R = real_t<T>>
struct real_problem {
  explicit real_problem(const std::vector<int>& lengths)
      : n(lengths[0]),
        rows(product_of(lengths) / n),
        x(random_matrix<R>(n, rows, 1, 0)),
        spectrum(half() * rows, 1) {
    const auto whole = direct_sum(
        matrix<T>(n * rows, 1).fill([&](int i, int) { return x.data()[i]; }), lengths, -1);
    // The direct sum holds n values per row, of which the first half() are kept. For n = 4 a row
    // keeps 3, so i = 4 is place 1 of row 1 and comes from index 5.
    spectrum.fill([&](int i, int) { return whole(i / half() * n + i % half(), 0); });
  }

  int half() const { return n / 2 + 1; }

  // The order of declaration matters: x needs n and rows, and the size of spectrum comes from
  // half(), which reads n.
  int n, rows;
  matrix<R> x;
  matrix<T> spectrum;
};

template <class T, class R = real_t<T>>
void check_half_spectrum(const std::vector<int>& lengths) {
  const real_problem<T> p(lengths);
  const descriptor<R> dft(ZEB_DFT_REAL, lengths);
  ASSERT_EQ(dft.commit(false, 1, 1.0 / product_of(lengths)), ZEB_DFT_SUCCESS);
  matrix<T> spectrum(p.spectrum.rows(), 1, not_a_number<T>);
  matrix<R> back(p.n, p.rows, not_a_number<R>, 0);
  EXPECT_EQ(zeb_dft_compute_forward_out(dft, p.x.data(), spectrum.data()), ZEB_DFT_SUCCESS);
  EXPECT_TRUE(close(spectrum, p.spectrum, 6));
  const auto before = spectrum;
  EXPECT_EQ(zeb_dft_compute_backward_out(dft, spectrum.data(), back.data()), ZEB_DFT_SUCCESS);
  EXPECT_TRUE(close(back, p.x, 8));
  EXPECT_TRUE(same(spectrum, before));

  // A second commit, which pads the rows.
  ASSERT_EQ(dft.commit(true, 1, 1.0 / product_of(lengths)), ZEB_DFT_SUCCESS);
  spectrum.fill([](int, int) { return not_a_number<T>; });
  // A row of half() complex values has room for 2 * half() reals, one or two more than n: 6 for an
  // n of 5 or 4. The surplus stays NaN, so a transform that read it would spoil the result.
  R* const padded = reinterpret_cast<R*>(spectrum.data());
  for (int row = 0; row < p.rows; ++row)
    std::copy_n(&p.x(0, row), p.n, padded + 2 * p.half() * row);
  EXPECT_EQ(zeb_dft_compute_forward(dft, padded), ZEB_DFT_SUCCESS);
  EXPECT_TRUE(close(spectrum, p.spectrum, 6));
  EXPECT_EQ(zeb_dft_compute_backward(dft, padded), ZEB_DFT_SUCCESS);
  EXPECT_TRUE(
      close(back.fill([&](int i, int row) { return padded[2 * p.half() * row + i]; }), p.x, 8));
}

ZEB_TYPED_SUITE(fourier, complex_types);

TYPED_TEST(fourier, complex_and_real_transforms_equal_the_direct_sum) {
  on_each_instruction_set([] {
    for (const std::vector<int>& lengths : shapes()) {
      SCOPED_TRACE(testing::PrintToString(lengths));
      check_complex<TypeParam>(lengths, lengths[0] % 3 == 0);
      check_half_spectrum<TypeParam>(lengths);
    }
  });
}

TYPED_TEST(fourier, the_packed_form_leaves_out_the_zeros) {
  using R = real_t<TypeParam>;
  for (const int n : {1, 2, 7, 40, 111}) {
    const real_problem<TypeParam> p({n});
    // Value 0 gives its real part, and each later one its real and then its imaginary part, so
    // places 1 and 2 belong to value 1. The imaginary parts of value 0 and, for an even n, of
    // value n / 2 are zero for real input and have no place. The factor 2 is the forward scale set
    // below.
    const auto packed = matrix<R>(n, 1).fill([&](int i, int) {
      const TypeParam value = R{2} * p.spectrum((i + 1) / 2, 0);
      return i == 0 || i % 2 == 1 ? value.real() : value.imag();
    });
    for (const bool in_place : {true, false}) {
      SCOPED_TRACE(describe(n, in_place));
      const descriptor<R> dft(ZEB_DFT_REAL, {n});
      ASSERT_EQ(zeb_dft_set_real_form(dft, ZEB_DFT_PACKED), ZEB_DFT_SUCCESS);
      ASSERT_EQ(dft.commit(in_place, 2, 0.5 / n), ZEB_DFT_SUCCESS);
      auto y = p.x;
      in_place ? zeb_dft_compute_forward(dft, y.data())
               : zeb_dft_compute_forward_out(dft, p.x.data(), y.data());
      EXPECT_TRUE(close(y, packed, 6));
      in_place ? zeb_dft_compute_backward(dft, y.data())
               : zeb_dft_compute_backward_out(dft, packed.data(), y.data());
      EXPECT_TRUE(close(y, p.x, 8));
    }
  }
}

TYPED_TEST(fourier, large_transforms_give_the_same_bits_on_any_number_of_threads) {
  using T = TypeParam;
  // In one dimension: a row of squares, no such shape, and a large prime in a stage.
  for (const std::vector<int>& lengths :
       {std::vector{70, 45, 33}, {1 << 19}, {3 * 5 * 7 * 11 * 13 * 17}, {512 * 521}}) {
    for (const bool in_place : {true, false}) {
      SCOPED_TRACE(describe(lengths[0], in_place));
      // One wave, whose transform is one peak.
      const int size = product_of(lengths), n = lengths[0], wave = n / 3;
      // The product i * wave is taken in 64 bits, since for 512 * 521 it reaches about 2.4e10, and
      // reduced modulo n to keep the angle below one turn. The wave runs along the first dimension
      // only, so its peak lies at index wave and has the height size.
      const auto x = matrix<T>(size, 1).fill([&](int i, int) {
        return T(std::polar(
            1.0, 2 * std::numbers::pi * static_cast<double>(std::int64_t{i} * wave % n) / n));
      });
      const auto peak =
          matrix<T>(size, 1).fill([&](int i, int) { return T(i == wave ? size : 0); });
      const descriptor<real_t<T>> dft(ZEB_DFT_COMPLEX, lengths);
      // The commit plans for eight threads, and that one plan is then run with each thread count.
      const thread_override planned_for(8);
      ASSERT_EQ(dft.commit(in_place), ZEB_DFT_SUCCESS);
      std::vector<matrix<T>> results;
      on_each_thread_count([&] {
        T* const y = results.emplace_back(x).data();
        in_place ? zeb_dft_compute_forward(dft, y) : zeb_dft_compute_forward_out(dft, x.data(), y);
        EXPECT_TRUE(same(results.back(), results.front()));
      });
      EXPECT_TRUE(close(results.front(), peak, 8));
    }
  }
}

TEST(dft_input, is_checked_before_any_array_is_touched) {
  for (const std::vector<int>& lengths :
       {std::vector<int>{}, {0}, {4, -1}, {INT_MAX, INT_MAX, 2}}) {
    const descriptor<double> refused(ZEB_DFT_COMPLEX, lengths);
    EXPECT_EQ(refused.status, ZEB_DFT_BAD_ARGUMENT);
    EXPECT_EQ(zeb_dft_commit_descriptor(refused), ZEB_DFT_BAD_ARGUMENT);
  }
  EXPECT_EQ(descriptor<float>(31, {4}).status, ZEB_DFT_BAD_ARGUMENT);
  EXPECT_EQ(zeb_dft_set_real_form(descriptor<float>(ZEB_DFT_REAL, {4, 4}), ZEB_DFT_PACKED),
            ZEB_DFT_BAD_ARGUMENT);

  zeb_dft_descriptor dft;
  zeb_complex_double x[4], y[4];
  ASSERT_EQ(zeb_dft_create_descriptor_d_1d(&dft, ZEB_DFT_COMPLEX, 4), ZEB_DFT_SUCCESS);
  EXPECT_EQ(zeb_dft_set_placement(dft, 0), ZEB_DFT_BAD_ARGUMENT);
  EXPECT_EQ(zeb_dft_compute_forward(dft, x), ZEB_DFT_WRONG_STATE);
  zeb_dft_commit_descriptor(dft);
  EXPECT_EQ(zeb_dft_compute_forward(dft, nullptr), ZEB_DFT_BAD_ARGUMENT);
  // The descriptor was committed with its default placement, which is in place, so a call with two
  // arrays is refused. Changing the placement is not enough either: the state stays wrong until
  // the next commit.
  EXPECT_EQ(zeb_dft_compute_forward_out(dft, x, y), ZEB_DFT_WRONG_STATE);
  zeb_dft_set_placement(dft, ZEB_DFT_OUT_OF_PLACE);
  EXPECT_EQ(zeb_dft_compute_forward_out(dft, x, y), ZEB_DFT_WRONG_STATE);
  zeb_dft_commit_descriptor(dft);
  EXPECT_EQ(zeb_dft_compute_backward_out(dft, x, nullptr), ZEB_DFT_BAD_ARGUMENT);
  EXPECT_EQ(zeb_dft_compute_forward_out(dft, x, x), ZEB_DFT_BAD_ARGUMENT);
  zeb_dft_free_descriptor(&dft);
  EXPECT_EQ(dft, nullptr);
}

TEST(dft_memory, a_refusal_is_a_status_and_the_next_attempt_succeeds) {
  const std::vector lengths{74, 20, 37};
  const real_problem<zeb_complex_double> p(lengths);
  refusing_each_request([&](const core_watch&) {
    const descriptor<double> dft(ZEB_DFT_REAL, lengths);
    if (dft.status == ZEB_DFT_NO_MEMORY) return;
    // Runs an attempt and, if memory was refused, once more. The second must succeed, so the
    // failed one has to leave the descriptor usable.
    const auto succeed = [](auto attempt) {
      const int status = attempt();
      EXPECT_EQ(status == ZEB_DFT_NO_MEMORY ? attempt() : status, ZEB_DFT_SUCCESS);
    };
    matrix<double> back(p.n, p.rows, 0, 0);
    succeed([&] { return dft.commit(false, 1, 1.0 / product_of(lengths)); });
    succeed([&] { return zeb_dft_compute_backward_out(dft, p.spectrum.data(), back.data()); });
    EXPECT_TRUE(close(back, p.x, 8));
  });
}

}  // namespace
}  // namespace zeb::test
