/*
 * Checks the reduction of a symmetric or Hermitian band matrix to tridiagonal form. One struct
 * carries a call from its random band through the workspace query to the result, and can have
 * LAPACK reduce the same band for comparison. Since the reduction works in place, a reference is
 * always made from a newly generated band or a copy taken earlier. The tests compare entries,
 * eigenvalues and, across thread counts and callers, exact bits; the rest covers workspace sizes,
 * refused memory and wrong arguments.
 */
#include <algorithm>
#include <utility>

#include "tests/support/application.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/eigen.hpp"
#include "tests/support/instruction_sets.hpp"
#include "tests/support/test.hpp"
#include "tests/support/wide_spaced.hpp"
#include "zeb/lapack.hpp"

namespace zeb::test {
namespace {

/// One call's arguments and results.
template <class T>
struct reduction {
  char uplo;
  int n, kd;
  // hbrdbn wants 2 * kd rows, more than the kd + 1 that hold the band. The initialiser reads uplo,
  // n and kd, so these must stay declared before it.
  matrix<T> band = random_band<T>(uplo, n, kd, std::max(2 * kd, 1));
  tridiagonal<real_t<T>> result{n};
  int figure = 0;

  int run(int lwork) {
    // At least one element, since even a query writes its answer to work(1).
    matrix<T> work(std::max(lwork, 1), 1, not_a_number<T>);
    int info = 1;
    layer::hbrdbn(uplo, n, kd, band.data(), band.ld(), result.d.data(), result.e.data(),
                  work.data(), lwork, &info);
    EXPECT_TRUE(work.frame_intact() && band.frame_intact());
    EXPECT_EQ(std::imag(work(0, 0)), 0);
    figure = static_cast<int>(std::real(work(0, 0)));
    return info;
  }

  // The query must come first: it sets figure, which is then the workspace length of the real
  // call.
  reduction& run_as_asked() {
    EXPECT_EQ(run(-1), 0);
    EXPECT_EQ(run(figure), 0);
    return *this;
  }

  tridiagonal<real_t<T>> by_lapack() const {
    // Generates the band anew from the same arguments, because run has overwritten the member.
    auto plain = random_band<T>(uplo, n, kd, kd + 1);
    return reduce_band_by_lapack(uplo, plain);
  }
};

// The signs of the off-diagonal entries depend on the choice of rotations or reflectors, so two
// correct reductions may differ in them.
template <class R>
matrix<R> magnitudes(matrix<R> x) {
  return x.fill([&](int i, int j) { return std::abs(x(i, j)); });
}

template <class R>
void expect_same_bits(const tridiagonal<R>& actual, const tridiagonal<R>& expected) {
  EXPECT_TRUE(same(actual.d, expected.d));
  EXPECT_TRUE(same(actual.e, expected.e));
}

/// The info and work(1) of a call that must touch no other array.
template <class T>
std::pair<int, T> answer(char uplo, int n, int kd, int ldab, int lwork) {
  // Neither start value is a valid outcome, so a -1 left in place shows that work(1) was not
  // written.
  std::pair<int, T> result{1, T{-1}};
  layer::hbrdbn(uplo, n, kd, nullptr, ldab, nullptr, nullptr, &result.second, lwork, &result.first);
  return result;
}

ZEB_TYPED_SUITE(hbrdbn, all_types);

TYPED_TEST(hbrdbn, gives_the_tridiagonal_matrix_of_lapack) {
  for (const char uplo : {'U', 'l'}) {
    for (const int n : {1, 2, 3, 4, 7, 8, 9, 10, 22, 40}) {
      // The width 45 exceeds every order above, so diagonals that lie wholly outside the matrix
      // must be accepted.
      for (const int kd : {0, 1, 2, 3, 7, 21, 45}) {
        SCOPED_TRACE(describe(uplo, n, kd));
        reduction<TypeParam> call{uplo, n, kd};
        const auto actual = call.run_as_asked().result, expected = call.by_lapack();
        // Rounding may move single entries much further than the eigenvalues, which an orthogonal
        // similarity keeps; hence 3000 here and 30 below.
        EXPECT_TRUE(close(actual.d, expected.d, 3000));
        EXPECT_TRUE(close(magnitudes(actual.e), magnitudes(expected.e), 3000));
        EXPECT_TRUE(close(actual.eigenvalues(), expected.eigenvalues(), 30));
      }
    }
  }
}

TYPED_TEST(hbrdbn, keeps_the_eigenvalues_and_no_thread_count_changes_a_bit) {
  for (const char uplo : {'u', 'L'}) {
    for (const auto& [n, kd] : {std::pair{150, 2}, {301, 13}, {420, 32}, {300, 71}, {420, 130}}) {
      SCOPED_TRACE(describe(uplo, n, kd));
      reduction<TypeParam> alone{uplo, n, kd};
      // One thread sets the reference, and every other thread count must reproduce it bit for bit.
      in_arena(1, [&] { alone.run_as_asked(); });
      EXPECT_TRUE(close(alone.result.eigenvalues(), alone.by_lapack().eigenvalues(), 100));
      on_each_thread_count([&] {
        expect_same_bits(reduction<TypeParam>{uplo, alone.n, alone.kd}.run_as_asked().result,
                         alone.result);
      });
    }
  }
}

TYPED_TEST(hbrdbn, has_kernels_for_every_register_width) {
  on_each_instruction_set([] {
    for (const char uplo : {'U', 'L'}) {
      reduction<TypeParam> call{uplo, 130, 47};
      EXPECT_TRUE(
          close(call.run_as_asked().result.eigenvalues(), call.by_lapack().eigenvalues(), 60));
    }
  });
}

TEST(hbrdbn_callers, may_be_many_tasks_whose_threads_outnumber_the_slots) {
  const auto expected = reduction<double>{'L', 200, 5}.run_as_asked().result;
  in_application_loop(12, [&](int index) {
    const thread_override slots(1 + index % 3);
    expect_same_bits(reduction<double>{'L', 200, 5}.run_as_asked().result, expected);
  });
}

TEST(hbrdbn_offsets, reach_beyond_32_bits) {
  for (const char uplo : {'U', 'L'}) {
    reduction<float> call{uplo, 30, 25};
    // Takes its copy before run_as_asked below reduces call.band in place. A workspace of one
    // element leaves the call to find its own memory.
    wide_spaced<float> spaced(call.band);
    tridiagonal<float> result(call.n);
    float work;
    int info;
    layer::hbrdbn(uplo, call.n, call.kd, spaced.data(), spaced.ld(), result.d.data(),
                  result.e.data(), &work, 1, &info);
    expect_same_bits(result, call.run_as_asked().result);
  }
}

TYPED_TEST(hbrdbn, leaves_a_band_that_is_tridiagonal_already_as_it_is) {
  for (const int kd : {0, 1}) {
    reduction<TypeParam> call{'U', 5, kd};
    const auto before = call.band;
    const core_watch watch;
    EXPECT_EQ(call.run(-5), 0);
    EXPECT_TRUE(same(call.band, before));
    EXPECT_EQ(watch.requests, 0);
  }
}

TYPED_TEST(hbrdbn, takes_from_the_heap_what_does_not_fit_and_reports_a_refusal) {
  using T = TypeParam;
  const thread_override threads(3);
  reduction<T> roomy{'L', 60, 4};
  // With the workspace that the query asked for, no request is made at all.
  EXPECT_EQ(refusing_each_request([&](const core_watch&) { roomy.run_as_asked(); }), 0);

  const int without_vectors = 2000 / sizeof(T);
  // The shortest workspace leads to three requests, and 2000 bytes to one. Each request is refused
  // in turn, and a last run is refused nothing.
  for (const auto& [lwork, requests] : {std::pair{1, 3}, {without_vectors, 1}}) {
    const auto attempt = [lwork = lwork, &roomy](const core_watch& watch) {
      const reduction<T> untouched{'L', 60, 4};
      reduction<T> call = untouched;
      const int info = call.run(lwork);
      EXPECT_EQ(info, watch.has_refused() ? -100 : 0);
      EXPECT_EQ(call.figure, roomy.figure);
      // A refusal must leave the results and the band as they were, so all memory has to be in
      // hand before the first write. The wanted length is reported all the same.
      expect_same_bits(call.result, info == 0 ? roomy.result : untouched.result);
      EXPECT_TRUE(info == 0 || same(call.band, untouched.band));
      EXPECT_TRUE(watch.warnings.empty());
    };
    EXPECT_EQ(refusing_each_request(attempt), requests);
  }
}

TYPED_TEST(hbrdbn, names_the_first_wrong_argument_silently) {
  using T = TypeParam;
  const core_watch watch;
  const auto refused = [](int info) { return std::pair{info, T{-1}}; };
  // Several arguments are wrong at once, and the first in the list is the one named.
  EXPECT_EQ(answer<T>('X', -1, -1, 0, 0), refused(-1));
  EXPECT_EQ(answer<T>('U', -1, -1, 0, 0), refused(-2));
  EXPECT_EQ(answer<T>('L', 5, -1, 0, 0), refused(-3));
  EXPECT_EQ(answer<T>('L', 5, 2, 3, 0), refused(-5));
  // Twice this kd is 2^31, which an int cannot hold; a wrapped product would let ldab = 4 pass.
  EXPECT_EQ(answer<T>('L', 5, 1 << 30, 4, 1), refused(-5));
  EXPECT_EQ(answer<T>('U', 5, 2, 4, 0), refused(-9));
  EXPECT_EQ(answer<T>('U', 0, 2, 4, 1).first, 0);
  EXPECT_TRUE(watch.bad_arguments.empty());
}

TEST(hbrdbn_workspace, counts_the_table_and_a_page_for_each_thread) {
  const thread_override threads(2);
  // 64 real or 65 complex sweeps of at most 33 steps: 2112 or 2176 bytes.
  EXPECT_EQ(answer<float>('U', 66, 2, 4, -1).second, 3633);
  // The same number of bytes, rounded up to whole elements: 3633 floats are 14532 bytes and 1817
  // doubles 14536.
  EXPECT_EQ(answer<double>('U', 66, 2, 4, -1).second, 1817);
  EXPECT_EQ(answer<zeb_complex_float>('U', 66, 2, 4, -1).second, 1825.0f);
  EXPECT_EQ(answer<zeb_complex_double>('U', 66, 2, 4, -1).second, 913.0);
  EXPECT_EQ(answer<double>('U', 2, 513, 1026, -1).second, 2577);
  EXPECT_EQ(answer<double>('U', 66, 0, 1, -1).second, 1);
}

TEST(hbrdbn_workspace, a_table_beyond_four_gigabytes_does_not_wrap) {
  const thread_override threads(2);
  EXPECT_EQ(answer<double>('L', 93000, 2, 4, -1).second, 540552433);
  // Twice the double's count would be some 1.08e9 floats, and the answer stops at 2^30.
  EXPECT_EQ(answer<float>('L', 93000, 2, 4, -1).second, 1 << 30);

  // Room for the size that 32 bits would give, and no heap.
  const core_watch watch(core_watch::all);
  // The full size is 540552433 * 8 = 4324419464 bytes, which modulo 2^32 is 29452168. The 40000000
  // bytes given here would satisfy the wrapped figure, so only a correct size goes to the heap and
  // meets the refusal.
  EXPECT_EQ((reduction<double>{'L', 93000, 2}.run(5'000'000)), -100);
}

ZEB_TYPED_SUITE(hermitian_band, complex_types);

TYPED_TEST(hermitian_band, a_complex_off_diagonal_entry_becomes_its_modulus) {
  using T = TypeParam;
  reduction<T> call{'L', 3, 1};
  // Row 1 of the lower band holds the subdiagonal: i lies at (1, 0) of the matrix and -2 at (2,
  // 1).
  call.band(1, 0) = T(0, 1);
  call.band(1, 1) = T(-2, 0);
  call.run_as_asked();
  EXPECT_EQ(call.result.e(0, 0), 1);
  // An entry that is real already keeps its sign.
  EXPECT_EQ(call.result.e(1, 0), -2);
}

ZEB_TYPED_SUITE(hbrdbm, all_types);

TYPED_TEST(hbrdbm, is_the_serial_routine_of_lapack_with_a_workspace_size) {
  using T = TypeParam;
  const int n = 12, kd = 3;
  auto band = random_band<T>('U', n, kd, kd + 1);
  tridiagonal<real_t<T>> result(n);
  matrix<T> q(n, n, not_a_number<T>), work(n, 1);
  const auto call = [&](int lwork) {
    int info = 1;
    layer::hbrdbm('V', 'U', n, kd, band.data(), band.ld(), result.d.data(), result.e.data(),
                  q.data(), q.ld(), work.data(), lwork, &info);
    return info;
  };
  const core_watch watch;
  // One element too few is refused and, unlike in hbrdbn, also recorded as a bad argument. Neither
  // this call nor the query may touch the band, which the last call still needs.
  EXPECT_EQ(call(n - 1), -12);
  EXPECT_EQ(watch.bad_arguments.size(), 1U);
  EXPECT_EQ(call(-1), 0);
  EXPECT_EQ(work(0, 0), number<T>(n));
  EXPECT_EQ(call(n), 0);
  EXPECT_TRUE(close(result.eigenvalues(), reduction<T>{'U', n, kd}.by_lapack().eigenvalues(), 30));
  // The reduction leaves the first coordinate alone, so Q starts with an exact 1 where NaN stood
  // before.
  EXPECT_EQ(q(0, 0), T{1});
}

}  // namespace
}  // namespace zeb::test
