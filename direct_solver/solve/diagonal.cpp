/// The solve with a matrix that is nothing but its diagonal.

#include <cstdint>

#include "zeb_core/column_loops.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/direct_solver/vector_services.hpp"

namespace zeb::direct_solver {
namespace {

// Solves D x = b for a diagonal D, one division per row and column, after a scan for zeros on the
// diagonal. Each exported entry fills a diagonal_system; real types go through count_and_solve,
// which counts signs and then calls test_and_solve, while complex types call the latter directly.
// A zero, or a cleared `solve` flag, ends the call before x or b is touched.
template <class T>
struct diagonal_system {
  int n, nrhs;
  const T* diagonal;
  T* b;
  T* x;
  bool copy_back, solve;
  int parts;
  bool conjugated = false;
};

/// The number of entries before the first zero.
template <class T>
int leading_nonzeros(const diagonal_system<T>& system) {
  int count = 0;
  while (count < system.n && system.diagonal[count] != T{0}) ++count;
  return count;
}

// Handles rows begin up to but not including end, in every column. Conjugation applies to the
// divisor alone.
template <class T>
void divide_rows(const diagonal_system<T>& system, std::int64_t begin, std::int64_t end) {
  for (int j = 0; j < system.nrhs; ++j) {
    for (std::int64_t i = begin; i < end; ++i) {
      const T d = conjugate_if(system.conjugated, system.diagonal[i]);
      *at(system.x, system.n, i, j) = quotient(*at(system.b, system.n, i, j), d);
    }
  }
}

/// The error is 0, or minus the row of the first zero; then nothing is solved.
template <class T>
void test_and_solve(const diagonal_system<T>& system, int* error) {
  const int nonzeros = leading_nonzeros(system);
  *error = nonzeros < system.n ? -(nonzeros + 1) : 0;
  // The error is set before `solve` is looked at, so a call without a solve still tests the
  // diagonal.
  if (*error != 0 || !system.solve) return;

  // In 64 bits, so that part * n and n * nrhs do not overflow an int.
  const std::int64_t n = system.n;
  for (int part = 0; part < system.parts; ++part) {
    // Each part begins where the one before ended: 10 rows in 3 parts give 0 to 3, 3 to 6 and 6 to
    // 10, ends excluded.
    divide_rows(system, part * n / system.parts, (part + 1) * n / system.parts);
  }
  if (system.copy_back) copy_as_reals(n * system.nrhs, system.x, system.b);
}

// Signs are counted only before the first zero: for 3, -2, 0, 5 both counts are 1, the 5 is left
// out, and the error is -3.
template <class T>
void count_and_solve(const diagonal_system<T>& system, int* error, int* positive, int* negative) {
  const int nonzeros = leading_nonzeros(system);
  *positive = static_cast<int>(
      std::count_if(system.diagonal, system.diagonal + nonzeros, [](T d) { return d > 0; }));
  *negative = nonzeros - *positive;
  test_and_solve(system, error);
}

}  // namespace
}  // namespace zeb::direct_solver

// The flags count as set only if they are exactly 1.
#define ZEB_DIAGONAL_SYSTEM(is_conjugated)                                                      \
  {                                                                                             \
    .n = *n, .nrhs = *nrhs, .diagonal = diagonal, .b = b, .x = x, .copy_back = *copy_back == 1, \
    .solve = *solve == 1, .parts = *parts, .conjugated = is_conjugated                          \
  }

#define ZEB_EXPORT_REAL(sp, c, T, R)                                                        \
  ZEB_DEFINE_LONG(ZEB_KIV_DIAGONAL_REAL(zeb_kiv_##sp##diag_vortane, T, R),                  \
                  zeb::direct_solver::count_and_solve<T>(ZEB_DIAGONAL_SYSTEM(false), error, \
                                                         positive, negative))
ZEB_KIV_FOR_REAL_PREFIXES(ZEB_EXPORT_REAL)

#define ZEB_EXPORT_COMPLEX(sp, c, T, R)                             \
  ZEB_DEFINE_LONG(                                                  \
      ZEB_KIV_DIAGONAL_COMPLEX(zeb_kiv_##sp##c_diag_vortane, T, R), \
      zeb::direct_solver::test_and_solve<T>(ZEB_DIAGONAL_SYSTEM(*conjugated == 1), error))
ZEB_KIV_FOR_COMPLEX_PREFIXES(ZEB_EXPORT_COMPLEX)
