#include "entry/direct_solver/proof.hpp"

#include <algorithm>
#include <atomic>
#include <functional>
#include <random>
#include <string_view>

#include "core/parallel.hpp"
#include "entry/direct_solver/column_call.hpp"
#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/magnitude.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {
namespace {

bool are_similar(double size, double other) { return size <= 30 * other && other <= 30 * size; }

/// Of a pair of pivots the element that joins them counts.
template <class T>
bool has_pivots_like(double size, const supernode_view<T>& s) {
  for (int k = 0; k < s.width; ++k) {
    const bool is_pair = s.pivots[k] < 0;
    const T pivot = is_pair ? *at(s.l, s.height, k + 1, k) : s.diagonal(k);
    if (!are_similar(size, cabs1(pivot))) return false;
    k += is_pair;
  }
  return true;
}

/// Small pivots make the other elements grow, and large ones have grown; and what is rounding in
/// the scaled x may be much more in x. Pivots on disk are taken for uneven, since a trial costs
/// little more than to read them.
template <class T>
bool is_even(const solver_call<T>& call) {
  constexpr int least_rows = 20000;
  const solver_state<T>& state = call.state;
  if (call.factor_by == factor_route::diagonal) return true;
  if (state.settings.out_of_core != ZEB_KIV_IN_MEMORY) return false;
  const auto is_like_first = [&](double factor) { return are_similar(factor, state.scale[0]); };
  if (state.is_scaled() && !std::ranges::all_of(state.scale, is_like_first)) return false;

  const factor_view<T> factor = state.view_of(call.factor());
  const double first_pivot = cabs1(factor.factor_values[0]);
  std::atomic<bool> has_other = false;
  core::run_sections(std::min(call.threads, state.nrows / least_rows), [&](int index, int count) {
    const share supernodes = balanced_share(index, count, state.nsuper);
    for (int s = supernodes.first; s < supernodes.end() && !has_other; ++s) {
      if (!has_pivots_like(first_pivot, factor.supernode(s + 1))) has_other = true;
    }
  });
  return !has_other;
}

/// Of the matrix's values but for their signs: the weights come from the sums of its rows.
template <class T>
std::size_t fingerprint_of(const accuracy<T>& check) {
  const array<double>& weights = check.weights();
  return std::hash<std::string_view>()(
      {reinterpret_cast<const char*>(weights.data()), weights.bytes()});
}

/// A solve for the product with numbers from 1 to 2, so that every row takes part. They are random,
/// since simple ones may leave nothing to round.
template <class T>
class trial {
 public:
  explicit trial(const solver_call<T>& whole)
      : numbers_(whole.state.nrows),
        b_(numbers_.size()),
        x_(numbers_.size()),
        call_(whole, 1, b_.data(), x_.data()) {
    std::minstd_rand random;
    for (T& number : numbers_) {
      number = 1 + static_cast<real_t<T>>(random()) / std::minstd_rand::max();
    }
    call_.msglvl = 0;
    multiply_by_matrix(call_, numbers_.data(), call_.b);
    // A factor on disk may be unreadable, but the caller's own solve will report that.
    if (plain_solve<T>({.call = call_, .b = call_.b, .x = call_.x}) != 0) throw std::bad_alloc();
  }

  solver_call<T>& call() { return call_; }

  bool has_found_numbers() const {
    constexpr double few = 0.001;
    return std::ranges::equal(x_, numbers_,
                              [](T found, T number) { return cabs1(found - number) <= few; });
  }

 private:
  array<T> numbers_, b_, x_;
  column_call<T> call_;
};

/// The result must be better than a caller's, whose b may be harder.
template <class T>
bool passes_trial(const solver_call<T>& call, std::size_t tested_with) {
  trial<T> trial(call);
  const accuracy<T> check(trial.call());
  // Who passes other values by now wants the factor as it is.
  if (fingerprint_of(check) != tested_with) return true;
  return check.verdict() == ZEB_KIV_SUCCESS &&
         (!call.factor().has_outgrown_scale || trial.has_found_numbers());
}

}  // namespace

template <class T>
void note_plain_solution(const solver_call<T>& call, const accuracy<T>& check) {
  factor_status& factor = call.factor();
  if (!check.tests_factor() || factor.has_failed) return;
  factor.has_failed = check.verdict() != ZEB_KIV_SUCCESS;
  factor.tested_with[call.solving.system != 0] = fingerprint_of(check);
}

template <class T>
bool is_proven(const solver_call<T>& call) {
  if (is_positive_definite(call.state.type)) return true;
  factor_status& factor = call.factor();
  const int system = call.solving.system != 0;
  if (factor.has_failed || !factor.tested_with[system]) return false;
  if (factor.is_proven[system]) return true;

  // Without memory for a trial the solve goes on as if it had passed, and the next one tries again.
  unless_refused(ZEB_KIV_NO_MEMORY, [&] {
    const bool is_good = is_even(call) || passes_trial(call, *factor.tested_with[system]);
    (is_good ? factor.is_proven[system] : factor.has_failed) = true;
    return ZEB_KIV_SUCCESS;
  });
  call.state.report.backward_error = -1;
  return !factor.has_failed;
}

template <class T>
bool is_regular(const solver_call<T>& call) {
  std::optional<bool>& known = call.factor().is_regular;
  if (!known) {
    unless_refused(ZEB_KIV_NO_MEMORY, [&] {
      known = trial<T>(call).has_found_numbers();
      return ZEB_KIV_SUCCESS;
    });
  }
  return known.value_or(false);
}

#define ZEB_INSTANTIATE(p, T, R)                                                \
  template void note_plain_solution(const solver_call<T>&, const accuracy<T>&); \
  template bool is_proven(const solver_call<T>&);                               \
  template bool is_regular(const solver_call<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
