#include "core/direct_solver/matching/rings.hpp"

#include <algorithm>
#include <limits>
#include <utility>

#include "core/direct_solver/matching/scaling.hpp"

namespace zeb::direct_solver {
namespace {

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

}  // namespace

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

}  // namespace zeb::direct_solver
