/// The sparse direct solver from the matrix on: against other solvers with orderings of their own,
/// and on the user's matrices.

#include "bench/direct_solver/other_solvers.hpp"
#include "bench/matrix_market.hpp"

namespace zeb::bench {
namespace {

// Runs our solver once ahead of the row to learn its memory, then times each peer, and measures
// our own phase last.
template <int dimensions>
void analysis_and_factorization() {
  solver_problem problem(dimensions, 2);
  problem.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);
  // These figures exist only after the run above. The factor 1.0 makes them floating point, so the
  // ratios below keep their fractions.
  const footprint ours{1.0 * problem.solver.state().l_size(),
                       1.0 * problem.solver.report().peak_bytes};
  // Bytes over bytes: a peak of 24 MB with a million stored doubles, 8 MB, prints 3.00.
  std::string memory =
      formatted("peak %.2f of the factor", ours.peak_bytes / (ours.stored_values * sizeof(double)));

  // The remark holds `memory` by reference and is asked for only inside measure(), so it includes
  // what the loop below still appends.
  contest row{.problem = problem.name + ", analysis and factorization",
              .layer = problem.phase(ZEB_KIV_ANALYSE_AND_FACTORIZE),
              .has_serial = false,
              .remark = [&](double) { return memory; }};
  const warm_heap heap(problem);
  for (const peer_maker<double>& maker : peers_for<double>(2)) {
    // Declared outside the timed action, so that the factor is still there when its footprint is
    // read.
    std::unique_ptr<peer_solver> other;
    const double seconds = seconds_on(best_threads_in(dimensions), [&] {
      other = maker.make({2, problem.a, {}});
      other->factorize();
    });
    row.peers.push_back(timed_before(maker.name, seconds));
    const footprint theirs = other->after_factorization();
    // Ours over theirs: 0.80 means that our factor holds a fifth fewer values than the peer's.
    memory +=
        formatted("; values %.2f and peak %.2f of %s's", ours.stored_values / theirs.stored_values,
                  ours.peak_bytes / theirs.peak_bytes, maker.name);
  }
  measure(row);
}

/// Phase 13 with the recommended settings.
template <class T>
void solve_as_recommended(const std::string& name, int type, const test::csr_matrix<T>& a) {
  test::solver<T> ours(type, a);
  // The recommended settings go straight into the parameter array, so the zero-based flag is set
  // after them, where they cannot undo it.
  zeb_kiv_vortane_recommended(type, 0, ours.parameters.data());
  ours.set({{ZEB_KIV_ZERO_BASED, 1}}).set_matrix(a);
  matrix<T> b = test::right_hand_sides<T>(a.rows), x = b;
  // Written by each timed run. measure() asks for the error and the remark once, after the layer's
  // last run, so status, counts and solution all belong to that run.
  int error = 0;
  measure({.problem = formatted("%s, order %d, type %d", name.c_str(), a.rows, type),
           .layer = [&] { error = ours.run(ZEB_KIV_ANALYSE_TO_SOLVE, b.data(), x.data(), 1); },
           .error = [&] { return test::backward_error(a, x, b); },
           .remark =
               [&](double) {
                 return formatted("status %d, %d perturbed, %d steps, %lld entries", error,
                                  ours.parameters[ZEB_KIV_PERTURBED],
                                  ours.parameters[ZEB_KIV_STEPS_DONE],
                                  static_cast<long long>(ours.report().factor_entries));
               }});
}

void users_matrices() {
  for_each_market_matrix([](const market_matrix& file) {
    if (!file.is_square()) return;
    // Real and complex matrices have different type numbers. A skew-symmetric file sets neither
    // flag and goes as a general matrix, 13 or 11.
    if (file.is_complex) {
      solve_as_recommended(file.name,
                           file.is_hermitian   ? -4
                           : file.is_symmetric ? 6
                                               : 13,
                           file.whole);
    } else {
      solve_as_recommended(file.name, file.is_symmetric ? -2 : 11, file.real_part());
    }
  });
}

// The market family prints no rows when the MATRICES variable is unset or empty.
const family families[] = {{"direct_solver/whole/2d", analysis_and_factorization<2>},
                           {"direct_solver/whole/3d", analysis_and_factorization<3>},
                           {"direct_solver/whole/market", users_matrices}};

}  // namespace
}  // namespace zeb::bench
