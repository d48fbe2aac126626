/// What the thin entries decide themselves: checks, empty problems and guards. An array that must
/// not be touched is a null pointer.

#include <array>
#include <climits>
#include <cmath>
#include <tuple>
#include <vector>

#include "tests/support/core_watch.hpp"
#include "tests/support/test.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/lapack/reserved.hpp"

namespace {

// Holds the addresses that the replacement below received last, in argument order. An empty vector
// after a call means that the entry kept the call to itself, and the lasinc test depends on that
// difference.
std::vector<const void*> lasinc_arguments;

}  // namespace

// Has the name of a core routine, so the double entry's forwarded call ends here instead of in the
// core. It takes 16 pointers and stores the addresses without reading through them. The single
// variant is not replaced, and the last reserved test relies on that one still reaching the core.
void zeb_lapack_xdlasinc(void* a1, void* a2, const int* a3, const int* a4, const int* a5,
                         const int* a6, void* a7, void* a8, void* a9, void* a10, void* a11,
                         void* a12, void* a13, void* a14, void* a15, void* a16) noexcept {
  lasinc_arguments = {a1, a2, a3, a4, a5, a6, a7, a8, a9, a10, a11, a12, a13, a14, a15, a16};
}

namespace zeb::test {
namespace {

// Carries the element type, which a bare nullptr would not. Several calls below have no other
// argument from which T could be told.
template <class T>
constexpr T* none = nullptr;

/// The scalar arguments of a call, and the position of the wrong one or 0.
template <class... Scalars>
using cases = std::vector<std::pair<std::tuple<Scalars...>, int>>;

// Makes one call per row, each under a fresh core_watch, so that the report of one row cannot
// satisfy the next. A position p has to come back twice, as info -p and in the report that names
// the routine.
template <class... Scalars>
void expect_positions(const char* routine, auto call, const cases<Scalars...>& table) {
  for (const auto& [scalars, position] : table) {
    SCOPED_TRACE(describe(routine, testing::PrintToString(scalars)));
    const core_watch watch;
    // No row expects 77, so an info that is never written fails the accepted rows as well as the
    // refused ones.
    int info = 77;
    // Spreads the tuple over the scalars and adds info last. Each lambda then only has to put the
    // arrays in their places.
    std::apply([&](Scalars... values) { call(values..., &info); }, scalars);
    EXPECT_EQ(info, -position);
    EXPECT_TRUE(watch.has_reported(routine, position));
  }
}

ZEB_TYPED_SUITE(checks, all_types);

// The first four rows are wrong in a later argument too, so they also fix the order of the checks.
// ldab, at position 6, must reach 2 * kl + ku + 1: for kl 2 and ku 3 this is 8, so 7 fails and 8
// passes. With kl INT_MAX and ku 2 the sum would wrap to 1 in 32 bits and let 8 through, hence
// that row. The accepted rows are empty in one dimension each.
TYPED_TEST(checks, gbtrf) {
  using T = TypeParam;
  expect_positions<int, int, int, int, int>(routine_name<T>("GBTRF"),
                                            [](int m, int n, int kl, int ku, int ldab, int* info) {
                                              layer::gbtrf(m, n, kl, ku, none<T>, ldab, nullptr,
                                                           info);
                                            },
                                            {{{-1, -1, 0, 0, 1}, 1},
                                             {{1, -1, -1, 0, 1}, 2},
                                             {{1, 1, -1, -1, 1}, 3},
                                             {{1, 1, 0, -1, 0}, 4},
                                             {{0, 5, 2, 3, 7}, 6},
                                             {{5, 5, INT_MAX, 2, 8}, 6},
                                             {{0, 5, 2, 3, 8}, 0},
                                             {{5, 0, 2, 3, 8}, 0}});
}

// The letter counts in either case. Four arrays fill the positions 4 to 7, which makes ldb the
// eighth argument. Its bound is n itself and not at least 1: an ldb of 0 passes when n is 0, while
// 4 fails for n 5.
TYPED_TEST(checks, dttrsb) {
  using T = TypeParam;
  expect_positions<char, int, int, int>(routine_name<T>("DTTRSB"),
                                        [](char trans, int n, int nrhs, int ldb, int* info) {
                                          layer::dttrsb(trans, n, nrhs, none<T>, none<T>, none<T>,
                                                        none<T>, ldb, info);
                                        },
                                        {{{'X', -1, 1, 1}, 1},
                                         {{'n', -1, -1, 1}, 2},
                                         {{'t', 5, -1, 4}, 3},
                                         {{'c', 5, 1, 4}, 8},
                                         {{'N', 0, 1, 0}, 0},
                                         {{'N', 5, 0, 5}, 0}});
}

TYPED_TEST(checks, packed_routines) {
  using T = TypeParam;
  using R = real_t<T>;
  // Shared by the two routines whose only scalars are uplo and n. The row with n 0 has to return
  // before any array is used.
  const cases<char, int> triangle_and_order{{{'X', -1}, 1}, {{'u', -1}, 2}, {{'l', 0}, 0}};
  expect_positions(
      routine_name<T>("PPTRF"),
      [](char uplo, int n, int* info) { layer::pptrf(uplo, n, none<T>, info); },
      triangle_and_order);
  // One name in the layer serves real and complex types, but the report has to carry the name for
  // the type, so two are given.
  expect_positions(
      routine_name<T>("SPTRD", "HPTRD"),
      [](char uplo, int n, int* info) {
        layer::hptrd(uplo, n, none<T>, none<R>, none<R>, none<T>, info);
      },
      triangle_and_order);
  // Here ldb must be at least 1 even for an empty matrix, so n 0 with ldb 0 is refused at position
  // 6. An ldb of 2 is too short for n 3. No right-hand sides, or no rows, end the call with info
  // 0.
  expect_positions<char, int, int, int>(routine_name<T>("PPTRS"),
                                        [](char uplo, int n, int nrhs, int ldb, int* info) {
                                          layer::pptrs(uplo, n, nrhs, none<T>, none<T>, ldb, info);
                                        },
                                        {{{'X', -1, 1, 1}, 1},
                                         {{'U', -1, -1, 1}, 2},
                                         {{'L', 2, -1, 1}, 3},
                                         {{'U', 0, 1, 0}, 6},
                                         {{'U', 3, 1, 2}, 6},
                                         {{'U', 0, 3, 1}, 0},
                                         {{'U', 3, 0, 3}, 0}});
}

ZEB_TYPED_SUITE(real_checks, real_types);

// qsiz counts only when icompq is 1, and must then be at least max(0, n): 3 fails for n 4, and so
// does -1 for n -1. With icompq 0 or 2 the same bad qsiz is passed over, and the next wrong
// argument is reported, or none. ldq and ldqs are the arguments 7 and 9, and ldq 0 fails even for
// n 0.
TYPED_TEST(real_checks, laed0) {
  using R = TypeParam;
  expect_positions<int, int, int, int, int>(
      routine_name<R>("LAED0"),
      [](int icompq, int qsiz, int n, int ldq, int ldqs, int* info) {
        layer::laed0(icompq, qsiz, n, none<R>, none<R>, none<R>, ldq, none<R>, ldqs, none<R>,
                     nullptr, info);
      },
      {{{-1, 4, 4, 4, 4}, 1},
       {{3, 4, 4, 4, 4}, 1},
       {{1, 3, 4, 4, 4}, 2},
       {{1, -1, -1, 1, 1}, 2},
       {{0, -1, -1, 0, 0}, 3},
       {{2, 3, 4, 3, 3}, 7},
       {{0, 0, 0, 0, 1}, 7},
       {{1, 4, 4, 4, 3}, 9},
       {{2, -1, 0, 1, 1}, 0}});
}

// The bounds depend on vect and ncc. ldq may be 1 for N but needs the 10 rows for Q, ldpt needs
// the 8 columns for P, and ldc needs the 10 rows once ncc is 1. With m 10 an ldab of 9 fails, with
// m 0 an ldab of 0 passes. A kl of INT_MAX has to end as a lwork that is too short, at position
// 16, which a sum wrapped to a small number would not do.
TYPED_TEST(checks, gbbrdm) {
  using T = TypeParam;
  using sizes = std::array<int, 5>;
  using leading_dimensions = std::array<int, 4>;
  // The null pointer after vect has no position of its own: m still counts as 2 and lwork as 16.
  const auto call = [](char vect, sizes size, leading_dimensions ld, int lwork, int* info) {
    const auto [m, n, ncc, kl, ku] = size;
    const auto [ldab, ldq, ldpt, ldc] = ld;
    layer::gbbrdm(vect, nullptr, m, n, ncc, kl, ku, none<T>, ldab, none<T>, ldq, none<T>, ldpt,
                  none<T>, ldc, none<T>, lwork, info);
  };
  expect_positions<char, sizes, leading_dimensions, int>(
      routine_name<T>("GBBRDM"), call,
      {{{'X', {-1, 8, 0, 2, 3}, {10, 1, 1, 1}, 30}, 1},
       {{'n', {-1, -1, 0, 2, 3}, {10, 1, 1, 1}, 30}, 2},
       {{'q', {10, -1, -1, 2, 3}, {10, 1, 1, 1}, 30}, 3},
       {{'p', {10, 8, -1, -1, 3}, {10, 1, 1, 1}, 30}, 4},
       {{'b', {10, 8, 0, -1, -1}, {10, 1, 1, 1}, -1}, 5},
       {{'N', {10, 8, 0, 2, -1}, {9, 1, 1, 1}, 30}, 6},
       {{'N', {10, 8, 0, 2, 3}, {9, 0, 1, 1}, 30}, 8},
       {{'N', {10, 8, 0, 2, 3}, {10, 0, 0, 1}, 30}, 10},
       {{'Q', {10, 8, 0, 2, 3}, {10, 9, 1, 1}, 30}, 10},
       {{'N', {10, 8, 0, 2, 3}, {10, 1, 0, 0}, 30}, 12},
       {{'P', {10, 8, 0, 2, 3}, {10, 1, 7, 1}, 30}, 12},
       {{'Q', {10, 8, 0, 2, 3}, {10, 10, 1, 0}, 29}, 14},
       {{'N', {10, 8, 1, 2, 3}, {10, 1, 1, 9}, 30}, 14},
       {{'B', {10, 8, 0, 2, 3}, {10, 10, 8, 1}, 29}, 16},
       {{'N', {10, 8, 0, INT_MAX, 3}, {10, 1, 1, 1}, 30}, 16},
       {{'B', {0, 8, 0, 2, 3}, {0, 1, 8, 1}, 26}, 0}});
}

// There is no accepted row, because with n 2 and one right-hand side a valid call would go on to
// the null arrays. An ldb of 1 is below n and gives position 8.
TYPED_TEST(checks, a_forwarder_leaves_them_to_the_core) {
  using T = TypeParam;
  expect_positions<char, int>(routine_name<T>("TPTRS"),
                              [](char diag, int ldb, int* info) {
                                layer::tptrs('U', 'N', diag, 2, 1, none<T>, none<T>, ldb, info);
                              },
                              {{{'X', 2}, 3}, {{'U', 1}, 8}});
}

ZEB_TYPED_SUITE(guards, all_types);

// Even a negative n gives info 0 here. kb keeps the 77 it came with, so a caller can't take a
// panel width from it after such a call.
TYPED_TEST(guards, a_panel_without_room_only_clears_info) {
  using T = TypeParam;
  const auto expect_guarded = [](auto factor) {
    for (const auto& [n, nb] : {std::pair{0, 4}, {-1, 4}, {4, 1}}) {
      int kb = 77, info = 77;
      factor('U', n, nb, &kb, none<T>, 4, nullptr, none<T>, 4, &info);
      EXPECT_EQ(info, 0);
      EXPECT_EQ(kb, 77);
    }
  };
  expect_guarded(layer::lasyf);
  expect_guarded(layer::lahef);
}

// The entries of all types, symmetric and Hermitian, share one function type, so a pointer
// declared after the double one takes them all. Only the option and info are real arguments.
int call_laspf(decltype(&zeb_lapack_dlaspf) entry, const char* option) {
  int info = 77;
  entry(option, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &info);
  return info;
}

/// Every argument is the address of one of the numbers.
void call_lasinc(decltype(&zeb_lapack_dlasinc) entry, std::array<int, 17>& numbers) {
  // Turns the 17 array elements into 17 pointers in the same order, which lets the test build the
  // expected addresses from the same array.
  std::apply([&](auto&... number) { entry(&number...); }, numbers);
}

// The refusal is a positive 1, unlike the negative positions of the checks above, and holds for
// both cases of the letter.
TEST(reserved, laspf_and_lahpf_refuse_the_option_t) {
  for (const auto entry : {ZEB_ALL(zeb_lapack_, laspf), ZEB_COMPLEX(zeb_lapack_, lahpf)}) {
    EXPECT_EQ(call_laspf(entry, "t"), 1);
    EXPECT_EQ(call_laspf(entry, "T"), 1);
  }
}

// Puts a zero into one argument at a time. In the arguments 3 to 6, indexes 2 to 5, it stops the
// call and nothing is forwarded. Anywhere else it makes no difference.
TEST(reserved, lasinc_needs_positive_sizes_and_drops_its_thirteenth_argument) {
  for (int index = 0; index < 17; ++index) {
    std::array<int, 17> numbers;
    numbers.fill(1);
    numbers[index] = 0;
    std::vector<const void*> expected;
    if (index < 2 || index > 5) {
      for (const int& number : numbers) expected.push_back(&number);
      // Index 12 is the thirteenth argument. Without it 16 addresses remain, as many as the
      // recorder takes.
      expected.erase(expected.begin() + 12);
    }
    // A call that stops early leaves the vector as it is, so without this the addresses of the
    // round before would be compared.
    lasinc_arguments.clear();
    call_lasinc(zeb_lapack_dlasinc, numbers);
    EXPECT_EQ(lasinc_arguments, expected) << "with argument " << index + 1 << " zero";
  }
}

TEST(reserved, a_call_that_reaches_the_core_ends_the_process_with_a_sentence) {
  // In this style the child process starts the test program afresh instead of going on from a
  // fork, which matters once other threads may be running.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto expect_end = [](auto call, const std::string& routine) {
    // Both the exit code 1 and the text on the error stream must match. A crash on a null argument
    // ends by a signal and would fail.
    EXPECT_EXIT(call(), testing::ExitedWithCode(1), "does not provide " + routine);
  };
  expect_end(zeb_lapack_slaeh2, "zeb_lapack_slaeh2");
  expect_end(zeb_lapack_dspffrt2, "zeb_lapack_dspffrt2");
  expect_end(zeb_lapack_cspffrtx, "zeb_lapack_cspffrtx");
  expect_end(zeb_lapack_cgghrd_applycr, "zeb_lapack_cgghrd_applycr");
  expect_end(zeb_lapack_zhgeqz_applycr, "zeb_lapack_zhgeqz_applycr");
  // U and L get past the refusal of T, and the array of ones below gets past the size check, so
  // these calls do reach the core.
  expect_end([] { call_laspf(zeb_lapack_dlaspf, "U"); }, "zeb_lapack_dlaspf");
  expect_end([] { call_laspf(zeb_lapack_zlahpf, "L"); }, "zeb_lapack_zlahpf");
  std::array<int, 17> numbers;
  numbers.fill(1);
  expect_end([&] { call_lasinc(zeb_lapack_slasinc, numbers); }, "zeb_lapack_slasinc");
}

ZEB_TYPED_SUITE(norms, all_types);

// The absolute column sums are 11 and 7, the row sums 3 and 15; 3 + 4i counts as 5. The upper
// triangle stands for 1, -2, -2, 5 and gives 7. The lower one stands for 1, 10, 10 and the last
// diagonal element, of which lanhe takes the real part alone: 10 + 3 is 13 for complex types, 10 +
// 5 is 15 for real ones.
TYPED_TEST(norms, of_general_symmetric_and_hermitian_matrices) {
  using T = TypeParam;
  matrix<T> a(2, 2);
  a(0, 0) = 1, a(0, 1) = -2;
  a(1, 0) = 10, a(1, 1) = is_complex<T> ? number<T>(3, 4) : T{5};
  real_t<T> work[2];
  EXPECT_EQ(layer::lange('1', 2, 2, a.data(), a.ld(), work), 11);
  EXPECT_EQ(layer::lange('i', 2, 2, a.data(), a.ld(), work), 15);
  EXPECT_EQ(layer::lansy('I', 'U', 2, a.data(), a.ld(), work), 7);
  EXPECT_EQ(layer::lanhe('O', 'l', 2, a.data(), a.ld(), work), is_complex<T> ? 13 : 15);
}

TYPED_TEST(norms, of_elements_whose_squares_are_far_from_one) {
  using T = TypeParam;
  constexpr bool single = std::is_same_v<real_t<T>, float>;
  // The squares of the first size are large but finite. Those of the second are below the smallest
  // normal number, and those of the third vanish: 2^-80 squared is 2^-160, while the smallest
  // float is 2^-149. A plain sum of squares would return 0 there.
  for (const int exponent : {single ? 51 : 485, single ? -64 : -512, single ? -80 : -540}) {
    const real_t<T> size = std::ldexp(real_t<T>{1}, exponent);
    const matrix<T> full(4, 4, T{size});
    const auto diagonal = matrix<T>(4, 4).fill([&](int i, int j) { return T(i == j ? size : 0); });
    real_t<T> work[4];
    // Sixteen equal elements give 4 times their size and the four on the diagonal give 2 times.
    // Dividing by the size first makes the tolerance a relative one.
    EXPECT_NEAR(layer::lange('F', 4, 4, full.data(), full.ld(), work) / size, 4, 1e-5);
    EXPECT_NEAR(layer::lansy('F', 'U', 4, full.data(), full.ld(), work) / size, 4, 1e-5);
    EXPECT_NEAR(layer::lanhe('F', 'U', 4, diagonal.data(), diagonal.ld(), work) / size, 2, 1e-5);
  }
}

}  // namespace
}  // namespace zeb::test
