/// A handle on which a test calls the routines of the fused route itself.
#pragma once

#include <cstring>
#include <vector>

#include "tests/direct_solver/factor_check.hpp"
#include "tests/direct_solver/unbalanced.hpp"
#include "zeb_core/direct_solver/fused_rows.hpp"
#include "zeb_core/direct_solver/work_array.hpp"

namespace zeb::test {

using direct_solver::fused_routine;
using complex = zeb_complex_double;

template <class T>
bool have_same_bits(const std::vector<T>& a, const std::vector<T>& b) {
  return a.size() == b.size() && std::memcmp(a.data(), b.data(), a.size() * sizeof(T)) == 0;
}

/// The matrix is its own clean copy, so the routines can be given its arrays.
template <class T>
class fused_solver : public solver<T> {
 public:
  /// Analyses and factorizes on the fused route, which leaves the state complete.
  fused_solver(int matrix_type, const csr_matrix<T>& whole, const solver_settings& settings = {})
      : solver<T>(matrix_type, whole, settings) {
    EXPECT_EQ(this->set({{ZEB_KIV_FACTOR_PATH, ZEB_KIV_FACTOR_FUSED}}).run(12), 0);
  }

  /// The private parameters, which the routines get.
  int& param(int entry) const { return this->state().params[entry]; }

  /// Returns the error word, which is `untouched` before the call.
  int call(fused_routine<T> routine, int phase, const matrix<T>& b, matrix<T>& x) {
    direct_solver::solver_state<T>& state = this->state();
    state.nrhs = b.columns();
    int error = untouched;
    routine(&this->matrix_number, &phase, state.params.data(), this->a.ia.data(), this->a.ja.data(),
            this->a.a.data(), &state.pivot_threshold, this->permutation.data(), x.data(), b.data(),
            this->handle.data(), &this->message_level, &error);
    return error;
  }

  /// What a call that must succeed makes of an x full of NaN.
  matrix<T> solution(fused_routine<T> routine, int phase, const matrix<T>& b) {
    matrix<T> x(b.rows(), b.columns(), not_a_number<T>, 0);
    EXPECT_EQ(call(routine, phase, b, x), 0);
    EXPECT_TRUE(x.frame_intact());
    return x;
  }

  void list_rows(const std::vector<int>& rows) {
    this->permutation = {static_cast<int>(rows.size())};
    for (const int row : rows) this->permutation.insert(this->permutation.end(), {row, -99});
  }

  direct_solver::numeric_factor<T>& factor() const {
    return this->state().factors[this->matrix_number - 1];
  }

  std::vector<T> panels() const {
    const T* const values = factor().factor_values.data();
    return {values, values + this->state().l_size()};
  }

  /// Fills with NaN all that a routine must not rely on.
  void spoil_work() const {
    this->state().fact_dwork.fill(not_a_number<T>);
    this->state().work.fill(std::byte{0xff});
  }

  static constexpr int untouched = 4321;
};

}  // namespace zeb::test
