/*
 * Checks LU without pivoting, the inverse from it and Cholesky on batches of equal-sized matrices
 * in compact storage. A batch packs its matrices when built, the routines then work on the packed
 * data in place, and the unpacked results are multiplied out and compared with the inputs. Most
 * tests repeat this for every storage on every instruction set. Some plant a matrix that cannot be
 * factored, to see that it is named and does not disturb its neighbours.
 */
#include "tests/support/compact.hpp"

#include <cmath>

#include "tests/support/dense.hpp"
#include "tests/support/instruction_sets.hpp"
#include "zeb/lapack.h"
#include "zeb_core/blas/kernel_interface.hpp"

namespace zeb::test {
namespace {

/// More than the widest pack holds, and no multiple of any width.
constexpr int matrix_count = 19;

// Each method overwrites the packed matrices, so getrinp needs a getrfnp before it on the same
// batch, and unpacked shows the state after the last call.
template <class T>
class compact_batch : public compact_matrices<T> {
 public:
  // The first matrix gives the size for all, so the vector must not be empty and the shapes must
  // agree.
  compact_batch(compact_storage storage, const std::vector<matrix<T>>& matrices)
      : compact_matrices<T>(storage, matrices),
        storage_(storage),
        m_(matrices[0].rows()),
        n_(matrices[0].columns()) {}

  int getrfnp() {
    // No call here answers 77, so an info that was never written stands out. There is one info for
    // the whole batch: 0, or the number, counted from 1, of the first matrix that failed.
    int info = 77;
    member_for<T, ZEB_ALL(zeb_lapack_, getrfnp_compact)>(
        storage_.layout, m_, n_, this->data(), this->ld(), &info, storage_.format, matrix_count);
    return info;
  }

  int getrinp(int lwork = 1) {
    int info = 77;
    member_for<T, ZEB_ALL(zeb_lapack_, getrinp_compact)>(storage_.layout, n_, this->data(),
                                                         this->ld(), &work, lwork, &info,
                                                         storage_.format, matrix_count);
    return info;
  }

  int potrf(char uplo) {
    int info = 77;
    member_for<T, ZEB_ALL(zeb_lapack_, potrf_compact)>(
        storage_.layout, uplo == 'U' ? ZEB_UPPER : ZEB_LOWER, n_, this->data(), this->ld(), &info,
        storage_.format, matrix_count);
    return info;
  }

  // Serves as the one-element workspace and receives the answer to a query; it is real even for
  // complex matrices.
  real_t<T> work = 0;

 private:
  compact_storage storage_;
  int m_, n_;
};

// The seed is also the position in the batch, so a callback may use it to index another batch.
auto one_for_each_seed(auto matrix_for) {
  std::vector<decltype(matrix_for(0))> matrices;
  for (int seed = 0; seed < matrix_count; ++seed) matrices.push_back(matrix_for(seed));
  return matrices;
}

void on_each_storage_and_instruction_set(auto body) {
  on_each_instruction_set([&] { on_each_compact_storage(body); });
}

ZEB_TYPED_SUITE(compact, all_types);

TYPED_TEST(compact, lu_gives_back_each_matrix) {
  using T = TypeParam;
  on_each_storage_and_instruction_set([](compact_storage storage) {
    for (const auto& size : {std::pair{1, 1}, {7, 7}, {8, 3}, {3, 8}}) {
      const int m = size.first, n = size.second;
      // No rows are exchanged, so the matrices are diagonally dominant to keep the pivots away
      // from 0, and L times U must give the input without a permutation.
      const auto a = one_for_each_seed([&](int seed) { return dominant_matrix<T>(m, n, seed); });
      compact_batch<T> batch(storage, a);
      EXPECT_EQ(batch.getrfnp(), 0);
      const auto factors = batch.unpacked();
      for (int i = 0; i < matrix_count; ++i) {
        EXPECT_TRUE(close(product_of_lu(factors[i], std::min(m, n)), a[i], 4)) << describe(m, n, i);
      }
    }
  });
}

TYPED_TEST(compact, inverse_follows_from_the_factors_and_a_singular_matrix_spoils_no_other) {
  using T = TypeParam;
  const int n = 6;
  on_each_storage_and_instruction_set([&](compact_storage storage) {
    auto a = one_for_each_seed([&](int seed) { return dominant_matrix<T>(n, n, seed); });
    // A zero last column makes the last pivot 0. These two close the batch, so in packs of 2, 4, 8
    // or 16 the sound matrix 16 shares a pack with a singular one.
    for (const int singular : {17, 18}) std::fill_n(&a[singular](0, n - 1), n, T{0});
    compact_batch<T> batch(storage, a);
    EXPECT_EQ(batch.getrfnp(), 18);
    EXPECT_EQ(batch.getrinp(-1), 0);
    EXPECT_EQ(batch.work, 1);
    EXPECT_EQ(batch.getrinp(), 18);
    const auto inverses = batch.unpacked();
    // Info 18 names matrix 17, the first singular one; the 17 before it must have proper inverses.
    for (int i = 0; i < 17; ++i) {
      EXPECT_TRUE(close(product('N', a[i], 'N', inverses[i]), identity<T>(n), 6)) << i;
    }
  });
}

TYPED_TEST(compact, inverse_of_a_large_order_needs_no_column_aside) {
  using T = TypeParam;
  const int n = 130;
  const auto a = one_for_each_seed([&](int seed) { return dominant_matrix<T>(n, n, seed); });
  compact_batch<T> batch({ZEB_COLUMN_MAJOR, zeb_blas_get_format_compact()}, a);
  EXPECT_EQ(batch.getrfnp(), 0);
  EXPECT_EQ(batch.getrinp(), 0);
  // The last matrix lies in a pack that is not full.
  const auto last = batch.unpacked().back();
  EXPECT_TRUE(close(product('N', a.back(), 'N', last), identity<T>(n), 6));
}

TEST(compact_accuracy, inverse_lasts_for_a_smooth_covariance) {
  const int n = 24;
  on_each_storage_and_instruction_set([&](compact_storage storage) {
    const auto a = one_for_each_seed([&](int seed) {
      return matrix<double>(n, n).fill([&](int i, int j) {
        const double distance = double(i - j) / (n - 1);
        // The eigenvalues lie between about 1e-10 and 24, so the condition number may reach
        // 2.4e11. Times the double's epsilon of 2.2e-16 this is about 5e-5, just under the bound
        // of 1e-4.
        return std::exp(-(5 + seed) * distance * distance) + (i == j ? 1e-10 : 0);
      });
    });
    compact_batch<double> batch(storage, a);
    EXPECT_EQ(batch.getrfnp(), 0);
    EXPECT_EQ(batch.getrinp(), 0);
    const auto inverses = batch.unpacked();
    for (int i = 0; i < matrix_count; ++i) {
      EXPECT_LT(relative_error(product('N', inverses[i], 'N', a[i]), identity<double>(n)), 1e-4)
          << i;
    }
  });
}

TYPED_TEST(compact, cholesky_keeps_to_its_triangle_and_names_an_indefinite_matrix) {
  using T = TypeParam;
  const int n = 6;
  on_each_storage_and_instruction_set([&](compact_storage storage) {
    for (const char uplo : {'U', 'L'}) {
      const auto a =
          one_for_each_seed([&](int seed) { return positive_definite_matrix<T>(n, seed); });
      // NaN in the other triangle would spread into the factor if the routine read it.
      auto stored =
          one_for_each_seed([&](int i) { return triangle_of(uplo, a[i], not_a_number<T>); });
      EXPECT_EQ(compact_batch<T>(storage, stored).potrf(uplo), 0);

      // A positive definite matrix has no 0 on its diagonal, so matrix 9 must fail and be named as
      // 10.
      stored[9](3, 3) = T{0};
      compact_batch<T> batch(storage, stored);
      EXPECT_EQ(batch.potrf(uplo), 10);
      const auto factors = batch.unpacked();
      for (int i = 0; i < matrix_count; ++i) {
        // Holds only if the other triangle is still NaN, for the failed matrix too; its factor is
        // not checked otherwise.
        EXPECT_TRUE(same(factors[i], triangle_of(uplo, factors[i], not_a_number<T>)));
        EXPECT_TRUE(i == 9 || close(product_of_cholesky(uplo, factors[i]), a[i], 4))
            << describe(uplo, i);
      }
    }
  });
}

}  // namespace
}  // namespace zeb::test
