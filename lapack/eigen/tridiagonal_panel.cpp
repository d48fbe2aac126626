/// A panel of the reduction of a dense symmetric or Hermitian matrix to tridiagonal form.
///
/// The columns follow one another as in LAPACK. Most of the work in each is one product of the
/// unreduced block with the reflector's vector v; that product is formed in parts, in parallel.

#include <algorithm>

#include "common/region.hpp"
#include "zeb/blas.hpp"
#include "zeb/serv.h"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::lapack {
namespace {

template <class T>
struct latrd_panel {
  char uplo;
  int n, nb;
  T* a;
  int lda;
  real_t<T>* e;
  T* tau;
  T* w;
  int ldw;
  int nthr;
  T* scratch;  ///< n x nthr: a temporary vector, then the products of the parts from 1 on.
  region_affinity_partitioner* partitioner;

  bool upper() const { return uplo == 'U'; }
  T* in_a(int row, int column) const { return at(a, lda, row, column); }

  /// W is addressed by the columns of A that its own belong to.
  int column_of_w(int column) const { return upper() ? column - (n - nb) : column; }
  T* in_w(int row, int column) const { return at(w, ldw, row, column_of_w(column)); }

  /// The columns of the panel that come before column i, and the rows that its reflector spans.
  share reduced_before(int i) const { return upper() ? share{i + 1, n - 1 - i} : share{0, i}; }
  share unreduced_after(int i) const { return upper() ? share{0, i} : share{i + 1, n - 1 - i}; }
};

/// y := y - B conj(row), with the row copied so that A and W stay as they are.
template <class T>
void subtract_product_with_row(int rows, int columns, const T* b, int ldb, const T* row,
                               std::ptrdiff_t row_increment, T* copy, T* y) {
  for (int j = 0; j < columns; ++j) copy[j] = conjugate(row[j * row_increment]);
  layer::gemv('N', rows, columns, T{-1}, b, ldb, copy, 1, T{1}, y, 1);
}

/// Gives column i its share of A - V W' - W V'.
template <class T>
void update_column(const latrd_panel<T>& panel, int i) {
  const share done = panel.reduced_before(i);
  if (panel.upper() && done.empty()) return;
  T& diagonal = *panel.in_a(i, i);
  diagonal = std::real(diagonal);
  if (done.empty()) return;

  const share rows = panel.upper() ? share{0, i + 1} : share{i, panel.n - i};
  T* const column = panel.in_a(rows.first, i);
  subtract_product_with_row(rows.count, done.count, panel.in_a(rows.first, done.first), panel.lda,
                            panel.in_w(i, done.first), panel.ldw, panel.scratch, column);
  subtract_product_with_row(rows.count, done.count, panel.in_w(rows.first, done.first), panel.ldw,
                            panel.in_a(i, done.first), panel.lda, panel.scratch, column);
  diagonal = std::real(diagonal);
}

/// Replaces column i beside the diagonal by v, and returns the reflector's tau.
template <class T>
T make_reflector(const latrd_panel<T>& panel, int i) {
  T& head = *panel.in_a(panel.upper() ? i - 1 : i + 1, i);
  T* const tail = panel.in_a(panel.upper() ? 0 : std::min(i + 2, panel.n - 1), i);
  const int index = panel.upper() ? i - 1 : i;
  core::larfg(panel.unreduced_after(i).count, &head, tail, 1, &panel.tau[index]);
  panel.e[index] = std::real(head);
  head = T{1};
  return panel.tau[index];
}

/// w := A v. The parts are added in their order, so the rounding does not depend on who ran which.
template <class T>
void multiply_in_parts(const latrd_panel<T>& panel, int i) {
  const int iw = panel.upper() ? panel.column_of_w(i) + 1 : 0;
  const auto latrd_w_body = [&](int part, int parts) {
    core::latrd_compute_w(panel.uplo, panel.n, panel.a, panel.lda, panel.w, panel.ldw,
                          panel.scratch, i + 1, iw, part, parts);
  };
  run_region(panel.nthr, latrd_w_body, panel.partitioner);

  const share rows = panel.unreduced_after(i);
  for (int part = 1; part < panel.nthr; ++part) {
    core::axpy(rows.count, T{1}, at(panel.scratch, panel.n, rows.first, part), 1,
               panel.in_w(rows.first, i), 1);
  }
}

/// w := w - V (W' v) - W (V' v), for the update that the unreduced block has not had yet.
template <class T>
void subtract_pending_update(const latrd_panel<T>& panel, int i) {
  const share done = panel.reduced_before(i), rows = panel.unreduced_after(i);
  if (done.empty()) return;
  const T* const v_block = panel.in_a(rows.first, done.first);
  const T* const w_block = panel.in_w(rows.first, done.first);
  const T* const v = panel.in_a(rows.first, i);
  T* const w = panel.in_w(rows.first, i);

  // Both short products are needed at once; the rows of w that v does not span hold one of them.
  T* const spare_rows = panel.in_w(done.first, i);
  T* const w_block_v = panel.upper() ? spare_rows : panel.scratch;
  T* const v_block_v = panel.upper() ? panel.scratch : spare_rows;
  const int m = rows.count, k = done.count;
  layer::gemv(adjoint<T>, m, k, T{1}, w_block, panel.ldw, v, 1, T{0}, w_block_v, 1);
  layer::gemv(adjoint<T>, m, k, T{1}, v_block, panel.lda, v, 1, T{0}, v_block_v, 1);
  layer::gemv('N', m, k, T{-1}, v_block, panel.lda, w_block_v, 1, T{1}, w, 1);
  layer::gemv('N', m, k, T{-1}, w_block, panel.ldw, v_block_v, 1, T{1}, w, 1);
}

template <class T>
void reduce_column(const latrd_panel<T>& panel, int i) {
  update_column(panel, i);
  const share rows = panel.unreduced_after(i);
  if (rows.empty()) return;

  const T tau = make_reflector(panel, i);
  multiply_in_parts(panel, i);
  subtract_pending_update(panel, i);

  const T* const v = panel.in_a(rows.first, i);
  T* const w = panel.in_w(rows.first, i);
  layer::scal(rows.count, tau, w, 1);
  core::axpy(rows.count, T{-0.5} * tau * core::dotc(rows.count, w, 1, v, 1), v, 1, w, 1);
}

template <class T>
void latrd(char uplo, int n, int nb, T* a, int lda, real_t<T>* e, T* tau, T* w, int ldw) {
  if (n <= 0) return;
  const int nthr = zeb_serv_get_max_threads();
  const char options[] = {uplo, '\0'};
  const bool pays = nthr >= 2 && n <= core::ilaenv(core::tuning_query::crossover,
                                                   routine_name<T>("LATRD"), options, n);
  const auto slots = pays ? scratch<T>(elements(n, nthr)) : scratch<T>();
  if (!slots) return core::latrd(uplo, n, nb, a, lda, e, tau, w, ldw);

  // One partitioner for all columns: a part meets its share of A again in the same cache.
  const region_affinity partitioner;
  const latrd_panel<T> panel{uplo, n, nb, a, lda, e, tau, w, ldw, nthr, slots.data(), partitioner};
  for (int step = 0; step < nb; ++step) reduce_column(panel, panel.upper() ? n - 1 - step : step);
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_LATRD(p, T, R) ZEB_DEFINE(zeb_lapack_##p##latrd, 9, zeb::lapack::latrd<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_LATRD)
