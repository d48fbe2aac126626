/// A NaN that goes into a routine comes out again, in single precision as in double.

#include "core/openblas.hpp"
#include "tests/support/test.hpp"
#include "zeb/blas.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::test {
namespace {

constexpr int n = 5;

/// Where a result holds a NaN, by columns, for every routine of the table.
template <class T>
std::vector<std::pair<std::string, std::string>> places_of_nan() {
  std::vector<std::pair<std::string, std::string>> table;
  // Every routine starts from its own matrix of ones, so a NaN found afterwards came in through
  // the call. The outcome is one string of n * n letters, column after column.
  const auto add = [&](const char* name, const auto& call) {
    matrix<T> result(n, n, T{1});
    call(result.data(), result.ld());
    std::string places;
    for (int j = 0; j < n; ++j) {
      // A NaN compares unequal to itself. A complex element counts as one if either of its parts
      // is a NaN.
      for (int i = 0; i < n; ++i) places += result(i, j) == result(i, j) ? '.' : 'N';
    }
    table.emplace_back(name, places);
  };
  using R = real_t<T>;
  const R nan = not_a_number<R>;
  const matrix<T> a(n, n, T{1});
  const T *const x = a.data(), one = 1;
  const int ld = a.ld();

  // With a stride of 1 this reaches just the first n elements, which are the first column; the
  // other columns keep their ones.
  add("scal", [&](T* y, int) { layer::scal(n, T{nan}, y, 1); });
  add("gemv", [&](T* y, int) { core::gemv('N', n, n, one, x, ld, x, 1, T{nan}, y, 1); });
  add("gemm",
      [&](T* c, int ldc) { core::gemm('N', 'T', n, n, n, one, x, ld, x, ld, T{nan}, c, ldc); });
  add("syrk", [&](T* c, int ldc) { core::syrk('L', 'N', n, n, one, x, ld, T{nan}, c, ldc); });
  add("syr2k",
      [&](T* c, int ldc) { core::syr2k('U', 'N', n, n, one, x, ld, x, ld, T{nan}, c, ldc); });
  add("herk", [&](T* c, int ldc) { core::herk('L', 'N', n, n, R{1}, x, ld, nan, c, ldc); });
  add("her2k", [&](T* c, int ldc) { core::her2k('U', 'N', n, n, one, x, ld, x, ld, nan, c, ldc); });
  // A lower triangle of ones, diagonal included, with a NaN in place of one diagonal element.
  const auto with_pivot = [&](int at) {
    return matrix<T>(n, n).fill([&](int i, int j) { return T(i == j && i == at ? nan : i >= j); });
  };
  add("trtri", [&](T* inverse, int ldi) {
    int info;
    const auto broken = with_pivot(2);
    // The inversion works in place, so the broken triangle is first copied into the matrix that
    // add() inspects.
    layer::lacpy('A', n, n, broken.data(), broken.ld(), inverse, ldi);
    layer::trtri('L', 'N', n, inverse, ldi, &info);
  });
  add("sytrs", [&](T* b, int ldb) {
    int info;
    // Positive pivots count from 1 and name their own rows: nothing is exchanged, and the diagonal
    // consists of single elements. The list must hold n entries.
    const int pivots[n] = {1, 2, 3, 4, 5};
    const auto broken = with_pivot(0);
    layer::sytrs('L', n, n, broken.data(), broken.ld(), pivots, b, ldb, &info);
  });
  return table;
}

TEST(not_a_number, survives_in_single_precision_where_it_does_in_double) {
  // Pairs are compared whole, name and places. The second check is needed because two tables
  // without a single NaN would agree as well.
  const auto check = [](const auto& single, const auto& twice) {
    for (std::size_t row = 0; row < twice.size(); ++row) {
      EXPECT_EQ(single[row], twice[row]);
      EXPECT_NE(twice[row].second.find('N'), std::string::npos) << twice[row].first;
    }
  };
  check(places_of_nan<float>(), places_of_nan<double>());
  check(places_of_nan<zeb_complex_float>(), places_of_nan<zeb_complex_double>());
}

}  // namespace
}  // namespace zeb::test
