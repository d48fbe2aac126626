/// Stands in for the core's tuning answers, so that a test can steer a driver down each path. For
/// one file of a program only.
#pragma once

#include <functional>
#include <optional>
#include <utility>

#include "tests/support/core_watch.hpp"
#include "zeb_core/lapack/auxiliary.hpp"

namespace zeb::test {

/// What is left out stays the core's own answer, and so does a query with the option "B".
struct tuning {
  std::optional<int> block_size = {}, least_block_size = {}, crossover = {};
};

struct tuning_question {
  int query;
  char option;
  int n1, n2, n3, n4;
};

/// Gives its answers for every routine while it lives.
class tuned {
 public:
  using rule = std::function<std::optional<int>(const tuning_question&)>;

  /// For answers that depend on the sizes, or for further queries.
  explicit tuned(rule answer) : previous_(std::exchange(current, std::move(answer))) {}

  explicit tuned(tuning answers)
      : tuned([answers](const tuning_question& question) -> std::optional<int> {
          if (question.query > 3 || question.option == 'B') return std::nullopt;
          const auto& [block_size, least_block_size, crossover] = answers;
          return question.query == 1   ? block_size
                 : question.query == 2 ? least_block_size
                                       : crossover;
        }) {}

  ~tuned() { current = std::move(previous_); }

  static inline rule current;

 private:
  rule previous_;
};

}  // namespace zeb::test

int zeb_lapack_ilaenv(const int* query, const char* name, const char* options, const int* n1,
                      const int* n2, const int* n3, const int* n4) noexcept {
  if (const auto& rule = zeb::test::tuned::current) {
    if (const auto answer = rule({*query, options[0], *n1, *n2, *n3, *n4})) return *answer;
  }
  return ZEB_CORES_OWN(zeb_lapack_ilaenv)(query, name, options, n1, n2, n3, n4);
}
