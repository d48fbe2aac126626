/*
 * Times triangular solves and a preconditioned conjugate gradient method on a stencil matrix. Both
 * use a pair of handles, one optimized for a single thread and one for all, and each call picks
 * the one that fits the thread count in force. Hints are set first, then the handles are
 * optimized, and only then does the timing begin.
 */
#include <numeric>

#include "examples/tour/tour.hpp"
#include "tests/support/sparse_handle.hpp"
#include "zeb/serv.hpp"

namespace zeb::tour {
namespace {

// The stencil has 64 * 64 * 64 = 262144 unknowns.
constexpr int side = 64;

/// Sweeps use the threads that their handle was optimized for, so each thread count has its own.
class optimized_handles {
 public:
  // Both handles come from the same matrix and get the same hints; only the thread count at their
  // optimization differs.
  template <class SetHints>
  optimized_handles(test::csr_matrix<>& stored, SetHints set_hints)
      : for_one_(handle_of(stored)), for_all_(handle_of(stored)) {
    set_hints(for_one_);
    set_hints(for_all_);
    zeb_sparse_optimize_i4(for_all_);
    // The override holds until the constructor ends, so for_all_ has to be optimized above it.
    const thread_override one(1);
    zeb_sparse_optimize_i4(for_one_);
  }

  // The count is read at every conversion, so one object serves the runs on one thread and on all.
  operator sparse_matrix_handle*() const {
    return zeb_serv_get_max_threads() == 1 ? for_one_ : for_all_;
  }

 private:
  test::handle for_one_, for_all_;
};

/// Both factors of an incomplete LU have their hint on one handle.
const stop trsv("sparse/trsv", [] {
  auto stored = test::stencil(side);
  const sparse_matrix_descr lower{ZEB_SPARSE_TRIANGULAR, ZEB_SPARSE_LOWER, ZEB_SPARSE_NON_UNIT};
  const sparse_matrix_descr upper{ZEB_SPARSE_TRIANGULAR, ZEB_SPARSE_UPPER, ZEB_SPARSE_NON_UNIT};
  const optimized_handles a(stored, [&](sparse_matrix_handle* handle) {
    zeb_sparse_set_sv_hint_i4(handle, ZEB_SPARSE_PLAIN, lower, 1000);
    zeb_sparse_set_sv_hint_i4(handle, ZEB_SPARSE_PLAIN, upper, 1000);
  });

  const auto b = random_matrix<double>(stored.rows, 1);
  auto x = b;
  show({.routine = "d_trsv",
        .problem = "solves with L and U, order 262144",
        .work =
            [&] {
              zeb_sparse_d_trsv_i4(ZEB_SPARSE_PLAIN, 1, a, lower, b.data(), x.data());
              // The result of the solve with L is the right side here and is overwritten by the
              // solution.
              zeb_sparse_d_trsv_i4(ZEB_SPARSE_PLAIN, 1, a, upper, x.data(), x.data());
            },
        .residual =
            [&] {
              // Both triangles include the diagonal, so the check multiplies by U and then by L,
              // which undoes the solves in reverse; their product is not the stored matrix.
              return relative_error(times(lower_triangle(stored), times(upper_triangle(stored), x)),
                                    b);
            }});
});

/// Conjugate gradients with one Gauss-Seidel step as the preconditioner.
void conjugate_gradients(sparse_matrix_handle* a, sparse_matrix_descr descr,
                         const matrix<double>& b, matrix<double>& x) {
  const int n = b.rows();
  const auto dot = [n](const double* u, const double* v) {
    return std::transform_reduce(u, u + n, v, 0.0);
  };
  // The residual starts as b because x starts at zero.
  std::vector<double> r(b.data(), b.data() + n), z(n), p(n), q(n);
  std::fill_n(x.data(), n, 0.0);
  double first_rho = 0, rho = 0;
  // Both values are 0 at first, which lets step 0 in. Later rho must stay at or above 1e-24 of its
  // first value; it is quadratic in the residual, so that is a reduction by about 1e-12.
  for (int step = 0; step < 100 && rho >= 1e-24 * first_rho; ++step) {
    // The 0 makes the step start from a zero guess, so z depends on r alone.
    zeb_sparse_d_symgs_i4(ZEB_SPARSE_PLAIN, a, descr, 0, r.data(), z.data());
    const double previous = std::exchange(rho, dot(r.data(), z.data()));
    if (step == 0) first_rho = rho;
    // Step 0 has no previous rho to divide by, and its direction is z itself.
    const double beta = step == 0 ? 0 : rho / previous;
    for (int i = 0; i < n; ++i) p[i] = z[i] + beta * p[i];

    double curvature;
    // One call gives both q = A p and the product of p and q.
    zeb_sparse_d_dotmv_i4(ZEB_SPARSE_PLAIN, 1, a, descr, p.data(), 0, q.data(), &curvature);
    const double length = rho / curvature;
    for (int i = 0; i < n; ++i) {
      x(i, 0) += length * p[i];
      // The same length updates r, which keeps it equal to b - A x, up to rounding, without
      // another product.
      r[i] -= length * q[i];
    }
  }
}

const stop symgs("sparse/symgs", [] {
  auto stored = test::stencil(side);
  const sparse_matrix_descr descr{ZEB_SPARSE_SYMMETRIC, ZEB_SPARSE_FULL, ZEB_SPARSE_NON_UNIT};
  const optimized_handles a(stored, [&](sparse_matrix_handle* handle) {
    zeb_sparse_set_symgs_hint_i4(handle, ZEB_SPARSE_PLAIN, descr, 1000);
  });

  const auto b = random_matrix<double>(stored.rows, 1);
  // This only gives x its size: the solver sets it to zero itself, so no reset is needed.
  auto x = b;
  show({.routine = "d_symgs",
        .problem = "preconditioned CG, order 262144",
        .work = [&] { conjugate_gradients(a, descr, b, x); },
        .residual = [&] { return relative_error(times(stored, x), b); }});
});

}  // namespace
}  // namespace zeb::tour
