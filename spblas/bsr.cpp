/// The BSR drivers. Their kernels come in two families, one for each index base, and take the
/// options as integers.

#include "zeb/spblas/bsr.h"

#include <algorithm>
#include <climits>
#include <cstdint>

#include "spblas/operands.hpp"
#include "spblas/options.hpp"
#include "spblas/thunks.hpp"
#include "zeb_core/define.hpp"

namespace zeb::spblas {
namespace {

/// Calls the kernel of the matrix's own index base.
template <class OneBased, class ZeroBased, class... Arguments>
void call(spblas_descriptor a, OneBased one_based, ZeroBased zero_based, Arguments... arguments) {
  const int other_base = 0;
  a.zero_based ? zero_based(arguments..., other_base) : one_based(arguments..., other_base);
}

/// A product takes an unknown type as symmetric, whatever the next two letters say.
spblas_descriptor decode_for_product(const char* matdescra) {
  const spblas_descriptor a = decode(matdescra, bsr_product_traits);
  return a.has_known_type() ? a : described_by('S', 'L', 'N', a.zero_based);
}

constexpr bool is_symmetric_or_hermitian(spblas_descriptor a) {
  return a.type == 'S' || a.type == 'H';
}

/// Whether the kernel leaves a unit diagonal to the driver. That of a tall triangle would run on
/// beyond the last column.
constexpr bool driver_adds_identity(spblas_descriptor a, int m, int k) {
  return a.unit && (is_symmetric_or_hermitian(a) || (a.type == 'T' && m > k));
}

/// C += alpha op(A) B by the kernel of the type; `operands` are those that follow alpha.
template <class T, class... Operands>
void call_product_kernel(char transa, spblas_descriptor a, int m, int k, int count, int lb, T alpha,
                         Operands... operands) {
  // The general kernel's mode is 1 for A, 0 for its transpose and 2 for its conjugate transpose.
  const int notrans = transa == 'N', transposed = transa == 'T', conjugated = transa == 'C' ? 2 : 0;
  const int lower = a.lower, nonunit = !a.unit;
  // The kernels are not told k, and a diagonal or a mirror image beyond it would pass x or y.
  const int block_rows = a.type == 'G' || a.type == 'T' ? m : std::min(m, k);
  const auto multiply = [&](auto one_based, auto zero_based, auto... options) {
    call(a, one_based, zero_based, options..., block_rows, count, lb, alpha, operands...);
  };
  switch (a.type) {
    case 'G':
      return multiply(core::bsrmmgen, core::cspblas_bsrmmgen, notrans + conjugated);
    case 'T':
      return multiply(core::bsrmmtr, core::cspblas_bsrmmtr, notrans, lower,
                      driver_adds_identity(a, m, k) ? core::without_diagonal : nonunit);
    case 'S':
      return multiply(core::bsrmmsym, core::cspblas_bsrmmsym, conjugated, lower, nonunit);
    case 'H':
      return multiply(core::bsrmmher, core::cspblas_bsrmmher, transposed, lower, nonunit);
    case 'D':
      return multiply(core::bsrmmdiag, core::cspblas_bsrmmdiag, nonunit);
    default:
      if (transa != 'N') core::neones(&alpha);
      return multiply(core::bsrmmskew, core::cspblas_bsrmmskew, lower);
  }
}

/// y := alpha A x + beta y for a general matrix.
template <class T>
void general_mv(spblas_descriptor a, int m, int lb, T alpha, ZEB_CSR_ARRAYS(T), const T* x, T beta,
                T* y) {
  bsr_kernels<T>().gemv[letters_for<T>('n', a)](&m, &lb, &alpha, val, indx, pntrb, pntre, x, &beta,
                                                y);
}

/// y := alpha op(A) x + beta y.
template <class T>
void mv(char transa, int m, int k, int lb, T alpha, const char* matdescra, ZEB_CSR_ARRAYS(T),
        const T* x, T beta, T* y) {
  if (m == 0 || k == 0) return;
  const spblas_descriptor a = decode_for_product(matdescra);
  if (a.type == 'G' && transa == 'N') {
    return general_mv(a, m, lb, alpha, val, indx, pntrb, pntre, x, beta, y);
  }
  apply_beta(vector_of((transa == 'N' ? m : k) * lb), beta, y, 1);
  call_product_kernel(transa, a, m, k, 1, lb, alpha, val, indx, pntrb, pntre, x, 1, y, 1);
  if (driver_adds_identity(a, m, k)) layer::axpy(std::min(m, k) * lb, alpha, x, 1, y, 1);
}

/// C := alpha op(A) B + beta C.
template <class T>
void mm(char transa, int m, int n, int k, int lb, T alpha, const char* matdescra, ZEB_CSR_ARRAYS(T),
        const T* b, int ldb, T beta, T* c, int ldc) {
  if (m == 0 || n == 0 || k == 0 || lb == 0) return;
  const spblas_descriptor a = decode_for_product(matdescra);
  apply_beta(lines_of((transa == 'N' ? m : k) * lb, n, a.zero_based), beta, c, ldc);

  if (a.zero_based || a.type == 'G') {
    call_product_kernel(transa, a, m, k, n, lb, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc);
  } else {
    // These kernels treat one column, whatever count and leading dimensions they are given.
    const int count = is_symmetric_or_hermitian(a) ? 1 : n;
    for (int j = 0; j < n; ++j) {
      call_product_kernel(transa, a, m, k, count, lb, alpha, val, indx, pntrb, pntre,
                          at(b, ldb, 0, j), a.type == 'D' ? ldb : 1, at(c, ldc, 0, j),
                          a.type == 'D' ? ldc : 1);
    }
  }
  if (driver_adds_identity(a, m, k)) {
    add_multiple(lines_of(std::min(m, k) * lb, n, a.zero_based), alpha, b, ldb, c, ldc);
  }
}

/// C := inv(op(A)) C, where every type but D is triangular. A vector has a leading dimension of 1.
template <class T>
void solve(char transa, spblas_descriptor a, int m, int n, int lb, ZEB_CSR_ARRAYS(T), T* c,
           int ldc) {
  const auto eliminate = [&](auto one_based, auto zero_based, int lower) {
    call(a, one_based, zero_based, lower, int{!a.unit}, m, n, lb, val, indx, pntrb, pntre, c, ldc);
  };
  if (a.type != 'D') {
    return transa == 'N' ? eliminate(core::bsr_gauss, core::bsr_cspblas_gauss, a.lower)
                         : eliminate(core::bsc_gauss, core::bsc_cspblas_gauss, !a.lower);
  }
  if (a.unit) return;
  // The one-based kernel treats one column.
  for (int j = 0; j < (a.zero_based ? 1 : n); ++j) {
    call(a, core::bsr_invdiag, core::bsr_cspblas_invdiag, m, n, lb, val, indx, pntrb, pntre,
         at(c, ldc, 0, j), ldc);
  }
}

/// y := alpha inv(op(A)) x.
template <class T>
void sv(char transa, int m, int lb, T alpha, const char* matdescra, ZEB_CSR_ARRAYS(T), const T* x,
        T* y) {
  if (m == 0 || lb == 0) return;
  if (alpha == T{0}) return clear(vector_of(m * lb), y, 1);
  copy_and_scale(vector_of(m * lb), alpha != T{1}, alpha, x, 1, y, 1);
  solve(transa, decode(matdescra), m, 1, lb, val, indx, pntrb, pntre, y, 1);
}

/// C := alpha B, both row-major: in one piece if they have no gaps and an int can count them.
template <class T>
void copy_row_major(int rows, int n, T alpha, const T* b, int ldb, T* c, int ldc) {
  const bool scales = alpha != T{1};
  if (n > 0 && n == ldb && n == ldc && std::int64_t{rows} * n <= INT_MAX) {
    return copy_and_scale(vector_of(rows * n), scales, alpha, b, 1, c, 1);
  }
  for (int j = 0; j < n; ++j) {
    layer::copy(rows, b + j, ldb, c + j, ldc);
    if (scales) layer::scal(rows, alpha, c + j, ldc);
  }
}

/// C := alpha inv(op(A)) B.
template <class T>
void sm(char transa, int m, int n, int lb, T alpha, const char* matdescra, ZEB_CSR_ARRAYS(T),
        const T* b, int ldb, T* c, int ldc) {
  if (m == 0 || n == 0) return;
  const spblas_descriptor a = decode(matdescra);
  if (a.zero_based) {
    copy_row_major(m * lb, n, alpha, b, ldb, c, ldc);
  } else {
    copy_and_scale(lines_of(m * lb, n), alpha != T{1}, alpha, b, ldb, c, ldc);
  }
  solve(transa, a, m, n, lb, val, indx, pntrb, pntre, c, ldc);
}

/// y := op(A) x, where every letter but N is a plain transposition.
template <class T, bool zero_based>
void gemv(char transa, int m, int lb, const T* a, const int* ia, const int* ja, const T* x, T* y) {
  if (m == 0 || lb == 0) return;
  const spblas_descriptor general = described_by('G', 'L', 'N', zero_based);
  T one;
  core::ones(&one);
  if (transa == 'N') return general_mv(general, m, lb, one, a, ja, ia, ia + 1, x, T{0}, y);
  const int ld = zero_based ? 1 : m * lb;
  core::zeros(y, m * lb);
  call_product_kernel('T', general, m, m, 1, lb, one, a, ja, ia, ia + 1, x, ld, y, ld);
}

/// y := A x.
template <class T, bool zero_based>
void symv(char uplo, int m, int lb, const T* a, const int* ia, const int* ja, const T* x, T* y) {
  if (m == 0) return;
  const spblas_descriptor symmetric = described_by('S', uplo, 'N', zero_based, bsr_product_traits);
  T one;
  core::ones(&one);
  core::zeros(y, m * lb);
  bsr_kernels<T>().mv[letters_for<T>('n', symmetric)](&m, &lb, &one, a, ja, ia, ia + 1, x, y);
}

/// y := inv(op(A)) x.
template <class T, bool zero_based>
void trsv(char uplo, char transa, char diag, int m, int lb, const T* a, const int* ia,
          const int* ja, const T* x, T* y) {
  if (m == 0 || lb == 0) return;
  layer::copy(m * lb, x, 1, y, 1);
  solve(transa, described_by('T', uplo, diag, zero_based), m, 1, lb, a, ja, ia, ia + 1, y, 1);
}

}  // namespace
}  // namespace zeb::spblas

#define ZEB_EXPORT_SHORT_FORMS(prefix, T, zero_based)              \
  ZEB_DEFINE(prefix##bsrgemv, 8, zeb::spblas::gemv<T, zero_based>) \
  ZEB_DEFINE(prefix##bsrsymv, 8, zeb::spblas::symv<T, zero_based>) \
  ZEB_DEFINE(prefix##bsrtrsv, 10, zeb::spblas::trsv<T, zero_based>)
#define ZEB_EXPORT_BSR(p, T, R)                                 \
  ZEB_DEFINE(zeb_spblas_zeb_##p##bsrmv, 13, zeb::spblas::mv<T>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##bsrmm, 16, zeb::spblas::mm<T>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##bsrsv, 11, zeb::spblas::sv<T>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##bsrsm, 14, zeb::spblas::sm<T>) \
  ZEB_EXPORT_SHORT_FORMS(zeb_spblas_zeb_##p, T, false)          \
  ZEB_EXPORT_SHORT_FORMS(zeb_spblas_zeb_cspblas_##p, T, true)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_BSR)
