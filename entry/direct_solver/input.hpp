/// The caller's arguments: their checks, and the clean copy of the matrix that the layer gets.
#pragma once

#include <span>

#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {

struct callers_pattern {
  int n;
  const int *row_starts, *columns;
  int base;

  int entries() const { return row_starts[n] - base; }
};

/// A copy of some indices, each raised by `shift`.
inline array<int> shifted(const int* indices, std::size_t count, int shift) {
  array<int> copy(count);
  std::transform(indices, indices + count, copy.data(), [=](int index) { return index + shift; });
  return copy;
}

/// Returns ZEB_KIV_BAD_INPUT. At message level 1 it first says on standard error which mistake it
/// is.
__attribute__((format(printf, 2, 3))) int bad_input(int message_level, const char* mistake, ...);

/// Checks that the arrays are there, that the row starts rise from the base, and that every column
/// lies in the matrix and, for a symmetric type, in its upper triangle.
int check_pattern(const callers_pattern& given, int type, int message_level);

/// The number of rows that the permutation argument marks.
int count_marked(const int* marks, int n);

/// Whether a list of changed rows has a count of at least 0 and rows from 0 to n - 1.
bool is_valid_change_list(const int* list, int n);

/// Fills `pattern` and `clean_position`. A missing diagonal entry is added; if `will_be_matched`,
/// only in the marked rows, since the matching gives the others theirs, or leaves them without one
/// in a ring. `marks` may be null.
void make_clean_copy(const callers_pattern& given, bool will_be_matched, const int* marks,
                     solver_state_base& state);

/// The caller's values in the order of the clean copy: themselves, or the state's `clean_values`.
template <class T>
const T* gather_values(solver_state<T>& state, const T* values);

}  // namespace zeb::direct_solver
