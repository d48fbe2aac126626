/// Shortest augmenting paths. The prices keep all reduced costs at or above 0, so each row that the
/// greedy start leaves over finds its path by Dijkstra's search.

#include "core/direct_solver/matching/assignment.hpp"

#include <algorithm>
#include <functional>
#include <limits>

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
        reached_from_(costs.n) {}

  std::optional<assignment> run() {
    start_greedily();
    for (int row = 0; row < costs_.n; ++row) {
      if (column_of_row[row] < 0 && !augment_from(row)) return std::nullopt;
    }
    return std::move(static_cast<assignment&>(*this));
  }

 private:
  /// A matched column that the search has reached. Among equals the one found first is taken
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

  void match(int row, int column) {
    column_of_row[row] = column;
    row_of_column[column] = row;
  }

  /// Rows take a free column among their cheapest: first the diagonal, so that a matrix which is
  /// good as it is stays as it is.
  void start_greedily() {
    for (int row = 0; row < costs_.n; ++row) {
      const double *first = costs_.cost.data() + costs_.start[row],
                   *end = costs_.cost.data() + costs_.start[row + 1];
      row_price[row] = first == end ? 0 : *std::min_element(first, end);
      for_each_column_of(row, [&](int column, double cost) {
        if (column == row && cost == 0) match(row, column);
      });
    }
    for (int row = 0; row < costs_.n; ++row) {
      for_each_column_of(row, [&](int column, double cost) {
        if (cost == 0 && column_of_row[row] < 0 && row_of_column[column] < 0) match(row, column);
      });
    }
  }

  /// Whether there is a path from this row to a free column.
  bool augment_from(int start) {
    shortest_ = unreached;
    arrivals_ = 0;
    reach_columns_of(start, 0);
    while (!heap_.empty() && heap_[0].distance < shortest_) {
      std::ranges::pop_heap(heap_, std::greater());
      const candidate nearest = heap_.back();
      heap_.pop_back();
      if (nearest.distance > distance_[nearest.column]) continue;
      reach_columns_of(row_of_column[nearest.column], nearest.distance);
    }
    if (shortest_ == unreached) return false;
    raise_prices(start);
    for (int column = free_column_; column >= 0;) {
      const int row = reached_from_[column], given_up = column_of_row[row];
      match(row, column);
      column = given_up;
    }
    for (const int column : reached_) distance_[column] = unreached;
    reached_.clear();
    heap_.clear();
    return true;
  }

  /// Nothing farther away than the nearest free column is of interest.
  void reach_columns_of(int row, double distance_of_row) {
    for_each_column_of(row, [&](int column, double cost) {
      const double distance = distance_of_row + cost;
      if (distance >= std::min(distance_[column], shortest_)) return;
      if (std::exchange(distance_[column], distance) == unreached) reached_.push_back(column);
      reached_from_[column] = row;
      if (row_of_column[column] < 0) {
        shortest_ = distance;
        free_column_ = column;
      } else {
        heap_.push_back({distance, arrivals_++, column});
        std::ranges::push_heap(heap_, std::greater());
      }
    });
  }

  /// Makes the reduced costs along the shortest path 0, and none negative.
  void raise_prices(int start) {
    row_price[start] += shortest_;
    for (const int column : reached_) {
      const double lead = shortest_ - distance_[column];
      if (lead <= 0) continue;
      row_price[row_of_column[column]] += lead;
      column_price[column] -= lead;
    }
  }

  const cost_matrix& costs_;
  array<double> distance_;   ///< Of each column from the row at which the search started.
  array<int> reached_from_;  ///< The row before each column on its path.
  array<int> reached_;
  array<candidate> heap_;
  int arrivals_ = 0;
  double shortest_ = unreached;  ///< The distance of `free_column_`.
  int free_column_ = -1;
};

}  // namespace

std::optional<assignment> cheapest_assignment(const cost_matrix& costs) {
  return assignment_search(costs).run();
}

}  // namespace zeb::direct_solver
