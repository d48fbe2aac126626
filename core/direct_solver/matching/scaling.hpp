/// Scaling without a matching, and what marked rows need besides.
#pragma once

#include "core/direct_solver/matching/matching.hpp"

namespace zeb::direct_solver {

/// What is scaled to less than 2^-10 has no say.
constexpr double weak = 10;

/// 2 to this power, or the nearest that a factor may be.
double factor_of(const matrix_magnitudes& a, double exponent);

/// No row moves, and rows and columns have the same factors.
matching scaled_alike(const array<double>& factor);

/// Scales a symmetric matrix by powers of two, so that the largest entry of each row is near 1.
matching equilibrate(const matrix_magnitudes& a);

/// For partial solves: brings the largest entries of the marked rows and columns near 1, like those
/// of the others.
void scale_marked_rows(const matrix_magnitudes& a, bool is_symmetric, matching& scaling);

/// For a complement, whose marked rows keep their size, whereas the others have been scaled to 1;
/// and a pivot counts as small beside the largest entry of all. So this raises or lowers the
/// others' factors, by one power of two for the rows and one for the columns, until the two parts
/// of the matrix are of one size.
void fit_to_marked_rows(const matrix_magnitudes& a, bool is_symmetric, matching& scaling);

}  // namespace zeb::direct_solver
