/// All logarithms here are binary.

#include "core/direct_solver/matching/scaling.hpp"

#include <algorithm>
#include <limits>
#include <numeric>

namespace zeb::direct_solver {
namespace {

void shift(const matrix_magnitudes& a, int by, double& factor) {
  const double highest = factor_of(a, a.largest_exponent());
  factor = std::clamp(std::ldexp(factor, by), 1 / highest, highest);
}

/// The entry of this row with this index.
double scaled(const matrix_magnitudes& a, const array<double>& scale, int row, int e) {
  return scale[a.n + row] * a.size_of(e) * scale[a.ja[e] - 1];
}

double log_of_scaled(const matrix_magnitudes& a, const array<double>& scale, int row, int e) {
  return std::log2(scale[a.n + row]) + std::log2(a.size_of(e)) + std::log2(scale[a.ja[e] - 1]);
}

/// Takes these largest entries half of their way to 1. Returns whether a factor has changed.
bool bring_nearer_to_one(const matrix_magnitudes& a, const array<double>& largest,
                         array<double>& factor) {
  bool has_changed = false;
  for (int i = 0; i < std::ssize(factor); ++i) {
    const int step = largest[i] > 0 ? std::ilogb(largest[i]) / 2 : 0;
    if (step == 0) continue;
    const double before = factor[i];
    shift(a, -step, factor[i]);
    has_changed |= factor[i] != before;
  }
  return has_changed;
}

/// Each pass halves the exponents, of which none exceeds 2¹¹.
constexpr int most_passes = 16;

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

/// Calls body(row, column, index) for the entries of marked rows and columns.
template <class Body>
void for_each_in_border(const matrix_magnitudes& a, Body body) {
  for (int row = 0; row < a.n; ++row) {
    for (int e = a.ia[row] - 1; e < a.ia[row + 1] - 1; ++e) {
      const int column = a.ja[e] - 1;
      if (a.is_marked(row) || a.is_marked(column)) body(row, column, e);
    }
  }
}

/// What hangs together without the marked rows is a part. All rows of one get the same number.
array<int> parts_between_marked_rows(const matrix_magnitudes& a) {
  array<int> part(a.n);
  std::iota(part.begin(), part.end(), 0);
  const auto part_of = [&](int i) {
    while (part[i] != i) i = part[i] = part[part[i]];
    return i;
  };
  a.for_each_entry([&](int row, int column, double) {
    if (part[row] != part[column]) part[part_of(column)] = part_of(row);
  });
  for (int i = 0; i < a.n; ++i) part[i] = part_of(i);
  return part;
}

/// An entry that couples a marked row to another, by its row and its index.
struct coupling {
  int row, e;
};

/// The couplings that have a say in the scaling of marked rows. Since a part is scaled as a whole,
/// only its largest in each marked row and column has one. Where the rows of parts alternate, more
/// of them stay.
array<coupling> largest_couplings(const matrix_magnitudes& a, const array<int>& part,
                                  const array<double>& scale) {
  struct candidate {
    int row_part, place;
    double size;
  };
  array<candidate> latest(a.n, {-1, 0, 0});  // In the columns of each part.
  array<coupling> couplings;
  for_each_in_border(a, [&](int row, int column, int e) {
    if (a.is_marked(row) && a.is_marked(column)) return;
    const double size = scaled(a, scale, row, e);
    candidate& largest = latest[part[column]];
    if (largest.row_part != part[row]) {
      largest = {part[row], static_cast<int>(couplings.size()), size};
      couplings.push_back({row, e});
    } else if (largest.size < size) {
      largest.size = size;
      couplings[largest.place] = {row, e};
    }
  });
  return couplings;
}

/// The largest in each marked column, then in each marked row; 0 for the others. What couples
/// marked rows to each other may be most of the matrix, and is read in place.
array<double> largest_of_marked(const matrix_magnitudes& a, const array<coupling>& couplings,
                                bool is_symmetric, const array<double>& scale) {
  array<double> largest(scale.size(), 0);
  const auto compare = [&](int row, int e, double& in_row) {
    const double size = scaled(a, scale, row, e);
    double& in_column = largest[a.ja[e] - 1];
    in_column = std::max(in_column, size);
    in_row = std::max(in_row, size);
  };
  for (const auto& [row, e] : couplings) compare(row, e, largest[a.n + row]);
  for (int row = 0; row < a.n; ++row) {
    if (!a.is_marked(row)) continue;
    double in_row = largest[a.n + row];
    for (int e = a.ia[row] - 1; e < a.ia[row + 1] - 1; ++e) {
      if (a.is_marked(a.ja[e] - 1)) compare(row, e, in_row);
    }
    largest[a.n + row] = in_row;
  }
  for (int i = 0; i < a.n; ++i) {
    if (!a.is_marked(i)) largest[i] = largest[a.n + i] = 0;
    if (is_symmetric) largest[i] = largest[a.n + i] = std::max(largest[i], largest[a.n + i]);
  }
  return largest;
}

/// A matching leaves open by which power of two the rows of a part are raised and its columns
/// lowered. So a marked row between two parts may be large beside one, and its column beside the
/// other; brought near 1, both would leave next to nothing of its pivot. Here each part gets the
/// power by which the marked rows and the marked columns are of one size beside it.
void align_parts(const matrix_magnitudes& a, const array<coupling>& couplings,
                 const array<int>& part, array<double>& scale) {
  // The largest. Where a part is coupled in one way only, the other counts as weak.
  array<double> in_rows(a.n, -weak), in_columns(a.n, -weak);
  for (const auto& [row, e] : couplings) {
    double& largest = a.is_marked(row) ? in_rows[part[a.ja[e] - 1]] : in_columns[part[row]];
    largest = std::max(largest, log_of_scaled(a, scale, row, e));
  }
  for (int i = 0; i < a.n; ++i) {
    if (a.is_marked(i)) continue;
    const int by = std::lrint((in_rows[part[i]] - in_columns[part[i]]) / 2);
    shift(a, by, scale[a.n + i]);
    shift(a, -by, scale[i]);
  }
}

/// The sizes of the largest entries in three blocks of a matrix whose marked rows and columns come
/// last.
struct border_sizes {
  static constexpr double none = -std::numeric_limits<double>::infinity();
  double right = none, below = none, corner = none;
};

border_sizes border_of(const matrix_magnitudes& a, bool is_symmetric, const array<double>& scale) {
  border_sizes border;
  for_each_in_border(a, [&](int row, int column, int e) {
    double& largest = !a.is_marked(row)      ? border.right
                      : !a.is_marked(column) ? border.below
                                             : border.corner;
    largest = std::max(largest, log_of_scaled(a, scale, row, e));
  });
  if (is_symmetric) border.right = border.below = std::max(border.right, border.below);
  return border;
}

}  // namespace

double factor_of(const matrix_magnitudes& a, double exponent) {
  return std::exp2(std::clamp<double>(exponent, -a.largest_exponent(), a.largest_exponent()));
}

matching scaled_alike(const array<double>& factor) {
  matching result{array<int>(factor.size()), array<double>(2 * factor.size()), {}};
  std::iota(result.match_perm.begin(), result.match_perm.end(), 1);
  std::ranges::copy(factor, std::ranges::copy(factor, result.scale.begin()).out);
  return result;
}

matching equilibrate(const matrix_magnitudes& a) {
  array<double> factor(a.n, 1);
  for (int pass = 0; pass < most_passes; ++pass) {
    array<double> largest(a.n, 0);
    a.for_each_entry([&](int row, int column, double magnitude) {
      const double size = factor[row] * magnitude * factor[column];
      largest[column] = std::max(largest[column], size);
      largest[row] = std::max(largest[row], size);
    });
    if (!bring_nearer_to_one(a, largest, factor)) break;
  }
  return scaled_alike(factor);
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
  array<double>& scale = scaling.scale;
  const array<int> part = parts_between_marked_rows(a);
  const array<coupling> couplings = largest_couplings(a, part, scale);
  start_marked_rows_like_others(a, scale);
  for (int pass = 0; pass < most_passes; ++pass) {
    if (!is_symmetric) align_parts(a, couplings, part, scale);
    if (!bring_nearer_to_one(a, largest_of_marked(a, couplings, is_symmetric, scale), scale)) break;
  }
}

}  // namespace zeb::direct_solver
