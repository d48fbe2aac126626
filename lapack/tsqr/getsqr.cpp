/// The tall-skinny QR factorization. Each leaf shrinks to a triangle on one thread, a block that
/// fits the cache at a time, and the threaded QR factors the stack of these triangles.

#include <algorithm>
#include <climits>
#include <cstdint>

#include "common/region.hpp"
#include "lapack/tsqr/factor.hpp"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/tsqr.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::lapack {
namespace {

/// What the core advises, before any bound is applied.
struct tsqr_advice {
  std::int64_t row_block;
  int most_leaves;
};

template <class T>
tsqr_advice advice_for(int m, int n, int nthr) {
  constexpr int processor_with_own_tuning = 8, most_rows_of_a_small_matrix = 200;
  if (zeb_serv_cpu_detect() != processor_with_own_tuning) {
    return {std::int64_t{n} * core::ilaenv_dt<T>(core::tsqr_row_block, m, n),
            core::ilaenv_dt<T>(core::tsqr_most_leaves, m, n)};
  }
  const auto ask = [&](core::getsqr_question question) {
    return core::ilaenv(core::tuning_query::block_size, routine_name<T>("GETSQR"), " ", m, n, nthr,
                        question);
  };
  const tsqr_advice tuned{ask(core::getsqr_row_block), ask(core::getsqr_most_leaves)};
  return m > most_rows_of_a_small_matrix ? tuned : tsqr_advice{std::int64_t{2} * n, nthr};
}

/// At most one leaf for each thread, and none of fewer than n rows.
template <class T>
tsqr_factor<T> choose_layout(int m, int n, T* t) {
  const int nthr = zeb_serv_get_max_threads();
  const tsqr_advice advice = advice_for<T>(m, n, nthr);
  const int n_leaves = n == 0 ? 1 : std::max(1, std::min({m / n, advice.most_leaves, nthr}));

  // Every chunk costs a QR of more than n rows, so the cap must leave room for n new ones.
  const std::int64_t columns = n, cap = std::max<std::int64_t>(10000, 2 * columns);
  const std::int64_t row_block = std::max(columns + 1, std::min(advice.row_block, cap));
  return {t, m, n, static_cast<int>(std::min<std::int64_t>(row_block, INT_MAX)), n_leaves};
}

/// The workspace that a routine with the arguments of ?geqrf wants for m x n.
template <class T>
int lwork_of(const auto& geqrf, int m, int n) {
  T answer{};
  int status;
  geqrf(m, n, nullptr, m, nullptr, &answer, -1, &status);
  return static_cast<int>(std::real(answer));
}

/// The lengths of the parts of the scratch.
struct getsqr_lengths {
  int lw_leaf;
  std::int64_t qr_work, stacked_r, leaf_copy;

  std::int64_t total() const { return std::max<std::int64_t>(1, qr_work + stacked_r + leaf_copy); }
};

template <class T>
getsqr_lengths lengths_for(const tsqr_factor<T>& factor) {
  const int lw_top = lwork_of<T>(layer::geqrf, factor.stack_rows(), factor.n_cols);
  const int lw_leaf = lwork_of<T>(core::geqrf, factor.row_block, factor.n_cols);
  const std::int64_t stack_rows = factor.stack_rows(), leaves = factor.n_leaves;
  return {.lw_leaf = lw_leaf,
          .qr_work = std::max<std::int64_t>(leaves * lw_leaf, lw_top),
          .stacked_r = stack_rows * factor.n_cols,
          .leaf_copy = stack_rows * factor.row_block};
}

template <class T>
struct getsqr_region_args {
  tsqr_factor<T> factor;
  T* a;
  int lda;
  int lw_leaf;
  T* qr_work;    ///< lw_leaf elements for each leaf; later all of it serves the top QR.
  T* stacked_r;  ///< stack_rows x n.
  T* leaf_copy;  ///< row_block x n for each leaf: its triangle so far, above the present chunk.
};

/// Factors the chain of one leaf and puts its triangle on the stack.
template <class T>
void getsqr_leaf_body(int index, int, const getsqr_region_args<T>& args) {
  const tsqr_leaf leaf(args.factor, index);
  const int n = args.factor.n_cols, ld_copy = args.factor.row_block;
  T* const copy = args.leaf_copy + index * elements(ld_copy, n);
  const auto factor_rows = [&](int rows, T* block, int ld, T* tau) {
    int status;
    core::geqrf(rows, n, block, ld, tau, args.qr_work + elements(index, args.lw_leaf), args.lw_leaf,
                &status);
  };

  const tsqr_block first = leaf.first_block();
  factor_rows(first.rows.count, args.a + first.rows.first, args.lda, first.tau);
  copy_upper_and_clear_lower(n, n, args.a + first.rows.first, args.lda, copy, ld_copy);

  // The vectors are zero where the triangle is, so its zeros last and only the chunk goes back.
  for (int number = 1; number <= leaf.chunks(); ++number) {
    const auto [rows, tau] = leaf.chunk(number);
    layer::lacpy('A', rows.count, n, args.a + rows.first, args.lda, copy + n, ld_copy);
    factor_rows(n + rows.count, copy, ld_copy, tau);
    layer::lacpy('A', rows.count, n, copy + n, ld_copy, args.a + rows.first, args.lda);
  }
  copy_upper_and_clear_lower(n, n, copy, ld_copy, args.stacked_r + leaf.slot().first,
                             args.factor.stack_rows());
}

/// Hands a leaf its triangle of the factored stack: R to the first, vectors to the others.
template <class T>
void getsqr_copy_back_body(int index, int, const getsqr_region_args<T>& args) {
  const tsqr_leaf leaf(args.factor, index);
  const int n = args.factor.n_cols;
  layer::lacpy('U', n, n, args.stacked_r + leaf.slot().first, args.factor.stack_rows(),
               args.a + leaf.carried().first, args.lda);
}

/// Returns the status of the top QR.
template <class T>
int factor_by_leaves(const tsqr_factor<T>& factor, T* a, int lda, const getsqr_lengths& lengths,
                     T* qr_work) {
  T* const stacked_r = qr_work + lengths.qr_work;
  T* const leaf_copy = stacked_r + lengths.stacked_r;
  const getsqr_region_args<T> args{factor, a, lda, lengths.lw_leaf, qr_work, stacked_r, leaf_copy};
  const region_affinity affinity;
  int status;
  run_region(factor.n_leaves, getsqr_leaf_body<T>, args, affinity);
  layer::geqrf(factor.stack_rows(), factor.n_cols, stacked_r, factor.stack_rows(), factor.top_tau(),
               qr_work, core::as_lwork(lengths.qr_work), &status);
  run_region(factor.n_leaves, getsqr_copy_back_body<T>, args, affinity);
  return status;
}

template <class T>
void getsqr(int m, int n, T* a, int lda, T* t, int tsize, T* work, int lwork, int& info) {
  const tsqr_factor<T> factor = choose_layout(m, n, t);
  const getsqr_lengths lengths = lengths_for(factor);
  const std::int64_t wsize = lengths.total();
  factor.write_header();
  core::report_lwork(work, wsize);

  const bool query = tsize == -1 || lwork == -1, short_lda = n > 0 && lda < m;
  info = 0 < m && m < n ? -2 : query ? 0 : short_lda ? -4 : tsize < factor.total_size() ? -6 : 0;
  if (query || info != 0) return;

  const auto own = lwork < wsize ? scratch<T>(wsize) : scratch<T>();
  if (lwork < wsize && !own) {
    info = -8;
  } else if (std::min(m, n) > 0) {
    info = factor_by_leaves(factor, a, lda, lengths, own ? own.data() : work);
    // The top QR has left its own answer there.
    core::report_lwork(work, wsize);
  }
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_GETSQR(p, T, R) ZEB_DEFINE(zeb_lapack_##p##getsqr, 9, zeb::lapack::getsqr<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_GETSQR)
