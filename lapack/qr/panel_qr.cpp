/// The QR factorization of a panel, column by column: in parallel over shares of its rows with the
/// triangle T, or on the calling thread without it.
///
/// One pass multiplies a column below its diagonal with the other columns. That yields its norm,
/// the coefficients of the update, and the column of T; a second pass applies the reflector.

#include <algorithm>

#include "common/region.hpp"
#include "zeb/blas.hpp"
#include "zeb/lapack.hpp"
#include "zeb/serv.h"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/qr.hpp"
#include "zeb_core/split.hpp"

namespace zeb::lapack {
namespace {

template <class T>
struct panel {
  int m, n;
  T* a;
  int lda;
  T* tau;
  real_t<T> thresh;

  T* element(int row, int column) const { return at(a, lda, row, column); }

  /// products := A(rows, columns)' A(rows, j).
  void multiply(share rows, share columns, int j, T* products) const {
    core::gemv('C', rows.count, columns.count, T{1}, element(rows.first, columns.first), lda,
               element(rows.first, j), 1, T{0}, products, 1);
  }

  /// Makes reflector j from the products of column j, below its diagonal, with the columns from
  /// `first` <= j on. They become -tau times the products with its vector, but for that of column j
  /// itself, which becomes what the update expects. Returns R(j, j) and leaves 1 in its place.
  T make_reflector(int j, int first, T* products, int& status) const {
    T* const diagonal = element(j, j);
    T* const own = products + (j - first);
    core::checkvec(n - j, own, thresh, &status);
    core::larfgn(m - j, diagonal, diagonal + 1, 1, own, tau + j, &status);
    const T beta = *diagonal, tjj = *own;
    *diagonal = T{1};
    if (status > 0) {
      // The products over- or underflowed; those with the finished vector do not.
      multiply({j, m - j}, {first, n - first}, j, products);
      layer::scal(n - first, -tau[j], products, 1);
    } else {
      core::dfirstval(n - first, products, element(j, first), lda, tjj, tau[j]);
    }
    *own = tjj;
    return beta;
  }

  /// Applies reflector j to these rows of the later columns, and finishes its vector in them.
  void reflect(share rows, int j, const T* coefficients, int status) const {
    const int holds_diagonal = rows.first == j;
    core::larfser(status, j + 1, element(rows.first, j), n, lda, coefficients, holds_diagonal,
                  rows.count);
  }
};

/// What every task reads; lives on the driver's stack.
template <class T>
struct geqrf_pf_context : panel<T> {
  T* t;
  int ldt;
  T* work;
  int& status;
  T beta{};  ///< R(j, j) of the current column j, while A(j, j) holds 1.

  T* t_column(int j) const { return at(t, ldt, 0, j); }

  /// Share 0 sums in T itself.
  T* products_of(int index, int j) const {
    return index == 0 ? t_column(j) : at(work, this->n, 0, index - 1);
  }

  /// The rows of a share from row `top` down. Share 0 holds the whole diagonal.
  share rows_of(int index, int nthr, int top) const {
    const share rows = core::divbythreads(index, nthr, this->m);
    return index == 0 ? share{top, rows.count - top} : rows;
  }

  /// Puts R(j, j) back and completes column j of T.
  void finish_column(int j) const {
    t_column(j)[j] = this->tau[j];
    *this->element(j, j) = beta;
    if (j > 0) core::trmv('U', 'N', 'N', j, t, ldt, t_column(j), 1);
  }
};

enum class phase { products, update };

template <class T>
struct geqrf_pf_body {
  const geqrf_pf_context<T>& context;
  int column;
  phase pass;

  void operator()(int index, int nthr) const {
    if (pass == phase::products) {
      if (index == 0 && column > 0) context.finish_column(column - 1);
      context.multiply(context.rows_of(index, nthr, column + 1), {0, context.n}, column,
                       context.products_of(index, column));
    } else {
      context.reflect(context.rows_of(index, nthr, column), column,
                      context.t_column(column) + column, context.status);
    }
  }
};

template <class T>
void factor_by_shares(int nthr, geqrf_pf_context<T> context) {
  const int n = context.n;
  const region_affinity affinity;
  // Share 0 may have no row below the last diagonal element, and then writes no products.
  layer::laset('A', n, 1, T{0}, T{0}, context.t_column(n - 1), n);
  for (int j = 0; j < n; ++j) {
    run_region(nthr, geqrf_pf_body<T>{context, j, phase::products}, affinity);
    for (int index = 1; index < nthr; ++index) {
      core::axpy(n, T{1}, context.products_of(index, j), 1, context.t_column(j), 1);
    }
    context.status = 0;
    context.beta = context.make_reflector(j, 0, context.t_column(j), context.status);
    run_region(nthr, geqrf_pf_body<T>{context, j, phase::update}, affinity);
  }
  context.finish_column(n - 1);
}

/// So many shares that each has at least n rows, or 1.
int shares_for(int nthr, int m, int n) {
  if (nthr < 2 || m / nthr > n) return nthr;
  const int fitting = (m - 1) / n;
  return fitting > 1 && fitting < nthr ? fitting : 1;
}

template <class T>
void geqrf_pf(int m, int n, T* a, int lda, T* tau, T* t, int ldt, T* work, real_t<T> thresh,
              int& info) {
  const auto factor_serially = [&] { core::geqrf_pf(m, n, a, lda, tau, t, ldt, thresh); };
  if (n < m && m <= 5000 && n <= 200) return factor_serially();
  const int threads = zeb_serv_get_max_threads();
  if (m == 0 || n == 0) return;

  info = 0;
  const int nthr = shares_for(std::max(threads, 1), m, n);
  if (nthr == 1) return factor_serially();
  factor_by_shares<T>(nthr, {{m, n, a, lda, tau, thresh}, t, ldt, work, info});
  info = 0;
}

/// The last column of a panel that is not tall has only its diagonal element. A complex one still
/// needs a reflector to become real, and the rest of its row turns with it.
template <class T>
void reflect_last_row(const panel<T>& p) {
  const int j = p.m - 1;
  T* const diagonal = p.element(j, j);
  core::larfg(1, diagonal, diagonal + 1, 1, p.tau + j);
  if (p.n > p.m) layer::scal(p.n - p.m, conjugate(T{1} - p.tau[j]), p.element(j, p.m), p.lda);
}

template <class T>
void geqrf_pfnr(int m, int n, T* a, int lda, T* tau, T* work) {
  const panel<T> p{m, n, a, lda, tau, core::underflow_threshold<T>()};
  for (int j = 0; j < std::min(m, n); ++j) {
    tau[j] = T{0};
    if (j < m - 1) {
      int status;
      p.multiply({j + 1, m - j - 1}, {j, n - j}, j, work);
      const T beta = p.make_reflector(j, j, work, status);
      p.reflect({j, m - j}, j, work, status);
      *p.element(j, j) = beta;
    } else if (is_complex<T>) {
      reflect_last_row(p);
    }
  }
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_PANEL_QR(p, T, R)                                 \
  ZEB_DEFINE(zeb_lapack_##p##geqrf_pf, 10, zeb::lapack::geqrf_pf<T>) \
  ZEB_DEFINE(zeb_lapack_##p##geqrf_pfnr, 6, zeb::lapack::geqrf_pfnr<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_PANEL_QR)
