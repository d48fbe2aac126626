/*
 * Factors many small matrices at once in compact storage and compares each with plain LAPACK.
 * factored_together packs them, calls the routine and takes every lane apart again into ordinary
 * factors, so the usual checks of a single QR can be used on the results.
 */
#include <utility>
#include <vector>

#include "tests/lapack/householder.hpp"
#include "tests/support/compact.hpp"
#include "zeb_core/member_for.hpp"

namespace zeb::test {
namespace {

template <class T>
constexpr auto geqrf_compact = member_for<T, ZEB_ALL(zeb_lapack_, geqrf_compact)>;

template <class T>
std::vector<factors<T>> factored_together(compact_storage storage,
                                          const std::vector<matrix<T>>& matrices) {
  const int m = matrices[0].rows(), n = matrices[0].columns(), k = std::min(m, n);
  const int nm = static_cast<int>(matrices.size()), width = pack_width<T>(storage.format);
  compact_matrices<T> a(storage, matrices);
  // The lanes are rounded up to whole packs, so with 8 to a pack 19 matrices need room for 24. NaN
  // marks what is not written.
  std::vector<real_t<T>> tau(k * reals_in<T> * in_whole_packs<T>(nm, storage.format), NAN);
  real_t<T> work = 0;
  int info = 99;
  // A query first, then the factorization on the same data. A query that changed the matrices
  // would spoil the result of the second call.
  for (const int lwork : {-1, 1}) {
    geqrf_compact<T>(storage.layout, m, n, a.data(), a.ld(), tau.data(), &work, lwork, &info,
                     storage.format, nm);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(work, 1);
  }

  std::vector<factors<T>> results;
  for (const matrix<T>& unpacked : a.unpacked()) {
    const int index = static_cast<int>(results.size());
    results.emplace_back(unpacked).tau.fill([&](int i, int) {
      // Finds the pack, then the reflector in it, then the lane. With 4 lanes and k 3, matrix 6 is
      // lane 2 of pack 1, and its reflector 2 is row 3 + 2 = 5. A real tau is at 5 * 4 + 2 = 22. A
      // complex one has its real part at 5 * 2 * 4 + 2 = 42 and the imaginary part one width on,
      // at 46.
      const auto* const parts = &tau[(index / width * k + i) * reals_in<T> * width + index % width];
      return number<T>(parts[0], is_complex<T> ? parts[width] : 0);
    });
  }
  return results;
}

ZEB_TYPED_SUITE(compact_qr, all_types);

TYPED_TEST(compact_qr, equals_lapack_in_every_lane) {
  using T = TypeParam;
  on_each_compact_storage([](compact_storage storage) {
    for (const auto& [m, n] : {std::pair{1, 1}, {9, 4}, {4, 9}, {8, 8}}) {
      std::vector<matrix<T>> matrices;
      // 19 is odd, so packs of any even width end with a partly filled one.
      for (int seed = 0; seed < 19; ++seed) matrices.push_back(random_matrix<T>(m, n, seed));
      // A matrix that is already triangular and, next, one of zeros sit among random neighbours.
      // Neither may disturb the lanes beside it.
      matrices[2] = triangle_of('U', matrices[2]);
      matrices[3] = matrix<T>(m, n);
      const auto results = factored_together(storage, matrices);
      for (std::size_t i = 0; i < matrices.size(); ++i) {
        expect_same_factors(results[i], factored(openblas::geqrf, matrices[i]));
      }
    }
  });
}

TYPED_TEST(compact_qr, takes_rank_deficient_and_badly_scaled_matrices) {
  using T = TypeParam;
  on_each_compact_storage([](compact_storage storage) {
    // A single matrix, so a pack wider than one has lanes without a matrix.
    const auto factor = [&](const matrix<T>& a) { return factored_together<T>(storage, {a})[0]; };
    const auto a = rank_deficient<T>(10, 8);
    expect_qr_of(a, factor(a));
    expect_indifference_to_scale<T>(10, 6, factor);
  });
}

}  // namespace
}  // namespace zeb::test
