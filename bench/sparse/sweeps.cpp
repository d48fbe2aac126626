/// Triangular solves and Gauss-Seidel. "Serial" is the same optimized handle in an arena of one.

#include "bench/peers/sweeps.hpp"
#include "bench/bench.hpp"
#include "bench/sparse/optimized.hpp"

namespace zeb::bench {
namespace {

using test::csr_matrix;

/// Has the places that for_each_place(link) names, their mirror images and a dominant diagonal.
template <class Neighbours>
csr_matrix<> symmetric_matrix(int order, Neighbours for_each_place) {
  // One list of columns for each row, with repeats until they are sorted below.
  std::vector<std::vector<int>> rows(order);
  // Each link is entered in both rows, so a caller may name a place once, twice or from either
  // side and get the same matrix.
  for_each_place([&](int i, int j) {
    rows[i].push_back(j);
    rows[j].push_back(i);
  });
  csr_matrix<> a{order, order};
  for (int i = 0; i < order; ++i) {
    // Every row gets its diagonal, whether or not a link named it.
    rows[i].push_back(i);
    std::ranges::sort(rows[i]);
    // The repeats must go before the values are set, because the diagonal is the length of the
    // list.
    rows[i].erase(std::unique(rows[i].begin(), rows[i].end()), rows[i].end());
    // A row with k places gets k on the diagonal and -1 in the k - 1 others, so the diagonal
    // exceeds their sum by one. Row 1 with columns 0, 1 and 3 holds -1, 3, -1. This keeps both
    // triangles solvable.
    for (const int j : rows[i]) a.append(j, j == i ? rows[i].size() : -1.0);
    a.end_row();
  }
  return a;
}

// Takes only the pattern of a; the values come anew from symmetric_matrix. The numbering must map
// 0 to a.rows - 1 one to one, or rows would merge and others hold a diagonal alone.
template <class Number>
csr_matrix<> renumbered(const csr_matrix<>& a, Number number) {
  return symmetric_matrix(a.rows, [&](auto link) {
    for (int i = 0; i < a.rows; ++i) {
      a.for_each_in_row(i, [&](int j, double) { link(number(i), number(j)); });
    }
  });
}

// The numbers stay as they are: this only mirrors the random pattern and gives it a dominant
// diagonal.
csr_matrix<> random_pattern() {
  return renumbered(test::random_rows(300'000, 300'000, 8), [](int i) { return i; });
}

/// The 7-point cube with the even points first; its side is odd, so they are those of one colour.
csr_matrix<> red_black_cube() {
  const auto cube = test::grid_matrix({81, 81, 81});
  // With 531,441 rows the even points take 0 to 265,720 and the odd ones start at 265,721: 2 goes
  // to 1, 3 to 265,722. Neighbours differ by 1, 81 or 6561, all odd, so no two points of one half
  // are linked.
  return renumbered(cube, [&](int i) { return i / 2 + i % 2 * (cube.rows + 1) / 2; });
}

// Gives the time of one peer's run, the unit in which the remarks count the optimize stage.
double seconds_of_one(const action& work) { return test::best_seconds(work, {}, 0, 3); }

/// Optimized against all peers, and not optimized against the loop.
void measure_trsv(const std::string& name, const csr_matrix<>& whole, bool has_serial = true) {
  // The right side for both triangles; the solvers read it and write y.
  const auto x = random_matrix<double>(whole.rows, 1);
  for (const bool lower : {true, false}) {
    auto triangle = lower ? lower_triangle(whole) : upper_triangle(whole);
    const sparse_matrix_descr descr{
        ZEB_SPARSE_TRIANGULAR, lower ? ZEB_SPARSE_LOWER : ZEB_SPARSE_UPPER, ZEB_SPARSE_NON_UNIT};
    // The hint names the same operation and description as the timed call below; with another pair
    // it would announce work that never comes.
    const optimized stage(triangle, [&](const test::handle& a) {
      zeb_sparse_set_sv_hint_i4(a, ZEB_SPARSE_PLAIN, descr, 1000);
    });

    // All solvers write this one y, so the error is that of the latest run: it multiplies the
    // triangle by y and compares with the right side x.
    auto y = x;
    const auto error = [&] { return relative_error(times(triangle, y), x); };
    std::vector<peer> peers;
    // The solver is copied into the work because the parameter ends with this call; x, y and the
    // triangle are held by reference and live until the end of the iteration.
    const auto add = [&](const char* peer_name, linear_map solve) {
      peers.push_back(
          {.name = peer_name, .work = [&, solve] { solve(x.data(), y.data()); }, .error = error});
    };
    // The loop must stay first: peers[0] is both the unit of the optimize cost and the sole peer
    // of the row without optimization.
    add("loop", loop_solve(triangle, lower));
    if constexpr (ZEB_WITH_EIGEN) add("Eigen", eigen_solve(triangle, lower));
    if constexpr (ZEB_WITH_RSB) add("librsb", rsb_solve(triangle, lower));
    const auto solve_with = [&](sparse_matrix_handle* a) -> action {
      return [&, a] { zeb_sparse_d_trsv_i4(ZEB_SPARSE_PLAIN, 1, a, descr, x.data(), y.data()); };
    };
    const std::string problem = (lower ? "dtrsv L " : "dtrsv U ") + name;
    // If optimizing takes 0.5 s and one loop 0.05 s, the remark starts with "optimize 10 loops".
    measure(
        {.problem = problem,
         .layer = solve_with(stage.a),
         .has_serial = has_serial,
         .peers = peers,
         .error = error,
         .remark = [&](double) { return stage.cost_in("loops", seconds_of_one(peers[0].work)); }});
    // A new handle on the same triangle, with neither hint nor optimize stage, since stage.a
    // already has both.
    const auto plain = handle_of(triangle);
    measure({.problem = problem + ", not optimized",
             .layer = solve_with(plain),
             .has_serial = false,
             .peers = {{"loop", peers[0].work}}});
  }
}

void measure_trsm(int layout) {
  constexpr int columns = 32;
  auto triangle = lower_triangle(test::stencil(64));
  const int n = triangle.rows;
  const bool row_major = layout == ZEB_SPARSE_ROW_MAJOR;
  // The distance between rows is the 32 columns, that between columns the 262,144 unknowns.
  const int ld = row_major ? columns : n;
  const auto a = handle_of(triangle);
  const auto x = random_matrix<double>(n, columns, 1, 0);
  auto y = x;
  // The loops go through x and y by columns in both layouts, one solve for each run of n values.
  std::vector<peer> peers{{"32 loops", [&, solve = loop_solve(triangle, true)] {
                             for (int j = 0; j < columns; ++j) solve(&x(0, j), &y(0, j));
                           }}};
  if constexpr (ZEB_WITH_RSB) {
    // Built for 32 columns in this layout, so one call solves them all, as the layer does.
    peers.push_back({"librsb", [&, solve = rsb_solve(triangle, true, columns, row_major)] {
                       solve(x.data(), y.data());
                     }});
  }
  const sparse_matrix_descr descr{ZEB_SPARSE_TRIANGULAR, ZEB_SPARSE_LOWER, ZEB_SPARSE_NON_UNIT};
  measure({.problem = std::string("dtrsm 27-point 64, 32 columns, ") +
                      (row_major ? "by rows" : "by columns"),
           .layer =
               [&] {
                 zeb_sparse_d_trsm_i4(ZEB_SPARSE_PLAIN, 1, a, descr, layout, x.data(), columns, ld,
                                      y.data(), ld);
               },
           .peers = peers});
}

/// The step from a peer's two solves and two products.
linear_map symgs_from(linear_map (*solver)(const csr_matrix<>&, bool),
                      linear_map (*multiplier)(const csr_matrix<>&), const csr_matrix<>& a) {
  // Half a sweep: splits a into the triangle with its diagonal and the strict other side, and
  // solves the triangle for b minus the other side times the old x. With lower set, the entries
  // with j > i go to the product and the rest to the solver.
  const auto half_step = [&](bool lower) {
    const auto other_side = [=](int i, int j) { return lower ? j > i : j < i; };
    // The closure owns its work vector and changes it at each call, hence mutable; one closure
    // must not run twice at a time.
    return [solve = solver(part_of(a, std::not_fn(other_side)), lower),
            multiply = multiplier(part_of(a, other_side)),
            rest = std::vector<double>(a.rows)](const double* b, double* x) mutable {
      // The product has to be taken before the solve, which overwrites the x it reads.
      multiply(x, rest.data());
      std::transform(b, b + rest.size(), rest.begin(), rest.begin(), std::minus());
      solve(rest.data(), x);
    };
  };
  // The backward half starts from the x of the forward half, so the two cannot change places. On
  // entry x is the old iterate, on return the new one.
  return
      [forward = half_step(true), backward = half_step(false)](const double* b, double* x) mutable {
        forward(b, x);
        backward(b, x);
      };
}

// The step updates x in place from b; the product is used only in the rows that want y as well.
struct step_peer {
  const char* name;
  linear_map step, multiply;
};

// The loop comes first because measure_symgs counts the optimize cost in peers[0]. Leaving out the
// libraries also saves the time of assembling their matrices.
std::vector<step_peer> step_peers(const csr_matrix<>& a, bool with_libraries) {
  std::vector<step_peer> peers{{"loop", loop_symgs(a), loop_times(a)}};
  if (!with_libraries) return peers;
  if constexpr (ZEB_WITH_EIGEN) {
    peers.push_back({"Eigen", symgs_from(eigen_solve, eigen_times, a), eigen_times(a)});
  }
  if constexpr (ZEB_WITH_RSB) {
    // rsb_solve takes further arguments, as in measure_trsm, so its own address does not fit the
    // pointer that symgs_from wants; a lambda without captures does.
    const auto solver = [](const csr_matrix<>& t, bool lower) { return rsb_solve(t, lower); };
    peers.push_back({"librsb", symgs_from(solver, rsb_times, a), rsb_times(a)});
  }
  return peers;
}

// An alpha of 1 continues from the x at hand, 0 starts from zero. The product asks for y = A x
// from the same call.
struct step_kind {
  double alpha = 1;
  bool with_product = false;
};

// The order is that of the suffixes in measure_symgs, which are picked by this value.
enum class preparation { none, for_one_thread, for_all_threads };

// By default the whole matrix is stored, the analysis is for all threads, and one plain step with
// alpha 1 is measured.
struct step_setting {
  int fill = ZEB_SPARSE_FULL;
  preparation prepared = preparation::for_all_threads;
  bool with_libraries = true;
  std::vector<step_kind> kinds = {{}};
};

// The thread count is in force until the returned object is complete, so it covers both optimize
// runs but not the steps measured later. Without preparation no hint is set, so the optimize call
// has no steps announced to it.
optimized optimized_for_steps(csr_matrix<>& stored, sparse_matrix_descr descr, preparation how) {
  const thread_override count(how == preparation::for_one_thread ? 1 : 0);
  return {stored, [&](const test::handle& a) {
            if (how != preparation::none)
              zeb_sparse_set_symgs_hint_i4(a, ZEB_SPARSE_PLAIN, descr, 1000);
          }};
}

void measure_symgs(const std::string& name, const csr_matrix<>& whole,
                   const step_setting& how = {}) {
  const sparse_matrix_descr descr{ZEB_SPARSE_SYMMETRIC, how.fill, ZEB_SPARSE_NON_UNIT};
  // With the lower fill the handle gets just that triangle, while the peers still work on the
  // whole matrix.
  auto stored = how.fill == ZEB_SPARSE_LOWER ? lower_triangle(whole) : whole;
  const optimized stage = optimized_for_steps(stored, descr, how.prepared);
  const test::handle& a = stage.a;
  const char* const suffix[] = {", not optimized", ", for one thread", ""};
  const std::vector<step_peer> others = step_peers(whole, how.with_libraries);
  const auto b = random_matrix<double>(whole.rows, 1);
  // With alpha 1 every run goes on from the x that the run before left, whoever made it.
  auto x = b, y = b;

  for (const step_kind kind : how.kinds) {
    std::vector<peer> peers;
    for (const step_peer& other : others) {
      // The peers' steps know no alpha and start from the old x, so an alpha of 0 is had by
      // clearing x first.
      peers.push_back({other.name, [&] {
                         if (kind.alpha == 0) std::fill_n(x.data(), x.rows(), 0.0);
                         other.step(b.data(), x.data());
                         if (kind.with_product) other.multiply(x.data(), y.data());
                       }});
    }
    const action step = [&] {
      zeb_sparse_d_symgs_i4(ZEB_SPARSE_PLAIN, a, descr, kind.alpha, b.data(), x.data());
    };
    const action step_with_product = [&] {
      zeb_sparse_d_symgs_mv_i4(ZEB_SPARSE_PLAIN, a, descr, kind.alpha, b.data(), x.data(),
                               y.data());
    };
    // Sets the combined call against the same two results from two calls on the same handle.
    if (kind.with_product) {
      peers.push_back({"symgs and mv", [&] {
                         step();
                         zeb_sparse_d_mv_i4(ZEB_SPARSE_PLAIN, 1, a, descr, x.data(), 0, y.data());
                       }});
    }
    // The loop here includes its product if the kind has one, so the unit fits the row. Without
    // preparation there is no cost worth telling.
    const auto cost = [&](double) {
      return how.prepared == preparation::none
                 ? ""
                 : stage.cost_in("loops", seconds_of_one(peers[0].work));
    };
    // Serial is measured only for the analysis made for all threads; the other two preparations
    // are named in the suffix instead.
    measure({.problem = formatted("dsymgs%s %s, fill %d, alpha %g%s",
                                  kind.with_product ? "_mv" : "", name.c_str(), how.fill,
                                  kind.alpha, suffix[static_cast<int>(how.prepared)]),
             .layer = kind.with_product ? step_with_product : step,
             .has_serial = how.prepared == preparation::for_all_threads,
             .peers = peers,
             .remark = cost});
  }
}

/// The product that a Gauss-Seidel hint takes over.
void measure_product(int side) {
  auto whole = test::stencil(side);
  const sparse_matrix_descr descr{ZEB_SPARSE_SYMMETRIC, ZEB_SPARSE_FULL, ZEB_SPARSE_NON_UNIT};
  // Two handles of one matrix, of which only the first gets the hint and the optimize stage. The
  // difference between the rows is thus that of the analysis.
  const auto hinted = handle_of(whole), plain = handle_of(whole);
  zeb_sparse_set_symgs_hint_i4(hinted, ZEB_SPARSE_PLAIN, descr, 1000);
  zeb_sparse_optimize_i4(hinted);
  const auto x = random_matrix<double>(whole.rows, 1);
  auto y = x;
  const auto product = [&](sparse_matrix_handle* a, sparse_matrix_descr as) {
    return [&, a, as] { zeb_sparse_d_mv_i4(ZEB_SPARSE_PLAIN, 1, a, as, x.data(), 0, y.data()); };
  };
  // The matrix is stored whole, so reading it as symmetric or as general gives the same product.
  // The second peer shows what the symmetric description costs without an analysis.
  measure({.problem = formatted("dmv on the analysis, 27-point %d", side),
           .layer = product(hinted, descr),
           .has_serial = false,
           .peers = {{"no hint", product(plain, descr)},
                     {"no hint, general", product(plain, {ZEB_SPARSE_GENERAL, 0, 0})}}});
}

// The peers take seconds to assemble a large matrix, so each of those is a family of its own.
const family trsv_cube("sparse/trsv/27-point",
                       [] { measure_trsv("27-point 104", test::stencil(104)); });

const family trsv_thin("sparse/trsv/7-point", [] {
  measure_trsv("7-point 128", test::grid_matrix({128, 128, 128}));
});

// The fourth argument adds the corners, which makes 27 points of 7.
const family trsv_long("sparse/trsv/long", [] {
  measure_trsv("27-point 32 x 32 x 2000", test::grid_matrix({32, 32, 2000, true}));
});

const family trsv_small("sparse/trsv/small", [] {
  for (const int side : {8, 16, 32})
    measure_trsv(formatted("27-point %d", side), test::stencil(side), false);
});

// In the red-black order the first half of the rows has nothing but its diagonal in the lower
// triangle, so the whole solve falls into two steps. The other two have many more, each with fewer
// rows.
const family trsv_serial("sparse/trsv/unsuited", [] {
  measure_trsv("5-point 1000", test::grid_matrix({1000, 1000}), false);
  measure_trsv("red-black 81", red_black_cube(), false);
  measure_trsv("random 300000", random_pattern(), false);
});

const family trsm("sparse/trsm", [] {
  for (const int layout : {ZEB_SPARSE_ROW_MAJOR, ZEB_SPARSE_COLUMN_MAJOR}) measure_trsm(layout);
});

// A step from the old x, one from zero, and one with its product, all on one optimized handle.
const family symgs_large("sparse/symgs/27-point", [] {
  measure_symgs("27-point 104", test::stencil(104), {.kinds = {{1}, {0}, {1, true}}});
});

// One cube serves the stored triangle and the analysis for one thread; the rows without
// optimization take a smaller cube and both fills.
const family symgs_forms("sparse/symgs/forms", [] {
  const auto cube = test::stencil(104);
  measure_symgs("27-point 104", cube, {.fill = ZEB_SPARSE_LOWER, .with_libraries = false});
  measure_symgs(
      "27-point 104", cube,
      {.prepared = preparation::for_one_thread, .with_libraries = false, .kinds = {{1}, {0}}});
  for (const int fill : {ZEB_SPARSE_FULL, ZEB_SPARSE_LOWER}) {
    measure_symgs("27-point 52", test::stencil(52),
                  {.fill = fill, .prepared = preparation::none, .with_libraries = false});
  }
});

// Side 13 has 2197 unknowns, side 104 over a million.
const family symgs_product("sparse/symgs/mv", [] {
  for (const int side : {13, 104}) measure_product(side);
});

const family symgs_thin("sparse/symgs/7-point", [] {
  measure_symgs("7-point 128", test::grid_matrix({128, 128, 128}));
});

// The cubes get the library peers, the last two matrices only the loop.
const family symgs_others("sparse/symgs/others", [] {
  for (const int side : {52, 26, 13})
    measure_symgs(formatted("27-point %d", side), test::stencil(side));
  measure_symgs("5-point 1000", test::grid_matrix({1000, 1000}), {.with_libraries = false});
  measure_symgs("random 300000", random_pattern(), {.with_libraries = false});
});

}  // namespace
}  // namespace zeb::bench
