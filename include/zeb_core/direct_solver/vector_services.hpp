/// The core's services for whole blocks of vectors, and its log of the CGS iteration.
#pragma once

#include "zeb_core/direct_solver/names.hpp"

/// pvclrr and pvmovxy take reals, cclrr and cmovxy complex numbers.
#define ZEB_KIV_CLEAR(name, T, R) void name(const zeb_kiv_offset* count, T* x)
#define ZEB_KIV_MOVE(name, T, R) void name(const zeb_kiv_offset* count, const T* source, T* target)

/// The sum of a(i) conj(b(i)).
#define ZEB_KIV_REAL_DOT(name, T, R) T name(const int* n, const T* a, const T* b)
#define ZEB_KIV_COMPLEX_DOT(name, T, R) void name(T* result, const int* n, const T* a, const T* b)

/// The square of the Euclidean norm.
#define ZEB_KIV_NORM(name, T, R) R name(const int* n, const T* x)

/// Prints the `count` values of one iteration, its number and its ratio, unless the level is 0.
#define ZEB_KIV_CGS_LOG(name, T, R)                                                  \
  void name(const char* format, const int* count, const T* values, const int* level, \
            int format_length)

#define ZEB_DECLARE_REAL_SERVICES(sp, c, T, R)               \
  ZEB_DECLARE(ZEB_KIV_CLEAR(zeb_kiv_##sp##pvclrr, T, R))     \
  ZEB_DECLARE(ZEB_KIV_MOVE(zeb_kiv_##sp##pvmovxy, T, R))     \
  ZEB_DECLARE(ZEB_KIV_REAL_DOT(zeb_kiv_##sp##pdscap1, T, R)) \
  ZEB_DECLARE(ZEB_KIV_CGS_LOG(zeb_kiv_##sp##wr_test_cgs, T, R))
ZEB_KIV_FOR_REAL_PREFIXES(ZEB_DECLARE_REAL_SERVICES)

#define ZEB_DECLARE_COMPLEX_SERVICES(sp, c, T, R)              \
  ZEB_DECLARE(ZEB_KIV_CLEAR(zeb_kiv_##sp##cclrr, T, R))        \
  ZEB_DECLARE(ZEB_KIV_MOVE(zeb_kiv_##sp##cmovxy, T, R))        \
  ZEB_DECLARE(ZEB_KIV_COMPLEX_DOT(zeb_kiv_##sp##zscap1, T, R)) \
  ZEB_DECLARE(ZEB_KIV_NORM(zeb_kiv_##sp##cnorm2, T, R))
ZEB_KIV_FOR_COMPLEX_PREFIXES(ZEB_DECLARE_COMPLEX_SERVICES)

namespace zeb::direct_solver {

inline constexpr overloads<ZEB_KIV_PRECISIONS(pvclrr), ZEB_KIV_PRECISIONS(cclrr)> clear_values;
inline constexpr overloads<ZEB_KIV_PRECISIONS(pvmovxy), ZEB_KIV_PRECISIONS(cmovxy)> copy_values;
inline constexpr overloads<ZEB_KIV_PRECISIONS(wr_test_cgs)> wr_test_cgs;

template <class T>
void copy_as_reals(offset count, const T* source, T* target) {
  using R = real_t<T>;
  copy_values(count * reals_in<T>, reinterpret_cast<const R*>(source),
              reinterpret_cast<R*>(target));
}

template <class T>
T scalar_product(int n, const T* a, const T* b) {
  if constexpr (is_complex<T>) {
    T result;
    overloads<ZEB_KIV_PRECISIONS(zscap1)>{}(&result, n, a, b);
    return result;
  } else {
    return overloads<ZEB_KIV_PRECISIONS(pdscap1)>{}(n, a, b);
  }
}

template <class T>
real_t<T> squared_norm(int n, const T* x) {
  if constexpr (is_complex<T>) {
    return overloads<ZEB_KIV_PRECISIONS(cnorm2)>{}(n, x);
  } else {
    return scalar_product(n, x, x);
  }
}

}  // namespace zeb::direct_solver
