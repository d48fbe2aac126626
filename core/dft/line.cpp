/// One complex line of length w m on w lanes: the lanes are transformed with length m, multiplied
/// by twiddles, and then transformed across each other.

#include <climits>

#include "core/dft/stockham.hpp"

namespace zeb::dft {
namespace {

/// The transforms across the lanes, `width` at a time. The last ones overlap those before them.
template <class R, int width>
void finish_across_lanes(int m, const element<R, width>* from, const element<R, width>* twiddles,
                         std::complex<R>* to, course<R> how) {
  for (int next = 0; next < m; next += width) {
    const int k = std::min(next, m - width);
    element<R, width> a[width];
    unrolled<width>([&](int j) { a[j] = width == 1 ? from[k] : from[k + j] * twiddles[k + j]; });
    transpose(a);
    butterfly_of_two(a);
    unrolled<width>(
        [&](int l) { store(a[l], at(to, m, k, l), how.scale, how.scale * int{how.way}); });
  }
}

/// to := x y, with x conjugated by `sign_in`, and the parts of the product multiplied by factors.
template <class R>
void multiply(int n, const std::complex<R>* x, R sign_in, const std::complex<R>* y,
              std::complex<R>* to, R re_factor, R im_factor) {
  core::with_widest_vectors([&](auto bytes) {
    constexpr int width = bytes / sizeof(R);
    int j = 0;
    for (; j + width <= n; j += width) {
      store(load<width>(x + j, sign_in) * load<width>(y + j), to + j, re_factor, im_factor);
    }
    for (; j < n; ++j)
      store(load<1>(x + j, sign_in) * load<1>(y + j), to + j, re_factor, im_factor);
  });
}

/// The least of 4, 5, 6 and 8 times a power of two that is not below n.
std::int64_t convenient_length(std::int64_t n) {
  const std::int64_t unit = std::bit_floor(static_cast<std::uint64_t>(n)) / 4;
  const std::int64_t units = (n + unit - 1) / unit;
  return unit * (units == 7 ? 8 : units);
}

}  // namespace

template <class R>
line_transform<R>::line_transform(int n) : n_(n) {
  stockham_plan<R>::serves(n) ? plan_lanes() : plan_convolution();
}

template <class R>
void line_transform<R>::plan_lanes() {
  lanes_ = widest_lanes<R>();
  while (n_ % lanes_ != 0 || lanes_ * lanes_ > n_) lanes_ /= 2;
  in_lanes_ = stockham_plan<R>(n_ / lanes_);
  if (lanes_ > 1) lane_twiddles_ = lane_twiddles<R>(in_lanes_.length, lanes_, n_);
}

/// j k = (j^2 + k^2 - (k - j)^2) / 2 turns the transform into a convolution with a chirp.
template <class R>
void line_transform<R>::plan_convolution() {
  const std::int64_t padded = convenient_length(2 * std::int64_t{n_} - 1);
  if (padded > INT_MAX) throw std::bad_alloc();
  padded_ = make_owned<line_transform>(static_cast<int>(padded));
  chirp_ = array<T>(n_);
  filter_ = array<T>(padded, T{0});
  for (std::int64_t j = 0; j < n_; ++j) {
    chirp_[j] = root_of_unity(j * j, 2 * std::int64_t{n_});
    filter_[j] = filter_[(padded - j) % padded] = std::conj(chirp_[j]);
  }
  const array<T> work(padded_->work_length());
  (*padded_)(filter_.data(), filter_.data(), {forward, R{1} / padded}, work.data());
}

template <class R>
std::size_t line_transform<R>::work_length() const {
  if (padded_) return second_buffer_after(filter_.size()) + padded_->work_length();
  return 2 * second_buffer_after(n_);
}

template <class R>
void line_transform<R>::convolve(const T* from, T* to, course<R> how, T* work) const {
  const int padded = padded_->length();
  const R sign = int{how.way};
  T* const inner_work = work + second_buffer_after(padded);
  multiply<R>(n_, from, sign, chirp_.data(), work, 1, 1);
  std::fill(work + n_, work + padded, T{0});
  (*padded_)(work, work, {forward}, inner_work);
  multiply<R>(padded, work, 1, filter_.data(), work, 1, 1);
  (*padded_)(work, work, {backward}, inner_work);
  multiply<R>(n_, work, 1, chirp_.data(), to, how.scale, how.scale * sign);
}

template <class R>
void line_transform<R>::operator()(const T* from, T* to, course<R> how, T* work) const {
  if (padded_) return convolve(from, to, how, work);
  if (n_ == 1) return void(*to = *from * how.scale);

  with_lanes<R>(lanes_, [&]<int width>(std::integral_constant<int, width>) {
    using lanes = element<R, width>;
    const auto input = [from, sign = static_cast<R>(how.way)](std::ptrdiff_t j) {
      return load<width>(from + j * width, sign);
    };
    run_pass<R>(in_lanes_.passes[0], input, into(reinterpret_cast<lanes*>(work)));
    const T* const result = run_passes(in_lanes_, 1, width, work, work + second_buffer_after(n_));
    finish_across_lanes(in_lanes_.length, reinterpret_cast<const lanes*>(result),
                        reinterpret_cast<const lanes*>(lane_twiddles_.data()), to, how);
  });
}

template class line_transform<float>;
template class line_transform<double>;

}  // namespace zeb::dft
