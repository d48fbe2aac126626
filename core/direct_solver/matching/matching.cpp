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

namespace zeb::direct_solver {
namespace {

/// Prices that spread by so much more than the units of rows and columns have grown along a chain.
/// Of 8 to 32, this gave the most right answers round marked rows.
constexpr double much_growth = 16;

/// What the matching scales to less than 2^-10 has no say.
constexpr double weak = 10;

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

double factor_of(const matrix_magnitudes& a, double exponent) {
  return std::exp2(std::clamp<double>(exponent, -a.largest_exponent(), a.largest_exponent()));
}

void shift(const matrix_magnitudes& a, int by, double& factor) {
  const double highest = factor_of(a, a.largest_exponent());
  factor = std::clamp(std::ldexp(factor, by), 1 / highest, highest);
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

/// No row moves, and rows and columns have the same factors.
matching scaled_alike(const array<double>& factor) {
  matching result{array<int>(factor.size()), array<double>(2 * factor.size()), {}};
  std::iota(result.match_perm.begin(), result.match_perm.end(), 1);
  std::ranges::copy(factor, std::ranges::copy(factor, result.scale.begin()).out);
  return result;
}

array<double> scaled_diagonal(const matrix_magnitudes& a, const array<double>& factor) {
  array<double> diagonal(a.n, 0);
  a.for_each_entry([&](int row, int column, double magnitude) {
    if (row == column) diagonal[row] = factor[row] * magnitude * factor[row];
  });
  return diagonal;
}

/// Calls body(rows) for each cycle of a permutation. The body may reorder the rows, and change the
/// permutation within the cycle.
template <class Body>
void for_each_cycle(const array<int>& next, Body body) {
  array<int> cycle;
  array<bool> is_seen(next.size(), false);
  for (int start = 0; start < std::ssize(next); ++start) {
    if (is_seen[start]) continue;
    cycle.clear();
    for (int row = start; !std::exchange(is_seen[row], true); row = next[row]) cycle.push_back(row);
    body(cycle);
  }
}

/// Neighbours in a cycle of the matching are coupled by an entry that is scaled to 1 or near it, so
/// as a rule two that share a supernode make good pivots. They need not share it if each is a good
/// pivot alone.
array<int> pairs_in_cycles(const array<int>& next, const array<double>& diagonal,
                           double least_good) {
  array<int> partner(next.size(), -1);
  bool has_pairs = false;
  for_each_cycle(next, [&](array<int>& cycle) {
    if (cycle.size() % 2 == 1) {
      int* const alone =
          std::ranges::max_element(cycle, {}, [&](int row) { return diagonal[row]; });
      std::rotate(cycle.begin(), alone + 1, cycle.end());
    }
    for (std::size_t k = 1; k < cycle.size(); k += 2) {
      const int i = cycle[k - 1], j = cycle[k];
      if (std::min(diagonal[i], diagonal[j]) >= least_good) continue;
      partner[i] = j;
      partner[j] = i;
      has_pairs = true;
    }
  });
  if (!has_pairs) partner.reset();
  return partner;
}

/// Takes the largest entry of each row and column that may change half of its way to 1. Returns
/// whether a factor has changed.
template <class Choice>
bool equilibrate_once(const matrix_magnitudes& a, bool is_symmetric, array<double>& scale,
                      Choice may_change) {
  array<double> largest(scale.size(), 0);  // In the columns, then in the rows.
  a.for_each_entry([&](int row, int column, double magnitude) {
    const double scaled = scale[a.n + row] * magnitude * scale[column];
    largest[column] = std::max(largest[column], scaled);
    largest[a.n + row] = std::max(largest[a.n + row], scaled);
  });
  for (int i = 0; is_symmetric && i < a.n; ++i) {
    largest[i] = largest[a.n + i] = std::max(largest[i], largest[a.n + i]);
  }
  bool has_changed = false;
  for (int i = 0; i < std::ssize(scale); ++i) {
    const int step = largest[i] > 0 && may_change(i % a.n) ? std::ilogb(largest[i]) / 2 : 0;
    if (step == 0) continue;
    const double before = scale[i];
    shift(a, -step, scale[i]);
    has_changed |= scale[i] != before;
  }
  return has_changed;
}

template <class Choice>
void equilibrate(const matrix_magnitudes& a, bool is_symmetric, array<double>& scale,
                 Choice may_change) {
  // Each pass halves the exponents, of which none exceeds 2¹¹.
  constexpr int most_passes = 16;
  for (int pass = 0; pass < most_passes; ++pass) {
    if (!equilibrate_once(a, is_symmetric, scale, may_change)) break;
  }
}

/// A matching may have raised the other rows and lowered their columns by a common power of two, or
/// the reverse. Marked rows must start there too, or they settle at a false balance.
void start_marked_rows_like_others(const matrix_magnitudes& a, array<double>& scale) {
  double raised = 0;
  int others = 0;
  for (int i = 0; i < a.n; ++i) {
    if (a.is_marked(i)) continue;
    raised += std::ilogb(scale[a.n + i]) - std::ilogb(scale[i]);
    ++others;
  }
  if (others == 0) return;
  const int by = std::lround(raised / others / 2);
  for (int i = 0; i < a.n; ++i) {
    if (!a.is_marked(i)) continue;
    shift(a, by, scale[a.n + i]);
    shift(a, -by, scale[i]);
  }
}

/// The logarithms of the largest scaled entries in three blocks of a matrix whose marked rows and
/// columns come last.
struct border_sizes {
  static constexpr double none = -std::numeric_limits<double>::infinity();
  double right = none, below = none, corner = none;
};

border_sizes border_of(const matrix_magnitudes& a, bool is_symmetric, const array<double>& scale) {
  border_sizes border;
  matrix_magnitudes whole = a;
  whole.marks = nullptr;
  whole.for_each_entry([&](int row, int column, double magnitude) {
    if (!a.is_marked(row) && !a.is_marked(column)) return;
    double& largest = !a.is_marked(row)      ? border.right
                      : !a.is_marked(column) ? border.below
                                             : border.corner;
    largest = std::max(
        largest, std::log2(scale[a.n + row]) + std::log2(magnitude) + std::log2(scale[column]));
  });
  if (is_symmetric) border.right = border.below = std::max(border.right, border.below);
  return border;
}

/// Of a stored entry, or -1.
int index_of(const matrix_magnitudes& a, int row, int column) {
  const int* const end = a.ja + a.ia[row + 1] - 1;
  const int* const found = std::lower_bound(a.ja + a.ia[row] - 1, end, column + 1);
  return found == end || *found != column + 1 ? -1 : static_cast<int>(found - a.ja);
}

std::complex<double> entry_of(const matrix_magnitudes& a, int row, int column) {
  const int index = index_of(a, row, column);
  return index < 0 ? 0 : a.value(index);
}

/// What a row has in its own column, in that of the row before it in its cycle of the matching, and
/// in that of the next, which is the matched entry.
struct place_in_cycle {
  std::complex<double> at, before, after;
};

/// Unknowns that keep their own rows are eliminated from the row first if those are shorter, as the
/// ordering most likely does: algebraic equations can change its diagonal, or take it away. Each is
/// taken alone, as if none depended on another. Longer rows may come later: the pressures of a flow
/// then find nothing on their diagonal.
place_in_cycle place_of(int row, const matrix_magnitudes& a, const assignment& logs) {
  const auto entry = [&](int i, int j) { return entry_of(a, i, j); };
  const auto length = [&](int i) { return a.ia[i + 1] - a.ia[i]; };
  const int before = logs.row_of_column[row], after = logs.column_of_row[row];
  place_in_cycle place = {entry(row, row), entry(row, before), entry(row, after)};
  for (int e = a.ia[row] - 1; e < a.ia[row + 1] - 1; ++e) {
    const int other = a.ja[e] - 1;
    const bool stays = logs.column_of_row[other] == other && !a.is_marked(other);
    if (!stays || length(other) >= length(row)) continue;
    const std::complex<double> factor = a.value(e) / entry(other, other);
    place.at -= factor * entry(other, row);
    place.before -= factor * entry(other, before);
    place.after -= factor * entry(other, after);
  }
  place.at *= std::exp2(logs.row_price[row] + logs.column_price[row]);
  place.before *= std::exp2(logs.row_price[row] + logs.column_price[before]);
  place.after *= std::exp2(logs.row_price[row] + logs.column_price[after]);
  return place;
}

/// The binary logarithm of the determinant that the rows of a cycle have in place, beside the
/// product of the matched entries. Each leading minor follows from the two before it; a second
/// recurrence adds what the two entries that close the ring make together. The products of a full
/// turn are left out: they belong to rows that move.
double gain_in_place(const array<int>& cycle, const array<place_in_cycle>& places) {
  struct recurrence {
    std::complex<double> minor, last_minor;
  };
  recurrence open = {1, 0}, closing = {0, 1};
  std::complex<double> coupling = places[cycle.back()].after;
  double gain = 0;
  for (const int row : cycle) {
    const auto& [at, before, after] = places[row];
    double size = 0;
    for (recurrence* const r : {&open, &closing}) {
      r->last_minor = std::exchange(r->minor, at * r->minor - coupling * before * r->last_minor);
      size = std::max({size, std::abs(r->minor), std::abs(r->last_minor)});
    }
    if (size == 0) return -std::numeric_limits<double>::infinity();
    for (recurrence* const r : {&open, &closing}) *r = {r->minor / size, r->last_minor / size};
    gain += std::log2(size) - std::log2(std::abs(after));
    coupling = after;
  }
  return gain + std::log2(std::abs(open.minor + closing.last_minor));
}

/// Whether no moved row has a weak entry on the diagonal, nor a cycle a smaller determinant in
/// place.
bool is_sound_in_place(const array<int>& next, const array<place_in_cycle>& places) {
  const auto is_strong = [&](int row) { return std::abs(places[row].at) >= std::exp2(-weak); };
  bool is_sound = true;
  for_each_cycle(next, [&](const array<int>& cycle) {
    if (cycle.size() < 2 || !is_sound) return;
    is_sound = std::ranges::all_of(cycle, is_strong) && gain_in_place(cycle, places) >= 0;
  });
  return is_sound;
}

/// Whether the move takes the counterpart across the diagonal from an entry in at least every other
/// row. To exchange neighbours does, and the ordering fills the gaps. To exchange partners does
/// not, such as the real and the imaginary part of an unknown, or place and speed: those are best
/// moved, also if some of them are marked.
bool moves_neighbours(const matrix_magnitudes& a, const assignment& logs) {
  constexpr int few_rows = 32;  // So few lose nothing by a move.
  int moved = 0;
  for (int row = 0; row < a.n; ++row) moved += logs.column_of_row[row] != row;
  if (moved <= few_rows) return false;
  std::ptrdiff_t taken = 0;
  a.for_each_entry([&](int row, int column, double) {
    taken += index_of(a, column, row) >= 0;
    taken -= index_of(a, logs.row_of_column[column], logs.column_of_row[row]) >= 0;
  });
  return 2 * taken > moved;
}

/// Whether in no moved row the couplings that act like its diagonal far outweigh it. A flow acts in
/// opposite ways between two unknowns, so that the product of the two entries is negative.
bool couples_in_opposite_ways(const matrix_magnitudes& a, const array<int>& next) {
  constexpr double far = 6;  // In flows it is at most 1. With 25 random couplings lost digits.
  for (int row = 0; row < a.n; ++row) {
    if (next[row] == row) continue;
    const std::complex<double> diagonal = entry_of(a, row, row);
    double weight = 0;
    for (int e = a.ia[row] - 1; e < a.ia[row + 1] - 1; ++e) {
      const int other = a.ja[e] - 1;
      if (other == row || a.is_marked(other)) continue;
      const std::complex<double> back = entry_of(a, other, row) / entry_of(a, other, other);
      weight += std::sqrt(a.value(e) / diagonal * back).real();
    }
    if (!(weight <= far)) return false;
  }
  return true;
}

/// In a strong flow by central differences the largest product exchanges neighbours all over the
/// grid, and digits are lost along each line of the flow. In place its pivots are sound. None of
/// what tells it changes when equations or unknowns are multiplied.
bool is_flow(const matrix_magnitudes& a, const assignment& logs,
             const array<place_in_cycle>& places) {
  return is_sound_in_place(logs.column_of_row, places) && moves_neighbours(a, logs) &&
         couples_in_opposite_ways(a, logs.column_of_row);
}

/// Of rows that find nothing on their diagonals, leaves those whose moved entries may cancel one
/// another. So do the pressures of two elements that take both parts of the velocity between them:
/// another matching has the same product. Hence a row drops out when no other that is left has as
/// good an entry in its new column. Without such rings the moved entries form a triangle, and all
/// rows drop out. What hangs on a ring is left with it: else 7 in 1,200 flows were not solved.
void keep_rings(const matrix_magnitudes& a, const assignment& logs, array<bool>& is_left) {
  // With 0.9 some control problems had twice the operations, with 0.9999 more flows were refused.
  constexpr double as_good = 0.99;
  const auto for_each_good_column = [&](int row, auto body) {
    for (int e = a.ia[row] - 1; e < a.ia[row + 1] - 1; ++e) {
      const int column = a.ja[e] - 1;
      const double scale = std::exp2(logs.row_price[row] + logs.column_price[column]);
      if (a.magnitude[e] * scale > as_good) body(column);
    }
  };
  array<int> in_column(a.n, 0), dropped;
  for (int row = 0; row < a.n; ++row) {
    if (is_left[row]) for_each_good_column(row, [&](int column) { ++in_column[column]; });
  }
  const auto drop_if_alone = [&](int row) {
    if (!is_left[row] || in_column[logs.column_of_row[row]] > 1) return;
    is_left[row] = false;
    dropped.push_back(row);
  };
  for (int row = 0; row < a.n; ++row) drop_if_alone(row);
  for (std::size_t k = 0; k < dropped.size(); ++k) {
    for_each_good_column(dropped[k], [&](int column) {
      --in_column[column];
      drop_if_alone(logs.row_of_column[column]);
    });
  }
}

/// Round a ring of unknowns the largest product may move every row by one place. What is left is
/// nearly a triangle, whose inverse can grow along the ring although the matrix is good. It does so
/// if the determinant in place exceeds the product of the moved entries. Then the rows go back, as
/// all do in a flow. Those that find nothing on their diagonals there pair up with neighbours in
/// the ring. Returns each row's partner.
array<int> leave_rings_in_place(const matrix_magnitudes& a, assignment& logs) {
  // In binary digits. From 0 to 32 rings fared alike, but with 0 circuits had pivots replaced, and
  // with 8 more flows with distant couplings lost digits.
  constexpr double harmless = 16;
  constexpr double nothing = 0x1p-40;  // With 2^-16 some mixed elements took twice the operations.
  const auto pivot_in_place = [&](int row) {
    return std::abs(entry_of(a, row, row)) *
           std::exp2(logs.row_price[row] + logs.column_price[row]);
  };
  const auto has_pivot = [&](int row) { return pivot_in_place(row) >= nothing; };
  array<place_in_cycle> places(a.n, {});
  array<bool> may_cancel(a.n, false);
  for (int row = 0; row < a.n; ++row) {
    if (logs.column_of_row[row] == row) continue;
    places[row] = place_of(row, a, logs);
    may_cancel[row] = !has_pivot(row);
  }
  keep_rings(a, logs, may_cancel);
  const bool all_stay = is_flow(a, logs, places);
  const array<int> next(std::span<const int>(logs.column_of_row));
  array<double> diagonal(a.n, 1);
  for_each_cycle(next, [&](const array<int>& cycle) {
    if (cycle.size() < 2) return;
    // Constraints whose pivots may cancel one another stay beside what they constrain, unless that
    // loses as much as others must gain.
    const bool has_constraints =
        std::ranges::any_of(cycle, [&](int row) { return may_cancel[row]; }) &&
        std::ranges::any_of(cycle, has_pivot);
    const double least_gain = has_constraints ? -harmless : harmless;
    if (!all_stay && !(gain_in_place(cycle, places) > least_gain)) return;
    for (const int row : cycle) {
      logs.column_of_row[row] = logs.row_of_column[row] = row;
      diagonal[row] = has_constraints ? pivot_in_place(row) : std::abs(places[row].at);
    }
  });
  return pairs_in_cycles(next, diagonal, nothing);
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
  return result;
}

matching equilibrate(const matrix_magnitudes& a) {
  matching result = scaled_alike(array<double>(a.n, 1));
  equilibrate(a, true, result.scale, [](int) { return true; });
  return result;
}

void fit_to_marked_rows(const matrix_magnitudes& a, bool is_symmetric, matching& scaling) {
  if (a.marks == nullptr) return;
  auto [right, below, corner] = border_of(a, is_symmetric, scaling.scale);
  constexpr double none = border_sizes::none;

  // The marked pivots come from the corner and from the product of the two sides. The level of the
  // other rows moves no farther than it must to lie within that range.
  const double highest = std::max(corner, right + below);
  if (highest == none) return;
  const double level = std::clamp(0.0, corner != none ? corner : highest, highest);

  // Rows and columns share the level so that both sides end alike, or a single one at that level.
  if (right == none) right = below != none ? level - below : level / 2;
  if (below == none) below = level - right;
  const int row_shift = std::lround((level + below - right) / 2);
  const int column_shift = std::lround((level + right - below) / 2);

  for (int i = 0; i < a.n; ++i) {
    if (a.is_marked(i)) continue;
    shift(a, column_shift, scaling.scale[i]);
    shift(a, row_shift, scaling.scale[a.n + i]);
  }
}

void scale_marked_rows(const matrix_magnitudes& a, bool is_symmetric, matching& scaling) {
  if (a.marks == nullptr) return;
  start_marked_rows_like_others(a, scaling.scale);
  matrix_magnitudes whole = a;
  whole.marks = nullptr;
  equilibrate(whole, is_symmetric, scaling.scale, [&](int row) { return a.is_marked(row); });
}

}  // namespace zeb::direct_solver
