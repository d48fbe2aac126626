/*
 * Does the numerical work on the panels of one supernode at a time, for Cholesky, indefinite and L
 * U factorizations. Matrix entries are scattered into cleared panels, factored supernodes are
 * applied as updates, the diagonal block is factored, and the rows below are solved with it; a
 * forward substitution may follow. Factoring writes the diagonal record that the indefinite update
 * kernels are given, so a source must be factored before it updates others. The steps share one
 * work array, whose end can hold a copy of the diagonal block; clearing the array between assembly
 * and factoring would lose that copy. Failures are reported through frame.error.
 */
#include "direct_solver/factorization/dense_steps.hpp"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "zeb/blas.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/direct_solver/panel_kernels.hpp"
#include "zeb_core/lapack/potrf.hpp"

namespace zeb::direct_solver {
namespace {

/// Calls visit(column, place in the buffers) for a supernode's entries of the matrix.
template <class Visit>
void for_each_entry(const assembly_buffers& lists, const supernode_shape& s, Visit visit) {
  // The buffers hold the entries of this supernode alone, so places count from its first entry. If
  // its two columns have the starts 10 and 13 and end at 15, the places run from 0 to 4.
  const int first = lists.start[s.first_column - 1];
  for (int column = s.first_column; column <= s.last_column(); ++column) {
    for (int entry = lists.start[column - 1]; entry < lists.start[column]; ++entry) {
      visit(column, entry - first);
    }
  }
}

/// Calls visit(i, j) for a block, in tiles within which a transposition stays in the first cache.
template <class Visit>
void for_each_in_tiles(int rows, int columns, Visit visit) {
  // For 40 rows the tiles start at 0, 16 and 32, and the last has 8 rows.
  constexpr int tile_rows = 16;
  for (int top = 0; top < rows; top += tile_rows) {
    for (int j = 0; j < columns; ++j) {
      for (int i = top; i < std::min(top + tile_rows, rows); ++i) visit(i, j);
    }
  }
}

// The source and the target may be the same array, as in the in-place case of substitute_forward.
template <class T>
void conjugate_into(const T* from, offset count, T* to) {
  std::transform(from, from + count, to, [](T x) { return conjugate(x); });
}

/// The last row of a block is never moved.
template <class T>
void interchange(int width, const int* pivots, T* x) {
  // With a width of 1 the span of rows is 1 to 0, and nothing is exchanged.
  layer::laswp(1, x, width, 1, width - 1, pivots, 1);
}

}  // namespace

template <class T>
void* dense_steps<T>::values_at(int selector, offset position) const {
  // Positions count from 1. Any selector other than u_panel leads to the L values.
  return (selector == panel_selector::u_panel ? op.u_values : op.factor_values) + (position - 1);
}

template <class T>
supernode_view<T> dense_steps<T>::view_of(const placed_supernode& s) const {
  // Turns positions that count from 1 into pointers. Null marks what a method lacks: U without a U
  // panel, pivots for Cholesky, column pivots if the driver gives none. The steps below test for
  // these nulls, so they must not become offsets from a null pointer.
  int* const column_pivots = op.pivoting.column_pivots;
  return {s,
          frame.row_index + (s.row_position - 1),
          op.factor_values + (s.l_position - 1),
          frame.has_u() ? op.u_values + (s.u_position - 1) : nullptr,
          frame.method != panel_method::cholesky ? op.pivots + s.first_row : nullptr,
          column_pivots != nullptr ? column_pivots + s.first_row : nullptr};
}

template <class T>
void dense_steps<T>::clear_work() const {
  std::fill_n(op.dbl_work, op.dbl_work_len, T{});
}

template <class T>
T dense_steps<T>::value_to_store(const assembly_buffers& lists, int column, int entry) const {
  const int source = lists.source[entry];
  // The size of a target is its place and the sign is a flag, which is why other uses take the
  // absolute value.
  const bool is_mirrored = lists.target[entry] <= 0;
  T x = op.a_values[source - 1];
  if (lists.scale_index != nullptr) {
    const real_t<T>* const scale = op.pivoting.scale;
    // With U, the factors used here lie behind the first int_work_len elements of scale; otherwise
    // both lookups start at its beginning.
    const real_t<T> by_row =
        scale[(frame.has_u() ? op.int_work_len : 0) + lists.scale_index[entry] - 1];
    const real_t<T> by_column =
        scale[(is_mirrored ? op.perm[column - 1] : op.value_scale_index[source - 1]) - 1];
    // Floating-point products depend on their order in the last bits, so merging the two forms
    // would change results slightly.
    x = is_complex<T> || is_mirrored ? (by_column * by_row) * x : (by_row * x) * by_column;
  }
  return is_mirrored ? mirror(x) : x;
}

template <class T>
void dense_steps<T>::assemble(const placed_supernode& placed) const {
  const view s = view_of(placed);
  const auto load = [&](const assembly_buffers& lists, T* panel, offset start, offset size) {
    std::fill_n(panel, size, T{});
    for_each_entry(lists, s, [&](int column, int entry) {
      // Targets count from 1 over the whole store, and start is what lies before this panel:
      // target 57 with start 50 goes to element 6. The value is assigned, not added, so of two
      // entries with one target the later stays.
      panel[std::abs(lists.target[entry]) - 1 - start] = value_to_store(lists, column, entry);
    });
  };
  if (frame.has_u()) load(frame.u_lists, s.u, s.u_start, s.u_size());
  load(frame.l_lists, s.l, s.l_start, s.l_size());
  keep_matrix_entries(placed);
}

/// Unscaled: the diagonal, or for L U the whole diagonal block.
template <class T>
void dense_steps<T>::keep_matrix_entries(const placed_supernode& s) const {
  if (frame.diagonal_flag != 1) return;
  // Entries that the matrix does not list are not visited below, so their zeros have to come from
  // here.
  if (frame.has_u()) std::fill_n(block_copy(s.width), offset{s.width} * s.width, T{});
  const assembly_buffers& lists = frame.l_lists;
  for_each_entry(lists, s, [&](int column, int entry) {
    // The row within the panel, from 0: with a column start of 51, target 53 gives row 2.
    const int i = static_cast<int>(std::abs(lists.target[entry]) - frame.value_start[column - 1]);
    const int j = column - s.first_column;
    const T x = op.a_values[lists.source[entry] - 1];
    if (!frame.has_u() && i == j) op.matrix_diagonal[column - 1] = x;
    if (frame.has_u() && i < s.width) *at(block_copy(s.width), s.width, i, j) = x;
  });
}

template <class T>
void dense_steps<T>::update(const placed_supernode& s, const placed_tail& source) const {
  // The kernels agree on the arguments before and after of_the_method, so the argument order is
  // written once and each method adds its own in the middle.
  const auto call = [&](const auto& kernel, auto... of_the_method) {
    kernel(s.height, s.width, s.first_column, s.last_column(), s.l_start + 1, s.l_position,
           s.row_position, source.trail, source.width, source.l_position, source.row_position,
           source.ldl, op.pivoting.diagonal_pivoting, op.pivots, source.first_column,
           of_the_method..., 1, op.slice_count, op.int_work_len, op.factor_values, frame.row_index,
           frame.value_start, frame.row_map, op.int_work, op.dbl_work_len, op.dbl_work, 0,
           &frame.error);
  };
  if (frame.has_u()) {
    call(kmodju, s.u_start + 1, s.u_position, source.u_position, frame.u_value_start, op.u_values,
         source.ldu);
  } else if (frame.method == panel_method::cholesky) {
    call(kmodj);
  } else if (frame.hermitian) {
    call(hermitian_kmodjdl, diagonal_record_, 2);
  } else {
    call(kmodjdl, diagonal_record_, 2);
  }
}

template <class T>
bool dense_steps<T>::factor(const placed_supernode& placed) const {
  // On failure the diagonals are not recorded, and frame.error holds the reason. The L U step has
  // no failing outcome.
  const view s = view_of(placed);
  if (frame.has_u()) {
    lu_step(s);
  } else if (!(frame.method == panel_method::cholesky ? cholesky_step(s) : indefinite_step(s))) {
    return false;
  }
  keep_diagonals(s);
  return true;
}

template <class T>
bool dense_steps<T>::cholesky_step(const view& s) const {
  int info = 0;
  core::potrf('L', s.width, s.l, s.height, &info);
  if (info != 0) {
    // A positive info is the order, from 1, of the leading minor that is not positive definite.
    // With first_row 10 and info 3 the error becomes perm[12].
    frame.error = info > 0 ? op.perm[s.first_row + info - 1] : -1;
    return false;
  }
  if (s.below() > 0) {
    layer::trsm('R', 'L', adjoint<T>, 'N', s.below(), s.width, T{1}, s.l, s.height, s.l_below(),
                s.height);
  }
  return true;
}

template <class T>
bool dense_steps<T>::indefinite_step(const view& s) const {
  // solve_below_bunch_kaufman needs room for all rows below the block. Testing before the
  // factorization leaves the panel untouched on refusal.
  if (is_bunch_kaufman() && s.u_size() > op.dbl_work_len) {
    frame.error = ZEB_KIV_NO_MEMORY;
    return false;
  }
  pivot_counts counts;
  if (factor_indefinite_block(s, counts) != 0) {
    frame.error = -1;
    return false;
  }
  *op.pivoting.perturbed += counts.perturbed;
  *op.pivoting.positive += counts.positive;
  *op.pivoting.negative += counts.negative;
  if (s.below() > 0) {
    // With diagonal pivoting the same exchanges act on rows and columns, so the row pivots serve
    // as column pivots for the rows below.
    is_bunch_kaufman() ? solve_below_bunch_kaufman(s) : solve_below_with_u(s, s.pivots);
  }
  return true;
}

/// Diagonal pivoting leaves an L U form of the block, whose U is D L'.
template <class T>
int dense_steps<T>::factor_indefinite_block(const view& s, pivot_counts& counts) const {
  int info = 0;
  if (is_bunch_kaufman()) {
    const auto call = [&](const auto& kernel) {
      kernel('L', s.width, s.l, s.height, s.pivots, &counts.perturbed, &counts.positive,
             &counts.negative, op.pivoting.pivot_threshold, &info);
    };
    frame.hermitian ? call(hetf2) : call(sytf2);
    return info;
  }
  // getf2 works on the full square, but assembly and updates keep the lower triangle, so the upper
  // one is filled from it first.
  for (int j = 0; j < s.width; ++j) {
    for (int i = j + 1; i < s.width; ++i) {
      *at(s.l, s.height, j, i) = mirror(*at(s.l, s.height, i, j));
    }
  }
  getf2(s.width, s.width, s.l, s.height, s.pivots, &counts.perturbed, &counts.positive,
        &counts.negative, op.pivoting.pivot_threshold,
        frame.diagonal_flag == 1 ? op.matrix_diagonal + s.first_row : s.l, frame.diagonal_flag,
        &info);
  return info;
}

/// Each row below the block becomes a right-hand side in the work array, which is left cleared.
template <class T>
void dense_steps<T>::solve_below_bunch_kaufman(const view& s) const {
  // The solver wants right-hand sides as columns, so row i goes to column i of a buffer with width
  // rows. For hermitian matrices the values are conjugated on the way there and again on the way
  // back.
  const int below = s.below();
  T* const rows = op.dbl_work;
  for_each_in_tiles(below, s.width, [&](int i, int j) {
    *at(rows, s.width, j, i) = mirror(*at(s.l_below(), s.height, i, j));
  });
  (frame.hermitian ? bklfw<T>.hermitian : bklfw<T>.symmetric)(
      "L", &s.width, &below, s.l, &s.height, s.pivots, rows, &s.width, &frame.error);
  for_each_in_tiles(below, s.width, [&](int i, int j) {
    *at(s.l_below(), s.height, i, j) = mirror(std::exchange(*at(rows, s.width, j, i), T{}));
  });
}

template <class T>
void dense_steps<T>::solve_below_with_u(const view& s, const int* column_pivots) const {
  // The columns must be in the order of the factored block before the solve with its U.
  if (column_pivots != nullptr) luspym(s.below(), s.width, s.l_below(), s.height, column_pivots);
  layer::trsm('R', 'U', 'N', 'N', s.below(), s.width, T{1}, s.l, s.height, s.l_below(), s.height);
}

/// A pivot that cannot serve stops nothing: it shows in the diagonal record.
template <class T>
void dense_steps<T>::lu_step(const view& s) const {
  int unread_info = 0;
  if (frame.method == panel_method::row_pivots) {
    layer::getrf(s.width, s.width, s.l, s.height, s.pivots, &unread_info);
  } else {
    const bool keeps = frame.diagonal_flag == 1;
    // Without kept entries s.l merely fills the two pointer arguments, and diagonal_flag tells the
    // kernel which case it has. With them, keep_matrix_entries must have run for this supernode.
    getc2(s.width, s.l, s.height, s.pivots, s.column_pivots, op.pivoting.perturbed,
          op.pivoting.pivot_threshold, keeps ? op.matrix_diagonal + s.first_row : s.l,
          keeps ? block_copy(s.width) : s.l, frame.diagonal_flag, &unread_info);
  }
  if (s.below() == 0) return;
  solve_below_with_u(s, s.column_pivots);
  // The U panel is stored transposed, with a row for each column behind the block. Row exchanges
  // of the block are therefore column exchanges here, and the solve with L comes from the right.
  lusp(s.below(), s.width, s.u, s.below(), s.pivots);
  layer::trsm('R', 'L', 'T', 'U', s.below(), s.width, T{1}, s.l, s.height, s.u, s.below());
}

template <class T>
void dense_steps<T>::keep_diagonals(const view& s) const {
  for (int j = 0; j < s.width; ++j) {
    const offset column = s.first_row + j;
    const T d = s.diagonal(j);
    if (frame.diagonal_flag == 1) {
      op.factor_diagonal[column] = is_positive_definite(*op.matrix_type) ? d * d : d;
    }
    if (is_bunch_kaufman()) {
      // Bunch-Kaufman needs two values for each column, the diagonal and the one below it, as
      // pivots may be 2 by 2. Column 4, from 0, fills elements 8 and 9.
      diagonal_record_[2 * column] = d;
      diagonal_record_[2 * column + 1] = j + 1 < s.height ? *at(s.l, s.height, j + 1, j) : T{};
    } else {
      diagonal_record_[column] = frame.method == panel_method::cholesky ? d * d : d;
    }
  }
}

template <class T>
void dense_steps<T>::substitute_forward(const placed_supernode& placed) const {
  if (forward_.work == nullptr) return;
  view s = view_of(placed);
  // has_u comes first, so transpose_mode is read for L U alone. A transposed system begins with U,
  // whose transpose is lower triangular.
  if (frame.has_u() && *op.transpose_mode != 0) return forward_with_u(s);
  if (!forward_.conjugates) return forward_with_l(s);

  // Without a separate panel the stored factor holds conjugates during the substitution, so
  // nothing else may read it until the last line turns it back.
  const bool in_place = forward_.conjugated_panel == nullptr;
  const T* const panel = in_place ? s.l : std::exchange(s.l, forward_.conjugated_panel);
  conjugate_into(panel, s.l_size(), s.l);
  forward_with_l(s);
  if (in_place) conjugate_into(s.l, s.l_size(), s.l);
}

template <class T>
void dense_steps<T>::forward_with_l(const view& s) const {
  T* const x = op.rhs + s.first_row;
  if (is_bunch_kaufman()) {
    const int one = 1;
    (frame.hermitian ? bklfw_noscal<T>.hermitian : bklfw_noscal<T>.symmetric)(
        "L", &s.width, &one, s.l, &s.height, s.pivots, x, &s.width, &frame.error);
  } else {
    const bool is_cholesky = frame.method == panel_method::cholesky;
    // Cholesky has no pivots and a diagonal that is not 1; the other forms need the exchanges
    // first and have an implied unit diagonal.
    if (!is_cholesky) interchange(s.width, s.pivots, x);
    layer::trsm('L', 'L', 'N', is_cholesky ? 'N' : 'U', s.width, 1, T{1}, s.l, s.height, x,
                s.width);
  }
  layer::gemv('N', s.below(), s.width, T{-1}, s.l_below(), s.height, x, 1, T{0}, forward_.work, 1);
  add_work_to_rows_below(s);
}

template <class T>
void dense_steps<T>::forward_with_u(const view& s) const {
  T* const x = op.rhs + s.first_row;
  const bool is_adjoint = *op.transpose_mode == 2;
  const int below = s.below();
  if (s.column_pivots != nullptr) interchange(s.width, s.column_pivots, x);
  layer::trsm('L', 'U', is_adjoint ? 'C' : 'T', 'N', s.width, 1, T{1}, s.l, s.height, x, s.width);
  // The leading dimension of U is below, and BLAS does not accept 0 for it.
  if (below == 0) return;
  if (is_complex<T> && is_adjoint) {
    // gemv cannot conjugate without transposing, so x goes in as a row.
    layer::gemm('N', 'C', 1, below, s.width, T{-1}, x, 1, s.u, below, T{0}, forward_.work, 1);
  } else {
    layer::gemv('N', below, s.width, T{-1}, s.u, below, x, 1, T{0}, forward_.work, 1);
  }
  add_work_to_rows_below(s);
}

template <class T>
void dense_steps<T>::add_work_to_rows_below(const view& s) const {
  // Gathers the product, already negated, into scattered rows that count from 1: row 8 is rhs[7].
  // The work array is zero again afterwards.
  for (int i = 0; i < s.below(); ++i) {
    op.rhs[s.rows_below()[i] - 1] += std::exchange(forward_.work[i], T{});
  }
}

// The member bodies are in this source file, so a further value type needs a line here to link.
template class dense_steps<float>;
template class dense_steps<double>;
template class dense_steps<zeb_complex_float>;
template class dense_steps<zeb_complex_double>;

}  // namespace zeb::direct_solver
