/// One number from each of several problems, side by side: the element of a compact matrix, and of
/// the lines that a Fourier transform takes together.
///
/// It computes like a T, lane by lane, so an algorithm is written as for one matrix. What would be
/// a branch becomes a `select`. A T converts to it by filling every lane, and a real element
/// converts to a complex one. A factor that is a T stays one, though: GCC would fill the lanes of
/// its copy one by one.
#pragma once

#include <cmath>
#include <complex>

#include "zeb_core/scalar.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core {

/// The outcome of a comparison in each lane.
template <class R, int width>
struct lane_mask {
  decltype(vector_of<R, width>{} < vector_of<R, width>{}) bits;

  bool operator[](int lane) const { return bits[lane] != 0; }

  friend lane_mask operator&(const lane_mask& x, const lane_mask& y) { return {x.bits & y.bits}; }
  friend lane_mask operator|(const lane_mask& x, const lane_mask& y) { return {x.bits | y.bits}; }
  friend lane_mask operator!(const lane_mask& x) { return {~x.bits}; }
};

template <class R, int width>
class lanes {
 public:
  using mask = lane_mask<R, width>;
  using vector = vector_of<R, width>;

  lanes() = default;
  lanes(R x) : values_(x - vector{}) {}

  static lanes of(const vector& values) {
    lanes result;
    result.values_ = values;
    return result;
  }

  vector values() const { return values_; }

  R operator[](int lane) const { return values_[lane]; }
  void set(int lane, R x) { values_[lane] = x; }

  lanes& operator+=(const lanes& y) { return *this = *this + y; }
  lanes& operator-=(const lanes& y) { return *this = *this - y; }
  template <class Factor>
  lanes& operator*=(const Factor& y) {
    return *this = *this * y;
  }
  lanes& operator/=(const lanes& y) { return *this = *this / y; }

  friend lanes operator-(const lanes& x) { return of(-x.values_); }
  friend lanes operator+(const lanes& x, const lanes& y) { return of(x.values_ + y.values_); }
  friend lanes operator-(const lanes& x, const lanes& y) { return of(x.values_ - y.values_); }
  friend lanes operator*(const lanes& x, const lanes& y) { return of(x.values_ * y.values_); }
  friend lanes operator*(const lanes& x, R y) { return of(x.values_ * y); }
  friend lanes operator/(const lanes& x, const lanes& y) { return of(x.values_ / y.values_); }

  /// Each is false for a NaN.
  friend mask equal(const lanes& x, const lanes& y) { return {x.values_ == y.values_}; }
  friend mask operator<(const lanes& x, const lanes& y) { return {x.values_ < y.values_}; }
  friend mask operator>(const lanes& x, const lanes& y) { return y < x; }

  friend lanes select(const mask& where, const lanes& then, const lanes& otherwise) {
    return of(where.bits ? then.values_ : otherwise.values_);
  }

  friend lanes conjugate(const lanes& x) { return x; }
  friend lanes real_part(const lanes& x) { return x; }
  friend lanes imaginary_part(const lanes&) { return R{0}; }
  friend lanes squared_magnitude(const lanes& x) { return x * x; }
  friend lanes abs(const lanes& x) { return select(x < R{0}, -x, x); }

  friend lanes sqrt(const lanes& x) {
    lanes root = x;
    for (int lane = 0; lane < width; ++lane) root.set(lane, std::sqrt(x[lane]));
    return root;
  }

 private:
  vector values_;
};

template <class R, int width>
class lanes<std::complex<R>, width> {
 public:
  using real = lanes<R, width>;
  using mask = lane_mask<R, width>;

  lanes() = default;
  lanes(const std::complex<R>& x) : re_(x.real()), im_(x.imag()) {}
  lanes(const real& re, const real& im = R{0}) : re_(re), im_(im) {}

  std::complex<R> operator[](int lane) const { return {re_[lane], im_[lane]}; }

  void set(int lane, const std::complex<R>& x) {
    re_.set(lane, x.real());
    im_.set(lane, x.imag());
  }

  lanes& operator+=(const lanes& y) { return *this = *this + y; }
  lanes& operator-=(const lanes& y) { return *this = *this - y; }
  template <class Factor>
  lanes& operator*=(const Factor& y) {
    return *this = *this * y;
  }
  lanes& operator/=(const lanes& y) { return *this = *this / y; }

  friend lanes operator-(const lanes& x) { return {-x.re_, -x.im_}; }
  friend lanes operator+(const lanes& x, const lanes& y) { return {x.re_ + y.re_, x.im_ + y.im_}; }
  friend lanes operator-(const lanes& x, const lanes& y) { return {x.re_ - y.re_, x.im_ - y.im_}; }
  friend lanes operator*(const lanes& x, const real& y) { return {x.re_ * y, x.im_ * y}; }
  friend lanes operator*(const lanes& x, R y) { return {x.re_ * y, x.im_ * y}; }
  friend lanes operator/(const lanes& x, const real& y) { return {x.re_ / y, x.im_ / y}; }

  friend lanes operator*(const lanes& x, const lanes& y) {
    return {x.re_ * y.re_ - x.im_ * y.im_, x.re_ * y.im_ + x.im_ * y.re_};
  }

  friend lanes operator*(const lanes& x, const std::complex<R>& y) {
    return {x.re_ * y.real() - x.im_ * y.imag(), x.re_ * y.imag() + x.im_ * y.real()};
  }

  /// The divisor is scaled first: its square may overflow or vanish where the quotient does not.
  friend lanes operator/(const lanes& x, const lanes& y) {
    const real size = select(abs(y.re_) < abs(y.im_), abs(y.im_), abs(y.re_));
    const lanes direction = y / size;
    return x * (conjugate(direction) / squared_magnitude(direction)) / size;
  }

  friend mask equal(const lanes& x, const lanes& y) {
    return equal(x.re_, y.re_) & equal(x.im_, y.im_);
  }

  friend lanes select(const mask& where, const lanes& then, const lanes& otherwise) {
    return {select(where, then.re_, otherwise.re_), select(where, then.im_, otherwise.im_)};
  }

  friend lanes conjugate(const lanes& x) { return {x.re_, -x.im_}; }
  friend real real_part(const lanes& x) { return x.re_; }
  friend real imaginary_part(const lanes& x) { return x.im_; }
  friend real squared_magnitude(const lanes& x) { return x.re_ * x.re_ + x.im_ * x.im_; }

 private:
  real re_, im_;
};

}  // namespace zeb::core
