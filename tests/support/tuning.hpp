/// Stands in for the core's tuning answers, so that a test can steer a driver down each path. For
/// one file of a program only.
#pragma once

#include <optional>

#include "tests/support/core_watch.hpp"
#include "zeb_core/lapack/auxiliary.hpp"

namespace zeb::test {

/// What is left out stays the core's own answer, and so does a query with the option "B".
struct tuning {
  std::optional<int> block_size = {}, least_block_size = {}, crossover = {};
};

/// Gives these answers for every routine while it lives.
class tuned {
 public:
  explicit tuned(tuning answers) { current = answers; }
  ~tuned() { current = {}; }

  static inline tuning current;
};

}  // namespace zeb::test

int zeb_lapack_ilaenv(const int* query, const char* name, const char* options, const int* n1,
                      const int* n2, const int* n3, const int* n4) noexcept {
  const auto& [block_size, least_block_size, crossover] = zeb::test::tuned::current;
  const auto answer = *query == 1 ? block_size : *query == 2 ? least_block_size : crossover;
  if (answer && *query <= 3 && options[0] != 'B') return *answer;
  return ZEB_CORES_OWN(zeb_lapack_ilaenv)(query, name, options, n1, n2, n3, n4);
}
