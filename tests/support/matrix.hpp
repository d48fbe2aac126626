/// Dense matrices for tests, measurements and the tour.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <vector>

#include "zeb_core/scalar.hpp"

namespace zeb::test {

template <class T>
inline constexpr real_t<T> epsilon = std::numeric_limits<real_t<T>>::epsilon();

/// re + i im, or re alone for a real type.
template <class T>
constexpr T number(double re, double im = 0) {
  if constexpr (is_complex<T>) {
    return T(static_cast<real_t<T>>(re), static_cast<real_t<T>>(im));
  } else {
    return static_cast<T>(re);
  }
}

template <class T>
inline constexpr T not_a_number = number<T>(NAN, NAN);

/// A column-major matrix in a frame: marked rows below it and a marked column to its right.
template <class T>
class matrix {
 public:
  static constexpr T mark = number<T>(std::is_unsigned_v<T> ? 77 : -77, 55);

  matrix(int rows, int columns, T value = T{}, int padding = 3)
      : rows_(rows),
        columns_(columns),
        ld_(std::max(1, rows + padding)),
        elements_(static_cast<std::size_t>(ld_) * (columns + 1), mark) {
    fill([&](int, int) { return value; });
  }

  int rows() const { return rows_; }
  int columns() const { return columns_; }
  int ld() const { return ld_; }
  T* data() { return elements_.data(); }
  const T* data() const { return elements_.data(); }
  T& operator()(int i, int j) { return *at(data(), ld_, i, j); }
  const T& operator()(int i, int j) const { return *at(data(), ld_, i, j); }

  /// Sets every element to value_of(i, j).
  template <class Function>
  matrix& fill(Function value_of) {
    for (int j = 0; j < columns_; ++j) {
      for (int i = 0; i < rows_; ++i) (*this)(i, j) = value_of(i, j);
    }
    return *this;
  }

  bool frame_intact() const {
    for (int j = 0; j <= columns_; ++j) {
      for (int i = j < columns_ ? rows_ : 0; i < ld_; ++i) {
        if ((*this)(i, j) != mark) return false;
      }
    }
    return true;
  }

 private:
  int rows_, columns_, ld_;
  std::vector<T> elements_;
};

/// The same numbers in [-1, 1) on every machine (splitmix64).
class random_numbers {
 public:
  explicit random_numbers(std::uint64_t seed) : state_(seed) {}

  double operator()() {
    std::uint64_t z = state_ += 0x9e3779b97f4a7c15;
    z = (z ^ (z >> 30)) * 0xbf58476d1ce4e5b9;
    z = (z ^ (z >> 27)) * 0x94d049bb133111eb;
    return static_cast<double>((z ^ (z >> 31)) >> 11) * 0x1p-52 - 1;
  }

  template <class T>
  T next() {
    const double re = (*this)();
    return number<T>(re, is_complex<T> ? (*this)() : 0);
  }

  /// Both parts are whole numbers from -bound to bound.
  template <class T>
  T next_integer(int bound = 3) {
    const T x = next<T>() * static_cast<real_t<T>>(bound + 0.49);
    return number<T>(std::round(std::real(x)) + 0.0, std::round(std::imag(x)) + 0.0);
  }

 private:
  std::uint64_t state_;
};

template <class T>
matrix<T> random_matrix(int rows, int columns, int seed = 1, int padding = 3) {
  random_numbers numbers(seed);
  matrix<T> a(rows, columns, T{}, padding);
  a.fill([&](int, int) { return numbers.next<T>(); });
  return a;
}

/// Random, with a diagonal so large that elimination needs no interchanges.
template <class T>
matrix<T> dominant_matrix(int rows, int columns, int seed = 1) {
  auto a = random_matrix<T>(rows, columns, seed);
  for (int j = 0; j < std::min(rows, columns); ++j) a(j, j) += number<T>(2.0 * rows);
  return a;
}

/// Random, Hermitian, positive definite and well conditioned.
template <class T>
matrix<T> positive_definite_matrix(int n, int seed = 1, int padding = 3) {
  auto a = random_matrix<T>(n, n, seed, padding);
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < j; ++i) a(i, j) = conjugate(a(j, i));
    a(j, j) = number<T>(std::real(a(j, j)) + 1 + 2.5 * std::sqrt(n));
  }
  return a;
}

/// Small integers: every order of summation gives the same result.
template <class T>
matrix<T> integer_matrix(int rows, int columns, int seed = 1, int bound = 3) {
  random_numbers numbers(seed);
  matrix<T> a(rows, columns);
  a.fill([&](int, int) { return numbers.next_integer<T>(bound); });
  return a;
}

/// An integer matrix whose op(), by the option `trans`, is rows x columns.
template <class T>
matrix<T> integer_operand(char trans, int rows, int columns, int seed = 1) {
  return upper_case(trans) == 'N' ? integer_matrix<T>(rows, columns, seed)
                                  : integer_matrix<T>(columns, rows, seed);
}

/// The Frobenius norm of A - B, relative to that of B; NaN if either holds one.
template <class T>
double relative_error(const matrix<T>& a, const matrix<T>& b) {
  long double difference = 0, size = 0;
  for (int j = 0; j < b.columns(); ++j) {
    for (int i = 0; i < b.rows(); ++i) {
      difference += std::norm(std::complex<long double>(a(i, j) - b(i, j)));
      size += std::norm(std::complex<long double>(b(i, j)));
    }
  }
  return static_cast<double>(std::sqrt(size > 0 ? difference / size : difference));
}

}  // namespace zeb::test
