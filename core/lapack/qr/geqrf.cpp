/// The serial QR factorization: by panels, a panel by halves, and its narrowest parts column by
/// column. The LQ and QL factorizations are LAPACK's.

#include <algorithm>
#include <array>
#include <cstdint>

#include "core/openblas.hpp"
#include "zeb/serv.hpp"
#include "zeb_core/argument_checks.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/qr.hpp"
#include "zeb_core/lapack/t_extension.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

// Factors a matrix into Q and R and keeps, for each panel, the triangle T that lets its reflectors
// be applied as one block. factor_qr checks the arguments and settles the workspace, then
// factor_by_panels walks down the diagonal, factoring a panel through laqrf and updating the
// columns to its right with larfb. A panel is halved by recursion down to leaves, and T grows
// along with the reflectors. The LQ and QL panels call the library's unblocked routine first and
// build T from its result.
ZEB_OPENBLAS_ALL(ZEB_GEQR2, geqr2)
ZEB_OPENBLAS_ALL(ZEB_GEQR2, gelq2)
ZEB_OPENBLAS_ALL(ZEB_GEQR2, geql2)
ZEB_OPENBLAS_ALL(ZEB_GEQRF, gelqf)

namespace zeb::core {
namespace {

/// Measured: leaves of 8 columns, which leave the second cache sooner, cost tall matrices a tenth.
constexpr int leaf_width = 4;
// Bounds nb, and with it the workspace reported as best: a 1000 x 100 matrix asks for 100 * 32 =
// 3200 elements.
constexpr int panel_width = 32;

/// Factors n <= min(m, leaf_width) columns, each from one pass of products that also yields its
/// column of T.
template <class T>
void factor_leaf(int m, int n, T* a, int lda, T* tau, T* t, int ldt, real_t<T> thresh) {
  // One product over all n columns below row j serves three ends: entries before j pair the new
  // vector with the earlier reflectors and feed column j of T, entry j is the squared length below
  // the diagonal, and entries after j go into the update of the columns still to come.
  for (int j = 0; j < n; ++j) {
    T* const diagonal = at(a, lda, j, j);
    std::array<T, leaf_width> products{};
    const auto multiply = [&] {
      gemv('C', m - j - 1, n, T{1}, a + j + 1, lda, diagonal + 1, 1, T{0}, products.data(), 1);
    };
    int status;
    multiply();
    checkvec(n - j, &products[j], thresh, &status);
    larfgn(m - j, diagonal, diagonal + 1, 1, &products[j], tau + j, &status);
    const T s = products[j];
    // The products were made from the column as it stood before larfgn, so a positive status has
    // them taken anew from its present contents.
    if (status > 0) multiply();
    dfirstval(n, products.data(), a + j, lda, s, tau[j]);
    // dfirstval is handed all n products, entry j among them, so the value that larfgn left there
    // is put back for larfser.
    products[j] = s;
    larfser(status, j + 1, diagonal, n, lda, &products[j], 1, m - j);

    // Multiplies the finished upper triangle of T by the first j products. For j = 2, T(0,2) =
    // T(0,0) * products[0] + T(0,1) * products[1].
    for (int i = 0; i < j; ++i) {
      T sum{};
      for (int l = i; l < j; ++l) sum += *at(t, ldt, i, l) * products[l];
      *at(t, ldt, i, j) = sum;
    }
    *at(t, ldt, j, j) = tau[j];
  }
}

/// Factors n <= m columns.
template <class T>
void factor_by_halves(int m, int n, T* a, int lda, T* tau, T* t, int ldt, real_t<T> thresh) {
  if (n <= leaf_width) return factor_leaf(m, n, a, lda, tau, t, ldt, thresh);
  // Rounding the left half up to whole leaves puts a narrow leaf only at the right end: 10 columns
  // split into 8 and 2. The right half is never empty, since n > 4 here.
  const int n1 = round_up(n / 2, leaf_width), n2 = n - n1;
  factor_by_halves(m, n1, a, lda, tau, t, ldt, thresh);
  // The n2 x n1 corner of T below its diagonal blocks is the workspace of this update. The caller
  // must therefore provide the whole n x n square and expect leftovers below the diagonal.
  larfb('L', 'C', 'F', 'C', m, n2, n1, a, lda, t, ldt, at(a, lda, 0, n1), lda, at(t, ldt, n1, 0),
        ldt);
  factor_by_halves(m - n1, n2, at(a, lda, n1, n1), lda, tau + n1, at(t, ldt, n1, n1), ldt, thresh);
  // Joins the two diagonal blocks into one T. It comes last because it needs the vectors of both
  // halves.
  extend_t(trmm, gemm, m, {n1, n2}, a, lda, t, ldt);
}

template <class T>
void factor_panel(int m, int n, T* a, int lda, T* tau, T* t, int ldt, real_t<T> thresh) {
  const int k = std::min(m, n);
  if (k <= 0) return;
  const thread_override serial(1);
  factor_by_halves(m, k, a, lda, tau, t, ldt, thresh);

  // The rest of a wide panel, as many columns at a time as a small workspace serves.
  constexpr int stretch = 128;
  // unm2r needs one element of workspace per column, so 300 remaining columns go as 128, 128 and
  // 44. With m >= n nothing remains.
  for_each_block(n - k, stretch, [&](share columns) {
    std::array<T, stretch> work;
    int info;
    unm2r('L', adjoint<T>, m, columns.count, k, a, lda, tau, at(a, lda, 0, k + columns.first), lda,
          work.data(), &info);
  });
}

// Ignores work and lwork, which is why factor_by_panels may pass nullptr and 0. The threshold is
// computed once per type, at the first call.
template <class T>
void factor_with_usual_threshold(int m, int n, T* a, int lda, T* tau, T* t, int ldt, T* /*work*/,
                                 const int* /*lwork*/) {
  static const real_t<T> thresh = underflow_threshold<T>();
  factor_panel(m, n, a, lda, tau, t, ldt, thresh);
}

/// `work` is n x nb: the triangle of a panel above the workspace of its update.
template <class T>
void factor_by_panels(int m, int n, T* a, int lda, T* tau, int nb, T* work) {
  const thread_override serial(1);
  for_each_block(std::min(m, n), nb, [&](share columns) {
    const auto [j, width] = columns;
    T* const panel = at(a, lda, j, j);
    laqrf(m - j, width, panel, lda, tau + j, work, n, nullptr, 0);
    // T fills the top rows of `work`, and the update uses those below. With n = 100 and nb = 32,
    // the second panel keeps T in rows 0 to 31 and needs rows 32 to 67 for its 36 remaining
    // columns.
    larfb('L', 'C', 'F', 'C', m - j, n - j - width, width, panel, lda, work, n,
          at(panel, lda, 0, width), lda, work + width, n);
  });
}

template <class T>
void factor_qr(int m, int n, T* a, int lda, T* tau, T* work, int lwork, int& info) {
  const int least_lwork = m == 0 ? 1 : std::max(1, n);
  info = check_arguments(
      routine_name<T>("GEQRF"),
      {{1, m < 0}, {2, n < 0}, {4, lda < std::max(1, m)}, {7, lwork != -1 && lwork < least_lwork}});
  if (info != 0) return;
  const int nb = std::min({m, n, panel_width});
  // Reached when m or n is 0, for a query as well.
  if (nb == 0) return report_lwork(work, 1);

  // In 64 bits, because with nb = 32 an n of 67,108,864 already gives 2^31.
  const std::int64_t lwkopt = std::int64_t{n} * nb;
  if (lwork >= lwkopt) {
    factor_by_panels(m, n, a, lda, tau, nb, work);
  } else if (lwork != -1) {
    // A caller's workspace that is valid but short is replaced by an own one. If that cannot be
    // had, panels of one column make do with the n elements that the check above guarantees.
    const scratch<T> own(lwkopt);
    factor_by_panels(m, n, a, lda, tau, own ? nb : 1, own ? own.data() : work);
  }
  report_lwork(work, lwkopt);
}

template <class T>
void factor_lq_panel(int m, int n, T* a, int lda, T* tau, T* t, int ldt, T* work, int lwork,
                     int& info) {
  info = check_arguments(routine_name<T>("GELQF_PF"), {{9, lwork < m}});
  if (info == 0) openblas::gelq2(m, n, a, lda, tau, work, &info);
  if (info == 0) larft('F', 'R', n, std::min(m, n), a, lda, tau, t, ldt);
}

template <class T>
void factor_ql_panel(int m, int n, T* a, int lda, T* tau, T* t, int ldt, T* work, int lwork,
                     int& info) {
  const int k = std::min(m, n);
  info = check_arguments(routine_name<T>("GEQLF_PF"), {{9, lwork < n}});
  if (info == 0) openblas::geql2(m, n, a, lda, tau, work, &info);
  // QL leaves its reflectors in the last k columns, numbered backward. For m = 5 and n = 8 they
  // begin at column 3.
  if (info == 0) larft('B', 'C', m, k, at(a, lda, 0, n - k), lda, tau, t, ldt);
}

}  // namespace
}  // namespace zeb::core

// laqrf and geqrf_pf run the same panel code; the first supplies the threshold itself, the second
// takes it from its caller.
#define ZEB_EXPORT_FACTORIZATIONS(p, T, R)                                        \
  ZEB_DEFINE(zeb_lapack_x##p##geqrf, 8, zeb::core::factor_qr<T>)                  \
  ZEB_DEFINE(zeb_lapack_##p##geqr2, 7, zeb::openblas::p##geqr2)                   \
  ZEB_DEFINE(zeb_lapack_##p##laqrf, 9, zeb::core::factor_with_usual_threshold<T>) \
  ZEB_DEFINE(zeb_lapack_x##p##geqrf_pf, 8, zeb::core::factor_panel<T>)            \
  ZEB_DEFINE(zeb_lapack_x##p##gelqf, 8, zeb::openblas::p##gelqf)                  \
  ZEB_DEFINE(zeb_lapack_x##p##gelqf_pf, 10, zeb::core::factor_lq_panel<T>)        \
  ZEB_DEFINE(zeb_lapack_x##p##geqlf_pf, 10, zeb::core::factor_ql_panel<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_FACTORIZATIONS)
