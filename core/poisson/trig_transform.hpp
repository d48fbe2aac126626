/// Sine, cosine and quarter-wave transforms of a line of n intervals. Each is the real Fourier
/// transform of the line's odd or even extension to 2 n points, which the handle points to.
///
///   sine           sum over 0 < i < n of w(i) sin(pi k i / n), both ways
///   cosine         sum over 0 <= i <= n of w(i) cos(pi k i / n), both ends halved, both ways
///   quarter wave   forward: sum over i < n of w(i) cos(pi (2k + 1) i / 2n), the first term halved
///                  backward: sum over k < n of w(k) cos(pi (2k + 1) i / 2n)
///
/// A forward result is also multiplied by 2 / n, so that backward undoes it, and by the set's
/// factor.
#pragma once

#include "core/dft/transforms.hpp"
#include "zeb_core/poisson/sweeps.hpp"

namespace zeb::poisson {

enum trig_kind : int { sine, cosine, quarter_wave };

template <class T>
using trig_handle = dft::real_transform<T>;

/// Fills one parameter set of `int_params`, and appends its reals to `real_params`.
template <class T>
void set_up_trig_transform(trig_kind kind, int n, double factor, entry::parameter_set set,
                           int* int_params, array<T>& real_params);

}  // namespace zeb::poisson
