/// The sum and the products of two CSR matrices. The core computes them; the drivers sort, and
/// complete the row pointers from the lengths that a kernel counted. The bare numbers among the
/// kernels' arguments are their first rows and tuning hints.

#include "zeb/spblas/csr_algebra.h"

#include <algorithm>

#include "zeb_core/define.hpp"
#include "zeb_core/spblas/csr_algebra.hpp"

namespace zeb::spblas {
namespace {

constexpr int whole_result = 0, only_row_pointers = 1;

/// C := A + beta op(B).
template <class T>
void csradd(char trans, int request, const int* sort, int m, int n, ZEB_CSR_A(T), const T* beta,
            ZEB_CSR_B(T), ZEB_CSR_RESULT(T), int* info) {
  if (trans == 'N') {
    core::mcsradd_notr(1, m, request, sort, a, ja, ia, beta, b, jb, ib, c, jc, ic, nzmax, info);
  } else {
    core::mcsradd_tr(int{trans == 'C'}, m, n, request, sort, a, ja, ia, beta, b, jb, ib, c, jc, ic,
                     nzmax, 4, info);
  }
  if (request == only_row_pointers) core::complete_row_pointers(m, ic);
}

/// The matrices whose rows the option `sort` wants in order.
struct sorting {
  explicit sorting(int sort)
      : a(sort == 1 || sort == 3 || sort == 4 || sort == 6),
        b(sort == 2 || sort == 3 || sort == 5 || sort == 6),
        c(sort < 4 || sort > 7) {}

  bool a, b, c;
};

/// C := op(A) B for a transposing `trans`; the kernels leave nothing to be done.
template <class T>
void multiply_transposed(char trans, int request, int sort, int m, int n, int k, ZEB_CSR_A(T),
                         ZEB_CSR_B(T), ZEB_CSR_RESULT(T), int* info) {
  constexpr int many_rows = 28000;
  const int conjugated = trans == 'C';
  if (n < many_rows) {
    core::multcsr_tr(conjugated, m, n, k, request, 4, a, ja, ia, b, jb, ib, c, jc, ic, nzmax, info);
  } else {
    core::multcsr_trom(conjugated, m, n, k, request, sort, 4000, a, ja, ia, b, jb, ib, c, jc, ic,
                       nzmax, 1, info);
  }
}

/// C := A B.
template <class T>
void multiply(int request, int sort, int m, int k, ZEB_CSR_A(T), ZEB_CSR_B(T), ZEB_CSR_RESULT(T),
              int* info) {
  const auto call_kernel = [&] {
    core::mcsr_notr(1, m, k, &request, sort, a, ja, ia, b, jb, ib, c, jc, ic, nzmax, 0, 1, info);
  };
  const int first_request = request;
  call_kernel();
  if (first_request == only_row_pointers && request == whole_result) {
    core::complete_row_pointers(m, ic);
    call_kernel();
  }
  if (request == only_row_pointers) {
    core::complete_row_pointers(m, ic);
  } else if (sorting(sort).c && *info == 0) {
    // Rows that did not fit may lie beyond the caller's arrays.
    core::sortrow(1, m, ic, jc, c);
  }
}

/// C := op(A) B.
template <class T>
void csrmultcsr(char trans, int request, int sort, int m, int n, int k, T* a, int* ja,
                const int* ia, T* b, int* jb, const int* ib, ZEB_CSR_RESULT(T), int* info) {
  const int rows_of_b = trans == 'N' ? n : m;
  const int rows_of_c = trans == 'N' ? m : n;
  if (request <= only_row_pointers) std::fill_n(ic, rows_of_c + std::ptrdiff_t{1}, 0);
  if (sorting(sort).a) core::sortrow(1, m, ia, ja, a);
  if (sorting(sort).b) core::sortrow(1, rows_of_b, ib, jb, b);

  if (trans == 'N') {
    multiply<T>(request, sort, m, k, a, ja, ia, b, jb, ib, c, jc, ic, nzmax, info);
  } else {
    multiply_transposed<T>(trans, request, sort, m, n, k, a, ja, ia, b, jb, ib, c, jc, ic, nzmax,
                           info);
  }
}

/// C := op(A) B, with C dense.
template <class T>
void csrmultd(char trans, int m, int n, int k, ZEB_CSR_A(T), ZEB_CSR_B(T), T* c, int ldc) {
  if (trans == 'N') {
    core::csrmultd_ker(0, 1, m, k, a, ja, ia, b, jb, ib, c, ldc);
  } else {
    core::csrmultd_ker_t(int{trans == 'C'}, m, n, k, a, ja, ia, b, jb, ib, c, ldc);
  }
}

}  // namespace
}  // namespace zeb::spblas

#define ZEB_EXPORT_ALGEBRA(p, T, R)                                          \
  ZEB_DEFINE(zeb_spblas_zeb_##p##csradd, 17, zeb::spblas::csradd<T>)         \
  ZEB_DEFINE(zeb_spblas_zeb_##p##csrmultcsr, 17, zeb::spblas::csrmultcsr<T>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##csrmultd, 12, zeb::spblas::csrmultd<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_ALGEBRA)
