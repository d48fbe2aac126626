/// The parallel phases of the product with a tall-skinny Q, before and after its tree step.
///
/// A line of C is a row for side L and a column for side R; line i meets row i of A. Told in lines,
/// both sides are one: only the order of the factors matters, and that is the same for Q C and
/// C Q' (top QR first, chains backward) and for Q' C and C Q (chains forward, top QR last).
#pragma once

#include <algorithm>
#include <cstdint>

#include "lapack/tsqr/factor.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::lapack {

/// What every index of both phases reads. The leaf phase has n_threads indices, the parts.
template <class T>
struct gemtsqr_context {
  T* work_base;  ///< leaf_lwork elements for each part; in between all of it serves the tree step.
  int leaf_lwork;
  T* c_blocks;  ///< row_block lines for each part.
  std::int64_t c_block_size;
  T* a_blocks;  ///< row_block x n_cols for each part.
  std::int64_t a_block_size;
  int n_threads;
  T* stack_a;  ///< The vectors of the top QR, a slot for each leaf.
  int stack_ld;
  T* w;  ///< The carried lines of C, a slot for each leaf.
  int w_ld;
  tsqr_factor<const T> factor;
  int m, n, k;
  const T* a;
  int lda;
  T* c;
  int ldc;
  char trans;
};

/// C, or a matrix whose lines are as long as those of C.
template <char side, class T>
struct lines {
  T* data;
  int ld;
  int length;

  int rows_of(int count) const { return side == 'L' ? count : length; }
  int columns_of(int count) const { return side == 'L' ? length : count; }
  T* line(int index) const { return at(side == 'L' ? 'N' : 'T', data, ld, index, 0); }

  /// Copies some of the lines to those of `target` from `first` on.
  void copy(share which, const lines& target, int first) const {
    layer::lacpy('A', rows_of(which.count), columns_of(which.count), line(which.first), ld,
                 target.line(first), target.ld);
  }
};

template <char side, class T>
lines<side, T> lines_of_c(const gemtsqr_context<T>& context) {
  return {context.c, context.ldc, side == 'L' ? context.n : context.m};
}

template <char side, class T>
lines<side, T> lines_of_w(const gemtsqr_context<T>& context) {
  return {context.w, context.w_ld, lines_of_c<side>(context).length};
}

/// Fills the leaf's slot of stack_a.
template <class T>
void stack_top_vectors(const gemtsqr_context<T>& context, const tsqr_leaf<const T>& leaf) {
  copy_upper_and_clear_lower(context.factor.n_cols, context.k, context.a + leaf.carried().first,
                             context.lda, context.stack_a + leaf.slot().first, context.stack_ld);
}

/// Takes leaves through their chains in the private slices of one part. The carried lines stay at
/// the head of the C buffer, and each block brings its own lines and vectors in behind them.
template <char side, class T>
class chain_applier {
 public:
  chain_applier(const gemtsqr_context<T>& context, int part)
      : context_(context),
        n_cols_(context.factor.n_cols),
        ldv_(context.factor.row_block),
        c_(lines_of_c<side>(context)),
        w_(lines_of_w<side>(context)),
        c_buffer_{context.c_blocks + part * context.c_block_size, c_.rows_of(ldv_), c_.length},
        v_buffer_(context.a_blocks + part * context.a_block_size),
        work_(context.work_base + elements(part, context.leaf_lwork)) {}

  /// Ahead of the tree step: the carried lines come from C and end in w.
  void forward(const tsqr_leaf<const T>& leaf) const {
    apply_first_block(leaf.first_block(), 0);
    clear_head_of_vectors();
    for (int number = 1; number <= leaf.chunks(); ++number) apply_chunk(leaf.chunk(number));
    c_buffer_.copy({0, n_cols_}, w_, leaf.slot().first);
    stack_top_vectors(context_, leaf);
  }

  /// After the tree step: they come from w and end in C.
  void backward(const tsqr_leaf<const T>& leaf) const {
    w_.copy(leaf.slot(), c_buffer_, 0);
    clear_head_of_vectors();
    for (int number = leaf.chunks(); number >= 1; --number) apply_chunk(leaf.chunk(number));
    apply_first_block(leaf.first_block(), n_cols_);
  }

 private:
  /// On the carried lines the vector of a chunk is nothing but its implied 1.
  void clear_head_of_vectors() const {
    layer::laset('A', n_cols_, context_.k, T{0}, T{0}, v_buffer_, ldv_);
  }

  /// The buffer holds the first `present` lines of the block already.
  void apply_first_block(tsqr_block<const T> block, int present) const {
    const auto [first, count] = block.rows;
    layer::lacpy('L', count, context_.k, context_.a + first, context_.lda, v_buffer_, ldv_);
    if (count > present) c_.copy({first + present, count - present}, c_buffer_, present);
    reflect(count, block.tau);
    c_buffer_.copy({0, count}, c_, first);
  }

  void apply_chunk(tsqr_block<const T> chunk) const {
    const auto [first, count] = chunk.rows;
    layer::lacpy('A', count, context_.k, context_.a + first, context_.lda, v_buffer_ + n_cols_,
                 ldv_);
    c_.copy(chunk.rows, c_buffer_, n_cols_);
    reflect(n_cols_ + count, chunk.tau);
    c_buffer_.copy({n_cols_, count}, c_, first);
  }

  /// Applies the reflectors of the V buffer to the first lines of the C buffer.
  void reflect(int count, const T* tau) const {
    int status;
    core::unmqr(side, context_.trans, c_.rows_of(count), c_.columns_of(count), context_.k,
                v_buffer_, ldv_, tau, c_buffer_.data, c_buffer_.ld, work_, context_.leaf_lwork,
                &status);
  }

  const gemtsqr_context<T>& context_;
  int n_cols_, ldv_;
  lines<side, T> c_, w_, c_buffer_;
  T* v_buffer_;
  T* work_;
};

enum class chain_order { forward, backward };

/// The leaf phase: applies the chains of one part's leaves.
template <char side, chain_order order, class T>
void gemtsqr_apply_body(int part, int, const gemtsqr_context<T>& context) {
  const chain_applier<side, T> applier(context, part);
  const share leaves = core::divbythreads(part, context.n_threads, context.factor.n_leaves);
  for (int index = leaves.first; index < leaves.end(); ++index) {
    const tsqr_leaf leaf(context.factor, index);
    order == chain_order::forward ? applier.forward(leaf) : applier.backward(leaf);
  }
}

/// The gather phase: fills one leaf's slots for a tree step that comes first.
template <char side, class T>
void gemtsqr_gather_body(int index, int, const gemtsqr_context<T>& context) {
  const tsqr_leaf leaf(context.factor, index);
  stack_top_vectors(context, leaf);
  lines_of_c<side>(context).copy(leaf.carried(), lines_of_w<side>(context), leaf.slot().first);
}

/// The scatter phase: returns one leaf's carried lines from a tree step that came last.
template <char side, class T>
void gemtsqr_scatter_body(int index, int, const gemtsqr_context<T>& context) {
  const tsqr_leaf leaf(context.factor, index);
  lines_of_w<side>(context).copy(leaf.slot(), lines_of_c<side>(context), leaf.carried().first);
}

/// The two bodies of each case, in the order in which they run; t stands for the adjoint.
template <class T>
struct gemtsqr_bodies {
  using enum chain_order;

  static constexpr auto gemtsqr_left_n_gather_body = gemtsqr_gather_body<'L', T>;
  static constexpr auto gemtsqr_left_n_apply_body = gemtsqr_apply_body<'L', backward, T>;

  static constexpr auto gemtsqr_left_t_apply_body = gemtsqr_apply_body<'L', forward, T>;
  static constexpr auto gemtsqr_left_t_scatter_body = gemtsqr_scatter_body<'L', T>;

  static constexpr auto gemtsqr_right_t_gather_body = gemtsqr_gather_body<'R', T>;
  static constexpr auto gemtsqr_right_t_apply_body = gemtsqr_apply_body<'R', backward, T>;

  static constexpr auto gemtsqr_right_n_apply_body = gemtsqr_apply_body<'R', forward, T>;
  static constexpr auto gemtsqr_right_n_scatter_body = gemtsqr_scatter_body<'R', T>;
};

}  // namespace zeb::lapack
