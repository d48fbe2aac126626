/// Clearing, copying and measuring vectors for the solver's iterations.

#include "zeb_core/direct_solver/vector_services.hpp"

#include <algorithm>
#include <cstdio>

#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"

namespace zeb::core {
namespace {

// A count of zero leaves x alone.
template <class T>
void clear(zeb_kiv_offset count, T* x) {
  std::fill_n(x, count, T{0});
}

// The target must not begin inside the source, since std::copy_n runs from the front.
template <class T>
void move(zeb_kiv_offset count, const T* source, T* target) {
  std::copy_n(source, count, target);
}

template <class T>
T real_product(int n, const T* a, const T* b) {
  return dot(n, a, 1, b, 1);
}

// The vectors are swapped because dotc conjugates its first, so the result is the sum of a[i] *
// conj(b[i]). For a = i and b = 1 that is i, where the other order would give -i.
template <class T>
void complex_product(T* result, int n, const T* a, const T* b) {
  *result = dotc(n, b, 1, a, 1);
}

// Each term is conj(x) * x, so taking the real part loses nothing. No root is taken: 3+4i gives
// 25, not 5.
template <class T>
real_t<T> squared_norm(int n, const T* x) {
  return std::real(dotc(n, x, 1, x, 1));
}

/// The line is always the same, so its Fortran format is not interpreted.
template <class R>
void log_iteration(const char*, int count, const R* values, int level, int) {
  // Both values[0] and values[1] are printed below, so a shorter array prints nothing.
  if (level == 0 || count < 2) return;
  std::printf(" cgs-iteration:%#3.0f%12.3E\n", double{values[0]}, double{values[1]});
}

}  // namespace
}  // namespace zeb::core

// Each number matches its function's parameter count, unused ones included.
#define ZEB_EXPORT_REAL_SERVICES(sp, c, T, R)                      \
  ZEB_DEFINE(zeb_kiv_##sp##pvclrr, 2, zeb::core::clear<T>)         \
  ZEB_DEFINE(zeb_kiv_##sp##pvmovxy, 3, zeb::core::move<T>)         \
  ZEB_DEFINE(zeb_kiv_##sp##pdscap1, 3, zeb::core::real_product<T>) \
  ZEB_DEFINE(zeb_kiv_##sp##wr_test_cgs, 5, zeb::core::log_iteration<T>)
ZEB_KIV_FOR_REAL_PREFIXES(ZEB_EXPORT_REAL_SERVICES)

#define ZEB_EXPORT_COMPLEX_SERVICES(sp, c, T, R)                     \
  ZEB_DEFINE(zeb_kiv_##sp##cclrr, 2, zeb::core::clear<T>)            \
  ZEB_DEFINE(zeb_kiv_##sp##cmovxy, 3, zeb::core::move<T>)            \
  ZEB_DEFINE(zeb_kiv_##sp##zscap1, 4, zeb::core::complex_product<T>) \
  ZEB_DEFINE(zeb_kiv_##sp##cnorm2, 2, zeb::core::squared_norm<T>)
ZEB_KIV_FOR_COMPLEX_PREFIXES(ZEB_EXPORT_COMPLEX_SERVICES)
