/// The QR factorization: one serial call for a small matrix, else a graph of look-ahead tasks.

#include "lapack/qr/geqrf.hpp"

#include <algorithm>
#include <cstdint>
#include <span>
#include <type_traits>

#include "zeb/blas.hpp"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/qr.hpp"
#include "zeb_core/lapack/t_extension.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::lapack {
namespace {

using core::tuning_query;

/// The block sizes that hold from one size of the matrix up to that of the next row.
struct block_sizes {
  // A row that gives no panel_with_t takes 8, so the tables for wide matrices yield 8 for any
  // panel that keeps its T.
  int from, whole_matrix, panel_with_t = 8;
};

constexpr block_sizes by_rows[] = {{0, 24, 16},      {2000, 32, 16},   {4000, 48},
                                   {7000, 72},       {9000, 88},       {11000, 96},
                                   {13000, 120, 24}, {15000, 144, 24}, {20000, 152, 24}};

constexpr block_sizes wide_double_by_columns[] = {
    {0, 28},     {820, 56},    {1200, 36},   {5400, 48},   {10400, 56}, {11400, 72},
    {14400, 88}, {17400, 128}, {18400, 144}, {19400, 152}, {20400, 168}};

constexpr block_sizes wide_single_by_columns[] = {{0, 20},     {420, 32},   {620, 40},
                                                  {5200, 48},  {9200, 56},  {12200, 72},
                                                  {15200, 80}, {16200, 88}, {17200, 96}};

// The last row whose `from` does not exceed the size wins, so a table must ascend. With 4500 rows,
// by_rows stops at {4000, 48}: 48 for a whole matrix, 8 for a panel with T.
int look_up(std::span<const block_sizes> table, int size, geqrf_mode mode) {
  block_sizes found = table.front();
  for (const block_sizes& row : table) {
    if (row.from <= size) found = row;
  }
  return mode == geqrf_mode::whole_matrix ? found.whole_matrix : found.panel_with_t;
}

/// The arguments of one call, and the threads that it may use.
template <class T>
struct geqrf_call {
  int m, n;
  T* a;
  int lda;
  T* tau;
  T* work;
  int lwork;
  // A reference to the caller's variable, so the helpers that take a const call can still set it.
  int& info;
  geqrf_mode mode;
  // Leading dimension of T. The driver replaces -1 by the block size before any helper reads it.
  int ldt;
  int nthr;

  int k() const { return std::min(m, n); }
  bool is_query() const { return lwork == -1; }
  bool whole_matrix() const { return mode == geqrf_mode::whole_matrix; }

  int tuning(tuning_query query, const char* options) const {
    return core::ilaenv(query, routine_name<T>("GEQRF"), options, m, n, nthr);
  }

  /// Workspaces that grow with the threads stop at 16 of them.
  std::int64_t workspace_for(std::int64_t columns) const { return columns * std::min(nthr, 16); }
};

template <class T>
int block_size(const geqrf_call<T>& call) {
  // The division truncates: with n = 200, m = 1205 gives 200 and is not tall, while m = 1206 gives
  // 201 and is.
  const bool tall = call.m / 6 > call.n, wide = call.n / 6 > call.m;
  if (tall || (wide && is_complex<T>))
    return std::max(1, call.tuning(tuning_query::block_size, " "));
  // Matrices near to square are looked up by their rows, real wide ones by their columns.
  if (!wide) return look_up(by_rows, call.m, call.mode);
  return std::is_same_v<T, double> ? look_up(wide_double_by_columns, call.n, call.mode)
                                   : look_up(wide_single_by_columns, call.n, call.mode);
}

template <class T>
void factor_by_one_call(const geqrf_call<T>& call) {
  // A query passes through here with lwork still -1. For a panel, `work` is the T array itself,
  // and info keeps the 0 that the driver stored.
  if (call.whole_matrix()) {
    core::geqrf(call.m, call.n, call.a, call.lda, call.tau, call.work, call.lwork, &call.info);
  } else {
    core::laqrf(call.m, call.n, call.a, call.lda, call.tau, call.work, call.ldt, nullptr, 0);
  }
}

template <class T>
void factor_unblocked(const geqrf_call<T>& call, int nb) {
  if (!call.is_query()) {
    core::geqr2(call.m, call.n, call.a, call.lda, call.tau, call.work, &call.info);
  }
  // Reported for a query and after a factorization alike. A 100 x 32 matrix on 8 threads has nb =
  // 24 and reports 32 * 8 = 256.
  core::report_lwork(call.work, std::int64_t{call.n} * (nb == 1 ? 1 : call.nthr));
}

/// Below the crossover: one serial call, with a generous workspace if the matrix is upright.
template <class T>
void factor_serially(const geqrf_call<T>& call) {
  if (call.m <= call.n) return factor_by_one_call(call);
  const int wanted = core::as_lwork(call.workspace_for(call.n));
  if (call.is_query()) return core::report_lwork(call.work, wanted);
  // If this allocation is refused, the factorization still runs in the caller's workspace with the
  // caller's lwork.
  const auto own = wanted > call.lwork ? malloc_scratch<T>(wanted) : malloc_scratch<T>();
  core::geqrf(call.m, call.n, call.a, call.lda, call.tau, own ? own.data() : call.work,
              own ? wanted : call.lwork, &call.info);
  if (call.info == 0) core::report_lwork(call.work, wanted);
}

/// Everything from the last panel on, which the graph has left updated but not factored.
template <class T>
void factor_trailing_block(const geqrf_record<T>& record, int first, T* work, int lwork,
                           int& info) {
  // The trailing block holds all columns from `first` to n, so for a wide matrix also those beyond
  // the last diagonal element. A panel with T goes through factor_panel, because its last triangle
  // must be joined to the others.
  if (record.mode == geqrf_mode::whole_matrix) {
    core::geqrf(record.m - first, record.n - first, at(record.a, record.lda, first, first),
                record.lda, record.tau + first, work, lwork, &info);
  } else {
    factor_panel(record, {first, record.n - first}, work, lwork);
  }
}

/// False when memory is refused; all of it is asked for while A is still untouched.
template <class T>
bool factor_in_parallel(const geqrf_call<T>& call, int nb, int nbw) {
  // Subtracting 1 keeps the last block from being empty: k = 100 and nb = 24 give 4 panels and
  // leave 4 columns, while k = 96 gives 3 and leaves 24. The driver comes here only with nb < k,
  // so there is at least one panel.
  const geqrf_graph_size size{.panels = (call.k() - 1) / nb, .blocks = blocks_for(call.n, nb)};
  const int ldwork = nbw * nb, trailing_first = size.panels * nb;
  const std::int64_t t_length = elements(call.k(), call.ldt);
  const std::int64_t panel_length = elements(ldwork, call.nthr), slots_length = panel_length * nb;

  // In panel mode `work` is where the caller expects T, so T must never go to memory of our own.
  const bool needs_t = call.whole_matrix() && call.lwork < t_length;
  const auto own_t = needs_t ? malloc_scratch<T>(t_length) : malloc_scratch<T>();
  const malloc_scratch<T> slot_workspaces(slots_length), panel_workspace(panel_length);
  const malloc_scratch<int> slot_table(call.nthr), task_table(elements(size.panels, size.blocks));
  if ((needs_t && !own_t) || !slot_workspaces || !panel_workspace || !slot_table || !task_table) {
    return false;
  }

  // The trailing block of a wide matrix may do with the slots, if they have room for one row.
  const int trailing_columns = call.n - trailing_first;
  const std::int64_t wide_length = call.workspace_for(trailing_columns + 1);
  const bool wants_more = call.m < call.n && wide_length > slots_length;
  const auto wide_workspace = wants_more ? malloc_scratch<T>(wide_length) : malloc_scratch<T>();
  // Only a wide matrix can fail here. Otherwise at most nb columns trail, and the slots hold more
  // elements than that.
  if (!wide_workspace && slots_length < trailing_columns) return false;

  std::mutex slot_search;
  // A slot counts as free only at 0, so the table is cleared before any task can search it.
  std::fill_n(slot_table.data(), call.nthr, 0);
  const geqrf_record<T> record{.m = call.m,
                               .n = call.n,
                               .a = call.a,
                               .lda = call.lda,
                               .tau = call.tau,
                               .t = needs_t ? own_t.data() : call.work,
                               .ldt = call.ldt,
                               .slot_workspaces = slot_workspaces.data(),
                               .ldwork = ldwork,
                               .panel_workspace = panel_workspace.data(),
                               .panel_lwork = core::as_lwork(panel_length),
                               .nthr = call.nthr,
                               .nb = nb,
                               .slot_search = &slot_search,
                               .lwork = call.lwork,
                               .mode = call.mode,
                               .slot_table = slot_table.data()};
  // The order is fixed: the first tasks of the graph apply panel 0, and the trailing block needs
  // the updates of every panel before it. When the graph has ended no task holds a slot, so their
  // memory can serve as workspace again.
  factor_panel(record, {0, nb}, record.panel_workspace, 0);
  run_lookahead_graph(record, size, task_table.data());
  factor_trailing_block(record, trailing_first,
                        (wide_workspace ? wide_workspace : slot_workspaces).data(),
                        core::as_lwork(wide_workspace ? wide_length : slots_length), call.info);
  return true;
}

template <class T>
void geqrf(int m, int n, T* a, int lda, T* tau, T* work, int lwork, int& info) {
  geqrf_driver(m, n, a, lda, tau, work, lwork, info, geqrf_mode::whole_matrix, -1);
}

}  // namespace

template <class T>
void factor_panel(const geqrf_record<T>& record, share columns, T* work, int lwork) {
  const int first = columns.first;
  // The triangle goes to row 0 of column `first` for a whole matrix, but to row `first` in panel
  // mode.
  core::laqrf(record.m - first, columns.count, at(record.a, record.lda, first, first), record.lda,
              record.tau + first, record.t_of(first), record.ldt, work, lwork);
  // Joining needs the triangle of all columns before `first`, so in panel mode the panels must be
  // factored from left to right. The first panel has nothing to join.
  if (record.mode == geqrf_mode::panel_with_t && first > 0) {
    extend_t<T>(layer::trmm, layer::gemm, record.m, columns, record.a, record.lda, record.t,
                record.ldt);
  }
}

// With ldt = -1 the triangles get nb rows. The look-ahead tasks call this again in panel mode for
// the panels of a large matrix, with `work` pointing at the place of the panel's triangle.
template <class T>
void geqrf_driver(int m, int n, T* a, int lda, T* tau, T* work, int lwork, int& info,
                  geqrf_mode mode, int ldt) {
  info = 0;
  const int k = std::min(m, n);
  if (k == 0) return core::report_lwork(work, 1);

  geqrf_call<T> call{m, n, a, lda, tau, work, lwork, info, mode, ldt, zeb_serv_get_max_threads()};
  const int nb = block_size(call);
  if (ldt == -1) call.ldt = nb;
  // A negative m or n also ends here, since nb is at least 1 and k is then negative. Past this
  // line there are two threads or more and at least two column blocks, which the graph relies on.
  if (call.nthr <= 1 || nb >= k) return factor_by_one_call(call);
  if (call.whole_matrix() && (nb == 1 || k <= 32)) return factor_unblocked(call, nb);

  // At least 1, so that the leading dimension nbw * nb of a slot is no less than the nb columns of
  // a block.
  const int nbw = std::max(1, call.tuning(tuning_query::block_size, "B"));
  const int nx = call.tuning(tuning_query::crossover, " ");
  if (call.whole_matrix() && nx > k) return factor_serially(call);

  // A refusal comes before A is changed, so the one call can start from the original matrix.
  if (!call.is_query() && !factor_in_parallel(call, nb, nbw)) return factor_by_one_call(call);
  // In panel mode work[0] is an element of T and must not be overwritten. For a whole matrix the
  // size covers T: k = 1000 with nb = 24 reports 24000, and a caller who brings that much spares
  // the allocation of T.
  if (call.whole_matrix()) {
    core::report_lwork(work, std::max<std::int64_t>(elements(k, call.ldt), n));
  }
}

// The look-ahead tasks use both templates from another source file, where their bodies are not
// visible, so each element type is instantiated here.
#define ZEB_INSTANTIATE_DRIVER(p, T, R)                                              \
  template void geqrf_driver(int, int, T*, int, T*, T*, int, int&, geqrf_mode, int); \
  template void factor_panel(const geqrf_record<T>&, share, T*, int);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE_DRIVER)

}  // namespace zeb::lapack

// The 8 matches the parameters of geqrf, from m to info.
#define ZEB_EXPORT_GEQRF(p, T, R) ZEB_DEFINE(zeb_lapack_##p##geqrf, 8, zeb::lapack::geqrf<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_GEQRF)
