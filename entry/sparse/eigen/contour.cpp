/// Subspace iteration whose filter is the integral of (z B - A)^-1 B over a circle round the
/// interval: it keeps the eigenvectors inside and damps all others.

#include <atomic>
#include <complex>
#include <numbers>
#include <random>

#include "core/parallel.hpp"
#include "entry/sparse/eigen/pencil.hpp"
#include "entry/sparse/eigen/subspace.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::core::feast {
namespace {

struct quadrature_point {
  double place, weight;
};

/// Point `index` of the Gauss-Legendre rule on (-1, 1), by Newton's method on the polynomial.
quadrature_point gauss_legendre(int index, int points) {
  double x = std::cos(std::numbers::pi * (index + 0.75) / (points + 0.5)), slope = 1;
  for (int step = 0; step < 8; ++step) {
    double before = 1, value = x;
    for (int k = 2; k <= points; ++k) {
      before = std::exchange(value, ((2 * k - 1) * x * value - (k - 1) * before) / k);
    }
    slope = points * (x * value - before) / (x * x - 1);
    x -= value / slope;
  }
  return {x, 2 / ((1 - x * x) * slope * slope)};
}

/// Calls body(index, section) for every index below `count`, in at most `sections` sections.
template <class Body>
void spread(int count, int sections, Body body) {
  run_sections(std::min(count, sections), [&](int section, int running) {
    for (int index = section; index < count; index += running) body(index, section);
  });
}

/// Y := M X for m columns.
template <class T>
void multiply_block(const pencil<T>& matrices, const array<T>& values, int m, const T* x, T* y) {
  spread(m, zeb_serv_get_max_threads(), [&](int j, int) {
    matrices.multiply(values, at(x, matrices.n, 0, j), at(y, matrices.n, 0, j));
  });
}

/// The factors of z B - A at the nodes on the upper half of the circle; the lower half gives the
/// conjugates.
template <class T>
class contour_filter {
 public:
  contour_filter(const pencil<T>& matrices, const search<T>& wanted)
      : pencil_(matrices),
        count_(wanted.parameters[feast_word::nodes]),
        sections_(std::min(count_, zeb_serv_get_max_threads())),
        panel_size_(elements(matrices.n, std::min(panel_width, wanted.m0))),
        bx_(matrices.has_b ? panel_size_ : 0),
        sides_(sections_ * panel_size_),
        solutions_(sections_ * panel_size_) {
    const double centre = 0.5 * wanted.emin + 0.5 * wanted.emax;
    for (int index = 0; index < count_; ++index) {
      const quadrature_point point = gauss_legendre(index, count_);
      const auto ray = std::polar(wanted.emax - centre, std::numbers::pi / 2 * (1 + point.place));
      nodes_.push_back(
          make_owned<node>(matrices, complex(centre + ray), complex(point.weight / 2 * ray)));
    }
  }

  /// Both return an info.
  int factorize() {
    spread(count_, sections_,
           [&](int index, int) { note(nodes_[index]->solver.run(ZEB_KIV_ANALYSE_AND_FACTORIZE)); });
    return info_;
  }

  /// Q := the filtered X, for m columns.
  int apply(int m, const T* x, T* q) {
    for_each_block(m, panel_width, [&](share panel) {
      const T* bx = at(x, pencil_.n, 0, panel.first);
      if (pencil_.has_b) {
        multiply_block(pencil_, pencil_.b, panel.count, bx, bx_.data());
        bx = bx_.data();
      }
      for_each_block(count_, sections_, [&](share some_nodes) {
        if (info_ == 0) solve(some_nodes, panel.count, bx);
        if (info_ == 0) add_solutions(some_nodes, panel.count, at(q, pencil_.n, 0, panel.first));
      });
    });
    return info_;
  }

 private:
  using complex = std::complex<T>;
  static constexpr int panel_width = 64;

  struct node {
    node(const pencil<T>& matrices, complex z, complex quadrature_weight)
        : weight(quadrature_weight), values(matrices.ja.size()) {
      for (std::size_t p = 0; p < values.size(); ++p) values[p] = z * matrices.b[p] - matrices.a[p];
      solver.set_matrix(matrices.n, matrices.ia.data(), matrices.ja.data(), values.data());
      solver.parameters[ZEB_KIV_PIVOTING] = 1;
    }

    complex weight;
    array<complex> values;
    sparse::eigen::symmetric_solver<complex> solver;
  };

  /// An inaccurate solve only makes the filter worse; the residuals of the pairs decide.
  void note(int error) {
    if (error == 0 || error == ZEB_KIV_INACCURATE) return;
    info_ = error == ZEB_KIV_NO_MEMORY ? feast_info::no_memory : feast_info::solver_failed;
  }

  void solve(share some_nodes, int columns, const T* bx) {
    spread(some_nodes.count, sections_, [&](int slot, int) {
      complex* const side = &sides_[slot * panel_size_];
      std::copy_n(bx, elements(pencil_.n, columns), side);
      note(nodes_[some_nodes.first + slot]->solver.run(ZEB_KIV_SOLVE, columns, side,
                                                       &solutions_[slot * panel_size_]));
    });
  }

  /// In the order of the nodes, so that the number of threads changes no sum.
  void add_solutions(share some_nodes, int columns, T* q) const {
    const int n = pencil_.n;
    spread(columns, zeb_serv_get_max_threads(), [&](int j, int) {
      T* const sum = at(q, n, 0, j);
      if (some_nodes.first == 0) std::fill_n(sum, n, T{0});
      for (int slot = 0; slot < some_nodes.count; ++slot) {
        const complex weight = nodes_[some_nodes.first + slot]->weight;
        const complex* y = at(&solutions_[slot * panel_size_], n, 0, j);
        for (int i = 0; i < n; ++i) sum[i] += (weight * y[i]).real();
      }
    });
  }

  const pencil<T>& pencil_;
  int count_, sections_;
  std::size_t panel_size_;
  array<T> bx_;
  /// A panel for each node that is solved with at one time.
  array<complex> sides_, solutions_;
  array<owned<node>> nodes_;
  std::atomic<int> info_ = 0;
};

/// The Ritz pairs of the space of Q's m columns, into e and x. Q is orthonormal afterwards.
template <class T>
bool rayleigh_ritz(const pencil<T>& matrices, int m, T* q, T* e, T* x) {
  const int n = matrices.n;
  orthonormalize(n, m, q);
  const auto project = [&](const array<T>& values) {
    array<T> reduced(elements(m, m));
    multiply_block(matrices, values, m, q, x);
    layer::gemm('T', 'N', m, m, n, T{1}, q, n, x, n, T{0}, reduced.data(), m);
    return reduced;
  };
  const array<T> aq = project(matrices.a), bq = matrices.has_b ? project(matrices.b) : array<T>();
  if (!solve_reduced(m, aq.data(), bq.data(), e)) return false;
  layer::gemm('N', 'N', n, m, m, T{1}, q, n, aq.data(), m, T{0}, x, n);
  return true;
}

template <class T>
array<pair_norms> norms_of_pairs(const pencil<T>& matrices, int m, const T* e, const T* x) {
  const int n = matrices.n, sections = std::min(m, zeb_serv_get_max_threads());
  array<pair_norms> norms(m);
  const array<T> work(elements(n, 2 * sections));
  spread(m, sections, [&](int j, int section) {
    const T* vector = at(x, n, 0, j);
    T *residual = at(work.data(), n, 0, 2 * section), *bx = residual + n;
    matrices.multiply(matrices.a, vector, residual);
    matrices.multiply(matrices.b, vector, bx);
    core::axpy(n, -e[j], bx, 1, residual, 1);
    norms[j] = {core::nrm2(n, residual, 1), core::nrm2(n, vector, 1), core::nrm2(n, bx, 1)};
  });
  return norms;
}

/// Each column has a seed of its own, so that the threads can draw side by side.
template <class T>
void draw_block(int n, int m, T* x) {
  spread(m, zeb_serv_get_max_threads(), [=](int j, int) {
    std::mt19937 numbers(j);
    std::generate_n(at(x, n, 0, j), n, [&] { return static_cast<T>(numbers() * 0x1p-31 - 1); });
  });
}

/// Runs loops until one of them settles the info.
template <class T>
int iterate(const pencil<T>& matrices, const search<T>& wanted, T* x) {
  const int n = matrices.n, m0 = wanted.m0;
  const double norm_a = matrices.norm_of(matrices.a), norm_b = matrices.norm_of(matrices.b);
  contour_filter<T> filter(matrices, wanted);
  if (const int failure = filter.factorize()) return failure;
  const array<T> q(elements(n, m0));
  draw_block(n, m0, x);

  for (int found_before = 0;; found_before = wanted.inside().count) {
    ++*wanted.loop;
    if (const int failure = filter.apply(m0, x, q.data())) return failure;
    if (!rayleigh_ritz(matrices, m0, q.data(), wanted.e, x))
      return feast_info::reduced_problem_failed;
    const array<pair_norms> norms = norms_of_pairs(matrices, m0, wanted.e, x);
    const bool all_pass = wanted.judge([&](int j) { return norms[j]; }, norm_a, norm_b, false);
    if (wanted.is_full(n)) return feast_info::subspace_too_small;
    if (wanted.is_done(all_pass, found_before)) return feast_info::done;
    if (!wanted.has_loops_left()) return feast_info::loops_used_up;
  }
}

template <class T>
int contour_search(char uplo, int n, upper_arrays<T> a, upper_arrays<T> b, const search<T>& wanted,
                   T* x) {
  *wanted.m = *wanted.loop = 0;
  if (upper_case(uplo) != 'U' || !wanted.is_valid(n) || wanted.parameters[feast_word::nodes] < 1) {
    return feast_info::bad_argument;
  }
  const int info =
      unless_refused(feast_info::no_memory, [&] { return iterate(pencil<T>(n, a, b), wanted, x); });
  if (info >= 0) std::rotate(x, at(x, n, 0, wanted.bring_found_forward()), at(x, n, 0, wanted.m0));
  return info;
}

}  // namespace
}  // namespace zeb::core::feast

using namespace zeb::core::feast;

#define ZEB_EXPORT_CONTOUR(p, T, R)                                                           \
  ZEB_DEFINE_LONG(                                                                            \
      ZEB_FEAST_SCSREV(zeb_feast_##p##feast_scsrev, T, R),                                    \
      void(*info = contour_search<T>(*uplo, *n, {a, ia, ja}, {}, ZEB_FEAST_SEARCH_OF(T), x))) \
  ZEB_DEFINE_LONG(ZEB_FEAST_SCSRGV(zeb_feast_##p##feast_scsrgv, T, R),                        \
                  void(*info = contour_search<T>(*uplo, *n, {a, ia, ja}, {b, ib, jb},         \
                                                 ZEB_FEAST_SEARCH_OF(T), x)))
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_CONTOUR)
