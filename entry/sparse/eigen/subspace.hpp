/// The steps that the contour and the filter iteration share: from a filtered block to Ritz pairs,
/// and the judgement of those. Whatever allocates throws when it is refused.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "zeb_core/sparse/contour.hpp"
#include "zeb_core/sparse/eigen_support.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core::feast {

using sparse::eigen::random_stream;

/// Replaces the m columns of length n by orthonormal ones. A filter leaves them nearly dependent,
/// which Householder reflections do not mind and a Cholesky factor of their products would.
template <class T>
void orthonormalize(int n, int m, T* q);

/// The ascending eigenvalues of the m x m pencil (aq, bq), where a null bq is the identity. The
/// vectors replace aq. False if that fails, or if aq is not finite.
template <class T>
bool solve_reduced(int m, T* aq, T* bq, T* e);

/// The norms that tell how good a Ritz pair is.
struct pair_norms {
  double residual, x = 1, bx = 1;
};

/// The interval, and where the results of a search in it go.
template <class T>
struct search {
  bool is_valid(int n) const { return emin < emax && m0 >= 1 && m0 <= n; }

  /// The Ritz values in the interval.
  share inside() const {
    const T *first = std::lower_bound(e, e + m0, emin), *end = std::upper_bound(e, e + m0, emax);
    return {static_cast<int>(first - e), static_cast<int>(end - first)};
  }

  /// Stores the residuals of all Ritz pairs, given norms_of(j), and says whether those inside pass.
  /// A residual also passes if rounding allows no smaller one.
  template <class Norms>
  bool judge(Norms norms_of, double norm_a, double norm_b, bool absolute) const {
    const int word =
        std::is_same_v<T, float> ? feast_word::single_tolerance : feast_word::double_tolerance;
    const double tolerance = std::pow(10.0, 1.0 - parameters[word]);
    const double rounding = 100.0 * std::numeric_limits<T>::epsilon();
    bool all_pass = true;
    *epsout = 0;
    for (int j = 0; j < m0; ++j) {
      const pair_norms norms = norms_of(j);
      res[j] = absolute ? norms.residual : norms.residual / (std::max(-emin, emax) * norms.bx);
      if (e[j] < emin || e[j] > emax) continue;
      *epsout = std::max(*epsout, res[j]);
      all_pass &= res[j] < tolerance ||
                  norms.residual <= rounding * (norm_a + std::abs(e[j]) * norm_b) * norms.x;
    }
    return all_pass;
  }

  /// At a dense end of the spectrum the first Ritz value needs many loops to come inside.
  bool is_done(bool all_pass, int found_before) const {
    return all_pass && inside().count == found_before && found_before > 0;
  }

  bool is_full(int n) const { return inside().count == m0 && m0 < n; }
  bool has_loops_left() const { return *loop < parameters[feast_word::loops]; }

  /// Brings the values inside to the front, with their residuals. Returns where they were.
  int bring_found_forward() const {
    const share found = inside();
    std::rotate(e, e + found.first, e + m0);
    std::rotate(res, res + found.first, res + m0);
    *m = found.count;
    return found.first;
  }

  const int* parameters;
  T emin, emax;
  int m0;
  T *e, *res, *epsout;
  int *m, *loop;
};

}  // namespace zeb::core::feast

/// What the parameters of these names make up.
#define ZEB_FEAST_SEARCH_OF(T) (search<T>{parameters, *emin, *emax, *m0, e, res, epsout, m, loop})
