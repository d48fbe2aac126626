/// The thick-restart Krylov-Schur iteration, for all pairs at one end or for missing ones.
#pragma once

#include <cmath>
#include <limits>
#include <utility>

#include "sparse/eigen/krylov_schur.hpp"
#include "sparse/eigen/missing_pairs.hpp"
#include "sparse/eigen/pencil_pairs.hpp"
#include "sparse/eigen/projected.hpp"

namespace zeb::sparse::eigen {

inline int basis_size_for(int k0, int length, const int* parameters) {
  const std::int64_t k = k0, chosen = parameters[ZEB_SPARSE_EV_BASIS];
  const std::int64_t by_default =
      k < 200 ? std::max<std::int64_t>(2 * k + 10, 28) : k + k / 2 + k / 10;
  const std::int64_t size = chosen != 0 ? chosen : by_default;
  // What the k0 pairs leave of the space must hold the basis of a further search.
  return size + k <= length ? static_cast<int>(size) : length;
}

/// Each iteration fills the basis, solves the projected problem, and either stops or goes on from
/// the best Ritz vectors. Converged ones are not locked: they stay in the basis with the others.
template <class T>
class krylov_schur_search {
 public:
  krylov_schur_search(linear_operator<T>& op, spectrum_end end, int k0, const int* parameters,
                      int basis_size, int most_iterations)
      : op_(op),
        end_(end),
        k0_(k0),
        parameters_(parameters),
        m_(basis_size),
        most_iterations_(most_iterations),
        has_symmetric_a_(is_symmetric() || is_symmetric_matrix<T>(op.matrix())),
        basis_(op, m_, basis_use::krylov_schur, parameters[ZEB_SPARSE_EV_TOLERANCE],
               random_stream::uniform()),
        q_(elements(m_, m_)),
        y_(is_symmetric() ? 0 : elements(m_, m_)),
        imaginary_(m_, T{0}),
        largest_of_metric_(is_symmetric() ? 0 : op.largest_of_metric()),
        pairs_(eigenpairs<T>::with_room_for(m_, op.length())) {}

  /// Until all wanted pairs have converged, or the limit is reached.
  void run() {
    idle_iterations_ = 0;
    for (bool is_first = true;; is_first = false) {
      fill_basis();
      solve_projection(is_first);
      is_last_ = spans_everything() || ++iterations_ >= most_iterations_;
      const int converged = estimate_residuals();
      if (is_done(converged) || is_last_) return;
      restart(converged);
    }
  }

  /// From here on only pairs that are better than the worst of k0 found ones are wanted. Another
  /// copy of that would change nothing. Returns whether copies of the others may be missing and can
  /// be sought.
  bool aim_beyond(const array<T>& found) {
    goal_ = {};
    for (int i = 0; i < k0_; ++i) goal_.worst = std::max(goal_.worst, rank(found[i]));
    goal_.resolution = resolution(goal_.worst);
    for (int i = 0; i < k0_; ++i)
      if (rank(found[i]) < goal_.limit())
        goal_.last_copy = std::max(goal_.last_copy, rank(found[i]));
    // A shorter basis may never converge.
    return std::isfinite(goal_.last_copy) && m_ >= k0_ + 3 && is_definite_ && !is_last_;
  }

  bool lacks_pairs(const found_pairs<T>& found) const {
    return eigen::lacks_pairs(op_, found, end_, goal_, std::int64_t{m_} * iterations_);
  }

  /// A run that finds other pairs than these. Returns whether any were wanted.
  bool run_without(const found_pairs<T>& found) {
    hidden_ = &found;
    basis_.start_anew(found);
    run();
    return count_wanted() > 0;
  }

  /// Whether one of the first k0 pairs is sought. In the first run all are.
  bool is_wanted(int i) const {
    return hidden_ == nullptr || (rank(pairs_.values[i]) < goal_.worst - goal_.resolution &&
                                  std::abs(imaginary_[i]) < goal_.resolution);
  }

  double rank(double value) const { return rank_of(value, end_); }

  T worst_value() const {
    T worst = basis_.projected(0, 0);
    for (int i = 1; i < m_; ++i)
      if (rank(basis_.projected(i, i)) > rank(worst)) worst = basis_.projected(i, i);
    return worst;
  }

  /// Without vectors the estimates have sufficed so far. But they say nothing of an A that is not
  /// symmetric, and a further search needs the vectors.
  void complete_pairs() {
    pairs_.norm = basis_.largest_image();
    if (parameters_[ZEB_SPARSE_EV_VECTORS] == 0) {
      form_vectors();
      true_residuals_pass();
    }
    if (needs_others()) take_others();
    pairs_.count = k0_;
  }

  /// Makes these pairs the result.
  void settle_for(const found_pairs<T>& found) {
    hidden_ = nullptr;
    found.form_ritz_pairs(allowed_skew(), end_, pairs_);
    true_residuals_pass();
  }

  bool has_reached_limit() const { return iterations_ >= most_iterations_; }

  /// The first k0 are the result.
  eigenpairs<T>& pairs() { return pairs_; }

 private:
  bool is_symmetric() const { return op_.factor() == nullptr; }

  /// Such a basis is exact; a restart could only go on from noise.
  bool spans_everything() const { return m_ == op_.length(); }

  const T* ritz_coefficients() const { return (is_symmetric() ? q_ : y_).data(); }

  /// Compared with log10 of a residual.
  double threshold() const { return 1.0 - parameters_[ZEB_SPARSE_EV_TOLERANCE]; }

  int count_wanted() const {
    int count = 0;
    for (int i = 0; i < k0_; ++i) count += is_wanted(i);
    return count;
  }

  double rounding_of_values() const {
    return std::numeric_limits<T>::epsilon() * basis_.largest_image();
  }

  /// By how much an element of the projected A may differ from its mirror image: by any amount if A
  /// itself is symmetric, since then that is rounding.
  double allowed_skew() const { return has_symmetric_a_ ? HUGE_VAL : 100 * rounding_of_values(); }

  double resolution(double value) const {
    const double unit = parameters_[ZEB_SPARSE_EV_ABSOLUTE] == 0 ? std::abs(value) : 1;
    return std::max(10 * rounding_of_values(), std::pow(10.0, threshold()) * unit);
  }

  void fill_basis() {
    while (basis_.expand() && basis_.count() < op_.length()) basis_.repair();
  }

  void solve_projection(bool is_first) {
    T* const t = &basis_.projected(0, 0);
    if (is_symmetric()) {
      solve_symmetric_projection(m_, t, is_first, end_, q_.data());
    } else {
      solve_general_projection(m_, t, k0_, end_, q_.data(), y_.data(), imaginary_.data());
    }
    for (int i = 0; i < k0_; ++i) pairs_.values[i] = basis_.projected(i, i);
  }

  /// Small singular values are exact only among all, which the shortest basis may have at once.
  bool needs_others() const {
    const bool has_all = basis_size_for(1, op_.length(), parameters_) == op_.length();
    const T* const values = pairs_.values.data();
    return op_.is_gram() && has_all && k0_ < m_ &&
           pairs_.is_small(*std::min_element(values, values + k0_));
  }

  /// Makes all pairs of a whole basis the result. The others do without true residuals, which would
  /// cost a product each.
  void take_others() {
    for (; k0_ < m_; ++k0_) {
      pairs_.values[k0_] = basis_.projected(k0_, k0_);
      note_residual(k0_, estimated_residual(k0_));
    }
    form_vectors();
  }

  /// Returns how many of the wanted pairs seem to have converged.
  int estimate_residuals() {
    double largest_value = 0, largest_imaginary = 0;
    for (int i = 0; i < m_; ++i)
      largest_value = std::max(largest_value, std::abs(double{basis_.projected(i, i)}));

    int converged = 0;
    // Where a pencil has no wanted pair, its rounding may have made `lacks_pairs` expect one. The
    // best that is left then tells when to give up.
    bool seems_complex = false, all_have_settled = true,
         only_rounding_is_left = count_wanted() > 0 || (!is_symmetric() && best_has_settled());
    for (int i = 0; i < k0_; ++i) {
      if (!is_wanted(i)) continue;
      const double imaginary = std::abs(imaginary_[i]), estimate = estimated_residual(i);
      largest_imaginary = std::max(largest_imaginary, imaginary);
      // Where A is symmetric and B definite, it is nothing but rounding.
      const double negligible =
          has_symmetric_a_
              ? 0.001 * largest_value
              : std::max(0.001 * std::abs(double{pairs_.values[i]}), 10 * rounding_of_values());
      const bool is_complex = imaginary > negligible;
      const double settled = note_residual(i, estimate);
      const bool has_settled = settled < threshold();
      seems_complex |= is_complex && (is_last_ || has_settled);
      all_have_settled &= has_settled;
      only_rounding_is_left &= settled == -HUGE_VAL;
      converged += note_residual(i, estimate + imaginary) < threshold();
    }
    only_rounding_is_left &= imaginary_part_stays(largest_imaginary);
    idle_iterations_ = only_rounding_is_left ? idle_iterations_ + 1 : 0;
    // Rounding and a short basis make real values look complex for a while. But if A is symmetric
    // and B definite on the space of their vectors, they are real. If A is not, real ones may still
    // take the place of complex ones.
    if (seems_complex && (has_symmetric_a_ || is_last_ || all_have_settled))
      require(form_pencil_vectors());
    return converged;
  }

  /// The imaginary parts of copies and of truly complex values do. Those of nearly defective ones
  /// change with every restart, until one removes them.
  bool imaginary_part_stays(double largest) {
    const double change = std::abs(largest - std::exchange(last_imaginary_, largest));
    return change <= std::max(0.001 * largest, 10 * rounding_of_values());
  }

  double estimated_residual(int i) const {
    const auto last = [&](int j) { return double{*at(ritz_coefficients(), m_, m_ - 1, j)}; };
    const int other = i + (imaginary_[i] > 0) - (imaginary_[i] < 0);
    const double share = other == i ? std::abs(last(i)) : std::hypot(last(i), last(other));
    return std::max(basis_.coupling() * share, rounding_of_values());
  }

  bool is_done(int converged) {
    const int vectors = hidden_ != nullptr ? 1 : parameters_[ZEB_SPARSE_EV_VECTORS],
              always = parameters_[ZEB_SPARSE_EV_CHECK_ALWAYS];
    // Where only rounding is left, the true residuals may stay a little larger for ever, and so
    // may the imaginary parts of copies.
    constexpr int most_idle = 5;
    const bool is_idle = idle_iterations_ > most_idle;
    const bool seems_done = converged > 0 && converged == count_wanted();
    const bool checks = always == 1 || is_idle || ((seems_done || is_last_) && vectors == 1);
    if (checks || (is_last_ && vectors != 0)) form_vectors();
    // The vectors of a pencil may show that none was wanted after all.
    if (count_wanted() == 0) return has_reached_the_worst() || is_idle;
    return checks ? true_residuals_pass() || is_idle : seems_done && always == 0 && vectors == 0;
  }

  /// Whether the best pair that is left just equals the worst one found. Near the rounding of the
  /// largest values it may have seemed to be better.
  bool has_reached_the_worst() const {
    return best_has_settled() && rank(pairs_.values[0]) < goal_.worst;
  }

  bool best_has_settled() const { return estimated_residual(0) <= rounding_of_values(); }

  /// Of the first k0 pairs.
  void form_vectors() {
    if (is_symmetric() || !form_pencil_vectors())
      basis_.combine(ritz_coefficients(), k0_, pairs_.vectors.data());
    if (hidden_ == nullptr) return;
    const array<T> r(op_.length());
    for (int i = 0; i < k0_; ++i) {
      if (!is_wanted(i)) continue;
      op_.residual(pairs_.vector(i), pairs_.values[i], r.data());
      hidden_->purify(pairs_.vector(i), pairs_.values[i], r.data());
    }
  }

  bool form_pencil_vectors() {
    const int count = k0_ + cuts_a_block(k0_);
    is_definite_ =
        form_pencil_pairs(op_, hidden_, basis_, q_.data(), count, allowed_skew(), end_, pairs_);
    if (is_definite_) std::fill_n(imaginary_.data(), count, T{0});
    return is_definite_;
  }

  /// Whether the columns from `kept` on begin with the second of two conjugate values.
  bool cuts_a_block(int kept) const {
    return kept > 0 && kept < m_ && basis_.projected(kept, kept - 1) != 0;
  }

  /// Stores the residual of a pair, and returns its logarithm; that of 0 if only rounding is left.
  double note_residual(int i, double norm, double rounding_of_pair = 0) {
    const double rounding = rounding_of_values();
    pairs_.residuals[i] =
        static_cast<T>(scaled_residual(norm, pairs_.values[i], rounding, parameters_));
    return norm <= 10 * std::max(rounding, rounding_of_pair)
               ? -HUGE_VAL
               : std::log10(double{pairs_.residuals[i]});
  }

  bool true_residuals_pass() {
    const array<T> r(op_.length());
    bool all_pass = true;
    for (int i = 0; i < k0_; ++i) {
      if (!is_wanted(i)) continue;
      const T* x = pairs_.vector(i);
      op_.apply_metric(x, r.data());
      // The vectors of a pencil have any length, and B any unit.
      const double length = is_symmetric() ? 1 : basis_.vectors().norm(op_.as_given(r.data()));
      op_.subtract_from_image(x, pairs_.values[i], r.data());
      const double whole = basis_.vectors().largest_magnitude(op_.as_given(r.data())) / length;
      require(!std::isnan(whole));
      // A copy cannot shed the residuals of the pairs with its value that were found before.
      if (hidden_ != nullptr) hidden_->remove_from_residual(r.data());
      const double own = basis_.vectors().largest_magnitude(op_.as_given(r.data())) / length;
      all_pass &= note_residual(i, own, rounding_in_metric(i, length)) <= threshold();
      note_residual(i, whole);
    }
    return all_pass;
  }

  /// What a B x of this length, far shorter than B allows, has lost as x was rounded. The rounding
  /// of the operator counts too, but only once further iterations have nothing else to remove.
  double rounding_in_metric(int i, double length) const {
    if (is_symmetric()) return 0;
    const double rounding = std::numeric_limits<T>::epsilon() * std::abs(pairs_.values[i]);
    return largest_of_metric_ / length * basis_.vectors().norm(pairs_.vector(i)) *
           (idle_iterations_ > 0 ? rounding_of_values() : rounding);
  }

  /// Three others among the vectors that a restart keeps spare a pencil many iterations, if without
  /// them it would drop values that lie much further out than all it keeps. Of a short basis they
  /// would take what the wanted vectors need. They are those that the reordering leaves next.
  int others_among(int kept) const {
    constexpr int others = 3;
    constexpr double much_further = 1e4;
    if (kept < k0_ + 2 * others) return 0;
    const array<double> ranks(m_);
    for (int i = 0; i < m_; ++i) ranks[i] = rank(basis_.projected(i, i));
    std::sort(ranks.begin(), ranks.end());
    const auto reach = [&](int first, int last) {
      return std::max(std::abs(ranks[first]), std::abs(ranks[last]));
    };
    return reach(kept, m_ - 1) > much_further * reach(0, kept - 1) ? others : 0;
  }

  /// The basis is rotated by Q, since it is Q^T T Q that the projected matrix keeps.
  void restart(int converged) {
    int kept = std::min(m_ - 2, std::max(1, converged / 2) + std::max(converged, m_ / 2));
    if (!is_symmetric() && kept > 0)
      bring_forward(m_, &basis_.projected(0, 0), kept - others_among(kept), end_, q_.data());
    if (cuts_a_block(kept)) ++kept;
    std::fill_n(&basis_.projected(0, kept), elements(m_, m_ - kept), T{0});
    // Lanczos finds this row again as it orthogonalizes the next column.
    for (int i = 0; i < kept && !is_symmetric(); ++i) {
      basis_.projected(kept, i) = static_cast<T>(basis_.coupling() * *at(q_.data(), m_, m_ - 1, i));
    }
    basis_.compress(q_.data(), kept, pairs_.vectors.data());
  }

  linear_operator<T>& op_;
  spectrum_end end_;
  int k0_;
  const int* parameters_;
  int m_, most_iterations_;
  bool has_symmetric_a_;
  krylov_basis<T> basis_;
  array<T> q_, y_, imaginary_;
  double largest_of_metric_;
  /// Its vectors are also the work space of a restart.
  eigenpairs<T> pairs_;
  search_goal goal_;
  /// Null in the first run.
  const found_pairs<T>* hidden_ = nullptr;

  int iterations_ = 0;
  bool is_last_ = false;
  /// How many in a row, up to the present one, had nothing but rounding left in their estimates.
  int idle_iterations_ = 0;
  /// The largest of a wanted value in the last iteration.
  double last_imaginary_ = 0;
  /// Unless a pencil has shown that it is not, or that its A is not symmetric.
  bool is_definite_ = true;
};

}  // namespace zeb::sparse::eigen
