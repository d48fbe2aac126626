/// The step of the left-looking factorization: a supernode is loaded, pulls the update of each
/// descendant on its list, and is factored. The schedules around it decide when, and on what
/// thread.
#pragma once

#include <algorithm>
#include <climits>

#include "zeb_core/direct_solver/assembly.hpp"
#include "zeb_core/direct_solver/factor_kernels.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::direct_solver {

/// For each supernode the descendants that update it, and how many entries of each one's row list
/// lie in or below it. `start` counts from 0.
struct update_lists {
  const int *count, *start, *super, *rows;
};

/// What all steps of one factorization share.
template <class T>
struct factorization {
  factor_view<T> factor;  ///< With variable blocks its block size is the largest.
  const int* column_super;
  update_lists updates;
  matrix_assembly<T> matrix;

  int has_u, factor_kind, conj_sign, diagonal_pivoting;
  real_t<T> pivot_threshold;
  offset update_buffer_blocks;

  /// Supernodes from here on have a threshold of their own.
  int first_marked = INT_MAX;
  real_t<T> marked_pivot_threshold = 0;

  /// With `diagonal_flag` 1 the diagonals are kept, in the factor's order; for point storage.
  int diagonal_flag = 0;
  T *matrix_diagonal = nullptr, *factor_diagonal = nullptr;

  bool is_cholesky() const { return has_u == 0 && factor_kind == 0; }

  offset update_buffer_size() const {
    return update_buffer_blocks * factor.layout.block_size * factor.layout.block_size;
  }
};

/// What one worker needs for itself.
template <class T>
struct step_workspace {
  T* update_buffer;
  int *row_map, *rel_index;   ///< n each.
  int* team_words = nullptr;  ///< Not null: the kernels may go parallel.
};

/// One worker's steps: `begin`, and then what its schedule wants of the rest, in their order.
template <class T>
class supernode_step {
 public:
  supernode_step(const factorization<T>& job, step_workspace<T> workspace)
      : job_(job), layout_(job.factor.layout), work_(workspace) {}

  void begin(int supernode) { begin(supernode, job_.factor.supernode(supernode)); }

  /// For a supernode whose panels lie elsewhere than in the job's factor.
  void begin(int supernode, const supernode_view<T>& view) {
    supernode_ = supernode;
    target_ = view;
    zeb_kiv_ldindx_vortane_vyn(target_.list_length, target_.rows, work_.row_map);
  }

  const supernode_view<T>& target() const { return target_; }

  /// For L U the entries go by way of the block's copy, from which the kernel takes them.
  void keep_matrix_diagonal() const {
    for (int j = 0; j < target_.columns; ++j) {
      T& kept = job_.has_u != 0 ? *at(block_copy(), target_.width, j, j)
                                : job_.matrix_diagonal[target_.first_row + j];
      kept = job_.matrix.diagonal(target_, j);
    }
  }

  void load() const { panel_loader<T>(job_.matrix, layout_, supernode_, target_).load(); }

  /// Applies the updates of the descendants in a range. Before it reads one it calls await(that
  /// descendant), and gives up if the answer is false.
  template <class Await>
  bool apply_updates(supernode_range descendants, int& status, Await await) {
    const update_lists& lists = job_.updates;
    if (lists.count[supernode_ - 1] == 0) return true;
    for (int entry = lists.start[supernode_ - 1]; entry < lists.start[supernode_]; ++entry) {
      const int descendant = lists.super[entry];
      if (!descendants.holds(descendant)) continue;
      const update prepared =
          prepare_update(descendant, job_.factor.supernode(descendant), lists.rows[entry]);
      if (!await(descendant)) return false;
      call_update_kernel(prepared, status);
    }
    return true;
  }

  /// Applies the update by the last `row_count` entries of a finished descendant's list.
  void apply_update(int descendant, const supernode_view<T>& source, int row_count, int& status) {
    call_update_kernel(prepare_update(descendant, source, row_count), status);
  }

  void factor(pivot_counts& counts, int& status) const {
    const bool keeps = job_.diagonal_flag == 1;
    const real_t<T> pivot_threshold =
        supernode_ < job_.first_marked ? job_.pivot_threshold : job_.marked_pivot_threshold;
    factor_kernels<T>::fct_block(
        work_.team_words, 0, 1, 0, target_.width, target_.height, target_.l, target_.u,
        work_.update_buffer, pivot_threshold, target_.column_pivots, target_.pivots,
        &counts.perturbed, &counts.positive, &counts.negative, job_.diagonal_pivoting,
        job_.factor_kind, job_.has_u, job_.conj_sign, &status, job_.diagonal_flag,
        keeps ? job_.matrix_diagonal + target_.first_row : work_.update_buffer,
        keeps ? block_copy() : work_.update_buffer);
  }

  /// Cholesky's pivots are the squares of its diagonal.
  void keep_factor_diagonal() const {
    for (int j = 0; j < target_.width; ++j) {
      const T z = target_.diagonal(j);
      job_.factor_diagonal[target_.first_row + j] = job_.is_cholesky() ? z * z : z;
    }
  }

  /// The driver's error for a status that is not 0: the caller's number of the block column at
  /// which Cholesky failed, or else -1.
  int error_of(int status) const {
    if (status < 0 || !job_.is_cholesky()) return -1;
    int column = target_.first_column;
    while (layout_.first_row_of(column + 1) < target_.first_row + status) ++column;
    return job_.matrix.perm[column - 1];
  }

 private:
  struct update {
    supernode_view<T> source;
    int row_count;
    const int* rows;
    int top;  ///< The row of the source's panel at which they begin.
    update_kind kind = same_rows;
  };

  /// The room for a diagonal block at the end of the update buffer.
  T* block_copy() const {
    return work_.update_buffer +
           (job_.update_buffer_size() - offset{target_.width} * target_.width);
  }

  /// Reads only the structure, so the descendant need not be finished.
  update prepare_update(int descendant, const supernode_view<T>& source, int row_count) {
    const int position = source.list_length - row_count;
    update u{source, row_count, source.rows + position, layout_.panel_row_of(descendant, position)};
    if (row_count == target_.list_length) return u;

    count_rows_among_columns(u);
    const auto mapped = [&](int k) { return work_.row_map[u.rows[k] - 1]; };
    if (source.columns <= 1 && layout_.block_size <= 1) {
      u.kind = single_column;
    } else if (mapped(0) - mapped(row_count - 1) < row_count) {
      u.kind = consecutive_rows;
      return u;
    } else {
      u.kind = scattered_rows;
      std::fill_n(work_.update_buffer, offset{source.height - u.top} * scalar_count_, T{});
    }
    for (int k = 0; k < row_count; ++k) work_.rel_index[k] = -1 - mapped(k);
    return u;
  }

  void count_rows_among_columns(const update& u) {
    const int last = target_.last_column();
    int count = 0, scalars = 0;
    for (; count < u.row_count && u.rows[count] <= last; ++count) {
      scalars += layout_.rows_in(u.rows[count]);
    }
    count_ = count;
    scalar_count_ = scalars;
  }

  void call_update_kernel(const update& u, int& status) const {
    const supernode_view<T>& source = u.source;
    const factor_view<T>& whole = job_.factor;
    const offset buffer_size = job_.update_buffer_size();
    const T* const source_u = job_.has_u == 1 ? source.u + (u.top - source.width) : whole.u_values;
    const auto call = [&](auto kernel, auto... more) {
      kernel(work_.team_words, 0, 1, 0, buffer_size / 2, u.row_count, source.columns,
             target_.first_column, target_.last_column(), source.first_column, layout_.value_start,
             layout_.u_value_start, u.rows, work_.row_map, work_.rel_index, source.l + u.top,
             whole.factor_values, target_.l, whole.factor_values, work_.update_buffer, buffer_size,
             source.pivots, job_.diagonal_pivoting, job_.factor_kind, job_.has_u, source_u,
             target_.u, whole.u_values, job_.conj_sign, &status, layout_.block_size, u.kind, count_,
             more...);
    };
    if (layout_.storage() == block_storage::variable) {
      call(factor_kernels<T>::upd_bsr_block, layout_.vbsr_xlnz, layout_.vbsr_row_offset,
           layout_.vbsr_starts, job_.column_super, layout_.index_start, layout_.row_index,
           scalar_count_, layout_.vbsr_row_offset);
    } else {
      call(factor_kernels<T>::upd_block);
    }
  }

  const factorization<T>& job_;
  const factor_layout& layout_;
  step_workspace<T> work_;

  int supernode_ = 0;
  supernode_view<T> target_ = {};
  int count_ = 0, scalar_count_ = 0;  ///< Of the last update that needed them.
};

}  // namespace zeb::direct_solver
