/// The table of ratios. A file of this folder adds its rows through a `family`.
#pragma once

#include <string>

#include "tests/support/matrix.hpp"
#include "tests/support/timing.hpp"
#include "zeb/serv.hpp"

namespace zeb::bench {

using test::action;
using test::matrix;
using test::random_matrix;

/// One row: the layer on all threads against two others, side by side.
struct contest {
  std::string problem;
  action layer;
  /// One serial kernel call or the serial LAPACK routine; it runs with OpenBLAS and the layer both
  /// at one thread. Left out: `layer` itself on one thread.
  action serial = {};
  /// What a user would call instead; it runs with OpenBLAS on all threads. May be left out.
  action openblas = {};
  /// Restores the input before each run, untimed. May be left out.
  action reset = {};
};

/// Measures a row and prints it.
void measure(const contest& row);

/// Registers the function that measures a family's rows: `const family gemm("gemm", [] { ... });`
struct family {
  family(const char* name, void (*rows)());
};

/// Sizes as "2000 x 100".
template <class... Sizes>
std::string by(int first, Sizes... rest) {
  return (std::to_string(first) + ... + (" x " + std::to_string(rest)));
}

}  // namespace zeb::bench
