#include "entry/direct_solver/proof.hpp"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <limits>
#include <random>
#include <string_view>
#include <utility>

#include "core/parallel.hpp"
#include "entry/direct_solver/column_call.hpp"
#include "entry/direct_solver/routes.hpp"
#include "entry/direct_solver/solve_routes.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/magnitude.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {
namespace {

bool are_similar(double size, double other, double most_apart) {
  return size <= most_apart * other && other <= most_apart * size;
}

/// Whether all are similar to the first.
template <class T>
bool has_similar_pivots(const solver_call<T>& call, double most_apart) {
  constexpr int least_rows = 20000;
  if (call.state.settings.out_of_core != ZEB_KIV_IN_MEMORY) {
    return call.factor().spread.ratio <= most_apart;
  }
  const factor_view<T> factor = call.state.view_of(call.factor());
  const double first_pivot = cabs1(factor.factor_values[0]);
  const int sections = std::min(call.threads, call.state.nrows / least_rows);
  std::atomic<bool> has_other = false;
  core::run_sections(sections, [&](int index, int count) {
    const share supernodes = balanced_share(index, count, call.state.nsuper);
    pivot_spread spread{first_pivot};
    for (int k = supernodes.first; k < supernodes.end() && !has_other; ++k) {
      const supernode_view<T> s = factor.supernode(k + 1);
      spread.add(s.width, s.l, s.height, s.pivots);
      if (spread.ratio > most_apart) has_other = true;
    }
  });
  return !has_other;
}

/// Small pivots make the other elements grow, and large ones have grown; and what is rounding in
/// the scaled x may be much more in x.
template <class T>
bool is_even(const solver_call<T>& call) {
  constexpr double most_apart = 30;
  const solver_state<T>& state = call.state;
  if (call.factor_by == factor_route::diagonal) return true;
  const auto is_like_first = [&](double factor) {
    return are_similar(factor, state.scale[0], most_apart);
  };
  if (state.is_scaled() && !std::ranges::all_of(state.scale, is_like_first)) return false;
  return has_similar_pivots(call, most_apart);
}

/// Of the matrix's values but for their signs: the weights come from the sums of its rows.
template <class T>
std::size_t fingerprint_of(const accuracy<T>& check) {
  const array<double>& weights = check.weights();
  return std::hash<std::string_view>()(
      {reinterpret_cast<const char*>(weights.data()), weights.bytes()});
}

/// From 1 to 2, so that every row takes part. They are random, since simple ones may leave nothing
/// to round.
template <class T>
array<T> random_numbers(int count) {
  std::minstd_rand random;
  array<T> numbers(count);
  for (T& number : numbers) {
    number = 1 + static_cast<real_t<T>>(random()) / std::minstd_rand::max();
  }
  return numbers;
}

/// Weights by which all rows count alike.
template <class T>
array<T> row_weights(solver_call<T>& call) {
  constexpr double least = std::numeric_limits<real_t<T>>::min();
  array<T> weights(call.state.nrows, T{1});
  const array<double> sums = sizes_of_terms(call, weights.data());
  for (std::size_t i = 0; i < sums.size(); ++i) weights[i] = T(1 / std::max(sums[i], least));
  return weights;
}

/// In units that give the unknowns similar shares of their rows. Beside 1e12 times a flux, a
/// pressure near 1 would be next to nothing, and could be wrong.
template <class T>
array<T> random_numbers_in_units(solver_call<T> call) {
  constexpr double least = std::numeric_limits<real_t<T>>::min();
  array<T> numbers = random_numbers<T>(call.state.nrows);
  const array<T> weights = row_weights(call);
  call.solving.system = 2;  // By columns.
  const array<double> shares = sizes_of_terms(call, weights.data());
  for (std::size_t i = 0; i < shares.size(); ++i) numbers[i] /= T(std::max(shares[i], least));
  return numbers;
}

template <class T>
void solve_or_throw(solver_call<T>& call, T* b, T* x) {
  // A factor on disk may be unreadable, but the caller's own solve will report that.
  if (plain_solve<T>({.call = call, .b = b, .x = x}) != 0) throw std::bad_alloc();
}

/// A solve for the product with numbers that are known.
template <class T>
class trial {
 public:
  explicit trial(const solver_call<T>& whole)
      : trial(whole, random_numbers<T>(whole.state.nrows)) {}

  trial(const solver_call<T>& whole, array<T> numbers)
      : numbers_(std::move(numbers)),
        b_(numbers_.size()),
        x_(numbers_.size()),
        call_(whole, 1, b_.data(), x_.data()) {
    call_.msglvl = 0;
    multiply_by_matrix(call_, numbers_.data(), call_.b);
    solve_or_throw(call_, call_.b, call_.x);
  }

  solver_call<T>& call() { return call_; }

  bool has_found_numbers() const {
    constexpr double few = 0.001;
    return std::ranges::equal(x_, numbers_, [](T found, T number) {
      return cabs1(found - number) <= few * cabs1(number);
    });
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

/// What this step makes of b.
template <class T>
array<T> after_step(solver_call<T> call, int phase, const array<T>& b) {
  array<T> x(b.size());
  call.phase = phase;
  call.b = b.data();
  call.x = x.data();
  publish_for_solve(call, call.factor(), call.state, call.state.context);
  if (solve_phase(call) != 0) throw std::bad_alloc();
  return x;
}

/// In the factor's order the marked rows come last.
template <class T>
void clear_rows(const solver_state<T>& state, share rows, const array<T>& values) {
  for (int k = rows.first; k < rows.end(); ++k) values[state.row_perm()[k] - 1] = 0;
}

/// Whether pivots are so far apart that rounding may have spoilt partial solves.
template <class T>
bool has_grown(const solver_call<T>& call) {
  const double most_apart = 1 / std::sqrt(std::numeric_limits<real_t<T>>::epsilon());
  return !has_similar_pivots(call, most_apart);
}

/// Whether a solve without refinement finds these numbers, or at least solves for them: a body that
/// floats may come out elsewhere.
template <class T>
bool solves_for(array<T> numbers, const solver_call<T>& call) {
  trial<T> trial(call, std::move(numbers));
  const int verdict = accuracy<T>(trial.call()).verdict();
  call.state.report.backward_error = -1;
  return verdict == ZEB_KIV_SUCCESS || trial.has_found_numbers();
}

/// Methods of substructures solve thousands of times with one factor, and need an answer that is
/// linear in b. Numbers near 1 show what a sum over many unknowns has lost, and those in units what
/// is small beside others.
template <class T>
bool serves_partial_solves(const solver_call<T>& call) {
  return solves_for(random_numbers<T>(call.state.nrows), call) &&
         solves_for(random_numbers_in_units(call), call);
}

/// Solves for the unmarked unknowns alone.
template <class T>
array<T> solve_inside(const solver_call<T>& call, share marked, const array<T>& b) {
  const array<T> x = after_step(call, ZEB_KIV_FORWARD_STEP, b);
  clear_rows(call.state, marked, x);
  return after_step(call, ZEB_KIV_BACKWARD_STEP, x);
}

/// The factor that brings `image` nearest to the residual, but at least 1: where a factorization
/// corrects some rows by far too much, the errors of all others would come out as next to nothing.
template <class T>
T best_length(const array<T>& weights, const array<T>& image, const array<T>& residual) {
  // Squares of what single precision holds may leave its range.
  using wide = std::conditional_t<is_complex<T>, zeb_complex_double, double>;
  wide product = 0;
  double square = 0;
  for (std::size_t i = 0; i < weights.size(); ++i) {
    const wide weighted = weights[i] * image[i];
    product += conjugate(weighted) * wide(weights[i] * residual[i]);
    square += std::norm(weighted);
  }
  return square == 0 || std::abs(product) < square ? T{1} : T(product / square);
}

/// What the errors of the unmarked unknowns add to the marked rows. Another solve finds them. But
/// where a pivot was replaced by a far larger one, it finds next to nothing of an error, only the
/// direction. So the correction is made as long as mends the unmarked rows best, like the first one
/// of GMRES.
template <class T>
array<T> errors_in_marked_rows(solver_call<T>& call, share marked, const array<T>& x) {
  array<T> residual(x.size()), image(x.size());
  multiply_by_matrix(call, x.data(), residual.data());
  multiply_by_matrix(call, solve_inside(call, marked, residual).data(), image.data());
  const array<T> weights = row_weights(call);
  clear_rows(call.state, marked, weights);
  const T length = best_length(weights, image, residual);
  for (T& value : image) value *= length;
  return image;
}

/// Given random marked unknowns, the backward step finds the others. Their errors must be slight
/// beside the terms of the marked rows.
template <class T>
bool serves_complement(solver_call<T>& call) {
  // After replaced pivots, 898 complements were off by more than a percent. This told 727 of them,
  // and refused 40 of 8,786 right ones. With 0.01 it was 680 and 26.
  constexpr double most_lost = 0.005;
  const solver_state<T>& state = call.state;
  const int n = state.nrows;
  const share unmarked = {0, n - state.ns}, marked = {n - state.ns, state.ns};
  const array<T> numbers = random_numbers_in_units(call), b{std::span<const T>(numbers)};
  clear_rows(state, unmarked, b);
  const array<T> x = after_step(call, ZEB_KIV_BACKWARD_STEP, b);
  const array<T> errors = errors_in_marked_rows(call, marked, x);

  // An x that should be zero is all error, so it counts as a thousandth of its unit.
  for (int i = 0; i < n; ++i) x[i] = std::max(cabs1(x[i]), cabs1(numbers[i]) / 1000);
  const array<double> terms = sizes_of_terms(call, x.data());
  for (int k = marked.first; k < marked.end(); ++k) {
    const int row = state.row_perm()[k] - 1;
    if (!(cabs1(errors[row]) <= most_lost * terms[row])) return false;
  }
  return true;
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

template <class T>
bool serves_marked_rows(const solver_call<T>& call) {
  const solver_state<T>& state = call.state;
  if (state.ns == 0 || is_positive_definite(state.type)) return true;
  const bool is_split = state.settings.schur != 0;
  if (call.factor().perturbed == 0 && (is_split || !has_grown(call))) return true;
  // The call may only factorize, or be half way through its own solve.
  solver_call<T> plain(call);
  plain.nrhs = 1;
  plain.solving = {};
  plain.has_swept_forward = false;
  plain.solve_by = *choose_solve_route(facts_of(state), plain, call.factor_by);

  // A trial that lacks memory, or cannot read a factor on disk, proves nothing.
  return unless_refused(
      false, [&] { return is_split ? serves_complement(plain) : serves_partial_solves(plain); });
}

#define ZEB_INSTANTIATE(p, T, R)                                                \
  template void note_plain_solution(const solver_call<T>&, const accuracy<T>&); \
  template bool is_proven(const solver_call<T>&);                               \
  template bool is_regular(const solver_call<T>&);                              \
  template bool serves_marked_rows(const solver_call<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
