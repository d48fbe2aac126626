/// The search for the complex element with the largest |re| + |im|. The scaled triangular solves
/// make one after every column, and that of OpenBLAS takes longer than the column's arithmetic.

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/openblas.hpp"
#include "core/simd.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"

ZEB_OPENBLAS(icamax, ZEB_IAMAX(, zeb_complex_float, float))
ZEB_OPENBLAS(izamax, ZEB_IAMAX(, zeb_complex_double, double))

namespace zeb::core {
namespace {

/// Finds the first stretch that holds the largest size, and only in that one the position (from 0).
/// As in the reference BLAS, a NaN wins only as the first element.
template <int bytes, class R>
int position_of_largest(int n, const std::complex<R>* x) {
  constexpr int lanes = bytes / sizeof(R), per_vector = lanes / 2, stretch = 8 * per_vector;
  using vector = vector_of<R, lanes>;
  const auto size_at = [&](int i) { return std::abs(x[i].real()) + std::abs(x[i].imag()); };
  const auto larger = [](vector a, vector b) -> vector { return b > a ? b : a; };

  R largest = size_at(0);
  int position = 0;
  const auto search = [&](int first, int end) {
    for (int i = first; i < end; ++i) {
      if (size_at(i) > largest) {
        largest = size_at(i);
        position = i;
      }
    }
  };

  R bound = largest;
  int done = 0, best_stretch = -1;
  for (; n - done >= stretch; done += stretch) {
    vector sizes = {};
    for (int i = 0; i < stretch; i += per_vector) {
      const vector parts = *reinterpret_cast<const vector*>(x + done + i);
      const vector magnitudes = larger(parts, -parts);
      // The odd lanes get |re| + |im|.
      sizes =
          larger(sizes, magnitudes + times_i(magnitudes, std::make_integer_sequence<int, lanes>{}));
    }
    R in_stretch = bound;
    for (int lane = 1; lane < lanes; lane += 2) in_stretch = std::max(in_stretch, sizes[lane]);
    if (in_stretch > bound) best_stretch = done;
    bound = in_stretch;
  }
  if (best_stretch >= 0) search(best_stretch, best_stretch + stretch);
  search(done, n);
  return position;
}

template <class T>
int largest_element(int n, const T* x, int incx) {
  if (n < 1 || incx != 1) return overloads<openblas::icamax, openblas::izamax>{}(n, x, incx);
  return 1 + with_widest_vectors([&](auto bytes) { return position_of_largest<bytes>(n, x); });
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_IAMAX(p, T, R) ZEB_DEFINE(zeb_blas_xi##p##amax, 3, zeb::core::largest_element<T>)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_IAMAX)
