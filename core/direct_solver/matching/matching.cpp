/// The matching with the largest product is the cheapest assignment when an entry costs the
/// logarithm of its column's largest magnitude less its own. The prices that prove it the cheapest
/// are the logarithms of the scaling, unless forget_growth changes them. All logarithms here are
/// binary.

#include "core/direct_solver/matching/matching.hpp"

#include <algorithm>
#include <limits>
#include <numeric>

#include "core/direct_solver/matching/assignment.hpp"
#include "core/direct_solver/matching/flux_pairs.hpp"
#include "core/direct_solver/matching/rings.hpp"
#include "core/direct_solver/matching/scaling.hpp"

namespace zeb::direct_solver {
namespace {

/// Prices that spread by so much more than the units of rows and columns have grown along a chain.
/// Of 8 to 32, this gave the most right answers round marked rows.
constexpr double much_growth = 16;

double spread_of(const array<double>& prices) {
  double lowest = std::numeric_limits<double>::infinity(), highest = -lowest;
  for (const double price : prices) {
    lowest = std::min(lowest, price);
    highest = std::max(highest, price);
  }
  return highest - lowest;
}

/// Gives each unknown the least growth among all that depend on it, also by way of others, and so
/// the same to those that depend on each other both ways. Along a chain that leads nowhere back the
/// solution itself grows, and the prices fall towards its source: they stay. Growth is what a price
/// has beyond the unit of its column.
void even_out_growth(const cost_matrix& costs, const array<double>& unit, assignment& best) {
  const auto growth = [&](int column) { return best.column_price[column] - unit[column]; };
  array<int> by_growth(costs.n), open;
  std::iota(by_growth.begin(), by_growth.end(), 0);
  std::ranges::sort(by_growth, {}, growth);
  array<bool> is_seen(costs.n, false);
  const auto reach = [&](int column) {
    if (!std::exchange(is_seen[column], true)) open.push_back(column);
  };
  for (const int first : by_growth) {
    const double least = growth(first);
    reach(first);
    while (!open.empty()) {
      const int column = open.back(), row = best.row_of_column[column];
      open.pop_back();
      const double excess = growth(column) - least;
      best.column_price[column] -= excess;
      best.row_price[row] += excess;
      for (std::ptrdiff_t e = costs.start[row]; e < costs.start[row + 1]; ++e) {
        reach(costs.column[e]);
      }
    }
  }
}

/// In multiple shooting or central differences each price may have to lie below the one before, so
/// that the factors grow along the chain, however good the matrix is. Means over rows and columns
/// in turn find the units of both as well, but get nowhere along a chain in a few rounds. So they
/// show what is growth, and take the place of the prices where it does not help to even that out.
void forget_growth(const matrix_magnitudes& a, const cost_matrix& costs, assignment& best) {
  constexpr int rounds = 10;
  array<double> row_price(costs.n), column_price(costs.n, 0);
  for (int round = 0; round < rounds; ++round) {
    array<double> column_sum(costs.n, 0);
    array<int> in_column(costs.n, 0);
    for (int row = 0; row < costs.n; ++row) {
      const auto for_each_entry = [&](auto body) {
        for (std::ptrdiff_t e = costs.start[row]; e < costs.start[row + 1]; ++e) {
          const int column = costs.column[e];
          const double price = best.row_price[row] + best.column_price[column];
          if (costs.cost[e] - price < weak) body(column, costs.cost[e]);
        }
      };
      double row_sum = 0;
      int in_row = 0;
      for_each_entry([&](int column, double cost) {
        row_sum += cost - column_price[column];
        ++in_row;
      });
      row_price[row] = row_sum / in_row;
      for_each_entry([&](int column, double cost) {
        column_sum[column] += cost - row_price[row];
        ++in_column[column];
      });
    }
    for (int i = 0; i < costs.n; ++i) column_price[i] = column_sum[i] / in_column[i];
  }
  if (spread_of(best.column_price) <= spread_of(column_price) + much_growth) return;
  // Marked rows may stay unscaled, and what couples them to the others then differs by as much as
  // the prices.
  if (a.marks == nullptr) {
    even_out_growth(costs, column_price, best);
    // Half the number range is left for the units of b.
    if (spread_of(best.column_price) <= a.largest_exponent()) return;
  }
  best.row_price = std::move(row_price);
  best.column_price = std::move(column_price);
}

/// A matching, with the logarithms of its row and column factors in place of the prices.
std::optional<assignment> largest_product(const matrix_magnitudes& a, bool mirrored) {
  // A marked row has nothing but a diagonal of 1, and so stays as it is. Later values may fill
  // stored zeros, and couple back what the present ones couple in one way. Those on the diagonal
  // are left out: formats want them.
  const auto for_each_entry = [&](auto body) {
    a.for_each_stored([&](int row, int column, double magnitude) {
      if (magnitude == 0 && row == column) return;
      body(row, column, magnitude);
      if (mirrored && row != column) body(column, row, magnitude);
    });
    for (int row = 0; row < a.n; ++row) {
      if (a.is_marked(row)) body(row, row, 1.0);
    }
  };

  cost_matrix costs{a.n, array<std::ptrdiff_t>(a.n + 2, 0), {}, {}};
  array<double> log_largest(a.n, 0);
  for_each_entry([&](int row, int column, double magnitude) {
    ++costs.start[row + 2];
    log_largest[column] = std::max(log_largest[column], magnitude);
  });
  for (double& largest : log_largest) largest = std::log2(largest);
  std::partial_sum(costs.start.begin(), costs.start.end(), costs.start.begin());
  costs.column.resize(costs.start.back());
  costs.cost.resize(costs.start.back());
  for_each_entry([&](int row, int column, double magnitude) {
    const std::ptrdiff_t e = costs.start[row + 1]++;
    costs.column[e] = column;
    costs.cost[e] = magnitude == 0 ? std::numeric_limits<double>::infinity()
                                   : log_largest[column] - std::log2(magnitude);
  });

  std::optional<assignment> best = cheapest_assignment(costs);
  if (!best) return std::nullopt;
  // Growth costs digits long before it leaves the number range, and misleads the choice of pivots.
  if (spread_of(best->column_price) > much_growth) forget_growth(a, costs, *best);
  for (int column = 0; column < a.n; ++column) best->column_price[column] -= log_largest[column];
  return best;
}

/// The power of two by which rows may be raised and columns lowered, so that the factor farthest
/// from 1 comes nearest to it. It changes no scaled entry.
double centring_shift(const matrix_magnitudes& a, const assignment& logs) {
  double low = std::numeric_limits<double>::infinity(), high = -low;
  for (int i = 0; i < a.n; ++i) {
    if (a.is_marked(i)) continue;
    low = std::min({low, logs.row_price[i], -logs.column_price[i]});
    high = std::max({high, logs.row_price[i], -logs.column_price[i]});
  }
  return low > high ? 0 : -std::round((low + high) / 2);
}

/// Where no row moves, the factors become powers of two, which round no entry. Others cost the
/// fourth differences of 2500 values two digits.
void round_if_all_stay(const matrix_magnitudes& a, matching& result) {
  const bool has_moved = !std::ranges::is_sorted(result.match_perm);
  if (has_moved || !result.partner.empty() || a.marks != nullptr) return;
  for (double& factor : result.scale) factor = std::exp2(std::round(std::log2(factor)));
}

array<double> scaled_diagonal(const matrix_magnitudes& a, const array<double>& factor) {
  array<double> diagonal(a.n, 0);
  a.for_each_entry([&](int row, int column, double magnitude) {
    if (row == column) diagonal[row] = factor[row] * magnitude * factor[row];
  });
  return diagonal;
}

}  // namespace

std::optional<matching> match_unsymmetric(const matrix_magnitudes& a) {
  std::optional<assignment> logs = largest_product(a, false);
  if (!logs) return std::nullopt;
  const double shift = centring_shift(a, *logs);
  matching result{array<int>(a.n), array<double>(std::size_t{2} * a.n, 1), {}};
  result.partner = leave_rings_in_place(a, *logs);
  const std::span<double> column_factor(result.scale.data(), a.n),
      row_factor(result.scale.data() + a.n, a.n);
  for (int i = 0; i < a.n; ++i) {
    result.match_perm[i] = logs->row_of_column[i] + 1;
    if (a.is_marked(i)) continue;
    column_factor[i] = factor_of(a, logs->column_price[i] - shift);
    row_factor[i] = factor_of(a, logs->row_price[i] + shift);
  }
  round_if_all_stay(a, result);
  return result;
}

std::optional<matching> match_symmetric(const matrix_magnitudes& a) {
  constexpr double least_good = 0.1;
  const std::optional<assignment> logs = largest_product(a, true);
  if (!logs) return std::nullopt;
  array<double> factor(a.n);
  for (int i = 0; i < a.n; ++i) {
    factor[i] = factor_of(a, (logs->row_price[i] + logs->column_price[i]) / 2);
  }
  matching result = scaled_alike(factor);
  const array<double> diagonal = scaled_diagonal(a, factor);
  result.partner = pairs_in_cycles(logs->column_of_row, diagonal, least_good);
  if (!result.partner.empty()) pair_fluxes_in_trees(a, factor, diagonal, result.partner);
  round_if_all_stay(a, result);
  return result;
}

}  // namespace zeb::direct_solver
