/*
 * Runs the reductions to tridiagonal form, dense and banded, and two kernels that treat many
 * vectors at once: sequences of rotations and shifted triangular solves. The reductions are
 * checked by the norm that they keep, the rotations by a product with a random vector, and the
 * solves by one equation of each system. The work overwrites its input, so reset copies it anew.
 */
#include "tests/support/eigen.hpp"

#include "examples/tour/tour.hpp"
#include "zeb/lapack.hpp"

namespace zeb::tour {
namespace {

/// A similarity by an orthogonal matrix keeps the sum of the squared entries. This is its relative
/// change from the symmetric matrix that has entry(i, j) for i - j from 0 to `kd`.
double change_of_norm(int kd, auto entry, const test::tridiagonal<double>& result) {
  const int n = result.d.rows();
  double before = 0, after = 0;
  for (int j = 0; j < n; ++j) {
    // With kd = n the bound is n, so the whole lower triangle is read; with kd = 32 column j stops
    // at row j + 32 or at the last row.
    for (int i = j; i < std::min(n, j + kd + 1); ++i) {
      // Only one triangle is visited, so an entry off the diagonal counts twice. In order 2, with
      // 1 on the diagonal and 2 beside it, the sum is 1 + 1 + 2 x 4 = 10, as from the eigenvalues
      // 3 and -1.
      before += (i == j ? 1 : 2) * entry(i, j) * entry(i, j);
    }
    after += result.d(j, 0) * result.d(j, 0);
    if (j < n - 1) after += 2 * result.e(j, 0) * result.e(j, 0);
  }
  return std::abs(after / before - 1);
}

const stop sytrd("lapack/sytrd", [] {
  const int n = 1800;
  const auto original = random_matrix<double>(n, n);
  auto a = original;
  test::tridiagonal<double> result(n);
  // change_of_norm takes entry by value, so std::cref saves a copy of the whole matrix.
  show({.routine = "dsytrd",
        .problem = "tridiagonal form, order 1800",
        .reset = [&] { a = original; },
        .work = [&] { result = test::reduce_dense(layer::hetrd, 'L', a); },
        .residual = [&] { return change_of_norm(n, std::cref(original), result); }});
});

const stop sbrdbn("lapack/sytrd_of_a_band", [] {
  const int n = 3000, kd = 32;
  const auto original = test::random_band<double>('L', n, kd, 2 * kd);
  // The band is stored by diagonals, with the main one in row 0: entry (5, 3) is in row 2 of
  // column 3.
  const auto entry = [&](int i, int j) { return original(i - j, j); };
  auto band = original;
  test::tridiagonal<double> result(n);
  show({.routine = "dsbrdbn",
        .problem = "tridiagonal form of a band, order 3000",
        .reset = [&] { band = original; },
        .work = [&] { result = test::reduce_band('L', band); },
        .residual = [&] { return change_of_norm(kd, entry, result); }});
});

/// One rotation of two neighbouring elements after the other.
matrix<double> rotated(const matrix<double>& cs, matrix<double> x) {
  // The columns of cs go in pairs, the cosines of a sequence and then its sines.
  for (int j = 0; j < cs.columns(); j += 2) {
    for (int i = 0; i < cs.rows(); ++i) {
      // Both elements are read before either is written. The new lower one is the upper one of the
      // next rotation, so the order of i matters.
      const double c = cs(i, j), s = cs(i, j + 1), upper = x(i, 0), lower = x(i + 1, 0);
      x(i, 0) = c * upper + s * lower;
      x(i + 1, 0) = c * lower - s * upper;
    }
  }
  return x;
}

const stop lasr3("lapack/rotations", [] {
  const int n = 2000, k = 32;
  const auto cs = test::random_rotations<double>(n, k);
  const auto original = random_matrix<double>(n, n, 1), x = random_matrix<double>(n, 1, 2);
  auto a = original;
  std::vector<double> work(4 * k * k + k * n);
  const auto rotate = [&] {
    layer::lasr3('L', 'V', 'F', n, n, k, cs.data(), cs.ld(), a.data(), a.ld(), work.data(), nullptr,
                 nullptr);
  };
  const auto residual = [&] {
    // Rotating the rows of A and then multiplying by x equals rotating A x, so the check rotates
    // one vector instead of n columns.
    return relative_error(product('N', a, 'N', x), rotated(cs, product('N', original, 'N', x)));
  };
  show({.routine = "dlasr3",
        .problem = "32 sequences of rotations, order 2000",
        .reset = [&] { a = original; },
        .work = rotate,
        .residual = residual});
});

/// System c has the leading c + 1 rows and columns of a triangle, as its eigenvector c would.
const stop latrsm("lapack/shifted_solves", [] {
  using complex = zeb_complex_double;
  const int n = 1000;
  const auto a = test::dominant_matrix<complex>(n, n, 1);
  const auto b = random_matrix<complex>(n, n, 2), shifts = random_matrix<complex>(n, 1, 3);
  const std::vector<double> cnorm = test::column_norms(a);
  auto x = b;
  std::vector<double> scale(n);
  const auto solve = [&] {
    layer::latrsm_uxny('N', n, n, a.data(), a.ld(), x.data(), x.ld(), scale.data(), cnorm.data(),
                       shifts.data(), 0.0, 1.0);
  };
  // The first equation of a system has all its unknowns.
  const auto residual = [&] {
    matrix<complex> left(n, 1), right(n, 1);
    for (int c = 0; c < n; ++c) {
      // Equation 0 of system c: the sum of a(0, j) x(j, c) for j up to c, less shift c times x(0,
      // c), equals scale[c] b(0, c). Back substitution reaches it last, so errors in the other
      // unknowns enter it too.
      left(c, 0) = -shifts(c, 0) * x(0, c);
      for (int j = 0; j <= c; ++j) left(c, 0) += a(0, j) * x(j, c);
      right(c, 0) = scale[c] * b(0, c);
    }
    return relative_error(left, right);
  };
  show({.routine = "zlatrsm_uxny",
        .problem = "shifted triangular solves, order 1000",
        .reset = [&] { x = b; },
        .work = solve,
        .residual = residual});
});

}  // namespace
}  // namespace zeb::tour
