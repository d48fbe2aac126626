/// The Fourier kernel in its three uses: one complex line, one real line, many lines at once.
///
/// A transform is made once, which throws if memory is refused, and is read-only from then on. It
/// computes in `work_length()` complex numbers of the caller's, on the calling thread; its input
/// may be its output.
#pragma once

#include <complex>
#include <cstdint>

#include "zeb_core/array.hpp"
#include "zeb_core/dft/node.hpp"

namespace zeb::dft {

/// exp(-2 pi i k / n), as exact as a double can hold it.
zeb_complex_double root_of_unity(std::int64_t k, std::int64_t n);

/// How many numbers of type R the widest registers of this processor hold.
template <class R>
int widest_lanes();

/// Which way a transform goes, and the factor of its result.
template <class R>
struct course {
  direction way;
  R scale = 1;
};

/// The passes of Stockham's transform, which needs no reordering, for a length without large
/// primes.
template <class R>
struct stockham_plan {
  /// Cuts `stride` transforms of length radix count into radix stride transforms of length count.
  struct pass {
    int radix, count, stride;
    /// The radix roots of unity, then radix - 1 twiddles for each of the count butterflies.
    const std::complex<R>* roots;
  };

  /// Larger primes go through a convolution.
  static constexpr int largest_radix = 31;
  static bool serves(int n);

  stockham_plan() = default;
  explicit stockham_plan(int n);

  int length = 0;
  array<pass> passes;
  array<std::complex<R>> table;
};

template <class R>
class line_transform {
 public:
  using T = std::complex<R>;

  explicit line_transform(int n);

  int length() const { return n_; }
  std::size_t work_length() const;
  void operator()(const T* from, T* to, course<R> how, T* work) const;

 private:
  void plan_lanes();
  void plan_convolution();
  void convolve(const T* from, T* to, course<R> how, T* work) const;

  int n_;

  // Element w a + b of the line is element a of lane b.
  int lanes_ = 1;
  stockham_plan<R> in_lanes_;
  array<R> lane_twiddles_;

  // Bluestein's way, if there is a large prime: a cyclic convolution of a convenient length.
  owned<line_transform> padded_;
  array<T> chirp_, filter_;
};

/// Between n reals and the first n / 2 + 1 of their Fourier coefficients.
template <class R>
class real_transform {
 public:
  using T = std::complex<R>;

  explicit real_transform(int n);

  std::size_t work_length() const;
  void forward(const R* from, T* to, R scale, T* work) const;
  /// Takes the imaginary parts that symmetry makes 0 as 0.
  void backward(const T* from, R* to, R scale, T* work) const;

 private:
  int n_;
  /// Of length n / 2, or n if that is odd.
  line_transform<R> complex_;
  array<T> twiddles_;
};

/// Element j of line b lies at data[j element_step + b line_step]; one of the two steps is 1.
template <class T>
struct lines_at {
  T* data;
  std::ptrdiff_t element_step, line_step;

  T& operator()(int line, int element) const {
    return data[element * element_step + line * line_step];
  }

  lines_at from(std::ptrdiff_t line, std::ptrdiff_t element = 0) const {
    return {data + line * line_step + element * element_step, element_step, line_step};
  }
};

/// Many lines of one length, a group at a time: each line is a lane of one or two bundles.
template <class R>
class lines_transform {
 public:
  using T = std::complex<R>;

  /// For so many neighbouring lines. If they are the first stage of a transform of length `whole`,
  /// result k of line b is multiplied by the twiddle root_of_unity(b k, whole).
  lines_transform(int n, std::int64_t lines, int whole = 0);

  int group_size() const { return bundles_ * lanes_; }
  std::size_t work_length() const;

  /// At most a group; `first` is the number of its first line, for the twiddles.
  void operator()(lines_at<const T> from, lines_at<T> to, int first, int count, course<R> how,
                  T* work) const;

 private:
  T twiddle(std::int64_t exponent) const;
  void one_by_one(lines_at<const T> from, lines_at<T> to, int first, int count, course<R> how,
                  T* work) const;

  std::size_t bundle_length() const;

  int n_, lanes_, bundles_ = 1;
  stockham_plan<R> plan_;
  /// In place of the plan, if the length has a large prime.
  owned<line_transform<R>> line_;

  // A twiddle is the product of one entry from each of two short tables.
  int fine_bits_ = 0;
  array<zeb_complex_double> fine_, coarse_;
  array<R> lane_twiddles_;
};

}  // namespace zeb::dft
