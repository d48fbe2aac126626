/*
 * Finds how far to search from one end of the spectrum so that somewhat more than k0 eigenvalues
 * are inside. The bounds are widened and mapped for a Chebyshev count, whose crossing of the
 * target gives the inner end. For matrices and pencils an inertia count then judges that end, and
 * a poor match repeats the estimate at twice the degree. Squared singular values have no such
 * check and take the first estimate.
 */
#include "sparse/eigen/interval.hpp"

#include "sparse/eigen/bounds.hpp"
#include "sparse/eigen/count_series.hpp"
#include "sparse/eigen/inertia.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse::eigen {
namespace {

struct interval_rules {
  /// The target exceeds k0 by this fraction of it.
  int surplus_divisor;
  // Multiplies the half-width of the bounds about their centre: 1.1 turns [0, 10] into [-0.5,
  // 10.5].
  double widening;
  int probes;
  int first_degree, last_degree;
  /// Whether an exact count is near enough to the target. Null: there is no exact count.
  bool (*accepts)(int count, int target);
};

// A target of 40 accepts 27 to 53.
bool is_within_a_third(int count, int target) { return std::abs(count - target) <= target / 3; }

// Unlike the rule above, this accepts no count below the target: 22 allows 22 to 32.
bool is_less_than_half_above(int count, int target) {
  return count >= target && count - target < target / 2;
}

// With k0 = 30 the divisor 3 sets a target of 40, and the divisor 10 one of 33. The degrees here
// run through 1024, 2048, 4096 and 8192.
constexpr interval_rules matrix_rules{3, 1.1, 100, 1024, 8192, is_within_a_third};
constexpr interval_rules pencil_rules{10, 1.05, 100, 128, 512, is_less_than_half_above};
constexpr interval_rules gram_rules{10, 1.001, 50, 512, 512, nullptr};

template <class T>
interval widened(interval bounds, double factor) {
  const double radius = bounds.width() * 0.5 * factor;
  return {static_cast<T>(bounds.centre() - radius), static_cast<T>(bounds.centre() + radius)};
}

template <class T>
search_interval place_interval(linear_operator<T>& op, interval bounds, spectrum_end end, int k0,
                               const interval_rules& rules) {
  // The sum is formed in 64 bits, since k0 plus its surplus could overflow an int before the
  // length caps it.
  const int target = static_cast<int>(
      std::min<std::int64_t>(std::int64_t{k0} + k0 / rules.surplus_divisor, op.length()));
  const interval spectrum = widened<T>(bounds, rules.widening);
  const chebyshev_map map = chebyshev_map::around(spectrum, end);
  moment_estimate<T> moments(op, rules.probes, map);

  search_interval found{spectrum, spectrum, target};
  // Only the inner end moves; the other stays at the widened bound on the wanted side.
  double& far_end = end == spectrum_end::largest ? found.search.low : found.search.high;
  for (int degree = rules.first_degree, j = 1; degree <= rules.last_degree; degree *= 2) {
    const count_series count(moments.up_to(degree), map, end);
    const std::optional<int> crossing = count.last_below(target);
    // A series that never crosses the target is tolerable only where an exact count can judge the
    // result. The last crossing, or grid point 1 before there was any, then serves again.
    require(crossing || rules.accepts != nullptr);
    j = crossing.value_or(j);
    // Rounding to T comes before the inertia count, so that the count belongs to the end that is
    // returned.
    far_end = static_cast<T>(count.refine(count.grid_point(j), count.grid_point(j + 1), target));
    if (rules.accepts == nullptr) break;

    const inertia_count exact = count_by_inertia(op, found.search);
    found.count = exact.eigenvalues.value_or(target);
    // A missing count that is not hopeless goes on to the next degree. After the last degree the
    // latest interval stands, even if its count was not accepted.
    if (exact.is_hopeless || (exact.eigenvalues && rules.accepts(found.count, target))) break;
  }
  return found;
}

template <class Place>
search_interval or_failed(Place place) {
  search_interval found{};
  require(status_of([&] { found = place(); }) == status::ok);
  return found;
}

}  // namespace

template <class T>
search_interval feast_interval(linear_operator<T>& op, spectrum_end end, int k0) {
  return or_failed([&] {
    const interval bounds = spectrum_bounds(op);
    if (op.factor() != nullptr) return place_interval(op, bounds, end, k0, pencil_rules);
    // Widening scales the width, so bounds that coincide would stay a single point with no room
    // for an inner end.
    require(bounds.low != bounds.high);
    return place_interval(op, bounds, end, k0, matrix_rules);
  });
}

template <class T>
search_interval svd_feast_interval(described_matrix a, spectrum_end end, int k0) {
  return or_failed([&] {
    linear_operator<T> right(a, gram_side::right), left(a, gram_side::left);
    interval bounds = spectrum_bounds(right);
    // The low bound drops by a twentieth of the width but not below 0, as these eigenvalues are
    // squares: [10, 30] becomes [9, 30], and [1, 41] becomes [0, 41].
    bounds.low = std::max(bounds.low - bounds.width() / 20, 0.0);
    // The longer side would add zeros to the spectrum, which the bounds may leave out.
    return place_interval(a.rows() >= a.cols() ? right : left, bounds, end, k0, gram_rules);
  });
}

#define ZEB_INSTANTIATE_INTERVAL(p, T, R)                                          \
  template search_interval feast_interval(linear_operator<T>&, spectrum_end, int); \
  template search_interval svd_feast_interval<T>(described_matrix, spectrum_end, int);
ZEB_FOR_REAL_TYPES(ZEB_INSTANTIATE_INTERVAL)

}  // namespace zeb::sparse::eigen
