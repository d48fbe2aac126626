/// The table of the fused routines as data, and the choice of a row by type and options.
#pragma once

#include <algorithm>
#include <optional>
#include <tuple>

#include "zeb/direct_solver/fused.h"
#include "zeb_core/direct_solver/names.hpp"
#include "zeb_core/direct_solver/solve_kind.hpp"

namespace zeb::direct_solver {

template <class T>
using fused_routine = ZEB_KIV_FUSED((*), T);

/// The thirteen arguments, as they came.
template <class T>
struct fused_arguments {
  const int *matrix_number, *phase;
  int* params;
  const int *row_ptr, *col_idx;
  const T* values;
  const double* fct_value;
  const int* change_list;
  T* x;
  const T* b;
  void* const* handle;
  const int* msg_level;
  int* error;

  void pass_to(fused_routine<T> routine) const {
    routine(matrix_number, phase, params, row_ptr, col_idx, values, fct_value, change_list, x, b,
            handle, msg_level, error);
  }
};

/// That record, inside a function declared by ZEB_KIV_FUSED.
#define ZEB_FUSED_ARGUMENTS                                                                       \
  {                                                                                               \
    matrix_number, phase, params, row_ptr, col_idx, values, fct_value, change_list, x, b, handle, \
        msg_level, error                                                                          \
  }

/// The parameter entries for which a row stands.
struct fused_row {
  int type, pivoting, system;

  constexpr bool operator==(const fused_row&) const = default;

  template <class T>
  constexpr solve_kind kind() const {
    return solve_kind::of_type<T>(type, pivoting, transposition_of_parameter(system));
  }
};

/// The row that serves these settings. A type that is not one of T's counts as indefinite. Only
/// type 13 has systems without a row.
template <class T>
constexpr std::optional<fused_row> fused_row_for(int type, const int* params) {
  const bool is_of_field = is_matrix_type(type) && is_complex_type(type) == is_complex<T>;
  if (!is_of_field) type = is_complex<T> ? -4 : -2;
  const int system = params[ZEB_KIV_SYSTEM];
  const int pivoting = 1 - diagonal_pivoting_of(type, params[ZEB_KIV_PIVOTING]);
  if (type == 13 && (system < 0 || system > 2)) return std::nullopt;
  if (type == 11) return fused_row{type, pivoting, system != 0 ? 2 : 0};
  const bool differs =
      type == 13 || (type == 6 && system == 1) || (is_hermitian(type) && system == 2);
  return fused_row{type, pivoting, differs ? system : 0};
}

/// The entry of a table whose `row` is this one.
template <class Table>
constexpr const auto& entry_for(const Table& table, fused_row row) {
  return *std::ranges::find(table, row, [](const auto& entry) { return entry.row; });
}

/// Which of the four routines of a row, or of the four refinement drivers.
struct fused_form {
  bool is_twin;  ///< _seq
  bool has_nrhs;

  constexpr int index() const { return 2 * has_nrhs + is_twin; }
};

template <class T>
struct fused_routines {
  fused_row row;
  fused_routine<T> by_form[4];
};

#define ZEB_LAZILY(function) &lazily_bound<function>::call
#define ZEB_ROUTINES_OF_ROW(kind, system, field, T, type, pivoting, option, ...) \
  {{type, pivoting, option},                                                     \
   {ZEB_LAZILY(ZEB_KIV_FUSED_NAME(kind, system, , field)),                       \
    ZEB_LAZILY(ZEB_KIV_FUSED_NAME(kind, system, _seq, field)),                   \
    ZEB_LAZILY(ZEB_KIV_FUSED_NAME(kind, system, _nrhs, field)),                  \
    ZEB_LAZILY(ZEB_KIV_FUSED_NAME(kind, system, _seq_nrhs, field))}},

template <class T>
fused_routine<T> fused_routine_for(fused_row row, fused_form form) {
  if constexpr (is_complex<T>) {
    static constexpr fused_routines<T> table[] = {
      ZEB_KIV_FOR_COMPLEX_FUSED_ROWS(ZEB_ROUTINES_OF_ROW)
    };
    return entry_for(table, row).by_form[form.index()];
  } else {
    static constexpr fused_routines<T> table[] = {
      ZEB_KIV_FOR_REAL_FUSED_ROWS(ZEB_ROUTINES_OF_ROW)
    };
    return entry_for(table, row).by_form[form.index()];
  }
}

/// The real or the complex member of a pair.
#define ZEB_FUSED_MEMBER(T, stem) \
  std::get<is_complex<T>>(        \
      std::tuple{ZEB_LAZILY(zeb_kiv_##stem##_real), ZEB_LAZILY(zeb_kiv_##stem##_cmplx)})

template <class T>
fused_routine<T> chunk_solve_for(bool is_twin) {
  return is_twin ? ZEB_FUSED_MEMBER(T, kiv_slv_nrhs_seq) : ZEB_FUSED_MEMBER(T, kiv_slv_nrhs_par);
}

template <class T>
fused_routine<T> refinement_driver_for(fused_form form) {
  constexpr fused_routine<T> by_form[] = {
      ZEB_FUSED_MEMBER(T, iter_ref_par), ZEB_FUSED_MEMBER(T, iter_ref_seq),
      ZEB_FUSED_MEMBER(T, iter_ref_par_nrhs), ZEB_FUSED_MEMBER(T, iter_ref_seq_nrhs)};
  return by_form[form.index()];
}

}  // namespace zeb::direct_solver
