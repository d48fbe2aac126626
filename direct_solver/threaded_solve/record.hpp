/// What a launcher of the threaded solve is told, and the kinds of system that it knows.
#pragma once

#include <optional>

#include "zeb_core/direct_solver/solve_kind.hpp"
#include "zeb_core/direct_solver/supernode.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::direct_solver {

/// _t solves with the transpose and _c with the adjoint, where that is another matrix.
enum class sssslv_kind {
  sym_pos,
  her_pos,
  her_pos_t,
  sym_indef_diag,
  sym_indef_diag_c,
  sym_indef_bk,
  sym_indef_bk_c,
  her_indef_diag,
  her_indef_diag_t,
  her_indef_bk,
  her_indef_bk_t,
  unsym,
  unsym_t,
  unsym_c
};

/// `pivoting` and `trans` are the control array's. Empty unless the type is one of this field.
constexpr std::optional<sssslv_kind> sssslv_kind_for(bool is_real, int type, int pivoting,
                                                     int trans) {
  using enum sssslv_kind;
  constexpr struct {
    int type;
    bool bunch_kaufman;
    sssslv_kind plain, transposed, adjoint, other;  // By `trans`.
  } table[] = {{2, false, sym_pos, sym_pos, sym_pos, sym_pos},
               {-2, false, sym_indef_diag, sym_indef_diag, sym_indef_diag, sym_indef_diag},
               {-2, true, sym_indef_bk, sym_indef_bk, sym_indef_bk, sym_indef_bk},
               {11, false, unsym, unsym_t, unsym_t, unsym_t},
               {4, false, her_pos, her_pos_t, her_pos, her_pos},
               {-4, false, her_indef_diag, her_indef_diag_t, her_indef_diag, her_indef_diag},
               {-4, true, her_indef_bk, her_indef_bk_t, her_indef_bk, her_indef_bk},
               {6, false, sym_indef_diag, sym_indef_diag, sym_indef_diag_c, sym_indef_diag},
               {6, true, sym_indef_bk, sym_indef_bk, sym_indef_bk_c, sym_indef_bk},
               {13, false, unsym, unsym_t, unsym_c, unsym_c}};

  if (is_real == is_complex_type(type)) return std::nullopt;
  for (const auto& row : table) {
    if (row.type != type || row.bunch_kaufman != (diagonal_pivoting_of(type, pivoting) == 0))
      continue;
    return trans == 0   ? row.plain
           : trans == 1 ? row.transposed
           : trans == 2 ? row.adjoint
                        : row.other;
  }
  return std::nullopt;
}

/// The steps of substitution.hpp that make a kind.
constexpr solve_kind steps_of(sssslv_kind kind) {
  using enum factor_form;
  constexpr solve_kind in_order_of_kinds[] = {
      {.form = cholesky},
      {.form = cholesky, .hermitian = true},
      {.form = cholesky, .hermitian = true, .conjugated = true},
      {.form = ldl_diagonal},
      {.form = ldl_diagonal, .conjugated = true},
      {.form = ldl_bunch_kaufman},
      {.form = ldl_bunch_kaufman, .conjugated = true},
      {.form = ldl_diagonal, .hermitian = true},
      {.form = ldl_diagonal, .hermitian = true, .conjugated = true},
      {.form = ldl_bunch_kaufman, .hermitian = true},
      {.form = ldl_bunch_kaufman, .hermitian = true, .conjugated = true},
      {.form = lu},
      {.form = lu, .transposed = true},
      {.form = lu, .transposed = true, .conjugated = true}};
  return in_order_of_kinds[static_cast<int>(kind)];
}

/// The storage is the layout's.
template <class T>
struct sssslv_record {
  sssslv_kind kind;
  factor_view<T> factor;
  int nrows, nsuper;
  int nrhs;
  T* x;           ///< In the factor's order; the columns are solved in place, one after another.
  int work1_len;  ///< The height of the tallest panel, in rows.
  int solve_mode;

  /// On entry, the first is 1 to leave the marks alone and the second the kind of a partial solve:
  /// 3 widens the forward sweep to all supernodes, and 2 the backward one. The forward sweep then
  /// leaves in each supernode's mark where its row list passes out of its part, or 0.
  int* supernode_marks;

  /// The distributed launcher overrides these two with their defaults.
  supernode_range range = {1, nsuper};
  bool diag_with_forward = false;
};

}  // namespace zeb::direct_solver
