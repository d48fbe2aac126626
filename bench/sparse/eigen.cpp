/// The sparse eigensolvers. This program stands in for the product, the direct solver and the
/// contour solver and passes their calls on, so that it can count and time them.

#include <dlfcn.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>

#include "bench/bench.hpp"
#include "bench/peers/direct_solvers.hpp"
#include "bench/peers/eigensolvers.hpp"
#include "tests/support/sparse_handle.hpp"
#include "zeb_core/sparse/contour.hpp"
#include "zeb_core/sparse/eigen_support.hpp"

namespace {

/// What the calling thread has spent since the last entry began.
struct expenses {
  long products;
  double inertia, factors, solves, contour_solver;
};
thread_local expenses spent;

double* account_for(int type, int phase) {
  if (phase == ZEB_KIV_ANALYSE_AND_FACTORIZE) {
    return type == ZEB_KIV_COMPLEX_SYMMETRIC ? &spent.factors : &spent.inertia;
  }
  return phase == ZEB_KIV_SOLVE && type == ZEB_KIV_COMPLEX_SYMMETRIC ? &spent.solves : nullptr;
}

/// Adds the time of its life to an account, if there is one.
struct stopwatch {
  ~stopwatch() {
    if (account != nullptr) *account += zeb_serv_dsecnd() - start;
  }

  double* account;
  double start = zeb_serv_dsecnd();
};

}  // namespace

#define ZEB_LIBRARYS_OWN(name) \
  static const auto own = reinterpret_cast<decltype(&name)>(dlsym(RTLD_NEXT, #name))

ZEB_API ZEB_SPARSE_MV(zeb_sparse_d_mv_i4, double, double) noexcept {
  ZEB_LIBRARYS_OWN(zeb_sparse_d_mv_i4);
  spent.products += operation == ZEB_SPARSE_PLAIN;
  return own(operation, alpha, a, descr, x, beta, y);
}

ZEB_API ZEB_FEAST_SCSREV(zeb_feast_dfeast_scsrev, double, double) noexcept {
  ZEB_LIBRARYS_OWN(zeb_feast_dfeast_scsrev);
  const stopwatch watch{&spent.contour_solver};
  own(uplo, n, a, ia, ja, parameters, epsout, loop, emin, emax, m0, e, x, m, res, info);
}

void zeb_kiv_vortane(void** handle, const int* most_factors, const int* matrix_number,
                     const int* type, const int* phase, const int* n, const void* values,
                     const int* row_starts, const int* columns, const int* permutation,
                     const int* nrhs, int* parameters, const int* message_level, void* b, void* x,
                     int* error) noexcept {
  ZEB_LIBRARYS_OWN(zeb_kiv_vortane);
  const stopwatch watch{type != nullptr ? account_for(*type, *phase) : nullptr};
  own(handle, most_factors, matrix_number, type, phase, n, values, row_starts, columns, permutation,
      nrhs, parameters, message_level, b, x, error);
}

namespace zeb::bench {
namespace {

using test::csr_matrix;
using test::general;
using test::handle;

/// When the running peer is abandoned, by zeb_serv_dsecnd.
double deadline = 0;

bool is_before_deadline() { return zeb_serv_dsecnd() < deadline; }

/// The arguments that all entries share.
struct eigen_call {
  eigen_call(const char* end, int wanted, int length, int method = ZEB_SPARSE_EV_KRYLOV_SCHUR)
      : which(end), k0(wanted), e(k0), res(k0), x(std::size_t(length) * k0) {
    zeb_sparse_ev_recommended(0, parameters);
    parameters[ZEB_SPARSE_EV_METHOD] = method;
  }

  action ev(const handle& a) {
    return checked([&] {
      return layer::sparse_ev(which, parameters, a, general, k0, &k, e.data(), x.data(),
                              res.data());
    });
  }

  action gv(const handle& a, const handle& b) {
    return checked([&] {
      return layer::sparse_gv(which, parameters, a, general, b, general, k0, &k, e.data(), x.data(),
                              res.data());
    });
  }

  action svd(const handle& a) {
    return checked([&] {
      return layer::sparse_svd(which, "R", parameters, a, general, k0, &k, e.data(), nullptr,
                               x.data(), res.data());
    });
  }

  static action checked(std::function<int()> entry) {
    return [=] {
      spent = {};
      if (entry() != ZEB_SPARSE_OK) std::abort();
    };
  }

  /// With the basis that Krylov-Schur takes by default.
  eigen_request request() const {
    return {*which == 'L', k0, k0 < 200 ? std::max(2 * k0 + 10, 28) : k0 + k0 / 2 + k0 / 10, 1e-8,
            is_before_deadline};
  }

  const char* which;
  int k0, k = 0;
  int parameters[ZEB_SPARSE_EV_WORDS];
  std::vector<double> e, res, x;
};

/// A peer and the products of its last run.
struct counting_peer {
  const char* name;
  std::function<long()> run;
  /// It is given so many times the layer's time, and its ratio is then a lower bound.
  double patience = INFINITY;
  long products = 0;

  std::string label() const { return name + std::string(std::isinf(patience) ? "" : " at least"); }
};

void measure_with(const std::string& problem, const action& layer,
                  std::vector<counting_peer> others,
                  std::function<std::string(double)> remark = {}) {
  std::vector<peer> peers;
  double layer_seconds = 0;
  for (counting_peer& other : others) {
    peers.push_back({other.label(), [&] {
                       deadline = zeb_serv_dsecnd() + other.patience * layer_seconds;
                       other.products = other.run();
                     }});
  }
  long products = 0;
  measure({.problem = problem,
           .layer =
               [&] {
                 layer_seconds = test::best_seconds(layer, {}, 0, 1);
                 products = spent.products;
               },
           .peers = peers,
           .remark = remark});
  std::string counts = formatted("    products with a vector: %ld", products);
  for (const counting_peer& other : others)
    counts += formatted(", %s %ld", other.label().c_str(), other.products);
  std::puts(counts.c_str());
}

vector_map product_with(const handle& a) {
  return [&](const double* x, double* y) {
    layer::sparse_mv(ZEB_SPARSE_PLAIN, 1.0, a.get(), general, x, 0.0, y);
  };
}

void add_arpack(std::vector<counting_peer>& peers, reverse_problem problem, eigen_request request,
                double patience = INFINITY) {
  if constexpr (ZEB_WITH_ARPACK)
    peers.push_back({"ARPACK", [=] { return arpack_eigenpairs(problem, request); }, patience});
}

void add_spectra(std::vector<counting_peer>& peers, const csr_matrix<>& a, bool gram,
                 eigen_request request, double patience = INFINITY) {
  if constexpr (ZEB_WITH_SPECTRA)
    peers.push_back({"Spectra", spectra_eigenpairs(a, gram, request), patience});
}

void measure_lowest_modes(int nx, int ny, int nz, int k0, double arpack_patience = INFINITY,
                          double spectra_patience = INFINITY) {
  csr_matrix<> laplacian = test::grid_matrix({nx, ny, nz});
  const handle a = test::handle_of(laplacian);
  eigen_call call("S", k0, laplacian.rows);
  std::vector<counting_peer> peers;
  add_arpack(peers, {laplacian.rows, product_with(a)}, call.request(), arpack_patience);
  add_spectra(peers, laplacian, false, call.request(), spectra_patience);
  measure_with(formatted("d_ev %s, %d smallest", by(nx, ny, nz).c_str(), k0), call.ev(a), peers);
}

const family small_grid("sparse/ev/small", [] {
  for (const int k0 : {10, 50}) measure_lowest_modes(20, 19, 17, k0);
});
// To their end the peers would need minutes. They get more than the lead that is asked of us.
const family few_values("sparse/ev/few", [] { measure_lowest_modes(70, 67, 61, 10, INFINITY, 5); });
const family more_values("sparse/ev/more", [] { measure_lowest_modes(70, 67, 61, 50, 1.5, 3.1); });

const family pencil("sparse/gv", [] {
  csr_matrix<> stiffness = test::grid_matrix({301, 199}), mass = stiffness;
  for (double& value : mass.a) value = value > 0 ? 1 : 0.125;
  const handle a = test::handle_of(stiffness), b = test::handle_of(mass);
  const int n = stiffness.rows;
  eigen_call call("L", 10, n);

  csr_matrix<> upper = test::upper_triangle(mass);
  sparse::eigen::symmetric_solver<double> solver;
  solver.parameters[ZEB_KIV_ZERO_BASED] = 1;
  solver.set_matrix(n, upper.ia.data(), upper.ja.data(), upper.a.data());
  solver.run(ZEB_KIV_ANALYSE_AND_FACTORIZE);
  const vector_map solve = [&](const double* x, double* y) {
    solver.run(ZEB_KIV_SOLVE, 1, const_cast<double*>(x), y);
  };
  std::vector<counting_peer> peers;
  add_arpack(peers, {n, product_with(a), product_with(b), solve}, call.request());
  measure_with("d_gv 301 x 199, 10 largest", call.gv(a, b), peers);
});

/// Its peer is given CHOLMOD, whose analysis and factorization count too.
const family lowest_modes("sparse/gv/lowest", [] {
  const test::grid shape{54, 52, 50};
  csr_matrix<> stiffness = test::grid_matrix(shape), mass = stiffness;
  for (double& value : mass.a) value = value > 0 ? 1 : 0.125;
  const handle k = test::handle_of(stiffness), m = test::handle_of(mass);
  eigen_call call("L", 10, stiffness.rows);
  std::vector<counting_peer> peers;
  if constexpr (ZEB_WITH_ARPACK && ZEB_WITH_CHOLMOD) {
    peers.push_back({"ARPACK with shift and invert", [&, whole = test::grid_matrix(shape, 1)] {
                       const auto factor = cholmod_solver({2, whole, {}});
                       factor->factorize();
                       const vector_map solve = [&](const double* x, double* y) {
                         factor->solve(x, y, 1);
                       };
                       return arpack_eigenpairs(
                           {.n = stiffness.rows, .a = {}, .b = product_with(m), .solve_a = solve},
                           call.request());
                     }});
  }
  measure_with("d_gv 54 x 52 x 50, 10 lowest modes", call.gv(m, k), peers);
});

const family singular_values("sparse/svd/krylov", [] {
  csr_matrix<> tall = test::random_rows(400'000, 100'000, 10);
  const handle a = test::handle_of(tall);
  eigen_call call("L", 10, tall.columns);
  std::vector<counting_peer> peers;
  add_spectra(peers, tall, true, call.request());
  measure_with("d_svd 400000 x 100000, 10 largest", call.svd(a), peers);
});

const family filter("sparse/svd/filter", [] {
  csr_matrix<> tall = test::random_rows(2000, 500, 10);
  const handle a = test::handle_of(tall);
  eigen_call call("L", 20, tall.columns, ZEB_SPARSE_EV_CONTOUR);
  measure({.problem = "d_svd 2000 x 500, 20 largest, filter", .layer = call.svd(a)});
});

std::string shares_of(double whole) {
  const auto percent = [=](double seconds) { return 100 * seconds / whole; };
  return formatted(
      "moments %.0f%%, inertia %.0f%%, factors %.0f%%, solves %.0f%%, Rayleigh-Ritz and rest "
      "%.0f%%",
      percent(whole - spent.contour_solver - spent.inertia), percent(spent.inertia),
      percent(spent.factors), percent(spent.solves),
      percent(spent.contour_solver - spent.factors - spent.solves));
}

const family contour("sparse/ev/contour", [] {
  csr_matrix<> laplacian = test::grid_matrix({151, 131});
  const handle a = test::handle_of(laplacian);
  eigen_call call("S", 300, laplacian.rows, ZEB_SPARSE_EV_CONTOUR);
  std::vector<counting_peer> peers;
  add_arpack(peers, {laplacian.rows, product_with(a)}, call.request());
  measure_with("d_ev 151 x 131, 300 smallest, contour", call.ev(a), peers, shares_of);
});

}  // namespace
}  // namespace zeb::bench
