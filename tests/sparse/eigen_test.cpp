/// The three problems by both methods, through the entries.

#include "tests/sparse/eigen_problems.hpp"

namespace zeb::test {
namespace {

/// Calls body(method, which, k0).
template <class Body>
void for_each_method_and_end(Body body) {
  // The body gets k0 as 20 for the contour method and 6 for Krylov-Schur. The contour method takes
  // the values of an interval, so its count may differ from k0, and a body must read run.k instead
  // of assuming k0 results.
  for (const int method : {krylov_schur, contour}) {
    for (const char* which : {"L", "S"}) {
      SCOPED_TRACE(describe("method", method, "end", which));
      body(method, which, method == contour ? 20 : 6);
    }
  }
}

ZEB_TYPED_SUITE(eigensolver, real_types);

TYPED_TEST(eigensolver, finds_both_ends_of_a_matrix) {
  using T = TypeParam;
  const sparse<T> model = laplacian<T>(19, 13);
  const dense_pencil exact(model);
  for_each_method_and_end([&](int method, const char* which, int k0) {
    eigen_run<T> run(method, which, k0, model.rows);
    ASSERT_EQ(run.ev(stored_matrix(model)), ZEB_SPARSE_OK);
    run.expect_end_of(exact);
    // The call writes the iteration limit back into the parameters. The limits differ, 60 against
    // 10000, so this word also tells which method ran, and the test of the automatic choice relies
    // on that.
    EXPECT_EQ(run.parameters[ZEB_SPARSE_EV_ITERATIONS], method == contour ? 60 : 10000);
    for (int i = 0; i < run.k; ++i) EXPECT_LE(run.res[i], (std::is_same_v<T, float> ? 1e-3 : 1e-8));
  });
}

TYPED_TEST(eigensolver, finds_both_ends_of_a_pencil) {
  using T = TypeParam;
  const sparse<T> a = laplacian<T>(19, 13);
  // The second B is diagonal with entries from 1 (i % 7 == 0) to 2.5 (i % 7 == 6). All are
  // positive, so the pencil stays definite while B is far from a multiple of the identity.
  for (const sparse<T>& b :
       {mass_matrix<T>(19, 13), diagonal<T>(a.rows, [](int i) { return 1 + i % 7 * 0.25; })}) {
    const dense_pencil exact(a, b);
    for_each_method_and_end([&](int method, const char* which, int k0) {
      eigen_run<T> run(method, which, k0, a.rows);
      ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
      run.expect_end_of(exact);
    });
  }
}

/// The longer side has a null space that belongs to no singular value.
TYPED_TEST(eigensolver, finds_both_ends_of_the_singular_values_with_either_side) {
  using T = TypeParam;
  // With 150 rows and 50 columns the left problem has order 150 but at most 50 singular values. At
  // least 100 zero eigenvalues of its Gram matrix must therefore not be returned as the smallest
  // ones.
  const sparse<T> tall = scaled<T>(random_rows(150, 50, 8));
  for (const sparse<T>& model : {tall, transposed(tall), laplacian<T>(11, 7)}) {
    for (const std::string side : {"L", "R"}) {
      SCOPED_TRACE(describe(model.rows, 'x', model.columns, "side", side));
      // Side "L" gives a problem of the order of the rows and "R" one of the order of the columns.
      // The length of the vectors is therefore taken from the Gram matrix and not from the model.
      const dense_pencil exact = gram_of(model, side);
      for_each_method_and_end([&](int method, const char* which, int k0) {
        eigen_run<T> run(method, which, k0, exact.a.rows());
        // This is 1 for the square Laplacian alone and 0 for the tall matrix and its transpose, so
        // both settings of the word are run without another loop.
        run.parameters[ZEB_SPARSE_EV_ABSOLUTE] = model.rows == model.columns;
        ASSERT_EQ(run.svd(stored_matrix(model), side), ZEB_SPARSE_OK);
        run.expect_end_of(exact);
      });
    }
  }
}

/// Their squares lie far below the rounding of the largest one's.
TYPED_TEST(eigensolver, small_singular_values_are_as_exact_as_the_matrix) {
  using T = TypeParam;
  constexpr int n = 24, rank = 20;
  // The values fall evenly on a logarithmic scale from 1 at i = 0 to epsilon^0.95 at i = 19, and
  // are exactly 0 for the last four. In double the smallest nonzero one is about 1e-15, and its
  // square about 2e-30.
  const auto value = [](int i) { return i < rank ? std::pow(epsilon<T>, i / double(rank)) : 0; };
  // A reflection spreads each of them over all columns.
  sparse<T> tall{n + 5, n};
  for (int i = 0; i < rank; ++i) {
    // Row i is value(i) times row i of I - (2/n) * ones, which is orthogonal. For n = 24 such a
    // row holds 11/12 once and -1/12 23 times, and (121 + 23) / 144 = 1. The rows are thus
    // orthogonal with lengths value(i), which makes these the exact singular values. The rows from
    // 20 on stay empty.
    for (int j = 0; j < n; ++j) tall.entries.push_back({i, j, T(value(i) * ((i == j) - 2.0 / n))});
  }
  for (const sparse<T>& model : {tall, transposed(tall)}) {
    for (const auto& [method, k0] : {std::pair(krylov_schur, n), {krylov_schur, 1}, {contour, n}}) {
      for (const bool vectors : {false, true}) {
        SCOPED_TRACE(describe("rows", model.rows, "method", method, "k0", k0, "vectors", vectors));
        // The product is 0 without vectors, so the run then has no room for them. The parameter
        // word on the next line must agree, because Krylov-Schur refuses a missing array while
        // vectors are wanted.
        eigen_run<T> run(method, "S", k0, vectors * n);
        run.parameters[ZEB_SPARSE_EV_VECTORS] = vectors;
        ASSERT_EQ(run.svd(stored_matrix(model), model.rows == n ? "L" : "R"), ZEB_SPARSE_OK);
        // For k0 = n the count includes the four zero values: on the side of order n they are
        // singular values, not surplus null space.
        ASSERT_EQ(run.k, k0);
        // The results are squares in ascending order, while value() descends, hence the index n -
        // 1 - i: entry 0 is value(23) = 0 and entry 4 is value(19). The bound applies to the
        // roots. An error of one epsilon in a square near zero would already give a root of about
        // 1.5e-8 in double and fail.
        for (int i = 0; i < k0; ++i)
          EXPECT_NEAR(std::sqrt(run.e[i]), value(n - 1 - i), 50 * epsilon<T>) << i;
        if (vectors) run.expect_pairs_of(gram_of(model, model.rows == n ? "L" : "R"));
      }
    }
  }
}

TYPED_TEST(eigensolver, values_follow_the_scale_of_the_matrix) {
  using T = TypeParam;
  // Two powers of two scale without rounding, and 5e-4 adds a factor that does round. A tolerance
  // or a search interval with a fixed absolute size would fail at one of the ends.
  for (const double factor : {0x1p-30, 5e-4, 0x1p30}) {
    SCOPED_TRACE(factor);
    const sparse<T> model = laplacian<T>(19, 13, factor);
    const dense_pencil exact(model);
    for (const int method : {krylov_schur, contour}) {
      eigen_run<T> run(method, "L", 12, model.rows);
      ASSERT_EQ(run.ev(stored_matrix(model)), ZEB_SPARSE_OK);
      run.expect_end_of(exact);
    }
  }
}

TEST(krylov_schur, takes_the_values_of_a_tiny_matrix_for_no_zeros) {
  // The Gram matrix squares the factor to 1e-40, so a fixed threshold for zero would discard every
  // value.
  const sparse<double> model = laplacian<double>(19, 13, 1e-20);
  eigen_run<double> run(krylov_schur, "L", 6, model.rows);
  ASSERT_EQ(run.svd(stored_matrix(model), "R"), ZEB_SPARSE_OK);
  run.expect_end_of(gram_of(model, "R"));
}

/// The images of all would take over 1 GB, so the squares keep the rounding of the largest one.
TEST(krylov_schur, a_negative_square_matters_only_where_its_value_is_wanted) {
  // Images of 400 basis vectors with 330000 doubles each take 330000 * 400 * 8 = 1.056e9 bytes. A
  // smaller size could fall below the bound and test another path.
  constexpr int n = 400;
  sparse<double> a{330000, n};
  // The squares are 1e16 and 1.6e13, and the other 398 are zero. Rounding at 1e16 is about 2, so a
  // zero may come out as a negative square of that size. For the wanted 4e6 an error of 2 in the
  // square shifts the root by only 2 / 8e6.
  a.entries = {{0, 0, 1e8}, {1, 1, 4e6}};
  eigen_run<double> run(krylov_schur, "L", 2, n);
  // The basis spans all 400 columns, so the unwanted zeros are among the computed values too.
  run.parameters[ZEB_SPARSE_EV_BASIS] = n;
  ASSERT_EQ(run.svd(stored_matrix(a), "R"), ZEB_SPARSE_OK);
  EXPECT_NEAR(std::sqrt(run.e[0]), 4e6, 1);
}

TEST(contour, finds_the_largest_singular_value_of_a_few_long_rows) {
  for (const int rows : {2, 3, 4}) {
    const sparse<double> wide = scaled<double>(random_rows(rows, 60, 5));
    for (const std::string side : {"L", "R"}) {
      SCOPED_TRACE(describe(rows, "rows, side", side));
      const dense_pencil exact = gram_of(wide, side);
      // On side "R" the order is 60 but the rank is at most 4, so nearly the whole spectrum is
      // zero. The contour method may return fewer than k0 = 2 values, and the check below looks
      // only at the last and largest one.
      eigen_run<double> run(contour, "L", 2, exact.a.rows());
      ASSERT_EQ(run.svd(stored_matrix(wide), side), ZEB_SPARSE_OK);
      ASSERT_GE(run.k, 1);
      EXPECT_NEAR(run.e[run.k - 1], exact.spectrum.back(), run.allowed_error(exact));
    }
  }
}

/// Who clears a row alone to hold its node has such a matrix.
TEST(contour, a_residual_tells_that_the_lower_triangle_differs) {
  sparse<double> a = laplacian<double>(19, 13);
  const int last = a.rows - 1;
  // Only the last row loses its off-diagonal entries. The last column keeps its own, so the two
  // triangles now describe different matrices.
  std::erase_if(a.entries, [=](const auto& e) { return e.row == last && e.column != last; });
  for (const bool is_pencil : {false, true}) {
    eigen_run<double> run(contour, "S", 20, a.rows);
    const stored_matrix<double> held(a), mass(mass_matrix<double>(19, 13));
    // The status is still ZEB_SPARSE_OK, so a caller learns of the mismatch from the residuals
    // alone.
    ASSERT_EQ(is_pencil ? run.gv(held, mass) : run.ev(held), ZEB_SPARSE_OK);
    EXPECT_GT(std::ranges::max(run.res), 1e-4);
  }
}

/// Such a spectrum makes every Krylov residual small, long before its ends are known.
TEST(contour, finds_the_ends_of_a_narrow_spectrum_far_from_zero) {
  // With neighbour 0 this is the identity plus factor times the grid matrix, so each eigenvalue is
  // 1 plus factor times one of the grid's. The whole spectrum is as narrow as the factor is small.
  const auto near = [](double neighbour, double factor) {
    return changed<double>(grid_matrix({13, 9}), [=](int i, int j, double value) {
      return (i == j ? 1 : neighbour) + factor * value;
    });
  };
  const sparse<double> mass = mass_matrix<double>(13, 9);
  for (const double factor : {1e-5, 5.2e-4, 5.6e-4}) {
    SCOPED_TRACE(factor);
    const sparse<double> near_unit = near(0, factor), near_mass = near(0.125, factor);
    eigen_run<double> run(contour, "L", 12, mass.rows);
    ASSERT_EQ(run.ev(stored_matrix(near_unit)), ZEB_SPARSE_OK);
    run.expect_end_of(dense_pencil(near_unit));
    ASSERT_EQ(run.gv(stored_matrix(near_mass), stored_matrix(mass)), ZEB_SPARSE_OK);
    run.expect_end_of(dense_pencil(near_mass, mass));
    ASSERT_EQ(run.svd(stored_matrix(near_unit), "R"), ZEB_SPARSE_OK);
    run.expect_end_of(gram_of(near_unit, "R"));
  }
}

TEST(eigensolver_storage, every_form_of_one_matrix_gives_its_values) {
  // No diagonal, unsorted rows, and every entry in two halves.
  sparse<double> whole = laplacian<double>(8, 6, 0.5);
  // Without a diagonal the trace is zero, so the matrix has eigenvalues of both signs and the "S"
  // end below is negative.
  std::erase_if(whole.entries, [](const entry<double>& e) { return e.row == e.column; });
  // The copy is needed because a vector must not insert a range of its own elements. The reversed
  // copy in front unsorts the rows, and two entries of half the value add up to one.
  const std::vector<entry<double>> halves = whole.entries;
  whole.entries.insert(whole.entries.begin(), halves.rbegin(), halves.rend());
  const sparse<double> mass = mass_matrix<double>(8, 6);
  const dense_pencil matrix_exact(whole), pencil_exact(whole, mass),
      gram_exact = gram_of(whole, "R");

  int turn = 0;
  for (const storage_form& form : all_storage_forms()) {
    // The eigensolvers take row-oriented storage only. A CSC matrix is expected to be
    // ZEB_SPARSE_UNSUPPORTED in wrong_arguments_change_nothing.
    if (form.format != sparse_format::csr && form.format != sparse_format::bsr) continue;
    // Two consecutive forms share a fill, then the next one follows: turns 0 and 1 give
    // ZEB_SPARSE_LOWER, 2 and 3 the next constant, 6 starts over. This needs the three fill
    // constants to be consecutive with ZEB_SPARSE_LOWER first. Skipped formats do not count as
    // turns.
    const int fill = ZEB_SPARSE_LOWER + turn++ / 2 % 3;
    const sparse_matrix_descr descr =
        fill == ZEB_SPARSE_FULL
            ? general
            : sparse_matrix_descr{ZEB_SPARSE_SYMMETRIC, fill, ZEB_SPARSE_NON_UNIT};
    // The matrix is taken by value, so erasing the other triangle leaves the original whole for
    // the next form. For ZEB_SPARSE_FULL the predicate is false for every entry and nothing is
    // erased.
    const auto stored_part = [&](sparse<double> a) {
      std::erase_if(a.entries, [&](const entry<double>& e) {
        return fill == ZEB_SPARSE_LOWER ? e.row < e.column
                                        : fill == ZEB_SPARSE_UPPER && e.row > e.column;
      });
      return stored_matrix(a, form);
    };
    for (const int method : {krylov_schur, contour}) {
      SCOPED_TRACE(describe(form, "fill", fill, "method", method));
      eigen_run<double> run(method, "S", 10, whole.rows);
      ASSERT_EQ(run.ev(stored_part(whole), descr), ZEB_SPARSE_OK);
      run.expect_end_of(matrix_exact);
      ASSERT_EQ(run.gv(stored_part(whole), stored_part(mass), descr), ZEB_SPARSE_OK);
      run.expect_end_of(pencil_exact);
      run.which = "L";
      run.parameters[ZEB_SPARSE_EV_FILTER_TERMS] = 128;
      // The singular value call takes no descriptor, so it gets the whole matrix even when the
      // calls above got one triangle.
      ASSERT_EQ(run.svd(stored_matrix(whole, form), "R"), ZEB_SPARSE_OK);
      run.expect_pairs_of(gram_exact);
    }
  }
}

TEST(eigensolver_storage, a_hint_that_cannot_be_served_does_not_matter) {
  sparse<double> hollow = laplacian<double>(12);
  std::erase_if(hollow.entries, [](const entry<double>& e) { return e.row == e.column; });
  const stored_matrix<double> a(hollow);
  // The status of the hint is deliberately left unread: what counts is that the eigensolver below
  // still succeeds on the same handle.
  zeb_sparse_set_sv_hint_i4(a, ZEB_SPARSE_PLAIN, lower, 100);
  eigen_run<double> run(krylov_schur, "L", 2, hollow.rows);
  ASSERT_EQ(run.ev(a), ZEB_SPARSE_OK);
  run.expect_end_of(dense_pencil(hollow));
}

/// The Krylov space of such a matrix ends after a few steps.
TYPED_TEST(eigensolver, krylov_schur_goes_on_after_a_breakdown) {
  using T = TypeParam;
  for (const double factor : {1.0, std::is_same_v<T, float> ? 100 : 1e8}) {
    for (const int distinct : {1, 5}) {
      SCOPED_TRACE(describe("factor", factor, "distinct values", distinct));
      // With 5 distinct values each one occurs 20 times, and a Krylov space has at most 5
      // dimensions. The six largest are then all 5 * factor, so the method must continue with new
      // directions to find six independent vectors. With 1 distinct value the space ends after the
      // first step.
      const sparse<T> a = diagonal<T>(100, [=](int i) { return factor * (1 + i % distinct); });
      eigen_run<T> run(krylov_schur, "L", 6, 100);
      ASSERT_EQ(run.ev(stored_matrix(a)), ZEB_SPARSE_OK);
      run.expect_pairs_of(dense_pencil(a));
      EXPECT_NEAR(run.e.back() / factor, distinct, 1e-4);
    }
    // A and B are the same mass matrix but for the factor, so the pencil breaks down in the same
    // way.
    const sparse<T> a = mass_matrix<T>(10, 10, factor), b = mass_matrix<T>(10, 10);
    eigen_run<T> run(krylov_schur, "S", 6, 100);
    ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
    run.expect_end_of(dense_pencil(a, b));
  }
}

/// So uneven a B makes some of the Ritz values complex, and a restart meets such a pair.
TEST(krylov_schur, a_restart_keeps_a_complex_pair_together) {
  // The diagonal of B repeats 1, 10, 100, 1000.
  const sparse<double> a = laplacian<double>(13, 9),
                       b = diagonal<double>(a.rows, [](int i) { return std::pow(10, i % 4); });
  eigen_run<double> run(krylov_schur, "S", 10, a.rows);
  // This is a tenth of the method's own limit of 10000, so slow convergence fails the test as
  // well.
  run.parameters[ZEB_SPARSE_EV_ITERATIONS] = 1000;
  ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
  run.expect_end_of(dense_pencil(a, b));
}

TEST(krylov_schur, a_basis_of_the_whole_space_is_final) {
  for (const int n : {1, 2, 20}) {
    // The Laplacian of a path, whose zero eigenvalue has no relative residual.
    const sparse<double> path = changed<double>(grid_matrix({n}), [=](int i, int j, double value) {
      // Each end of the path has one neighbour, so its diagonal entry becomes 1 and every row sums
      // to zero. Order 1 has no neighbours and keeps the grid's value.
      return n > 1 && i == j && (i == 0 || i == n - 1) ? 1 : value;
    });
    const sparse<double> mass = mass_matrix<double>(n, 1);
    // With k0 = n every pair is wanted and the basis cannot be larger than the result. For n = 1
    // both turns are the same problem.
    for (const int k0 : {1, n}) {
      SCOPED_TRACE(describe("order", n, "k0", k0));
      eigen_run<double> run(krylov_schur, "S", k0, n);
      ASSERT_EQ(run.ev(stored_matrix(path)), ZEB_SPARSE_OK);
      run.expect_end_of(dense_pencil(path));
      ASSERT_EQ(run.gv(stored_matrix(path), stored_matrix(mass)), ZEB_SPARSE_OK);
      run.expect_end_of(dense_pencil(path, mass));
    }
  }
}

TEST(krylov_schur, the_last_iteration_leaves_ritz_pairs) {
  const sparse<double> model = laplacian<double>(31, 23);
  eigen_run<double> run(krylov_schur, "L", 200, model.rows);
  run.parameters[ZEB_SPARSE_EV_ITERATIONS] = 1;
  ASSERT_EQ(run.ev(stored_matrix(model)), ZEB_SPARSE_OK);
  ASSERT_EQ(run.k, 200);
  // Running out of iterations is no failure: the status is ZEB_SPARSE_OK and the residuals show
  // what has not converged. Entry 0 is the innermost of the 200 largest values.
  EXPECT_GT(run.res[0], 1e-8);

  const matrix<double> x = run.vectors(), ax = product('N', dense_of(model), 'N', x);
  matrix<double> values(200, 200);
  // Ritz pairs satisfy X^T A X = diag(e) whether or not they have converged, so this holds even
  // though the residual check above does not.
  values.fill([&](int i, int j) { return i == j ? run.e[i] : 0; });
  EXPECT_TRUE(close(product('T', x, 'N', ax), values, 1e4));
}

/// Also those that a further search must add. It shows too that these problems need restarts.
TEST(krylov_schur, every_way_to_stop_gives_the_values) {
  const sparse<double> a = laplacian<double>(15, 15), b = mass_matrix<double>(15, 15);
  const dense_pencil exact(a, b);
  for (const int vectors : {0, 1}) {
    for (const int always : {0, 1}) {
      eigen_run<double> run(ZEB_SPARSE_EV_AUTOMATIC, "S", 6, vectors * a.rows);
      run.parameters[ZEB_SPARSE_EV_VECTORS] = vectors;
      run.parameters[ZEB_SPARSE_EV_CHECK_ALWAYS] = always;
      // A basis of 16 is small against the order of 225, which forces restarts.
      run.parameters[ZEB_SPARSE_EV_BASIS] = 16;
      ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
      for (int i = 0; i < 6; ++i) EXPECT_NEAR(run.e[i], exact.spectrum[i], 1e-8);
      EXPECT_LE(std::ranges::max(run.res), 1e-8);

      // The first call left all residuals at 1e-8 or below, so a larger one can only come from
      // this call. Three iterations are thus too few, and the first call did need more.
      run.parameters[ZEB_SPARSE_EV_ITERATIONS] = 3;
      ASSERT_EQ(run.gv(stored_matrix(a), stored_matrix(b)), ZEB_SPARSE_OK);
      EXPECT_GT(std::ranges::max(run.res), 1e-8);
    }
  }
}

TEST(krylov_schur, long_vectors_give_the_same_bits_on_any_number_of_threads) {
  // Three values stand out, so that a few restarts do.
  constexpr int n = 70'000;
  // Entries 0, 1 and 2 are 1.2, 1.15 and 1.1, and the rest stay below 1. The results ascend, so
  // e[0] is 1.1 and its vector is the unit vector of index 2, whose sign is free.
  const sparse<double> model =
      diagonal<double>(n, [](int i) { return i < 3 ? 1.2 - 0.05 * i : double(i) / n; });
  std::vector<double> first;
  on_each_thread_count([&] {
    eigen_run<double> run(krylov_schur, "L", 3, n);
    ASSERT_EQ(run.ev(stored_matrix(model)), ZEB_SPARSE_OK);
    EXPECT_NEAR(run.e[0], 1.1, 1e-12);
    EXPECT_NEAR(std::abs(run.x[2]), 1, 1e-12);
    // The first thread count supplies the reference for the others. The comparison is exact, so
    // sums must be formed in the same order on any number of threads, as floating-point addition
    // is not associative.
    if (first.empty()) first = run.x;
    EXPECT_TRUE(run.x == first);
  });
}

TEST(eigensolver_method, is_automatically_the_contour_for_many_of_the_values) {
  // The iteration limit is written before a NaN ends either method.
  for (const auto& [n, k0, limit] : {std::tuple(1500, 999, 10000), {1500, 1000, 60}}) {
    eigen_run<float> run(ZEB_SPARSE_EV_AUTOMATIC, "L", k0, n);
    EXPECT_EQ(run.ev(stored_matrix(diagonal<float>(n, [](int) { return NAN; }))),
              ZEB_SPARSE_FAILED);
    EXPECT_EQ(run.parameters[ZEB_SPARSE_EV_ITERATIONS], limit);
  }
}

TEST(contour, takes_any_k0_and_no_array_for_vectors) {
  const sparse<double> model = laplacian<double>(6, 5);
  const dense_pencil exact(model);
  // The k0 of 50 exceeds the order of 30, which Krylov-Schur would reject as invalid.
  eigen_run<double> run(-1, "S", 50, 0);
  ASSERT_EQ(run.ev(stored_matrix(model)), ZEB_SPARSE_OK);
  ASSERT_TRUE(run.k >= 20 && run.k <= 30) << run.k;
  for (int i = 0; i < run.k; ++i) EXPECT_NEAR(run.e[i], exact.spectrum[i], 1e-8);
}

/// Its count jumps across the window at every degree.
TEST(contour, settles_for_the_interval_of_the_highest_degree) {
  // On a square grid, swapping the two directions maps the matrix to itself, so the second
  // smallest eigenvalue is double. The count of values below a bound goes from 1 to 3 and is never
  // the 2 asked for.
  const sparse<double> model = laplacian<double>(8, 8);
  eigen_run<double> run(contour, "S", 2, model.rows);
  ASSERT_EQ(run.ev(stored_matrix(model)), ZEB_SPARSE_OK);
  ASSERT_GE(run.k, 1);
  run.expect_pairs_of(dense_pencil(model));
}

TEST(eigensolver_failures, hopeless_problems_end_with_a_status) {
  eigen_run<double> one(contour, "L", 1, 4);
  const sparse<double> unit = diagonal<double>(4, [](int) { return 1; });
  // All four eigenvalues are 1, so any interval holds none or all of them, and four do not fit a
  // k0 of 1.
  EXPECT_EQ(one.ev(stored_matrix(unit)), ZEB_SPARSE_FAILED);
  EXPECT_EQ(one.svd(stored_matrix(laplacian<double>(2)), "R"), ZEB_SPARSE_FAILED);

  // The singular values are sqrt(5) and 0. On the left, of order 4, zero is a threefold eigenvalue
  // of which only one belongs to a singular value, so the smallest cannot be picked out. On the
  // right the Gram matrix is diag(5, 0) and zero is a proper result.
  const sparse<double> rank_one{4, 2, {{0, 0, 1}, {1, 0, 2}}};
  eigen_run<double> smallest(krylov_schur, "S", 1, 4);
  EXPECT_EQ(smallest.svd(stored_matrix(rank_one), "L"), ZEB_SPARSE_FAILED);
  EXPECT_EQ(smallest.k, -1);
  EXPECT_EQ(smallest.svd(stored_matrix(rank_one), "R"), ZEB_SPARSE_OK);
  EXPECT_NEAR(smallest.e[0], 0, 1e-14);

  for (const int method : {krylov_schur, contour}) {
    for (const double bad : {NAN, INFINITY}) {
      sparse<double> good = laplacian<double>(4), spoiled = good;
      spoiled.entries[0].value = bad;
      eigen_run<double> run(method, "L", 2, 4);
      EXPECT_EQ(run.ev(stored_matrix(spoiled)), ZEB_SPARSE_FAILED);
      EXPECT_EQ(run.svd(stored_matrix(spoiled), "L"), ZEB_SPARSE_FAILED);
      EXPECT_EQ(run.gv(stored_matrix(spoiled), stored_matrix(good)), ZEB_SPARSE_FAILED);
      const core_watch no_leak;
      // A bad B gets another status than a bad A: ZEB_SPARSE_UNSUPPORTED instead of
      // ZEB_SPARSE_FAILED.
      EXPECT_EQ(run.gv(stored_matrix(good), stored_matrix(spoiled)), ZEB_SPARSE_UNSUPPORTED);
    }
  }
}

TEST(eigensolver_failures, wrong_arguments_change_nothing) {
  const sparse<double> model = laplacian<double>(6);
  const stored_matrix<double> a(model), pattern(model, {}, false),
      one_based(model, {sparse_format::csr, 1});
  const stored_matrix<double> csc(model, {sparse_format::csc}), wide(sparse<double>{6, 7});
  const stored_matrix<float> single(laplacian<float>(6));
  const auto expect = [&](int status, int method, auto call) {
    eigen_run<double> run(method, "L", 3, 6);
    EXPECT_EQ(call(run), status);
    // A rejected call must leave the count at -1, no limit in the parameters and no hints on the
    // matrix. The comparison is <= 0 because one case sets the limit to -1 itself.
    EXPECT_TRUE(run.k == -1 && run.parameters[ZEB_SPARSE_EV_ITERATIONS] <= 0 && !a->mv_hints);
  };
  const auto with_word = [&](int word, int value) {
    // The comma operator changes the run first and then returns the status of the call. The word
    // and value are captured by copy, since they are gone when expect calls the result.
    return [=, &a](auto& run) { return run.parameters[word] = value, run.svd(a, "L"); };
  };
  const auto described = [&](int type, int fill, int diag) {
    return [=, &a](auto& run) { return run.ev(a, {type, fill, diag}); };
  };
  for (const int method : {krylov_schur, contour}) {
    expect(ZEB_SPARSE_NULL_ARGUMENT, method, [&](auto& run) { return run.gv(a, nullptr); });
    expect(ZEB_SPARSE_INVALID, method, [&](auto& run) { return run.which = "l", run.ev(a); });
    expect(ZEB_SPARSE_INVALID, method, [&](auto& run) { return run.svd(a, "X"); });
    expect(ZEB_SPARSE_INVALID, method, [&](auto& run) { return run.k0 = 0, run.ev(a); });
    expect(ZEB_SPARSE_INVALID, method, [&](auto& run) { return run.ev(wide); });
    expect(ZEB_SPARSE_INVALID, method, with_word(ZEB_SPARSE_EV_ITERATIONS, -1));
    for (sparse_matrix_handle* b :
         {pattern.a.get(), one_based.a.get(), csc.a.get(), single.a.get()}) {
      expect(ZEB_SPARSE_UNSUPPORTED, method, [&](auto& run) { return run.gv(a, b); });
    }
  }
  expect(ZEB_SPARSE_NULL_ARGUMENT, krylov_schur,
         [&](auto& run) { return run.x = std::vector<double>(), run.ev(a); });
  expect(ZEB_SPARSE_INVALID, krylov_schur, [&](auto& run) { return run.k0 = 7, run.ev(a); });
  expect(ZEB_SPARSE_INVALID, krylov_schur, with_word(ZEB_SPARSE_EV_BASIS, 2));
  // The left problem has order 6, but the matrix has only two singular values, so a k0 of 3 is too
  // large at either end.
  const stored_matrix<double> tall(sparse<double>{6, 2, {{0, 0, 1}}});
  for (const char* end : {"L", "S"}) {
    expect(ZEB_SPARSE_INVALID, krylov_schur,
           [&](auto& run) { return run.which = end, run.svd(tall, "L"); });
  }
  expect(ZEB_SPARSE_UNSUPPORTED, krylov_schur,
         described(ZEB_SPARSE_TRIANGULAR, ZEB_SPARSE_UPPER, ZEB_SPARSE_NON_UNIT));
  expect(ZEB_SPARSE_INVALID, contour, with_word(ZEB_SPARSE_EV_FILTER_TERMS, -1));
  // This and the next two cases each change one member of a symmetric, upper, non-unit descriptor:
  // the diagonal, the fill and the type.
  expect(ZEB_SPARSE_UNSUPPORTED, contour,
         described(ZEB_SPARSE_SYMMETRIC, ZEB_SPARSE_UPPER, ZEB_SPARSE_UNIT));
  expect(ZEB_SPARSE_UNSUPPORTED, contour,
         described(ZEB_SPARSE_SYMMETRIC, ZEB_SPARSE_FULL, ZEB_SPARSE_NON_UNIT));
  expect(ZEB_SPARSE_UNSUPPORTED, contour,
         described(ZEB_SPARSE_HERMITIAN, ZEB_SPARSE_UPPER, ZEB_SPARSE_NON_UNIT));
}

/// The contour method makes thousands of requests, so it is refused a growing stride of them.
TEST(eigensolver_failures, refused_memory_gives_a_status_or_the_result) {
  // One thread keeps the order of the memory requests the same in each round, so a given number
  // refuses the same one.
  const thread_override serial(1);
  const sparse<double> a = laplacian<double>(6, 6), b = mass_matrix<double>(6, 6);
  const dense_pencil exact[] = {dense_pencil(a), dense_pencil(a, b), gram_of(a, "L")};
  for (const int method : {krylov_schur, contour}) {
    for (int problem = 0; problem < 3; ++problem) {
      // Krylov-Schur refuses each single request up to 60 and then takes longer steps. The contour
      // steps grow from 12 on: 12, 14, 16 and so on to 24, then 27. The loop ends once a run needs
      // fewer requests than the number to refuse.
      for (int refused = 1;; refused += 1 + refused / (method == contour ? 12 : 60)) {
        SCOPED_TRACE(describe("method", method, "problem", problem, "refused", refused));
        // The arrays are built before the watch starts, so their own memory is not among the
        // counted requests.
        sparse_arrays<double> left(a, {}), right(b, {});
        const core_watch watch(refused);
        handle x, y;
        if (left.create(x.out()) != 0 || right.create(y.out()) != 0) continue;
        eigen_run<double> run(method, "L", method == contour ? 10 : 5, a.rows);
        run.parameters[ZEB_SPARSE_EV_FILTER_TERMS] = 128;
        const int status = problem == 0 ? run.ev(x) : problem == 1 ? run.gv(x, y) : run.svd(x, "L");
        // A success is checked even if a request was refused on the way: the solver may do without
        // some memory, but not return wrong values.
        if (status == ZEB_SPARSE_OK) run.expect_end_of(exact[problem]);
        if (watch.has_refused()) continue;
        EXPECT_EQ(status, ZEB_SPARSE_OK);
        break;
      }
    }
  }
}

}  // namespace
}  // namespace zeb::test
