/// The linear assignment problem on a sparse square matrix of costs.
#pragma once

#include <optional>

#include "zeb_core/array.hpp"

namespace zeb::direct_solver {

/// In CSR, from 0. No cost is negative; what costs infinity is never matched.
struct cost_matrix {
  int n;
  array<std::ptrdiff_t> start;
  array<int> column;
  array<double> cost;
};

/// The sum of a row's and a column's price never exceeds their cost, and equals it where the two
/// are matched. That proves the matching the cheapest.
struct assignment {
  array<int> column_of_row, row_of_column;
  array<double> row_price, column_price;
};

/// Gives every row a column of its own at the least cost, or nothing if that cannot be done.
std::optional<assignment> cheapest_assignment(const cost_matrix& costs);

}  // namespace zeb::direct_solver
