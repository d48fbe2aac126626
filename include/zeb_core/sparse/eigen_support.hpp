/// What the eigensolvers of both libraries share: random vectors, LAPACK's work arrays, and an
/// owner of the direct solver's handle.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>

#include "zeb/direct_solver.h"
#include "zeb_core/array.hpp"
#include "zeb_core/lapack/tridiagonal_eigen.hpp"
#include "zeb_core/scalar.hpp"

namespace zeb::sparse::eigen {

/// The same numbers on every run.
class random_stream {
 public:
  /// On (-1, 1).
  static random_stream uniform() { return {2, {1254, 234, 154, 2001}}; }
  static random_stream normal() { return {3, {0, 0, 0, 1}}; }

  template <class T>
  void draw(T* x, std::size_t count) {
    constexpr std::size_t piece = 1 << 30;
    for (std::size_t first = 0; first < count; first += piece) {
      const int length = static_cast<int>(std::min(piece, count - first));
      core::larnv(distribution_, seed_.data(), length, x + first);
    }
  }

 private:
  random_stream(int distribution, std::array<int, 4> seed)
      : distribution_(distribution), seed_(seed) {}

  int distribution_;
  std::array<int, 4> seed_;
};

/// Calls routine(work, lwork, &info) as a query and then with the work array that it asked for.
/// Returns info.
template <class T, class Routine>
int with_queried_work(Routine routine) {
  T wanted = 0;
  int info = 0;
  routine(&wanted, -1, &info);
  if (info != 0) return info;
  // A float may have rounded the size down.
  const int lwork = static_cast<int>(std::min(std::ceil(wanted * (1 + 0x1p-22)) + 1, 0x1p31 - 1));
  const array<T> work(lwork);
  routine(work.data(), lwork, &info);
  return info;
}

/// The direct solver on the one-based upper triangle of a symmetric matrix, real or complex, whose
/// arrays must outlive it.
template <class T>
class symmetric_solver {
 public:
  symmetric_solver() { parameters[ZEB_KIV_SINGLE] = std::is_same_v<real_t<T>, float>; }
  symmetric_solver(const symmetric_solver&) = delete;
  symmetric_solver& operator=(const symmetric_solver&) = delete;
  ~symmetric_solver() { run(ZEB_KIV_RELEASE); }

  void set_matrix(int n, const int* ia, const int* ja, const T* values) {
    n_ = n;
    ia_ = ia;
    ja_ = ja;
    values_ = values;
  }

  /// Returns the solver's error.
  int run(int phase, int columns = 1, T* b = nullptr, T* x = nullptr) {
    const int type = is_complex<T> ? ZEB_KIV_COMPLEX_SYMMETRIC : ZEB_KIV_REAL_INDEFINITE;
    const int one = 1, quiet = 0;
    int error = 0;
    zeb_kiv_vortane(handle_, &one, &one, &type, &phase, &n_, values_, ia_, ja_, nullptr, &columns,
                    parameters, &quiet, b, x, &error);
    return error;
  }

  int parameters[ZEB_KIV_PARAMETER_COUNT] = {};

 private:
  void* handle_[ZEB_KIV_HANDLE_LENGTH] = {};
  int n_ = 0;
  const int *ia_ = nullptr, *ja_ = nullptr;
  const T* values_ = nullptr;
};

}  // namespace zeb::sparse::eigen
