/// The table of ratios. A file in the folder of a domain adds its rows through a `family`.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "tests/support/matrix.hpp"
#include "tests/support/timing.hpp"
#include "zeb/serv.hpp"

namespace zeb::bench {

using test::action;
using test::matrix;
using test::random_matrix;

/// What a user would call instead of the layer. OpenBLAS has all threads while it runs.
struct peer {
  std::string name;
  /// Left out, as when the peer is not installed: the row prints without it.
  action work = {};
  /// In place of `work`, for a peer that times itself: the seconds of one run.
  std::function<double()> seconds = {};
  /// The error of its result, printed beside its ratio. May be left out.
  std::function<double()> error = {};
};

/// One row: the layer on all threads against one thread and against its peers, side by side.
struct contest {
  std::string problem;
  action layer;
  /// One serial kernel call or the serial LAPACK routine; it runs with OpenBLAS and the layer both
  /// at one thread, in an arena of one. Left out: `layer` itself on one thread.
  action serial = {};
  /// False where nobody asks for the ratio against one thread, and it would take long.
  bool has_serial = true;
  /// The peer of the dense families. May be left out.
  action openblas = {};
  /// Restores the input before each run, untimed. May be left out.
  action reset = {};
  std::vector<peer> peers = {};
  /// The error of what a run of `layer` has just left behind. May be left out.
  std::function<double()> error = {};
  /// More to print, given the seconds of a run of `layer` that has just ended. May be left out.
  std::function<std::string(double)> remark = {};
};

/// Measures a row and prints it. Returns the seconds of the layer on all threads.
double measure(const contest& row);

/// The text that printf would print.
[[gnu::format(printf, 1, 2)]] std::string formatted(const char* format, ...);

/// Registers the function that measures a family's rows. Its name begins with its domain:
/// `const family gemm("blas/gemm", [] { ... });`
struct family {
  family(const char* name, void (*rows)());
};

/// Sizes as "2000 x 100".
template <class... Sizes>
std::string by(int first, Sizes... rest) {
  return (std::to_string(first) + ... + (" x " + std::to_string(rest)));
}

}  // namespace zeb::bench
