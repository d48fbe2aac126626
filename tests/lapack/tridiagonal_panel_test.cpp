/*
 * Checks the panel step of the reduction to tridiagonal form, and the whole reduction, against
 * OpenBLAS. Three functions of the core are replaced here by ones that forward to it: one can
 * answer the query for the largest parallel order itself, the other two count serial panels and
 * parts of parallel products. The limit and the counters are globals that outlive a test, so a
 * test that depends on them has to set them first. Thread counts, instruction sets and refused
 * memory are then varied around the same comparisons.
 */
#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "tests/support/core_watch.hpp"
#include "tests/support/dense.hpp"
#include "tests/support/eigen.hpp"
#include "tests/support/instruction_sets.hpp"
#include "tests/support/test.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/lapack/auxiliary.hpp"

namespace {

/// The largest order of a parallel panel, where a test does not leave that to the core.
std::optional<int> largest_parallel_order;

// Atomic, because the parts of a product are counted on the threads that compute them.
std::atomic<int> serial_panels, product_parts;

}  // namespace

int zeb_lapack_ilaenv(const int* query, const char* name, const char* options, const int* n1,
                      const int* n2, const int* n3, const int* n4) noexcept {
  // The first letter of the name is the precision, so "DLATRD" and "SLATRD" both match. With no
  // limit set, or for another query, the core answers.
  if (largest_parallel_order && *query == 3 && std::string(name + 1) == "LATRD") {
    return *largest_parallel_order;
  }
  return ZEB_CORES_OWN(zeb_lapack_ilaenv)(query, name, options, n1, n2, n3, n4);
}

// Only real double precision is counted, which is why the dispatch test uses panel<double>.
ZEB_LATRD(zeb_lapack_xdlatrd, double, double) noexcept {
  ++serial_panels;
  ZEB_CORES_OWN(zeb_lapack_xdlatrd)(uplo, n, nb, a, lda, e, tau, w, ldw);
}

ZEB_LATRD_COMPUTE_W(zeb_lapack_dlatrd_compute_w, double, double) noexcept {
  ++product_parts;
  ZEB_CORES_OWN(zeb_lapack_dlatrd_compute_w)(uplo, n, a, lda, w, ldw, scratch, i, iw, k, nparts);
}

namespace zeb::test {
namespace {

/// One triangle of a random matrix; the other one holds `elsewhere`. The imaginary parts on the
/// diagonal are not zero, and must be ignored.
template <class T>
matrix<T> random_triangle(char uplo, int n, T elsewhere) {
  return triangle_of(upper_case(uplo), random_matrix<T>(n, n), elsewhere);
}

// The order of the members matters: the matrices are built from uplo, n and nb. The 9s in the
// unused triangle are compared along with the rest of a, so a write there shows.
template <class T>
struct panel {
  char uplo;
  int n, nb;
  matrix<T> a = random_triangle(uplo, n, T{9});
  matrix<real_t<T>> e{n, 1};
  matrix<T> tau{n, 1};
  matrix<T> w{n, nb, not_a_number<T>};

  template <class Routine>
  panel& reduce_by(Routine latrd) {
    latrd(uplo, n, nb, a.data(), a.ld(), e.data(), tau.data(), w.data(), w.ld());
    return *this;
  }

  /// W without the rows that serve as temporaries.
  matrix<T> results_in_w() const {
    const bool upper = upper_case(uplo) == 'U';
    // Spare rows become 0 on both sides, as routines may leave different things there. For n = 10
    // and nb = 3, column 0 of W keeps rows 0 to 6 for 'U', and column 2 keeps rows 3 to 9 for 'L'.
    return matrix<T>(w).fill(
        [&](int i, int j) { return (upper ? i < j + n - nb : i > j) ? w(i, j) : T{0}; });
  }
};

template <class T>
void expect_panel_of_lapack(char uplo, int n, int nb) {
  SCOPED_TRACE(describe(uplo, n, nb));
  // reduce_by returns a reference to the temporary panel, so the result has to be copied here; a
  // reference would dangle.
  const auto actual = panel<T>{uplo, n, nb}.reduce_by(layer::latrd);
  const auto expected = panel<T>{uplo, n, nb}.reduce_by(openblas::latrd);
  EXPECT_TRUE(close(actual.a, expected.a, 200));
  EXPECT_TRUE(close(actual.e, expected.e, 200));
  EXPECT_TRUE(close(actual.tau, expected.tau, 200));
  EXPECT_TRUE(close(actual.results_in_w(), expected.results_in_w(), 500));
}

ZEB_TYPED_SUITE(latrd, all_types);

TYPED_TEST(latrd, gives_the_panel_of_lapack) {
  // The limit exceeds each order below, so it never forces a serial panel.
  largest_parallel_order = 1000;
  on_each_thread_count([] {
    // A letter other than U, here '?', must act as 'L'.
    for (const char uplo : {'u', 'L', '?'}) {
      for (const auto& [n, nb] :
           {std::pair{0, 0}, {1, 1}, {2, 2}, {5, 0}, {9, 9}, {61, 1}, {230, 14}}) {
        expect_panel_of_lapack<TypeParam>(uplo, n, nb);
      }
    }
  });
}

TYPED_TEST(latrd, has_kernels_for_every_register_width) {
  largest_parallel_order = 1000;
  const thread_override threads(3);
  on_each_instruction_set([] {
    for (const char uplo : {'U', 'L'}) expect_panel_of_lapack<TypeParam>(uplo, 90, 5);
  });
}

TEST(latrd_temporaries, stay_in_the_spare_rows_of_w) {
  using T = zeb_complex_double;
  largest_parallel_order = 1000;
  const thread_override threads(2);
  // In the third column of a panel: W' v for the upper triangle, V' v for the lower one.
  const auto upper = panel<T>{'U', 10, 3}.reduce_by(layer::latrd);
  // 'U' works from the right, through columns 9, 8 and 7. The vector of column 7 fills rows 0 to
  // 6, and its W column is 0, where rows 8 and 9 hold the products with W's columns 1 and 2.
  EXPECT_TRUE(close(block_of(upper.w, 2, 1, 8, 0),
                    product('C', block_of(upper.w, 7, 2, 0, 1), 'N', block_of(upper.a, 7, 1, 0, 7)),
                    20));
  const auto lower = panel<T>{'L', 10, 3}.reduce_by(layer::latrd);
  // 'L' works from the left, so the third column is 2 and its vector fills rows 3 to 9. Rows 0 and
  // 1 of the same column of W hold the products with the two vectors before it.
  EXPECT_TRUE(close(block_of(lower.w, 2, 1, 0, 2),
                    product('C', block_of(lower.a, 7, 2, 3, 0), 'N', block_of(lower.a, 7, 1, 3, 2)),
                    20));
}

TYPED_TEST(latrd, is_silently_serial_without_scratch) {
  largest_parallel_order = 1000;
  const thread_override threads(4);
  const auto attempt = [](const core_watch& watch) {
    expect_panel_of_lapack<TypeParam>('U', 30, 4);
    EXPECT_TRUE(watch.warnings.empty());
  };
  // A panel asks for memory once. Without it the result must still be LAPACK's, with no warning.
  EXPECT_EQ(refusing_each_request(attempt), 1);
}

TEST(latrd_dispatch, is_parallel_up_to_the_tuned_order) {
  struct choice {
    std::optional<int> limit;
    int threads, n, nb, serial_panels, product_parts;
  };
  // Parallel panels give one part for each thread and reflector: 3 threads times 4 columns make
  // 12. For n = nb = 6 the last column has nothing to reflect, so 2 times 5 make 10. A set limit
  // is inclusive (20 is parallel, 21 serial), and an empty panel counts as neither. With the
  // core's own answer, order 699 is serial and 700 parallel.
  const choice choices[] = {{20, 3, 20, 4, 0, 12}, {20, 3, 21, 4, 1, 0}, {20, 1, 20, 4, 1, 0},
                            {20, 2, 6, 6, 0, 10},  {20, 2, 0, 0, 0, 0},  {{}, 2, 699, 1, 1, 0},
                            {{}, 2, 700, 1, 0, 2}};
  for (const choice& expected : choices) {
    SCOPED_TRACE(describe(expected.threads, "threads", expected.n, expected.nb));
    const thread_override threads(expected.threads);
    largest_parallel_order = expected.limit;
    serial_panels = product_parts = 0;
    panel<double>{'L', expected.n, expected.nb}.reduce_by(layer::latrd);
    EXPECT_EQ(serial_panels, expected.serial_panels);
    EXPECT_EQ(product_parts, expected.product_parts);
  }
}

ZEB_TYPED_SUITE(hetrd, all_types);

TYPED_TEST(hetrd, keeps_the_eigenvalues_and_reads_one_triangle) {
  using T = TypeParam;
  // Order 201 begins with serial panels and updates, and goes on with parallel ones.
  largest_parallel_order = 120;
  for (const char uplo : {'U', 'l'}) {
    for (const int n : {0, 1, 40, 201}) {
      SCOPED_TRACE(describe(uplo, n));
      auto plain = random_triangle(uplo, n, T{0});
      // Eigenvalues do not depend on how the work was blocked or shared out, so one reference
      // serves all thread counts.
      const auto expected = reduce_dense(openblas::hetrd, uplo, plain).eigenvalues();
      on_each_thread_count([&] {
        // The reduction overwrites a, so each thread count gets a new one. NaN in the other
        // triangle would reach the eigenvalues if it were read.
        auto a = random_triangle(uplo, n, not_a_number<T>);
        EXPECT_TRUE(close(reduce_dense(layer::hetrd, uplo, a).eigenvalues(), expected, 50));
        EXPECT_TRUE(a.frame_intact());
      });
    }
  }
}

TEST(hetrd_memory, may_be_refused) {
  const thread_override threads(3);
  largest_parallel_order = 1000;
  const auto original = random_triangle('L', 60, 0.0);
  auto plain = original;
  const auto expected = reduce_dense(openblas::hetrd, 'L', plain).eigenvalues();
  const int requests = refusing_each_request([&](const core_watch&) {
    auto a = original;
    EXPECT_TRUE(close(reduce_dense(layer::hetrd, 'L', a).eigenvalues(), expected, 50));
  });
  EXPECT_EQ(requests, 4) << "one for each panel and one for the updates";
}

TEST(hetrd_arguments, any_workspace_gives_the_reflectors_of_lapack) {
  using T = zeb_complex_double;
  const int n = 150;
  const thread_override threads(3);
  largest_parallel_order = 1000;
  for (const char uplo : {'U', 'L'}) {
    const auto reduced_by = [&](auto hetrd, int lwork) {
      auto a = random_triangle(uplo, n, T{9});
      // With this imaginary part zero from the start, the comparison of A does not depend on
      // whether a routine clears it.
      a(n - 1, n - 1).imag(0);
      tridiagonal<double> result(n);
      matrix<T> tau(n - 1, 1), work(lwork, 1);
      int info = 1;
      hetrd(uplo, n, a.data(), a.ld(), result.d.data(), result.e.data(), tau.data(), work.data(),
            lwork, &info);
      EXPECT_TRUE(info == 0 && work.frame_intact());
      return std::pair{a, tau};
    };
    // Blocking changes the order of the arithmetic but not the reflectors, so one reference fits
    // every lwork. The shortest length allowed is 1.
    const auto expected = reduced_by(openblas::hetrd, 1);
    for (const int lwork : {1, 2 * n, 7 * n + 3, 100 * n}) {
      SCOPED_TRACE(describe(uplo, lwork));
      const auto actual = reduced_by(layer::hetrd, lwork);
      EXPECT_TRUE(close(actual.first, expected.first, 2000));
      EXPECT_TRUE(close(actual.second, expected.second, 2000));
    }
  }
}

TEST(hetrd_arguments, a_wrong_one_is_reported) {
  const core_watch watch;
  const auto info_of = [](char uplo, int n, int lda, int lwork) {
    int info = 1;
    // The null arrays are fine because a wrong argument has to be found before any of them is
    // touched.
    zeb_lapack_ssytrd(&uplo, &n, nullptr, &lda, nullptr, nullptr, nullptr, nullptr, &lwork, &info);
    return info;
  };
  EXPECT_EQ(info_of('X', 2, 2, 1), -1);
  EXPECT_EQ(info_of('U', -1, 2, 1), -2);
  EXPECT_EQ(info_of('U', 2, 1, 1), -4);
  EXPECT_EQ(info_of('L', 2, 2, 0), -9);
  EXPECT_EQ(watch.bad_arguments,
            (std::vector<std::string>{"SSYTRD 1", "SSYTRD 2", "SSYTRD 4", "SSYTRD 9"}));
}

}  // namespace
}  // namespace zeb::test
