/// Shortest augmenting paths. The prices keep all reduced costs at or above 0, so each row that the
/// greedy start leaves over finds its path by Dijkstra's search.
///
/// Along a chain, such as the steps of a control problem, many rows may lack a column that is
/// nearby, while going on along the chain costs next to nothing. One after another, their searches
/// would all follow it to its end; side by side they share it out among them.

#include "core/direct_solver/matching/assignment.hpp"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <limits>
#include <span>

namespace zeb::direct_solver {
namespace {

constexpr double unreached = std::numeric_limits<double>::infinity();

class assignment_search : assignment {
 public:
  explicit assignment_search(const cost_matrix& costs)
      : assignment{array<int>(costs.n, -1), array<int>(costs.n, -1), array<double>(costs.n),
                   array<double>(costs.n, 0)},
        costs_(costs),
        distance_(costs.n, unreached),
        reached_from_(costs.n),
        start_of_(costs.n),
        found_by_(costs.n) {}

  std::optional<assignment> run() {
    // A search that meets a long row looks at all of its columns, and searches side by side with
    // one find most columns taken. So long rows come last.
    array<int> short_rows, long_rows;
    for (int row = 0; row < costs_.n; ++row) (is_long(row) ? long_rows : short_rows).push_back(row);
    if (!match_all(short_rows) || !match_all(long_rows)) return std::nullopt;
    return std::move(static_cast<assignment&>(*this));
  }

 private:
  /// A column that a search has reached. Among equals a free one is taken first, then the one found
  /// first: a matrix of equal entries is then searched by breadth, and the paths stay short.
  struct candidate {
    double distance;
    int arrival;
    int column;

    auto operator<=>(const candidate&) const = default;
  };

  /// Calls body(column, reduced cost). Rounding must not make the latter negative.
  template <class Body>
  void for_each_column_of(int row, Body body) const {
    for (std::ptrdiff_t e = costs_.start[row]; e < costs_.start[row + 1]; ++e) {
      const int column = costs_.column[e];
      body(column, std::max(0.0, costs_.cost[e] - row_price[row] - column_price[column]));
    }
  }

  bool is_long(int row) const {
    // 40 rows of this length among 100,000 cost 5 ms if they do not wait, and ten times longer ones
    // 0.4 s.
    constexpr std::ptrdiff_t limit = 1000;
    return costs_.start[row + 1] - costs_.start[row] > limit;
  }

  /// Gives these rows columns as well. False if one of them finds none.
  bool match_all(std::span<const int> rows) {
    start_greedily(rows);
    // Few matrices get that far. Control problems of 8,000 steps then take 0.04 s in place of 0.5.
    const std::int64_t many_rows = std::int64_t{16} * costs_.n;
    std::int64_t patience = searched_rows_ + many_rows;
    for (const int row : rows) {
      if (searched_rows_ > patience) {
        const bool is_chain = augment_from(left_over(rows));
        patience = is_chain ? searched_rows_ + many_rows : std::numeric_limits<std::int64_t>::max();
      }
      if (column_of_row[row] < 0 && !augment_from({&row, 1})) return false;
    }
    return true;
  }

  void match(int row, int column) {
    column_of_row[row] = column;
    row_of_column[column] = row;
  }

  /// Rows take a free column among their cheapest: first the diagonal, so that a matrix which is
  /// good as it is stays as it is.
  void start_greedily(std::span<const int> rows) {
    for (const int row : rows) {
      const double *first = costs_.cost.data() + costs_.start[row],
                   *end = costs_.cost.data() + costs_.start[row + 1];
      const double cheapest = first == end ? unreached : *std::min_element(first, end);
      // No column price is above 0, so this makes no reduced cost negative.
      row_price[row] = cheapest == unreached ? 0 : cheapest;
      for_each_column_of(row, [&](int column, double cost) {
        if (column == row && cost == 0 && row_of_column[column] < 0) match(row, column);
      });
    }
    for (const int row : rows) {
      for_each_column_of(row, [&](int column, double cost) {
        if (cost == 0 && column_of_row[row] < 0 && row_of_column[column] < 0) match(row, column);
      });
    }
  }

  array<int> left_over(std::span<const int> rows) const {
    array<int> left;
    for (const int row : rows) {
      if (column_of_row[row] < 0) left.push_back(row);
    }
    return left;
  }

  /// Searches from these rows side by side. Each column belongs to the row nearest to it, and each
  /// row takes the first free column that it gets. If fewer than half of them get one, nothing
  /// changes, and the answer is false.
  bool augment_from(std::span<const int> starts) {
    is_alone_ = starts.size() == 1;
    horizon_ = unreached;
    arrivals_ = 0;
    for (const int start : starts) {
      start_of_[start] = start;
      found_by_[start] = -1;
      reach_columns_of(start, 0);
    }
    std::size_t found = 0;
    double farthest = 0;
    while (!heap_.empty() && found < starts.size()) {
      std::ranges::pop_heap(heap_, std::greater());
      const auto [distance, arrival, column] = heap_.back();
      heap_.pop_back();
      if (distance > distance_[column]) continue;
      const int start = start_of_[reached_from_[column]], row = row_of_column[column];
      if (row >= 0) {
        start_of_[row] = start;
        reach_columns_of(row, distance);
      } else if (found_by_[start] < 0) {
        found_by_[start] = column;
        farthest = distance;
        ++found;
      }
    }
    const bool succeeds = 2 * found >= starts.size();
    if (succeeds) {
      raise_prices(starts, farthest);
      for (const int start : starts) match_along_path_to(found_by_[start]);
    }
    for (const int column : reached_) distance_[column] = unreached;
    reached_.clear();
    heap_.clear();
    return succeeds;
  }

  /// Nothing farther away than the nearest free column is of interest to a row that searches alone.
  void reach_columns_of(int row, double distance_of_row) {
    ++searched_rows_;
    for_each_column_of(row, [&](int column, double cost) {
      const double distance = distance_of_row + cost;
      if (distance >= std::min(distance_[column], horizon_)) return;
      if (std::exchange(distance_[column], distance) == unreached) reached_.push_back(column);
      reached_from_[column] = row;
      const bool is_free = row_of_column[column] < 0;
      if (is_free && is_alone_) horizon_ = distance;
      heap_.push_back({distance, is_free ? -1 : arrivals_++, column});
      std::ranges::push_heap(heap_, std::greater());
    });
  }

  /// Makes the reduced costs along all paths up to this distance 0, and none negative.
  void raise_prices(std::span<const int> starts, double farthest) {
    for (const int start : starts) row_price[start] += farthest;
    for (const int column : reached_) {
      const double lead = farthest - distance_[column];
      if (lead <= 0) continue;
      if (row_of_column[column] >= 0) row_price[row_of_column[column]] += lead;
      column_price[column] -= lead;
    }
  }

  void match_along_path_to(int column) {
    while (column >= 0) {
      const int row = reached_from_[column], given_up = column_of_row[row];
      match(row, column);
      column = given_up;
    }
  }

  const cost_matrix& costs_;
  array<double> distance_;   ///< Of each column from the nearest row at which a search started.
  array<int> reached_from_;  ///< The row before each column on its path.
  array<int> start_of_;      ///< Where the path to each row started.
  array<int> found_by_;      ///< The free column for each row at which a search started, or -1.
  array<int> reached_;
  array<candidate> heap_;
  int arrivals_ = 0;
  bool is_alone_ = true;
  double horizon_ = unreached;
  std::int64_t searched_rows_ = 0;
};

}  // namespace

std::optional<assignment> cheapest_assignment(const cost_matrix& costs) {
  return assignment_search(costs).run();
}

}  // namespace zeb::direct_solver
