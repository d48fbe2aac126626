/// The serial BLAS kernels. Each has the arguments of the layer's routine without the x, computes
/// on the calling thread, accepts zero sizes and does not read its output where beta is 0.
#pragma once

#include "zeb/blas.h"
#include "zeb/overloads.hpp"
#include "zeb_core/scalar.hpp"

// Declares the C-linkage kernels of each precision, then gathers families of them into callable
// objects, so that a template over T writes one name and the argument types pick the member. The
// signature macros are shared between routines, such as ZEB_TRMM for trmm and trsm. The
// declarations must come first, because the objects take the kernels as template arguments. Some
// kernels, such as asum, syr and ptrmm, get no object here and are called by their full names.
ZEB_DECLARE_ALL(ZEB_AXPY, zeb_blas_x, axpy)
ZEB_DECLARE_ALL(ZEB_COPY, zeb_blas_x, copy)
ZEB_DECLARE_ALL(ZEB_SWAP, zeb_blas_x, swap)
ZEB_DECLARE_ALL(ZEB_SCAL, zeb_blas_x, scal)
ZEB_DECLARE_ALL(ZEB_ROT, zeb_blas_x, rot)
ZEB_DECLARE_REAL(ZEB_DOT, zeb_blas_x, dot)
ZEB_DECLARE_COMPLEX(ZEB_DOTC, zeb_blas_x, dotc)
ZEB_DECLARE_COMPLEX(ZEB_DOTC, zeb_blas_x, dotu)
ZEB_DECLARE_REAL(ZEB_NRM2, zeb_blas_x, nrm2)
ZEB_DECLARE(ZEB_NRM2(zeb_blas_xscnrm2, zeb_complex_float, float))
ZEB_DECLARE(ZEB_NRM2(zeb_blas_xdznrm2, zeb_complex_double, double))
ZEB_DECLARE_ALL(ZEB_IAMAX, zeb_blas_xi, amax)
ZEB_DECLARE_ALL(ZEB_IAMAX, zeb_blas_xi, amin)
ZEB_DECLARE_ALL(ZEB_AXPBY, zeb_blas_x, axpby)
ZEB_DECLARE_REAL(ZEB_ROTM, zeb_blas_x, rotm)
ZEB_DECLARE_REAL(ZEB_ASUM, zeb_blas_x, asum)
ZEB_DECLARE(ZEB_ASUM(zeb_blas_xscasum, zeb_complex_float, float))
ZEB_DECLARE(ZEB_ASUM(zeb_blas_xdzasum, zeb_complex_double, double))
ZEB_DECLARE(ZEB_SCAL_BY_REAL(zeb_blas_xcsscal, zeb_complex_float, float))
ZEB_DECLARE(ZEB_SCAL_BY_REAL(zeb_blas_xzdscal, zeb_complex_double, double))
ZEB_DECLARE(ZEB_ROT_BY_REAL(zeb_blas_xcsrot, zeb_complex_float, float))
ZEB_DECLARE(ZEB_ROT_BY_REAL(zeb_blas_xzdrot, zeb_complex_double, double))
ZEB_DECLARE(ZEB_DSDOT(zeb_blas_xdsdot))
ZEB_DECLARE(ZEB_SDSDOT(zeb_blas_xsdsdot))

ZEB_DECLARE_ALL(ZEB_GEMV, zeb_blas_x, gemv)
ZEB_DECLARE_ALL(ZEB_TRMV, zeb_blas_x, trmv)
ZEB_DECLARE_ALL(ZEB_TRMV, zeb_blas_x, trsv)
ZEB_DECLARE_REAL(ZEB_GER, zeb_blas_x, ger)
ZEB_DECLARE_COMPLEX(ZEB_GER, zeb_blas_x, geru)
ZEB_DECLARE_COMPLEX(ZEB_GER, zeb_blas_x, gerc)
ZEB_DECLARE_REAL(ZEB_SYMV, zeb_blas_x, symv)
ZEB_DECLARE_REAL(ZEB_SYR, zeb_blas_x, syr)
ZEB_DECLARE_REAL(ZEB_SYR2, zeb_blas_x, syr2)

/// The Hermitian twins of symv and syr2; the layer has no entries for them, hence no x.
ZEB_DECLARE_COMPLEX(ZEB_SYMV, zeb_blas_, hemv)
ZEB_DECLARE_COMPLEX(ZEB_SYR2, zeb_blas_, her2)

ZEB_DECLARE_ALL(ZEB_GEMM, zeb_blas_x, gemm)
ZEB_DECLARE_ALL(ZEB_SYMM, zeb_blas_x, symm)
ZEB_DECLARE_COMPLEX(ZEB_SYMM, zeb_blas_x, hemm)
ZEB_DECLARE_ALL(ZEB_SYRK, zeb_blas_x, syrk)
ZEB_DECLARE_COMPLEX(ZEB_HERK, zeb_blas_x, herk)
ZEB_DECLARE_ALL(ZEB_SYR2K, zeb_blas_x, syr2k)
ZEB_DECLARE_COMPLEX(ZEB_HER2K, zeb_blas_x, her2k)
ZEB_DECLARE_ALL(ZEB_TRMM, zeb_blas_x, trmm)
ZEB_DECLARE_ALL(ZEB_TRMM, zeb_blas_x, trsm)
ZEB_DECLARE_REAL(ZEB_PTRMM, zeb_blas_x, ptrmm)

/// A Hermitian routine on real data is the symmetric one.
namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_blas_x, axpy)> axpy;
inline constexpr overloads<ZEB_ALL(zeb_blas_x, axpby)> axpby;
inline constexpr overloads<ZEB_ALL(zeb_blas_x, copy)> copy;
// Because this name is an object, an unqualified swap that finds it does no argument-dependent
// lookup. Code in zeb::core that means std::swap must qualify it, and copy behaves alike.
inline constexpr overloads<ZEB_ALL(zeb_blas_x, swap)> swap;
// The kernels that scale a complex vector by a real factor, xcsscal and xzdscal, are not members.
inline constexpr overloads<ZEB_ALL(zeb_blas_x, scal)> scal;
inline constexpr overloads<ZEB_ALL(zeb_blas_x, rot)> rot;
inline constexpr overloads<ZEB_REAL(zeb_blas_x, rotm)> rotm;
inline constexpr overloads<ZEB_REAL(zeb_blas_x, dot)> dot;
// The complex members are listed by hand, since their names carry two letters, for the element and
// the real result: scnrm2, dznrm2.
inline constexpr overloads<ZEB_REAL(zeb_blas_x, nrm2), zeb_blas_xscnrm2, zeb_blas_xdznrm2> nrm2;
inline constexpr overloads<ZEB_ALL(zeb_blas_xi, amax)> iamax;

/// The sum of conj(x(i)) y(i).
template <class T>
T dotc(int n, const T* x, int incx, const T* y, int incy) {
  // The choice must be made at compile time: dot has no complex member and the dotc kernels no
  // real one, so the untaken branch would not compile.
  if constexpr (is_complex<T>) {
    T result;
    // The complex kernels hand back their value through the first argument, not as a function
    // result.
    overloads<ZEB_COMPLEX(zeb_blas_x, dotc)>{}(&result, n, x, incx, y, incy);
    return result;
  } else {
    return dot(n, x, incx, y, incy);
  }
}

inline constexpr overloads<ZEB_ALL(zeb_blas_x, gemv)> gemv;
inline constexpr overloads<ZEB_ALL(zeb_blas_x, trmv)> trmv;
inline constexpr overloads<ZEB_ALL(zeb_blas_x, trsv)> trsv;
// On real data geru and gerc are the same kernel; on complex data only gerc conjugates y.
inline constexpr overloads<ZEB_REAL(zeb_blas_x, ger), ZEB_COMPLEX(zeb_blas_x, geru)> geru;
inline constexpr overloads<ZEB_REAL(zeb_blas_x, ger), ZEB_COMPLEX(zeb_blas_x, gerc)> gerc;
inline constexpr overloads<ZEB_REAL(zeb_blas_x, symv), ZEB_COMPLEX(zeb_blas_, hemv)> hemv;
inline constexpr overloads<ZEB_REAL(zeb_blas_x, syr2), ZEB_COMPLEX(zeb_blas_, her2)> her2;

inline constexpr overloads<ZEB_ALL(zeb_blas_x, gemm)> gemm;
inline constexpr overloads<ZEB_ALL(zeb_blas_x, symm)> symm;
// Differs from symm for complex elements: if the stored triangle holds 1+2i, symm reads the
// mirrored element as 1+2i, hemm as 1-2i.
inline constexpr overloads<ZEB_REAL(zeb_blas_x, symm), ZEB_COMPLEX(zeb_blas_x, hemm)> hemm;
inline constexpr overloads<ZEB_ALL(zeb_blas_x, syrk)> syrk;
// The complex herk takes real alpha and beta, unlike syrk, so generic code should pass them as the
// real type of T.
inline constexpr overloads<ZEB_REAL(zeb_blas_x, syrk), ZEB_COMPLEX(zeb_blas_x, herk)> herk;
inline constexpr overloads<ZEB_ALL(zeb_blas_x, syr2k)> syr2k;
inline constexpr overloads<ZEB_REAL(zeb_blas_x, syr2k), ZEB_COMPLEX(zeb_blas_x, her2k)> her2k;
inline constexpr overloads<ZEB_ALL(zeb_blas_x, trmm)> trmm;
// Has the signature of trmm but applies the inverse of op(A); both overwrite B.
inline constexpr overloads<ZEB_ALL(zeb_blas_x, trsm)> trsm;

}  // namespace zeb::core
