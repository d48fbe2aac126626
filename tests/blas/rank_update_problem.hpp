/// A rank-k or rank-2k update on small integers, with what one plain BLAS call makes of it.
#pragma once

#include <string>
#include <vector>

#include "core/openblas.hpp"
#include "tests/support/test.hpp"
#include "zeb/blas.hpp"

namespace zeb::test {

struct update_family {
  const char* name;
  bool hermitian, two_products;
};

inline constexpr update_family syrk{"SYRK", false, false}, herk{"HERK", true, false};
inline constexpr update_family syr2k{"SYR2K", false, true}, her2k{"HER2K", true, true};

template <class T>
std::vector<update_family> update_families() {
  if (is_complex<T>) return {syrk, herk, syr2k, her2k};
  return {syrk, syr2k};
}

template <class T>
struct update_problem {
  update_family family;
  char uplo;
  bool transposed;
  int n, k;
  T beta = number<T>(-3, family.hermitian ? 0 : 1);
  T alpha = number<T>(2, family.hermitian && !family.two_products ? 0 : -1);

  /// In the case of `uplo`, so that both cases of both options come up.
  char trans = (!transposed ? 'N' : family.hermitian ? 'C' : 'T') + (uplo - upper_case(uplo));
  matrix<T> a = integer_operand<T>(trans, n, k, 1);
  matrix<T> b = with_wider_frame(integer_operand<T>(trans, n, k, 2));
  matrix<T> c = initial_c();

  /// What OpenBLAS makes of C as it is now.
  matrix<T> expected() const {
    matrix<T> result = c;
    through(openblas::syrk, openblas::herk, openblas::syr2k, openblas::her2k, result);
    return result;
  }

  void run_layer() { through(layer::syrk, layer::herk, layer::syr2k, layer::her2k, c); }

  std::string description() const {
    return describe(family.name, uplo, trans, n, k, "alpha", alpha, "beta", beta);
  }

  static matrix<T> with_wider_frame(const matrix<T>& x) {
    return matrix<T>(x.rows(), x.columns(), T{0}, 5).fill(x);
  }

  /// NaN where nothing may be read: everywhere for beta = 0, and in the imaginary parts of a
  /// Hermitian diagonal. The other triangle keeps numbers, on which a stray write shows.
  matrix<T> initial_c() const {
    matrix<T> start = integer_matrix<T>(n, n, 3);
    return start.fill([&](int i, int j) {
      if (beta == T{0} && (upper_case(uplo) == 'U' ? i <= j : i >= j)) return not_a_number<T>;
      return family.hermitian && i == j ? number<T>(std::real(start(i, j)), NAN) : start(i, j);
    });
  }

  void through(auto symmetric, auto hermitian, auto symmetric_2k, auto hermitian_2k,
               matrix<T>& target) const {
    const auto rank_k = [&](auto routine, auto scalar, auto scale) {
      routine(uplo, trans, n, k, scalar, a.data(), a.ld(), scale, target.data(), target.ld());
    };
    const auto rank_2k = [&](auto routine, auto scale) {
      routine(uplo, trans, n, k, alpha, a.data(), a.ld(), b.data(), b.ld(), scale, target.data(),
              target.ld());
    };
    if (family.two_products) {
      family.hermitian ? rank_2k(hermitian_2k, std::real(beta)) : rank_2k(symmetric_2k, beta);
    } else {
      family.hermitian ? rank_k(hermitian, std::real(alpha), std::real(beta))
                       : rank_k(symmetric, alpha, beta);
    }
  }
};

/// Calls body(problem) for both triangles and both transpositions; two of the four have beta = 0.
template <class T, class Body>
void in_each_form(update_family family, int n, int k, Body body) {
  for (const update_problem<T>& problem : {update_problem<T>{family, 'U', false, n, k},
                                           update_problem<T>{family, 'u', true, n, k, T{0}},
                                           update_problem<T>{family, 'L', true, n, k},
                                           update_problem<T>{family, 'l', false, n, k, T{0}}}) {
    SCOPED_TRACE(problem.description());
    body(problem);
  }
}

/// The layer's result equals that of one plain call, whatever the number of threads.
template <class T>
void expect_exact_update(const update_problem<T>& problem) {
  const matrix<T> expected = problem.expected();
  update_problem<T> run = problem;
  on_each_thread_count([&] {
    run.c = problem.c;
    run.run_layer();
    EXPECT_TRUE(same(run.c, expected));
  });
}

}  // namespace zeb::test
