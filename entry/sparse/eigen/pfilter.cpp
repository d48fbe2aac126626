/// Subspace iteration by reverse communication: the caller applies the operator and the filter.
///
/// A block of n x m0 by rows is, to the BLAS, one of m0 x n by columns. Every request is for the
/// whole block, since the caller takes its width as the leading dimension.

#include "entry/sparse/eigen/subspace.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::core::feast {
namespace {

/// What the caller has just been asked for.
enum class awaiting { first_product, filtered_block, product, filter_values };

/// The words of the parameters that hold the state.
constexpr int awaiting_word = 120, found_before_word = 121, all_pass_word = 122;

/// The Euclidean norms of the columns of an n x m block by rows, given element(offset, column).
template <class Element>
array<double> column_norms(int n, int m, double scale, Element element) {
  array<double> norms(m, 0.0);
  const double inverse = scale > 0 ? 1 / scale : 1;
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < m; ++j) {
      const double scaled = element(elements(i, m) + j, j) * inverse;
      norms[j] += scaled * scaled;
    }
  }
  for (double& norm : norms) norm = std::sqrt(norm) / inverse;
  return norms;
}

template <class T>
struct filter_iteration {
  /// Returns the next request.
  int resume(int request) const {
    if (request == feast_request::start) return start();
    switch (static_cast<awaiting>(state[awaiting_word])) {
      case awaiting::first_product:
        return measure_operator();
      case awaiting::filtered_block:
        return orthonormalize_block();
      case awaiting::product:
        return rayleigh_ritz();
      default:
        return conclude_loop();
    }
  }

  int finish(int outcome) const {
    *info = outcome;
    if (outcome < 0) return feast_request::finished;
    const int first = wanted.bring_found_forward();
    for (T* row = w; row != w + size(); row += wanted.m0)
      std::rotate(row, row + first, row + wanted.m0);
    return feast_request::finished;
  }

  std::size_t size() const { return elements(n, wanted.m0); }

  /// It stands for the norm of the operator; the first half of `w2` is work space.
  T& operator_norm() const { return w2[size()]; }

  int ask(int request, awaiting answer) const {
    state[awaiting_word] = static_cast<int>(answer);
    state[feast_word::first_column] = 1;
    state[feast_word::columns] = wanted.m0;
    return request;
  }

  int start() const {
    *wanted.m = *wanted.loop = state[found_before_word] = 0;
    if (!wanted.is_valid(n)) return finish(feast_info::bad_argument);
    random_stream::uniform().draw(x, size());
    return ask(feast_request::multiply, awaiting::first_product);
  }

  int measure_operator() const {
    const auto norm_of = [&](const T* block) {
      double norm = 0;
      for (int i = 0; i < n; ++i) {
        norm = std::hypot(norm, core::nrm2(wanted.m0, at(block, wanted.m0, 0, i), 1));
      }
      return norm;
    };
    operator_norm() = norm_of(w) / norm_of(x);
    std::copy_n(x, size(), w);
    return ask(feast_request::filter, awaiting::filtered_block);
  }

  int orthonormalize_block() const {
    const int m = wanted.m0;
    for (int i = 0; i < n; ++i) core::copy(m, at(x, m, 0, i), 1, w2 + i, n);
    orthonormalize(n, m, w2);
    for (int i = 0; i < n; ++i) core::copy(m, w2 + i, n, at(x, m, 0, i), 1);
    return ask(feast_request::multiply, awaiting::product);
  }

  /// Leaves the Ritz vectors in W, and judges them by their images in `w2`.
  int rayleigh_ritz() const {
    const int m = wanted.m0;
    layer::gemm('N', 'T', m, m, n, T{1}, x, m, w, m, T{0}, aq, m);
    if (!solve_reduced<T>(m, aq, nullptr, wanted.e))
      return finish(feast_info::reduced_problem_failed);
    layer::gemm('T', 'N', m, n, m, T{1}, aq, m, w, m, T{0}, w2, m);
    layer::gemm('T', 'N', m, n, m, T{1}, aq, m, x, m, T{0}, w, m);
    const array<double> residuals =
        column_norms(n, m, operator_norm(),
                     [&](std::size_t place, int j) { return w2[place] - wanted.e[j] * w[place]; });
    state[all_pass_word] = wanted.judge([&](int j) { return pair_norms{residuals[j]}; },
                                        operator_norm(), 1, state[feast_word::absolute] != 0);
    return ask(feast_request::evaluate, awaiting::filter_values);
  }

  /// The pairs inside converge only as fast as the weakest vector of the block is damped.
  bool has_damped_vector(share inside) const {
    const auto weakest = [&](share some) {
      return std::abs(*std::min_element(filter_values + some.first, filter_values + some.end(),
                                        [](T a, T b) { return std::abs(a) < std::abs(b); }));
    };
    return inside.empty() || weakest({0, wanted.m0}) < weakest(inside) / 2;
  }

  int conclude_loop() const {
    ++*wanted.loop;
    const share inside = wanted.inside();
    if (wanted.is_full(n)) return finish(feast_info::subspace_too_small);
    if (wanted.is_done(state[all_pass_word], state[found_before_word]))
      return finish(feast_info::done);
    if (wanted.m0 < n && !has_damped_vector(inside)) return finish(feast_info::subspace_too_small);
    if (!wanted.has_loops_left()) return finish(feast_info::loops_used_up);
    state[found_before_word] = inside.count;
    return ask(feast_request::filter, awaiting::filtered_block);
  }

  search<T> wanted;
  int n;
  T *w, *w2, *aq, *x;
  const T* filter_values;
  int *state, *info;
};

template <class T>
void srci_pfilter(int& request, const filter_iteration<T>& iteration) {
  try {
    request = iteration.resume(request);
  } catch (const std::bad_alloc&) {
    request = iteration.finish(feast_info::no_memory);
  }
}

}  // namespace
}  // namespace zeb::core::feast

using namespace zeb::core::feast;

#define ZEB_EXPORT_PFILTER(p, T, R)                                                    \
  ZEB_DEFINE_LONG(ZEB_FEAST_SRCI_PFILTER(zeb_feast_##p##feast_srci_pfilter, T, R),     \
                  srci_pfilter<T>(*request, {ZEB_FEAST_SEARCH_OF(T), *n, w, w2, aq, x, \
                                             filter_values, parameters, info}))
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_PFILTER)
