/// The product of a matrix with the Q of a tall-skinny QR: two parallel phases for the leaves, and
/// between them the tree step, in which the threaded ?ormqr applies the top QR to the few rows or
/// columns of C that it touches.

#include <algorithm>
#include <cstdint>

#include "common/region.hpp"
#include "lapack/tsqr/gemtsqr_phases.hpp"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::lapack {
namespace {

/// C is m x n and meets k reflectors. Sizes take every side but L for R.
struct product_shape {
  char side;
  int m, n, k;

  bool left() const { return side == 'L'; }
  bool empty() const { return std::min({m, n, k}) <= 0; }
  int q_order() const { return left() ? m : n; }

  /// The same product for a Q of another order.
  product_shape with_order(int order) const {
    return left() ? product_shape{'L', order, n, k} : product_shape{'R', m, order, k};
  }

  std::int64_t area() const { return std::int64_t{m} * n; }
};

/// Whether the leaves stay within A, T and C. Without a side no order can be held against them.
template <class T>
bool fits(const tsqr_factor<const T>& factor, const product_shape& shape) {
  if (shape.k > factor.n_cols) return false;
  if (shape.empty() || (shape.side != 'L' && shape.side != 'R')) return true;
  return factor.stack_rows() <= shape.q_order() && !factor.overruns_stored_size();
}

/// The workspace that a routine with the arguments of ?ormqr wants. It is the same for Q and its
/// adjoint, so the caller's letter, which may be a stray one, is kept out of the query.
template <class T>
int lwork_of(const auto& unmqr, const product_shape& shape) {
  T answer{};
  int status;
  unmqr(shape.side, 'N', shape.m, shape.n, shape.k, nullptr, std::max(1, shape.q_order()), nullptr,
        nullptr, std::max(1, shape.m), &answer, -1, &status);
  return static_cast<int>(std::real(answer));
}

/// The lengths of the parts of the scratch.
struct gemtsqr_lengths {
  int n_threads, leaf_lwork, stack_ld, w_ld;
  std::int64_t ormqr_lwork, stack_a, w, c_block_size, a_block_size;

  std::int64_t total_lwork() const {
    const std::int64_t blocks = n_threads * (c_block_size + a_block_size);
    return std::max<std::int64_t>(1, ormqr_lwork + stack_a + w + blocks);
  }
};

template <class T>
gemtsqr_lengths lengths_for(const tsqr_factor<const T>& factor, const product_shape& shape) {
  const product_shape tree = shape.with_order(factor.stack_rows());
  const product_shape block = shape.with_order(factor.row_block);
  const int tree_lwork = lwork_of<T>(layer::unmqr, tree);
  const int leaf_lwork = lwork_of<T>(core::unmqr, block);
  const int n_threads = std::min(zeb_serv_get_max_threads(), factor.n_leaves);
  const int stack_ld = std::max(1, factor.stack_rows()), w_ld = std::max(1, tree.m);
  return {.n_threads = n_threads,
          .leaf_lwork = leaf_lwork,
          .stack_ld = stack_ld,
          .w_ld = w_ld,
          .ormqr_lwork = std::max<std::int64_t>(std::int64_t{leaf_lwork} * n_threads, tree_lwork),
          .stack_a = std::int64_t{stack_ld} * factor.n_cols,
          .w = std::int64_t{w_ld} * tree.n,
          .c_block_size = block.area(),
          .a_block_size = std::int64_t{factor.n_cols} * factor.row_block};
}

/// Runs the case that the options name, if they name one. Returns the status of the tree step.
template <class T>
int apply_by_leaves(const gemtsqr_context<T>& context, const product_shape& shape, int tree_lwork) {
  using bodies = gemtsqr_bodies<T>;
  const product_shape tree = shape.with_order(context.factor.stack_rows());
  const auto around_tree_step = [&](int first_count, auto first, int second_count, auto second) {
    const region_affinity affinity;
    int status;
    run_region(first_count, first, context, affinity);
    layer::unmqr(tree.side, context.trans, tree.m, tree.n, tree.k, context.stack_a,
                 context.stack_ld, context.factor.top_tau(), context.w, context.w_ld,
                 context.work_base, tree_lwork, &status);
    run_region(second_count, second, context, affinity);
    return status;
  };

  const auto is = [&](char side, char trans) {
    return shape.side == side && context.trans == trans;
  };
  const int leaves = context.factor.n_leaves, parts = context.n_threads;
  if (is('L', 'N')) {
    return around_tree_step(leaves, bodies::gemtsqr_left_n_gather_body, parts,
                            bodies::gemtsqr_left_n_apply_body);
  }
  if (is('L', adjoint<T>)) {
    return around_tree_step(parts, bodies::gemtsqr_left_t_apply_body, leaves,
                            bodies::gemtsqr_left_t_scatter_body);
  }
  if (is('R', adjoint<T>)) {
    return around_tree_step(leaves, bodies::gemtsqr_right_t_gather_body, parts,
                            bodies::gemtsqr_right_t_apply_body);
  }
  if (is('R', 'N')) {
    return around_tree_step(parts, bodies::gemtsqr_right_n_apply_body, leaves,
                            bodies::gemtsqr_right_n_scatter_body);
  }
  return 0;
}

template <class T>
void gemtsqr(char side, char trans, int m, int n, int k, const T* a, int lda, const T* t,
             const int*, T* c, int ldc, T* work, int lwork, int& info) {
  const product_shape shape{side, m, n, k};
  const auto factor = tsqr_factor<const T>::from_header(t, shape.q_order());
  info = factor && fits(*factor, shape) ? 0 : -8;
  if (info != 0) return;

  const gemtsqr_lengths lengths = lengths_for(*factor, shape);
  const std::int64_t total_lwork = lengths.total_lwork();
  core::report_lwork(work, total_lwork);
  if (lwork == -1) return;
  const bool has_case = (side == 'L' || side == 'R') && (trans == 'N' || trans == adjoint<T>);
  if (has_case && !shape.empty()) info = lda < shape.q_order() ? -7 : ldc < m ? -11 : 0;
  if (info != 0) return;

  const auto own = lwork < total_lwork ? scratch<T>(total_lwork) : scratch<T>();
  if (lwork < total_lwork && !own) info = -13;
  if (info != 0 || shape.empty()) return;

  T* const work_base = own ? own.data() : work;
  T* const stack_a = work_base + lengths.ormqr_lwork;
  T* const w = stack_a + lengths.stack_a;
  T* const c_blocks = w + lengths.w;
  const gemtsqr_context<T> context{.work_base = work_base,
                                   .leaf_lwork = lengths.leaf_lwork,
                                   .c_blocks = c_blocks,
                                   .c_block_size = lengths.c_block_size,
                                   .a_blocks = c_blocks + lengths.n_threads * lengths.c_block_size,
                                   .a_block_size = lengths.a_block_size,
                                   .n_threads = lengths.n_threads,
                                   .stack_a = stack_a,
                                   .stack_ld = lengths.stack_ld,
                                   .w = w,
                                   .w_ld = lengths.w_ld,
                                   .factor = *factor,
                                   .m = m,
                                   .n = n,
                                   .k = k,
                                   .a = a,
                                   .lda = lda,
                                   .c = c,
                                   .ldc = ldc,
                                   .trans = trans};
  info = apply_by_leaves(context, shape, core::as_lwork(lengths.ormqr_lwork));
  // The tree step has left its own answer there.
  core::report_lwork(work, total_lwork);
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_GEMTSQR(p, T, R) ZEB_DEFINE(zeb_lapack_##p##gemtsqr, 14, zeb::lapack::gemtsqr<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_GEMTSQR)
