/*
 * Times the numerical factorization of a sparse least-squares problem; the residual then solves
 * with those factors and measures the fit.
 */
#include "examples/tour/tour.hpp"
#include "tests/support/least_squares.hpp"

namespace zeb::tour {
namespace {

const stop sparse_qr("sparse/qr", [] {
  auto a = test::gradient_matrix<double>(200, 200);
  const test::handle owner = test::handle_of(a);
  const test::qr_steps<double> qr{owner};
  const std::vector<double> b = test::random_vector<double>(a.rows);
  std::vector<double> x(a.columns);
  // The ordering must precede factorize, and here it stays out of the timing.
  qr.reorder();
  show({.routine = "d_qr_factorize",
        .problem = "least squares, 119600 x 40000",
        .work = [&] { qr.factorize(); },
        .residual = [&] { return qr.solve(b, x) == 0 ? test::fit(a, x, b).error : NAN; }});
});

}  // namespace
}  // namespace zeb::tour
