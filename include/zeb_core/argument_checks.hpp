/// The checks of a routine's arguments, as a table in the order in which they decide.
#pragma once

#include <initializer_list>

#include "zeb_core/serv.hpp"

namespace zeb {

struct argument_check {
  int position;  ///< From 1.
  bool is_wrong;
};

constexpr bool names_triangle(char uplo) { return uplo == 'U' || uplo == 'L'; }
constexpr bool names_operation(char trans) { return trans == 'N' || trans == 'T' || trans == 'C'; }

/// The position of the first wrong argument, or 0.
constexpr int first_wrong(std::initializer_list<argument_check> checks) {
  for (const argument_check& check : checks) {
    if (check.is_wrong) return check.position;
  }
  return 0;
}

/// Reports the first wrong argument and returns the `info` that says so, or 0.
inline int check_arguments(const char* routine, std::initializer_list<argument_check> checks) {
  const int position = first_wrong(checks);
  return position == 0 ? 0 : core::bad_argument(routine, position);
}

}  // namespace zeb
