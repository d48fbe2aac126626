/// The LAPACK entries that check their arguments and answer empty problems themselves, and leave
/// the work to one call of the core.

#include <algorithm>
#include <cstdint>

#include "zeb_core/argument_checks.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/linear_systems.hpp"
#include "zeb_core/lapack/reductions.hpp"
#include "zeb_core/lapack/tridiagonal_eigen.hpp"

namespace zeb::lapack {
namespace {

// The number in each pair is the argument's position in the list, counted from 1, so ldab is 6
// because ab takes 5. The core is called only with info at 0, and it receives the address of info
// to report through the same variable.
template <class T>
void gbtrf(int m, int n, int kl, int ku, T* ab, int ldab, int* ipiv, int& info) {
  // Partial pivoting fills in up to kl more superdiagonals, so the array needs kl rows beyond the
  // band's kl + ku + 1: with kl = 2 and ku = 1 that makes 6. The sum is formed in 64 bits because
  // large kl and ku would overflow an int and let a short ldab pass.
  const std::int64_t diagonals = 2 * std::int64_t{kl} + ku + 1;
  info = check_arguments(routine_name<T>("GBTRF"),
                         {{1, m < 0}, {2, n < 0}, {3, kl < 0}, {4, ku < 0}, {6, ldab < diagonals}});
  if (info == 0 && m > 0 && n > 0) core::gbtrf(m, n, kl, ku, ab, ldab, ipiv, &info);
}

template <class T>
void dttrsb(char trans, int n, int nrhs, const T* dl, const T* d, const T* du, T* b, int ldb,
            int& info) {
  // The bound on ldb has no floor of 1 here: with n = 0 an ldb of 0 passes, which pptrs would
  // reject.
  info = check_arguments(routine_name<T>("DTTRSB"),
                         {{1, !names_operation(trans)}, {2, n < 0}, {3, nrhs < 0}, {8, ldb < n}});
  if (info == 0 && n > 0 && nrhs > 0) core::dttrsb(trans, n, nrhs, dl, d, du, b, ldb, &info);
}

// Packed storage has no leading dimension, so uplo and n are all that can be checked. With n = 0,
// ap is not touched.
template <class T>
void pptrf(char uplo, int n, T* ap, int& info) {
  info = check_arguments(routine_name<T>("PPTRF"), {{1, !names_triangle(uplo)}, {2, n < 0}});
  if (info == 0 && n > 0) core::pptrf(uplo, n, ap, &info);
}

template <class T>
void pptrs(char uplo, int n, int nrhs, const T* ap, T* b, int ldb, int& info) {
  info = check_arguments(
      routine_name<T>("PPTRS"),
      {{1, !names_triangle(uplo)}, {2, n < 0}, {3, nrhs < 0}, {6, ldb < std::max(1, n)}});
  if (info == 0 && n > 0 && nrhs > 0) core::pptrs(uplo, n, nrhs, ap, b, ldb, &info);
}

// One body serves the real and the complex entry; d and e are real in both.
template <class T>
void hptrd(char uplo, int n, T* ap, real_t<T>* d, real_t<T>* e, T* tau, int& info) {
  constexpr routine_name<T> name("SPTRD", "HPTRD");
  info = check_arguments(name, {{1, !names_triangle(uplo)}, {2, n < 0}});
  if (info != 0 || n == 0) return;

  // The tuning query takes its options as a string, so the single character needs a terminator.
  const char options[] = {uplo, '\0'};
  const int nb = core::ilaenv(core::tuning_query::block_size, name, options, n);
  // Blocking must leave something beyond the first block: with nb = 32, order 32 goes to the
  // unblocked routine and order 33 to the blocked one.
  if (nb > 1 && nb < n) {
    core::hptrd(uplo, n, ap, d, e, tau, &info);
  } else {
    core::hptd2(uplo, n, ap, d, e, tau, &info);
  }
}

template <class T>
void laed0(int icompq, const int* qsiz, int n, T* d, T* e, T* q, int ldq, T* qstore, int ldqs,
           T* work, int* iwork, int& info) {
  // The test of icompq comes first in its condition, so qsiz is read only when icompq is 1. The
  // floor of 0 keeps a negative n from excusing a negative qsiz.
  info = check_arguments(routine_name<T>("LAED0"), {{1, icompq < 0 || icompq > 2},
                                                    {2, icompq == 1 && *qsiz < std::max(0, n)},
                                                    {3, n < 0},
                                                    {7, ldq < std::max(1, n)},
                                                    {9, ldqs < std::max(1, n)}});
  if (info != 0 || n == 0) return;
  core::laed0(icompq, qsiz, n, d, e, q, ldq, qstore, ldqs, work, iwork, &info);
}

template <class T>
void gbbrdm(char vect, const void* reserved, int m, int n, int ncc, int kl, int ku, T* ab, int ldab,
            T* q, int ldq, T* pt, int ldpt, T* c, int ldc, T* work, int lwork, int& info) {
  const bool wantq = vect == 'Q' || vect == 'B', wantpt = vect == 'P' || vect == 'B';
  // A query waives only the check of lwork; the other arguments must still be valid.
  const bool is_query = lwork == -1;
  // The least size accepted is smaller than the one a query reports. For m = 100, n = 80, kl = 2
  // and ku = 3 it is 210, while the query answers 211 for real types and 311 for complex ones.
  const std::int64_t longer = std::max(m, n), least_lwork = 2 * (longer + kl + ku);

  // The positions do not count the reserved argument.
  info = check_arguments(routine_name<T>("GBBRDM"), {{1, !wantq && !wantpt && vect != 'N'},
                                                     {2, m < 0},
                                                     {3, n < 0},
                                                     {4, ncc < 0},
                                                     {5, kl < 0},
                                                     {6, ku < 0},
                                                     {8, ldab < m},
                                                     {10, ldq < 1 || (wantq && ldq < m)},
                                                     {12, ldpt < 1 || (wantpt && ldpt < n)},
                                                     {14, ldc < 1},
                                                     {16, lwork < least_lwork && !is_query}});
  if (info != 0) return;

  // An empty matrix gets its answer too: the caller allocates by it.
  if (is_query) return core::report_lwork(work, least_lwork + (is_complex<T> ? longer : 0) + 1);
  if (m == 0 || n == 0) return;
  // The core is not told lwork, so the check above is the only place where its size is compared
  // with the need.
  core::gbbrdm(vect, reserved, m, n, ncc, kl, ku, ab, ldab, q, ldq, pt, ldpt, c, ldc, work, &info);
}

}  // namespace
}  // namespace zeb::lapack

// The number beside each name equals the function's parameter count, info and gbbrdm's reserved
// argument included, and has to change with the signature.
#define ZEB_EXPORT_CHECKED(p, T, R)                             \
  ZEB_DEFINE(zeb_lapack_##p##gbtrf, 8, zeb::lapack::gbtrf<T>)   \
  ZEB_DEFINE(zeb_lapack_##p##dttrsb, 9, zeb::lapack::dttrsb<T>) \
  ZEB_DEFINE(zeb_lapack_##p##pptrf, 4, zeb::lapack::pptrf<T>)   \
  ZEB_DEFINE(zeb_lapack_##p##pptrs, 7, zeb::lapack::pptrs<T>)   \
  ZEB_DEFINE(zeb_lapack_##p##gbbrdm, 18, zeb::lapack::gbbrdm<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_CHECKED)

#define ZEB_EXPORT_REAL_CHECKED(p, T, R)                      \
  ZEB_DEFINE(zeb_lapack_##p##sptrd, 7, zeb::lapack::hptrd<T>) \
  ZEB_DEFINE(zeb_lapack_##p##laed0, 12, zeb::lapack::laed0<T>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_REAL_CHECKED)

#define ZEB_EXPORT_COMPLEX_CHECKED(p, T, R) \
  ZEB_DEFINE(zeb_lapack_##p##hptrd, 7, zeb::lapack::hptrd<T>)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_COMPLEX_CHECKED)
