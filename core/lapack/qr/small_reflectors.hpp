/// Direct loops for real reflectors that are short or few, as in the fronts of a sparse QR, where
/// BLAS calls would spend their time getting started. The reflectors are the columns of V, taken
/// forward; V is read only below its diagonal, and T is touched only on and above it.
#pragma once

namespace zeb::core {

template <class T>
struct small_reflectors {
  /// What the loops can hold on the stack.
  static constexpr int most_reflectors = 32, longest = 128;

  /// ?larfg for a contiguous x. False, with nothing changed, if it is long or its norm needs
  /// scaling.
  static bool generate(int n, T& alpha, T* x, T& tau);

  /// ?larft, within both limits.
  static void form_triangle(int n, int k, const T* v, int ldv, const T* tau, T* t, int ldt);

  /// ?larfb from the left, for reflectors of any length.
  static void apply_block(bool transposed, int m, int n, int k, const T* v, int ldv, const T* t,
                          int ldt, T* c, int ldc);
};

}  // namespace zeb::core
