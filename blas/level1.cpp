/// The vector operations: an early answer for degenerate input, else one call of the serial kernel.
///
/// The arguments stay addresses here, so that an empty call reads none but n.

#include <type_traits>

#include "zeb/serv.h"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"

namespace zeb::blas {
namespace {

// The primary template stays undefined, so a kernel whose signature does not match the
// specialization fails to compile instead of getting a wrong entry.
template <auto kernel>
struct vector_entry;

// Result and the argument list are deduced from the kernel's own type, so an entry needs only the
// kernel's name. The kernel must take the address of n first and be noexcept.
template <class Result, class... Rest, Result (*kernel)(const int*, Rest...) noexcept>
struct vector_entry<kernel> {
  /// Empty vectors stay as they are, and every sum over them is 0.
  static Result unless_empty(const int* n, Rest... rest) {
    // For a kernel that returns nothing, as a copy does, Result() is void(), which is a valid
    // second branch. The other arguments are passed on as addresses and not read here.
    return *n > 0 ? kernel(n, rest...) : Result();
  }
};

/// Before a long double-complex operation the BLAS domain is asked for its threads. It has one, so
/// the operation stays a single kernel call.
template <class T>
void consult_blas_domain(int n, int threshold, bool has_zero_increment) {
  constexpr int blas_domain = 1;
  // The type is tested first, so the other element types never ask the domain. For a swap, n =
  // 2048 asks and n = 2047 does not.
  if (std::is_same_v<T, zeb_complex_double> && n >= threshold && !has_zero_increment) {
    zeb_serv_domain_get_max_threads(blas_domain);
  }
}

template <class T>
void axpy(const int* n, const T* alpha, const T* x, const int* incx, T* y, const int* incy) {
  // The order matters: alpha is read only once n is known to be positive. With alpha 0, y keeps
  // its values and x is not read, so a NaN in x does not reach y.
  if (*n <= 0 || *alpha == T{0}) return;
  core::axpy(n, alpha, x, incx, y, incy);
}

template <class T>
void axpby(const int* n, const T* alpha, const T* x, const int* incx, const T* beta, T* y,
           const int* incy) {
  // Both conditions are needed to leave y alone: with alpha 0 and beta 2, y must still be doubled.
  if (*n <= 0 || (*alpha == T{0} && *beta == T{1})) return;
  core::axpby(n, alpha, x, incx, beta, y, incy);
}

template <class T>
void scal(const int* n, const T* alpha, T* x, const int* incx) {
  // Only an empty vector returns early. An alpha of 0 or 1 goes to the kernel like any other.
  if (*n <= 0) return;
  consult_blas_domain<T>(*n, 4096, *incx == 0);
  core::scal(n, alpha, x, incx);
}

template <class T>
void swap(const int* n, T* x, const int* incx, T* y, const int* incy) {
  if (*n <= 0) return;
  consult_blas_domain<T>(*n, 2048, *incx == 0 || *incy == 0);
  core::swap(n, x, incx, y, incy);
}

template <class T>
void rot(const int* n, T* x, const int* incx, T* y, const int* incy, const real_t<T>* c,
         const T* s) {
  if (*n <= 0) return;
  consult_blas_domain<T>(*n, 2048, *incx == 0 || *incy == 0);
  core::rot(n, x, incx, y, incy, c, s);
}

template <class T>
void rotm(const int* n, T* x, const int* incx, T* y, const int* incy, const T* param) {
  // In the BLAS convention a flag of -2 stands for the identity matrix, so neither vector changes.
  // The other flags are left to the kernel.
  constexpr T identity_flag = -2;
  if (*n <= 0 || param[0] == identity_flag) return;
  core::rotm(n, x, incx, y, incy, param);
}

float sdsdot(const int* n, const float* sb, const float* x, const int* incx, const float* y,
             const int* incy) {
  // The sum is added to sb, so an empty one yields sb and not 0. That is why this entry does not
  // use vector_entry.
  return *n > 0 ? zeb_blas_xsdsdot(n, sb, x, incx, y, incy) : *sb;
}

// These kernels return their result through the first pointer, so vector_entry, which expects n
// first, does not fit them.
template <class T, auto kernel>
void complex_dot(T* result, const int* n, const T* x, const int* incx, const T* y,
                 const int* incy) {
  if (*n <= 0) *result = T{0};
  kernel(result, n, x, incx, y, incy);
}

template <class T, auto kernel>
int position_of_extreme(const int* n, const T* x, const int* incx) {
  // Positions count from 1, which leaves 0 free to mean that there is none. The increment is
  // tested before the length of 1, so n = 1 with incx = 0 still gives 0.
  if (*n <= 0 || *incx <= 0) return 0;
  // A single element is its own extreme, so x is not read, even if it holds a NaN.
  return *n == 1 ? 1 : kernel(n, x, incx);
}

}  // namespace
}  // namespace zeb::blas

// The kernel's name is the public name with an x before it. The count must equal the number of the
// kernel's arguments, n included.
#define ZEB_EXPORT_UNLESS_EMPTY(name, count) \
  ZEB_DEFINE(zeb_blas_##name, count, zeb::blas::vector_entry<zeb_blas_x##name>::unless_empty)

// axpy_direct is bound to the kernel itself and so skips the early answers of axpy for an empty
// vector or a zero alpha.
#define ZEB_EXPORT_LEVEL1(p, T, R)                                                            \
  ZEB_DEFINE(zeb_blas_##p##axpy, 6, zeb::blas::axpy<T>)                                       \
  ZEB_DEFINE(zeb_blas_##p##axpy_direct, 6, zeb_blas_x##p##axpy)                               \
  ZEB_DEFINE(zeb_blas_##p##axpby, 7, zeb::blas::axpby<T>)                                     \
  ZEB_DEFINE(zeb_blas_##p##scal, 4, zeb::blas::scal<T>)                                       \
  ZEB_DEFINE(zeb_blas_##p##swap, 5, zeb::blas::swap<T>)                                       \
  ZEB_DEFINE(zeb_blas_##p##rot, 7, zeb::blas::rot<T>)                                         \
  ZEB_DEFINE(zeb_blas_i##p##amax, 3, zeb::blas::position_of_extreme<T, zeb_blas_xi##p##amax>) \
  ZEB_DEFINE(zeb_blas_i##p##amin, 3, zeb::blas::position_of_extreme<T, zeb_blas_xi##p##amin>) \
  ZEB_EXPORT_UNLESS_EMPTY(p##copy, 5)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_LEVEL1)

#define ZEB_EXPORT_REAL_LEVEL1(p, T, R)                       \
  ZEB_DEFINE(zeb_blas_##p##rotm, 6, zeb::blas::rotm<T>)       \
  ZEB_DEFINE(zeb_blas_##p##dot_direct, 5, zeb_blas_x##p##dot) \
  ZEB_EXPORT_UNLESS_EMPTY(p##dot, 5)                          \
  ZEB_EXPORT_UNLESS_EMPTY(p##asum, 3)                         \
  ZEB_EXPORT_UNLESS_EMPTY(p##nrm2, 3)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_REAL_LEVEL1)

// The second letter, r, is that of the real type.
#define ZEB_EXPORT_COMPLEX_LEVEL1(p, r, T)                                          \
  ZEB_DEFINE(zeb_blas_##p##dotc, 6, zeb::blas::complex_dot<T, zeb_blas_x##p##dotc>) \
  ZEB_DEFINE(zeb_blas_##p##dotu, 6, zeb::blas::complex_dot<T, zeb_blas_x##p##dotu>) \
  ZEB_EXPORT_UNLESS_EMPTY(r##p##asum, 3)                                            \
  ZEB_EXPORT_UNLESS_EMPTY(r##p##nrm2, 3)                                            \
  ZEB_EXPORT_UNLESS_EMPTY(p##r##scal, 4)                                            \
  ZEB_EXPORT_UNLESS_EMPTY(p##r##rot, 7)
ZEB_EXPORT_COMPLEX_LEVEL1(c, s, zeb_complex_float)
ZEB_EXPORT_COMPLEX_LEVEL1(z, d, zeb_complex_double)

ZEB_EXPORT_UNLESS_EMPTY(dsdot, 5)
ZEB_DEFINE(zeb_blas_sdsdot, 6, zeb::blas::sdsdot)
