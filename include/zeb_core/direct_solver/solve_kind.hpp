/// What a solve does, apart from its numbers: which factor it has, which system it solves, and
/// which steps it runs.
#pragma once

#include "zeb_core/column_loops.hpp"
#include "zeb_core/direct_solver/codes.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::direct_solver {

enum class transposition { none, transposed, adjoint };

/// From a `trans` argument or control entry 67.
constexpr transposition transposition_of(int trans) {
  if (trans == 0) return transposition::none;
  return trans == 2 ? transposition::adjoint : transposition::transposed;
}

/// From parameter 11 or the context's `transpose`, which have the two the other way round.
constexpr transposition transposition_of_parameter(int system) {
  if (system == 0) return transposition::none;
  return system == 1 ? transposition::adjoint : transposition::transposed;
}

enum class factor_form { cholesky, ldl_diagonal, ldl_bunch_kaufman, lu };

/// From the words of the drivers that carry all types.
constexpr factor_form factor_form_of(int has_u, int factor_kind, int diagonal_pivoting) {
  if (has_u != 0) return factor_form::lu;
  if (factor_kind != 2) return factor_form::cholesky;
  return diagonal_pivoting != 0 ? factor_form::ldl_diagonal : factor_form::ldl_bunch_kaufman;
}

struct solve_kind {
  factor_form form;
  bool hermitian = false;   ///< The right factor is the adjoint of L, and not its transpose.
  bool transposed = false;  ///< L U only: L and U change places, and so do their interchanges.
  bool conjugated = false;  ///< The system is that of the conjugate factor.

  /// A transposition of a symmetric or Hermitian matrix is its conjugate, or nothing at all.
  template <class T>
  static constexpr solve_kind of(factor_form form, int conj_sign, transposition system) {
    if (form == factor_form::lu) {
      return {form, false, system != transposition::none,
              is_complex<T> && system == transposition::adjoint};
    }
    const bool hermitian = is_complex<T> && conj_sign != 1;
    const auto mirror = hermitian ? transposition::transposed : transposition::adjoint;
    return {form, hermitian, false, is_complex<T> && system == mirror};
  }

  /// `pivoting` is parameter 20.
  template <class T>
  static constexpr solve_kind of_type(int type, int pivoting, transposition system) {
    return of<T>(
        factor_form_of(has_u_of(type), factor_kind_of(type), diagonal_pivoting_of(type, pivoting)),
        conj_sign_of(type), system);
  }

  constexpr bool is_lu() const { return form == factor_form::lu; }
  constexpr bool is_bunch_kaufman() const { return form == factor_form::ldl_bunch_kaufman; }
  constexpr bool has_diagonal() const {
    return form == factor_form::ldl_diagonal || is_bunch_kaufman();
  }

  constexpr bool conjugates_backward() const { return conjugated != hermitian; }

  constexpr triangle forward_triangle() const {
    const bool unit = is_lu() ? !transposed : has_diagonal();
    return {.upper = transposed, .transposed = transposed, .conjugated = conjugated, .unit = unit};
  }

  constexpr triangle backward_triangle() const {
    const bool upper = is_lu() && !transposed;
    const bool unit = is_lu() ? transposed : has_diagonal();
    return {
        .upper = upper, .transposed = !upper, .conjugated = conjugates_backward(), .unit = unit};
  }
};

struct solve_phases {
  bool forward, diagonal, backward;

  /// Mode 0 is a whole solve, 1 to 3 are its steps, and any other is nothing.
  static constexpr solve_phases of(int mode, bool diagonal_follows_forward = false) {
    return {mode == 0 || mode == 1,
            mode == 0 || mode == 2 || (mode == 1 && diagonal_follows_forward),
            mode == 0 || mode == 3};
  }
};

/// The codes of ZEB_KIV_PARTIAL: whether b is zero outside the marked rows, and whether x is wanted
/// only there.
constexpr bool has_partial_rhs(int partial) { return partial == 1 || partial == 2; }
constexpr bool has_partial_solution(int partial) { return partial == 1 || partial == 3; }

/// The mode and the supernodes that a driver with a range is to be told.
struct solve_extent {
  int mode;
  supernode_range range;
  bool diagonal_follows_forward = false;

  /// One step of a solve that is split at a Schur complement. The diagonal step is a whole solve
  /// with the complement; the others concern what stands before it.
  static constexpr solve_extent of_split_step(int mode, int first_of_complement, int nsuper) {
    if (mode == 2) return {0, {first_of_complement, nsuper}};
    return {mode, {1, first_of_complement - 1}, true};
  }
};

/// What a gather or a scatter does with the factors of a scaled matrix. The two ends of a whole
/// solve are scaled as the matrix was. Between single steps an indefinite factor's vectors are
/// scaled there and back again, and the others' are only permuted.
struct transfer_scaling {
  bool scales;  ///< And matches, on the side of the rows.
  bool divides;

  static constexpr transfer_scaling of_gather(const int* control) { return of(control, 3); }
  static constexpr transfer_scaling of_scatter(const int* control) { return of(control, 1); }

 private:
  static constexpr transfer_scaling of(const int* control, int dividing_mode) {
    const int mode = control[control_entry::solve_mode];
    const bool is_between_steps = mode == 2 || mode == dividing_mode;
    return {control[control_entry::matched] > 0 &&
                (!is_between_steps || is_indefinite(control[control_entry::type])),
            mode == dividing_mode};
  }
};

}  // namespace zeb::direct_solver
