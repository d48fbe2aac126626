/// The tour behind `make run`. A file in the folder of a domain adds its line through a `stop`.
#pragma once

#include <functional>
#include <string>

#include "tests/support/matrix.hpp"
#include "tests/support/timing.hpp"

namespace zeb::tour {

using test::action;
using test::matrix;
using test::random_matrix;
using test::relative_error;

struct demonstration {
  /// Without the prefix of its domain.
  std::string routine;
  /// What it is, a comma, and how large.
  std::string problem;
  /// Restores the input before each run. May be left out.
  action reset = {};
  action work;
  /// The relative residual of what the last run, on all threads, left behind.
  std::function<double()> residual;
};

/// Runs the work on one thread and on all, and prints its line.
void show(const demonstration& what);

/// Registers a function that shows a family; lines appear in the order of these names, which
/// begin with their domain and a slash.
struct stop {
  stop(const char* name, void (*visit)());
};

/// op(A) op(B) by the core's serial kernel, for a residual.
matrix<double> product(char transa, const matrix<double>& a, char transb, const matrix<double>& b);

}  // namespace zeb::tour
