/// y := alpha x + y for complex vectors. In the scaled triangular solves x is a column that comes
/// from afar while y stays in the nearest cache, and OpenBLAS spends its time waiting for x.

#include <cstdint>

#include "core/openblas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/pack.hpp"

namespace zeb::core {
namespace {

/// Walks four quarters side by side, so that the processor fetches ahead in four places. They begin
/// where no store straddles two cache lines.
template <int bytes, class T>
void add_by_quarters(int n, T alpha, const T* x, T* y) {
  using widest = pack<T, bytes / sizeof(T)>;
  const auto add = [=]<class Pack>(int first, int packs, Pack) {
    for (int i = first; packs > 0; --packs, i += Pack::size) {
      (Pack::load_once(x + i) * alpha).add_to(y + i);
    }
  };
  const int head = static_cast<int>(-reinterpret_cast<std::uintptr_t>(y) % bytes / sizeof(T));
  const int quarter = (n - head) / (4 * widest::size) * widest::size;

  for_each_run<T, bytes>(0, head, add);
  for (int i = head; i < head + quarter; i += widest::size) {
    for (int q = 0; q < 4; ++q) add(i + q * quarter, 1, widest{});
  }
  for_each_run<T, bytes>(head + 4 * quarter, n, add);
}

template <class T>
void add_multiple(int n, T alpha, const T* x, int incx, T* y, int incy) {
  // Level with OpenBLAS at about 50 elements, and 1.1 to 1.8 times as fast from 100 on.
  constexpr int shortest_quartered = 48;
  if (n < shortest_quartered || incx != 1 || incy != 1 || alpha == T{0}) {
    return openblas::axpy(n, alpha, x, incx, y, incy);
  }
  with_widest_vectors([=](auto bytes) { add_by_quarters<bytes>(n, alpha, x, y); });
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_AXPY(p, T, R) ZEB_DEFINE(zeb_blas_x##p##axpy, 6, zeb::core::add_multiple<T>)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_AXPY)
