/// What a user can read out of a handle.

#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {
namespace {

/// What body(state) returns, if the last factorization of the handle was sound.
template <class Body>
int with_last_factorization(void* const* handle, Body body) {
  // The order of the answers matters: a null handle is bad input, a handle without a factorization
  // is the wrong phase, and an empty system succeeds without calling the body or writing any
  // output.
  if (handle == nullptr) return ZEB_KIV_BAD_INPUT;
  solver_state_base* const state = state_of(handle);
  if (state == nullptr || state->last_factorized == 0) return ZEB_KIV_WRONG_PHASE;
  return state->n > 0 ? with_whole_state(*state, body) : ZEB_KIV_SUCCESS;
}

template <class T>
void copy_in_callers_order(const solver_state<T>& state, const array<T>& diagonal, T* out) {
  // The permutation counts from 1 and names the caller's column for each column of the factor.
  // With perm 3, 1, 2, the first diagonal entry goes to out[2].
  for (int column = 0; column < state.n; ++column) out[state.perm[column] - 1] = diagonal[column];
}

/// The factor is that of Dr A Dc, and the inverse of A is Dc (Dr A Dc)^-1 Dr.
template <class T>
void copy_inverse_diagonal(const solver_state<T>& state, T* out) {
  for (int s = 0; s < state.nsuper; ++s) {
    const T* const block = &state.context.inv_block_values[state.context.inv_block_offsets[s]];
    // Supernode starts count from 1: starts 1 and 4 give first = 0 and width = 4 - 1 - 0 = 3.
    const int first = state.super_start[s] - 1, width = state.super_start[s + 1] - 1 - first;
    for (int j = 0; j < width; ++j) {
      const int column = state.perm[first + j] - 1;
      out[column] = *at(block, width, j, j);
      if (!state.is_scaled()) continue;
      // On the diagonal the formula comes down to one product with both scales of the same column.
      // They lie n apart in one array, in the caller's order. An entry of 0.5 with scales 2 and 4
      // becomes 4.
      out[column] = out[column] * state.scale[column] * state.scale[state.n + column];
    }
  }
}

template <class T>
int copy_diagonals(const solver_state<T>& state, void* of_matrix, void* of_factor,
                   void* of_inverse) {
  // Every request is checked before anything is copied, so a refusal leaves all three outputs
  // untouched. The factor's diagonal stands for the matrix's as well. A null output is simply not
  // asked for.
  if (((of_matrix != nullptr || of_factor != nullptr) && state.factor_diagonal.empty()) ||
      (of_inverse != nullptr && !state.settings.inverse)) {
    return ZEB_KIV_BAD_SETTINGS;
  }
  if (of_matrix != nullptr) {
    // The cast takes the caller's word for the element type: the array must hold n elements of the
    // type that the handle was factorized in.
    copy_in_callers_order(state, state.matrix_diagonal, static_cast<T*>(of_matrix));
  }
  if (of_factor != nullptr) {
    copy_in_callers_order(state, state.factor_diagonal, static_cast<T*>(of_factor));
  }
  if (of_inverse != nullptr) copy_inverse_diagonal(state, static_cast<T*>(of_inverse));
  return ZEB_KIV_SUCCESS;
}

template <class T>
int copy_complement(const solver_state<T>& state, int* row_starts, int* columns, void* values) {
  if (state.settings.schur == 0 || !state.settings.schur_as_csr) return ZEB_KIV_BAD_SETTINGS;
  const solver_context<T>& context = state.context;
  // The last row start is the number of entries, as rows start from 0: with ns = 2 and starts 0,
  // 2, 3 there are three of each to copy. A caller may fetch the row starts alone first and size
  // the other arrays from the last one.
  const int entries = context.schur_ia[state.ns];
  if (row_starts != nullptr) std::copy_n(context.schur_ia.data(), state.ns + 1, row_starts);
  if (columns != nullptr) std::copy_n(context.schur_ja.data(), entries, columns);
  if (values != nullptr) std::copy_n(context.schur_values.data(), entries, static_cast<T*>(values));
  return ZEB_KIV_SUCCESS;
}

}  // namespace
}  // namespace zeb::direct_solver

using namespace zeb::direct_solver;

ZEB_API int zeb_kiv_vortane_report(void* const* handle, zeb_kiv_report* report) noexcept {
  if (handle == nullptr || report == nullptr) return ZEB_KIV_BAD_INPUT;
  // Needs only a state, not a sound factorization, so the report can also be read after a failure.
  if (state_of(handle) == nullptr) return ZEB_KIV_WRONG_PHASE;
  *report = state_of(handle)->report;
  return ZEB_KIV_SUCCESS;
}

ZEB_API int zeb_kiv_vortane_diagonals(void* const* handle, void* of_matrix, void* of_factor,
                                      void* of_inverse) noexcept {
  return with_last_factorization(handle, [&](const auto& state) {
    return copy_diagonals(state, of_matrix, of_factor, of_inverse);
  });
}

ZEB_API int zeb_kiv_vortane_schur(void* const* handle, int* row_starts, int* columns,
                                  void* values) noexcept {
  return with_last_factorization(handle, [&](const auto& state) {
    return copy_complement(state, row_starts, columns, values);
  });
}
