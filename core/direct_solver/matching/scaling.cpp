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

/// Calls body(row, column, size) for the entries of marked rows and columns. The size is the
/// logarithm of the scaled entry.
template <class Body>
void for_each_in_border(const matrix_magnitudes& a, const array<double>& scale, Body body) {
  matrix_magnitudes whole = a;
  whole.marks = nullptr;
  whole.for_each_entry([&](int row, int column, double magnitude) {
    if (!a.is_marked(row) && !a.is_marked(column)) return;
    body(row, column,
         std::log2(scale[a.n + row]) + std::log2(magnitude) + std::log2(scale[column]));
  });
}

/// What hangs together without the marked rows is a part. All rows of one get the same number.
array<int> parts_between_marked_rows(const matrix_magnitudes& a) {
  array<int> part(a.n);
  std::iota(part.begin(), part.end(), 0);
  const auto part_of = [&](int i) {
    while (part[i] != i) i = part[i] = part[part[i]];
    return i;
  };
  a.for_each_entry([&](int row, int column, double) { part[part_of(row)] = part_of(column); });
  for (int i = 0; i < a.n; ++i) part[i] = part_of(i);
  return part;
}

struct border_matrix {
  array<int> ia, ja;
  array<double> magnitude;
};

/// The entries that have a say in the scaling of marked rows. Since a part is scaled as a whole,
/// only its largest in each marked row and column has one. Where the rows of parts alternate, more
/// of them stay.
border_matrix largest_in_border(const matrix_magnitudes& a, const array<int>& part,
                                const array<double>& scale) {
  struct candidate {
    int row_part, place;
    double scaled;
  };
  array<candidate> latest(a.n, {-1, 0, 0});  // In the columns of each part.
  border_matrix border{array<int>(a.n + 1, 0), {}, {}};
  border.ia[0] = 1;
  matrix_magnitudes whole = a;
  whole.marks = nullptr;
  whole.for_each_entry([&](int row, int column, double magnitude) {
    if (!a.is_marked(row) && !a.is_marked(column)) return;
    const double scaled = scale[a.n + row] * magnitude * scale[column];
    candidate& largest = latest[part[column]];
    if (largest.row_part == part[row]) {
      if (largest.scaled >= scaled) return;
      border.magnitude[largest.place] = 0;
    }
    largest = {part[row], static_cast<int>(border.ja.size()), scaled};
    ++border.ia[row + 1];
    border.ja.push_back(column + 1);
    border.magnitude.push_back(magnitude);
  });
  std::partial_sum(border.ia.begin(), border.ia.end(), border.ia.begin());
  return border;
}

/// A matching leaves open by which power of two the rows of a part are raised and its columns
/// lowered. So a marked row between two parts may be large beside one, and its column beside the
/// other; brought near 1, both would leave next to nothing of its pivot. Here each part gets the
/// power by which the marked rows and the marked columns are of one size beside it.
void align_parts(const matrix_magnitudes& a, const array<int>& part, array<double>& scale) {
  // The largest. Where a part is coupled in one way only, the other counts as weak.
  array<double> in_rows(a.n, -weak), in_columns(a.n, -weak);
  for_each_in_border(a, scale, [&](int row, int column, double size) {
    if (a.is_marked(row) && a.is_marked(column)) return;
    double& largest = a.is_marked(row) ? in_rows[part[column]] : in_columns[part[row]];
    largest = std::max(largest, size);
  });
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
  for_each_in_border(a, scale, [&](int row, int column, double size) {
    double& largest = !a.is_marked(row)      ? border.right
                      : !a.is_marked(column) ? border.below
                                             : border.corner;
    largest = std::max(largest, size);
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
  matching result = scaled_alike(array<double>(a.n, 1));
  for (int pass = 0; pass < most_passes; ++pass) {
    if (!equilibrate_once(a, true, result.scale, [](int) { return true; })) break;
  }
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
  matrix_magnitudes relevant = a;
  array<int> part;
  border_matrix border;
  if (!is_symmetric) {
    // Each pass takes logarithms. Those of whole dense rows would take most of the analysis.
    part = parts_between_marked_rows(a);
    border = largest_in_border(a, part, scaling.scale);
    relevant.ia = border.ia.data();
    relevant.ja = border.ja.data();
    relevant.magnitude = border.magnitude.data();
  }
  matrix_magnitudes whole = relevant;
  whole.marks = nullptr;
  const auto is_marked = [&](int row) { return a.is_marked(row); };

  start_marked_rows_like_others(a, scaling.scale);
  for (int pass = 0; pass < most_passes; ++pass) {
    if (!is_symmetric) align_parts(relevant, part, scaling.scale);
    if (!equilibrate_once(whole, is_symmetric, scaling.scale, is_marked)) break;
  }
}

}  // namespace zeb::direct_solver
