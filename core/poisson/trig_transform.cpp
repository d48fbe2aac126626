/*
 * Turns each sum into one real Fourier transform of 2 n points and writes the result over the
 * line. Set-up stores a kind, n and the reals of a set; the line function reads them back, obtains
 * scratch memory and lets apply choose the member for that kind and direction. Extension and
 * coefficients share the scratch, so a member fills its whole input before it calls the Fourier
 * transform.
 */
#include "core/poisson/trig_transform.hpp"

#include "core/dft/work.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/simd.hpp"
#include "zeb_core/split.hpp"

namespace zeb::poisson {
namespace {

/// A set's integers are its kind and n. Its reals are the factor of the forward result and, for the
/// quarter wave, cos(pi i / 2n) for i from 0 to n.
template <class T>
struct trig_transform {
  using complex = std::complex<T>;

  const trig_handle<T>& fourier;
  int n;
  const T* reals;
  /// Room for the extension, then its n + 1 coefficients; and the kernel's own.
  complex *spectrum, *work;

  // The n + 1 coefficients take the room of 2 n + 2 reals, so the 2 n points fit and are
  // overwritten by their own transform.
  T* extension() const { return reinterpret_cast<T*>(spectrum); }
  T cosine_of(int i) const { return reals[1 + i]; }
  // The sine of pi i / 2n is the cosine of pi (n - i) / 2n, so one table serves both: with n = 4,
  // sine_of(1) reads reals[4], which is cos(3 pi / 8).
  T sine_of(int i) const { return reals[1 + n - i]; }

  /// Element 2n - i, or with the mirror between two points 2n - 1 - i, is sign w(i).
  void transform_extension(const T* w, int mirror, T sign, T scale) const {
    T* const y = extension();
    for (int i = 1; i < n; ++i) y[i] = w[i];
    for (int i = 1; i < n; ++i) y[mirror - i] = sign * w[i];
    // Every mirrored element enters twice, hence half the scale. An end that the caller stored
    // once thereby counts half.
    fourier.forward(y, spectrum, scale / 2, work);
  }

  void sine(T* w, T scale) const {
    extension()[0] = extension()[n] = 0;
    // The transform of an odd extension is -2i times the sine sum, so the negative scale gives the
    // imaginary part its right sign.
    transform_extension(w, 2 * n, -1, -scale);
    for (int k = 1; k < n; ++k) w[k] = spectrum[k].imag();
    w[0] = w[n] = 0;
  }

  void cosine(T* w, T scale) const {
    extension()[0] = w[0];
    extension()[n] = w[n];
    transform_extension(w, 2 * n, 1, scale);
    for (int k = 0; k <= n; ++k) w[k] = spectrum[k].real();
  }

  // Point k of the result is w(0) plus twice the sum of the other terms, which half the scale
  // corrects. The first n points suffice, and w[n] stays as it was.
  void quarter_wave_forward(T* w, T scale) const {
    for (int i = 0; i < n; ++i) spectrum[i] = {w[i] * cosine_of(i), w[i] * sine_of(i)};
    spectrum[n] = 0;
    fourier.backward(spectrum, extension(), scale / 2, work);
    std::copy_n(extension(), n, w);
  }

  // The mirror lies half a step before point 0, so w[0] is stored twice as well. That shift turns
  // coefficient k by pi k / 2n, and the last loop turns it back.
  void quarter_wave_backward(T* w) const {
    extension()[0] = extension()[2 * n - 1] = w[0];
    transform_extension(w, 2 * n - 1, 1, 1);
    for (int i = 0; i < n; ++i)
      w[i] = spectrum[i].real() * cosine_of(i) + spectrum[i].imag() * sine_of(i);
  }
};

template <class T>
ZEB_CLONED void apply(const trig_transform<T>& transform, trig_kind kind, bool is_forward,
                      T* line) {
  const T scale = is_forward ? transform.reals[0] : 1;
  if (kind == sine) return transform.sine(line, scale);
  if (kind == cosine) return transform.cosine(line, scale);
  is_forward ? transform.quarter_wave_forward(line, scale) : transform.quarter_wave_backward(line);
}

template <class T, bool is_forward>
void transform_line(T* line, const void* const* handle, const int* integers, const T* reals,
                    int& stat) {
  const auto& fourier = *static_cast<const trig_handle<T>*>(*handle);
  const int n = integers[1];
  const std::size_t spectrum_length = round_up(n + 1, 16);
  const std::size_t bytes = (spectrum_length + fourier.work_length()) * sizeof(std::complex<T>);
  const bool is_done = dft::with_work_memory(bytes, [&](void* block) {
    auto* const spectrum = static_cast<std::complex<T>*>(block);
    apply<T>({fourier, n, reals, spectrum, spectrum + spectrum_length}, trig_kind{integers[0]},
             is_forward, line);
  });
  if (!is_done) stat = 1;
}

}  // namespace

template <class T>
void set_up_trig_transform(trig_kind kind, int n, double factor, entry::parameter_set set,
                           int* int_params, array<T>& real_params) {
  int_params[set.integers] = kind;
  int_params[set.integers + 1] = n;
  // Counted from 1, and taken before the reals are appended.
  int_params[set.position_of_reals] = static_cast<int>(real_params.size()) + 1;
  real_params.push_back(factor * 2 / n);
  for (int i = 0; kind == quarter_wave && i <= n; ++i) {
    real_params.push_back(dft::root_of_unity(i, 4 * std::int64_t{n}).real());
  }
}

template void set_up_trig_transform(trig_kind, int, double, entry::parameter_set, int*,
                                    array<float>&);
template void set_up_trig_transform(trig_kind, int, double, entry::parameter_set, int*,
                                    array<double>&);

}  // namespace zeb::poisson

#define ZEB_EXPORT_TRIG_TRANSFORMS(p, T, R)                                                    \
  ZEB_DEFINE(zeb_pdett_##p##_forward_trig_transform, 5, zeb::poisson::transform_line<T, true>) \
  ZEB_DEFINE(zeb_pdett_##p##_backward_trig_transform, 5, zeb::poisson::transform_line<T, false>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_TRIG_TRANSFORMS)
