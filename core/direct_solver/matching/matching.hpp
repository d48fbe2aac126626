/// What the analysis does about small and missing diagonal entries before it orders a matrix.
#pragma once

#include <cmath>
#include <complex>
#include <functional>
#include <optional>

#include "zeb_core/array.hpp"

namespace zeb::direct_solver {

/// A matrix in one-based CSR, its rows sorted and no place stored twice; of a symmetric one the
/// upper triangle.
struct matrix_magnitudes {
  int n;
  const int *ia, *ja;
  const double* magnitude;
  const int* marks = nullptr;  ///< Rows and columns marked with 1 stay in place.
  bool single = false;         ///< Whether the factors must fit single precision.
  /// The entry whose magnitude has this index. Asked for unsymmetric matrices only.
  std::function<std::complex<double>(int)> value;

  bool is_marked(int row) const { return marks != nullptr && marks[row] == 1; }

  /// What is not finite counts as 1.
  double size_of(int e) const { return std::isfinite(magnitude[e]) ? magnitude[e] : 1.0; }

  /// Calls body(row, column, size), from 0, for what is stored outside the marked rows and columns.
  template <class Body>
  void for_each_stored(Body body) const {
    for (int row = 0; row < n; ++row) {
      if (is_marked(row)) continue;
      for (int e = ia[row] - 1; e < ia[row + 1] - 1; ++e) {
        if (is_marked(ja[e] - 1)) continue;
        body(row, ja[e] - 1, size_of(e));
      }
    }
  }

  /// The same without the zeros.
  template <class Body>
  void for_each_entry(Body body) const {
    for_each_stored([&](int row, int column, double size) {
      if (size != 0) body(row, column, size);
    });
  }

  /// Factors lie between 2 to this power and its reciprocal.
  int largest_exponent() const { return single ? 126 : 1022; }
};

struct matching {
  /// Row j of the matched matrix is row match_perm(j), from 1. The identity for a symmetric one.
  array<int> match_perm;
  /// The factors of the n columns, then those of the n rows, as the caller numbers them. Rounded
  /// to powers of two if no row moves, none is paired and none is marked.
  array<double> scale;
  /// For each row, from 0, the one that must share its supernode, or -1. Empty without pairs.
  array<int> partner;
};

/// Brings the entries with the largest product onto the diagonal, and scales them to 1 and the
/// others to at most 1. Where the factors for that would grow among unknowns that depend on each
/// other both ways, strong entries are only brought near 1. Rows round a ring or in a strong flow
/// stay in place where they would lose digits by a move, in pairs where their diagonal is next to
/// nothing. Gives nothing if there is no perfect matching.
std::optional<matching> match_unsymmetric(const matrix_magnitudes& a);

/// Scales alike from both sides, and pairs the rows that the same matching would exchange where
/// their diagonal is small. The cells of a flow are paired with fluxes in trees. Gives nothing if
/// there is no perfect matching.
std::optional<matching> match_symmetric(const matrix_magnitudes& a);

}  // namespace zeb::direct_solver
