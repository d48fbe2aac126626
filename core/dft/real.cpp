/// One real line. Its even and odd elements are the two parts of a complex line of half the length,
/// whose transform one pass takes apart.

#include "core/dft/stockham.hpp"

namespace zeb::dft {
namespace {

/// With z = from[k] and m = conj(from[h - k]), for 0 < k <= h / 2:
///
///   to[k] = factor (z + m + t (z - m)),  to[h - k] = factor conj(z + m - t (z - m))
///
/// where t is -i exp(-i pi k / h), or backward its conjugate.
template <class R>
void combine_mirrored(int h, const std::complex<R>* from, const std::complex<R>* twiddles,
                      std::complex<R>* to, direction way, R factor) {
  const auto step = [=]<int width>(int k, std::integral_constant<int, width>) {
    const int mirror = h - k - (width - 1);
    const auto z = load<width>(from + k), m = reversed(load<width>(from + mirror, R{-1}));
    const auto turned = load<width>(twiddles + k, static_cast<R>(way)) * (z - m);
    store(z + m + turned, to + k, factor, factor);
    store(reversed(z + m - turned), to + mirror, factor, -factor);
  };
  core::with_widest_vectors([&](auto bytes) {
    constexpr int width = bytes / sizeof(R);
    int k = 1;
    for (; k + width - 1 <= h / 2; k += width) step(k, std::integral_constant<int, width>{});
    for (; k <= h / 2; ++k) step(k, std::integral_constant<int, 1>{});
  });
}

}  // namespace

template <class R>
real_transform<R>::real_transform(int n) : n_(n), complex_(n % 2 == 0 ? n / 2 : n) {
  if (n % 2 != 0) return;
  twiddles_ = array<T>(n / 4 + 1);
  for (int k = 0; k <= n / 4; ++k) twiddles_[k] = zeb_complex_double(0, -1) * root_of_unity(k, n);
}

template <class R>
std::size_t real_transform<R>::work_length() const {
  return complex_.work_length() + (n_ % 2 == 0 ? 0 : second_buffer_after(n_));
}

template <class R>
void real_transform<R>::forward(const R* from, T* to, R scale, T* work) const {
  const int h = n_ / 2;
  if (n_ % 2 != 0) {
    std::copy_n(from, n_, work);
    complex_(work, work, {dft::forward, scale}, work + second_buffer_after(n_));
    std::copy_n(work, h + 1, to);
    return;
  }
  complex_(reinterpret_cast<const T*>(from), to, {dft::forward, scale}, work);
  const T first = to[0];
  combine_mirrored(h, to, twiddles_.data(), to, dft::forward, R{0.5});
  to[0] = first.real() + first.imag();
  to[h] = first.real() - first.imag();
}

template <class R>
void real_transform<R>::backward(const T* from, R* to, R scale, T* work) const {
  const int h = n_ / 2;
  if (n_ % 2 != 0) {
    work[0] = from[0].real();
    for (int k = 1; k <= h; ++k) work[n_ - k] = std::conj(work[k] = from[k]);
    complex_(work, work, {dft::backward, scale}, work + second_buffer_after(n_));
    std::transform(work, work + n_, to, [](T z) { return z.real(); });
    return;
  }
  T* const pairs = reinterpret_cast<T*>(to);
  const T first(from[0].real() + from[h].real(), from[0].real() - from[h].real());
  combine_mirrored(h, from, twiddles_.data(), pairs, dft::backward, R{1});
  pairs[0] = first;
  complex_(pairs, pairs, {dft::backward, scale}, work);
}

template class real_transform<float>;
template class real_transform<double>;

}  // namespace zeb::dft
