/// The search for the complex element with the largest |re| + |im|. The scaled triangular solves
/// make one after every column, and that of OpenBLAS takes longer than the column's arithmetic.

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <type_traits>
#include <utility>

#include "core/openblas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/magnitude.hpp"
#include "zeb_core/simd.hpp"

ZEB_OPENBLAS(icamax, ZEB_IAMAX(, zeb_complex_float, float))
ZEB_OPENBLAS(izamax, ZEB_IAMAX(, zeb_complex_double, double))

namespace zeb::core {
namespace {

/// As in the reference BLAS, a NaN wins only as the first element. Positions count from 0.
template <class R>
int search_one_by_one(int n, const std::complex<R>* x) {
  int position = 0;
  R largest = cabs1(x[0]);
  for (int i = 1; i < n; ++i) {
    if (cabs1(x[i]) > largest) {
      largest = cabs1(x[i]);
      position = i;
    }
  }
  return position;
}

/// Searches `lanes` elements at a time, without a branch that depends on them. Each lane keeps the
/// largest size that it has met, and the place where it met it first.
template <class R, int lanes>
class search_by_lanes {
 public:
  /// For at least `lanes` elements, the first of which is a number.
  static int position_of_largest(int n, const std::complex<R>* x) {
    // Two searches take turns, since one would wait for its own comparisons.
    search_by_lanes one, other;
    int done = 0;
    integers positions = from(0, each_lane{});
    for (; n - done >= 2 * lanes; done += 2 * lanes, positions += 2 * lanes) {
      one.look_at(x + done, positions, each_lane{});
      other.look_at(x + done + lanes, positions + lanes, each_lane{});
    }
    // Meeting an element again changes nothing.
    const int last = n - lanes, last_but_one = std::min(done, last);
    one.look_at(x + last_but_one, from(last_but_one, each_lane{}), each_lane{});
    other.look_at(x + last, from(last, each_lane{}), each_lane{});
    one.merge(other.largest_, other.position_);
    one.template fold<lanes / 2>(each_lane{});
    return static_cast<int>(one.position_[0]);
  }

 private:
  using integer = std::conditional_t<std::is_same_v<R, float>, std::int32_t, std::int64_t>;
  using reals = vector_of<R, lanes>;
  using integers = vector_of<integer, lanes>;
  using each_lane = std::make_integer_sequence<int, lanes>;

  template <int... lane>
  static integers from(int first, std::integer_sequence<int, lane...>) {
    return integers{lane...} + first;
  }

  static reals magnitudes(const std::complex<R>* x) {
    return reals(*reinterpret_cast<const integers*>(x) & std::numeric_limits<integer>::max());
  }

  template <int... lane>
  void look_at(const std::complex<R>* x, integers positions, std::integer_sequence<int, lane...>) {
    const reals low = magnitudes(x), high = magnitudes(x + lanes / 2);
    const reals sizes = __builtin_shufflevector(low, high, (2 * lane)...) +
                        __builtin_shufflevector(low, high, (2 * lane + 1)...);
    position_ = sizes > largest_ ? positions : position_;
    largest_ = sizes > largest_ ? sizes : largest_;
  }

  /// Of equal sizes the earlier one wins.
  void merge(reals largest, integers position) {
    const integers earlier = position < position_ ? position : position_;
    position_ = largest == largest_ ? earlier : position_;
    position_ = largest > largest_ ? position : position_;
    largest_ = largest > largest_ ? largest : largest_;
  }

  /// Brings the winner into every lane.
  template <int distance, int... lane>
  void fold(std::integer_sequence<int, lane...> all) {
    merge(__builtin_shufflevector(largest_, largest_, (lane ^ distance)...),
          __builtin_shufflevector(position_, position_, (lane ^ distance)...));
    if constexpr (distance > 1) fold<distance / 2>(all);
  }

  reals largest_ = {};
  integers position_ = {};
};

template <class T>
int largest_element(int n, const T* x, int incx) {
  if (n < 1 || incx != 1) return overloads<openblas::icamax, openblas::izamax>{}(n, x, incx);
  const int position = with_widest_vectors([&](auto bytes) {
    constexpr int lanes = bytes / sizeof(real_t<T>);
    if (n < lanes || std::isnan(cabs1(x[0]))) return search_one_by_one(n, x);
    return search_by_lanes<real_t<T>, lanes>::position_of_largest(n, x);
  });
  return position + 1;
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_IAMAX(p, T, R) ZEB_DEFINE(zeb_blas_xi##p##amax, 3, zeb::core::largest_element<T>)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_IAMAX)
