/// The rows of the sparse direct solver's analysis and factorization, for any settings.
#pragma once

#include "bench/direct_solver/problems.hpp"

namespace zeb::bench {

inline double seconds_of_one_run(const action& work) { return test::best_seconds(work, {}, 0, 1); }

/// What a peer needs with its own default ordering. Its runs take seconds, so there is one of each.
struct peer_times {
  std::string name;
  // Seconds. The factorization stays 0, and so does the error, if the peer was asked for its
  // analysis alone.
  double analysis = 0, factorization = 0;
  double error = 0;
};

/// One matrix, and what its peers have needed for it.
template <class T>
class solver_contest {
 public:
  solver_contest(std::string name, int type, const test::grid& shape)
      : name_(std::move(name)),
        type_(type),
        a_(test::grid_matrix<T>(shape, 1)),
        b_(test::right_hand_sides<T>(a_.rows)) {}

  /// The rows that follow compare with the peers. One peer is gone before the next is made.
  solver_contest& with_peers(bool factorizes = true) {
    const peer_system_of<T> system{type_, a_, {}};
    for (const peer_maker<T>& maker : peers_for<T>(type_)) {
      std::unique_ptr<peer_solver_of<T>> other;
      // The time of `make` is booked as the peer's analysis, so a maker has to do that work before
      // it returns.
      peer_times times{maker.name, seconds_of_one_run([&] { other = maker.make(system); })};
      if (factorizes) {
        times.factorization = at_better_thread_count([&] { other->factorize(); });
        // The copy gives `x` its shape. The solve uses the factor that the timed runs have left in
        // `other`.
        matrix<T> x = b_;
        other->solve(b_.data(), x.data(), 1);
        times.error = test::backward_error(a_, x, b_);
      }
      // A second call would append the same peers again. Call this once, before the rows that are
      // to show them.
      peers_.push_back(times);
    }
    // Whatever thread count the peers have left in OpenBLAS, the rows that follow start from one.
    openblas_set_num_threads(1);
    // Callers chain on a temporary contest, which lives until the end of the full expression; the
    // reference must not be kept beyond it.
    return *this;
  }

  /// Returns the seconds on all threads.
  double measure_analysis(const char* variant = "", const test::solver_settings& settings = {}) {
    test::solver<T> ours = solver_with(settings);
    // An action returns nothing, so the status goes into `ours.last_error`, where the remark finds
    // it after the run.
    contest row{.problem = name_ + ", analysis" + variant,
                .layer = [&] { ours.last_error = ours.run(ZEB_KIV_ANALYSE); },
                .remark =
                    [&](double) {
                      const zeb_kiv_report report = ours.report();
                      // The factor 1.0 turns the counts into doubles, which %g requires of a
                      // variadic argument.
                      return ours.last_error != 0
                                 ? failure_of(ours)
                                 : formatted("%.3g entries, %.3g operations",
                                             1.0 * report.factor_entries, 1.0 * report.operations);
                    }};
    // `times` refers to an element of `peers_`, so the captured references stay good after the
    // loop, as long as `peers_` does not change before `measure` returns.
    for (const peer_times& times : peers_) {
      row.peers.push_back({.name = times.name, .seconds = [&] { return times.analysis; }});
    }
    return measure(row);
  }

  /// Phase 22, with the error of a solve without refinement. Returns the seconds on all threads.
  double measure_factorization(const char* variant = "",
                               const test::solver_settings& settings = {}) {
    test::solver<T> ours = solver_with(settings);
    // The factorization needs an analysis first. It runs once, outside the row, and its time
    // enters the remark alone.
    const double analysis = seconds_of_one_run([&] { ours.run(ZEB_KIV_ANALYSE); });
    // After a failed run the error is NaN and no solve is tried. Otherwise the solve takes the
    // factor which that run has left.
    contest row{.problem = name_ + ", factorization" + variant,
                .layer = [&] { ours.last_error = ours.run(ZEB_KIV_FACTORIZE); },
                .error = [&] { return ours.last_error != 0 ? NAN : error_of_solve(ours); },
                .remark = [&](double seconds) { return remark_on(ours, analysis, seconds); }};
    for (const peer_times& times : peers_) {
      row.peers.push_back({.name = times.name,
                           .seconds = [&] { return times.factorization; },
                           .error = [&] { return times.error; }});
    }
    return measure(row);
  }

 private:
  static std::string failure_of(const test::solver<T>& ours) {
    return formatted("FAILED with %d", ours.last_error);
  }

  test::solver<T> solver_with(test::solver_settings settings) const {
    // Pivoting goes in front, so a caller's own entry for the same parameter comes after it.
    settings.insert(settings.begin(), {ZEB_KIV_PIVOTING, 1});
    return {type_, a_, settings};
  }

  double error_of_solve(test::solver<T>& ours) {
    matrix<T> x = b_;
    const int error = ours.run(ZEB_KIV_SOLVE, b_.data(), x.data(), 1);
    // An inaccurate solve still leaves a solution whose error is worth printing; another nonzero
    // status gives NaN.
    return error == 0 || error == ZEB_KIV_INACCURATE ? test::backward_error(a_, x, b_) : NAN;
  }

  // With 5e12 operations in 10 seconds the text says 500 G operations/s. With 1e8 entries of 8
  // bytes and a peak of 1.2e9 bytes it says 1.50 of the factor.
  std::string remark_on(const test::solver<T>& ours, double analysis, double factorization) const {
    if (ours.last_error != 0) return failure_of(ours);
    const zeb_kiv_report report = ours.report();
    std::string text = formatted("%.0f G operations/s, peak %.2f of the factor",
                                 1e-9 * report.operations / factorization,
                                 1.0 * report.peak_bytes / (report.factor_entries * sizeof(T)));
    if (peers_.empty()) return text;
    const auto total_of = [](const peer_times& times) {
      return times.analysis + times.factorization;
    };
    // The best peer has the smallest sum of both phases, not the fastest factorization. If it took
    // 2 + 10 seconds and the layer 1 + 5, the ratio is 2.00. The peers must have been made with
    // `factorizes` true, or their sums lack the factorization.
    const peer_times& best = *std::ranges::min_element(peers_, {}, total_of);
    return text + formatted(", with the analysis %.2f against %s",
                            total_of(best) / (analysis + factorization), best.name.c_str());
  }

  std::string name_;
  int type_;
  // Must stay declared before `b_`, whose initializer reads `a_.rows`.
  test::csr_matrix<T> a_;
  matrix<T> b_;
  std::vector<peer_times> peers_;
};

/// The contest on one of the common problems.
template <int type>
auto common_contest(int dimensions) {
  using T = std::conditional_t<direct_solver::is_complex_type(type), zeb_complex_double, double>;
  // `type` is a template argument because the scalar type of the contest depends on it at compile
  // time.
  return solver_contest<T>(formatted("%d-D type %d", dimensions, type), type,
                           solver_grid(dimensions, type));
}

inline solver_contest<double> block_contest() { return {"27 points, 3 unknowns", 2, block_grid}; }

}  // namespace zeb::bench
