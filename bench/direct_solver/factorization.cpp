/// The sparse direct solver's analysis and factorization, and whole runs on the user's matrices.

#include "bench/direct_solver/contest.hpp"

#include "bench/matrix_market.hpp"

namespace zeb::bench {
namespace {

// The fixed size equals the 3 unknowns of `block_contest`; a negative value asks for variable
// blocks.
const test::solver_settings in_fixed_blocks = {{ZEB_KIV_BLOCKS, 3}},
                            in_variable_blocks = {{ZEB_KIV_BLOCKS, -80}};

template <int dimensions, int type>
void analysis() {
  // The peers skip their factorization, which this row would not show and which would take far
  // longer.
  common_contest<type>(dimensions).with_peers(false).measure_analysis();
}

void analysis_with_matching() {
  // Neither contest calls `with_peers`, so these rows show the solver without peers.
  common_contest<-2>(3).measure_analysis(", matched", {{ZEB_KIV_MATCHING, 1}});
  common_contest<11>(3).measure_analysis(", matched", {{ZEB_KIV_MATCHING, 1}});
}

void analysis_in_blocks() {
  // One contest serves the three rows, so the matrix is built once. Each row makes a solver of its
  // own, and the settings of one do not reach the next.
  solver_contest problem = block_contest();
  problem.measure_analysis();
  problem.measure_analysis(", BSR", in_fixed_blocks);
  problem.measure_analysis(", variable blocks", in_variable_blocks);
}

template <int dimensions, int type>
void factorization() {
  // Here the peers factorize and solve too, which supplies the times, the errors and the total
  // that the remark compares with.
  common_contest<type>(dimensions).with_peers().measure_factorization();
}

template <int dimensions, int route>
void factorization_on_route() {
  // Both arguments are template parameters, so an instance is a plain function that fits the table
  // below. A route other than the context one is labelled many-core, so a third route would need a
  // label of its own.
  common_contest<2>(dimensions)
      .measure_factorization(route == ZEB_KIV_FACTOR_CONTEXT ? ", context" : ", many-core",
                             {{ZEB_KIV_FACTOR_PATH, route}});
}

/// The budget is about a quarter of the factor.
template <int dimensions>
void factorization_on_disk() {
  // The shift turns MiB into KiB: 88 << 10 is 90112 KiB for 2-D, and 164 << 10 is 167936 KiB for
  // 3-D. The figures are fixed, so they have to be adjusted when the grids of `solver_grid`
  // change. Writing int{...} makes this a pair of ints.
  constexpr std::pair budget{int{ZEB_KIV_MEMORY_KIB}, (dimensions == 2 ? 88 : 164) << 10};
  solver_contest problem = common_contest<2>(dimensions);
  problem.measure_factorization(", panel ranges",
                                {{ZEB_KIV_OUT_OF_CORE, ZEB_KIV_PANEL_RANGES}, budget});
  problem.measure_factorization(", panel store",
                                {{ZEB_KIV_OUT_OF_CORE, ZEB_KIV_PANEL_STORE}, budget});
}

void factorization_in_blocks() {
  solver_contest problem = block_contest();
  problem.measure_factorization();
  problem.measure_factorization(", BSR", in_fixed_blocks);
  problem.measure_factorization(", variable blocks", in_variable_blocks);
}

/// Phase 13 with the recommended settings.
template <class T>
void solve_as_recommended(const std::string& name, int type, const test::csr_matrix<T>& a) {
  test::solver<T> ours(type, a);
  zeb_kiv_vortane_recommended(type, 0, ours.parameters.data());
  // `set` comes after the recommended values have been written, so that they cannot replace the
  // zero-based indexing. The matrix is then handed over under the final settings.
  ours.set({{ZEB_KIV_ZERO_BASED, 1}}).set_matrix(a);
  matrix<T> b = test::right_hand_sides<T>(a.rows), x = b;
  int error = 0;
  // The layer runs from analysis to solve in one call. The backward error is computed whatever the
  // status, so read it together with the status in the remark: after a failure `x` need not hold a
  // solution.
  measure({.problem = formatted("%s, order %d, type %d", name.c_str(), a.rows, type),
           .layer = [&] { error = ours.run(ZEB_KIV_ANALYSE_TO_SOLVE, b.data(), x.data(), 1); },
           .error = [&] { return test::backward_error(a, x, b); },
           .remark =
               [&](double) {
                 // The cast gives %lld its exact type, whichever integer type the report uses.
                 return formatted("status %d, %d perturbed, %d steps, %lld entries", error,
                                  ours.parameters[ZEB_KIV_PERTURBED],
                                  ours.parameters[ZEB_KIV_STEPS_DONE],
                                  static_cast<long long>(ours.report().factor_entries));
               }});
}

void users_matrices() {
  for_each_market_matrix([](const market_matrix& file) {
    // A solver needs as many equations as unknowns, so other files are passed over without a row.
    if (!file.is_square()) return;
    if (file.is_complex) {
      // Hermitian is tested before symmetric, and 13 takes what is neither.
      solve_as_recommended(file.name,
                           file.is_hermitian   ? -4
                           : file.is_symmetric ? 6
                                               : 13,
                           file.whole);
    } else {
      // A file does not say whether its matrix is positive definite, so a symmetric one gets type
      // -2, the LDL route, and not Cholesky's type 2, which could break down.
      solve_as_recommended(file.name, file.is_symmetric ? -2 : 11, file.real_part());
    }
  });
}

// The entries register themselves when the array is constructed. `family` takes a plain function
// pointer, so whatever a row depends on must be a template argument or be written inside the
// function, not captured.
const family families[] = {
    {"direct_solver/analysis/2d/cholesky", analysis<2, 2>},
    {"direct_solver/analysis/3d/cholesky", analysis<3, 2>},
    {"direct_solver/analysis/3d/lu", analysis<3, 11>},
    {"direct_solver/analysis/blocks", analysis_in_blocks},
    {"direct_solver/analysis/matched", analysis_with_matching},
    {"direct_solver/factor/2d/cholesky", factorization<2, 2>},
    {"direct_solver/factor/2d/ldl", factorization<2, -2>},
    {"direct_solver/factor/2d/lu", factorization<2, 11>},
    {"direct_solver/factor/2d/context", factorization_on_route<2, ZEB_KIV_FACTOR_CONTEXT>},
    {"direct_solver/factor/2d/many_core", factorization_on_route<2, ZEB_KIV_FACTOR_MANY_CORE>},
    {"direct_solver/factor/2d/disk", factorization_on_disk<2>},
    {"direct_solver/factor/3d/cholesky", factorization<3, 2>},
    {"direct_solver/factor/3d/ldl", factorization<3, -2>},
    {"direct_solver/factor/3d/lu", factorization<3, 11>},
    {"direct_solver/factor/3d/complex_ldl", factorization<3, 6>},
    {"direct_solver/factor/3d/complex_lu", factorization<3, 13>},
    {"direct_solver/factor/3d/context", factorization_on_route<3, ZEB_KIV_FACTOR_CONTEXT>},
    {"direct_solver/factor/3d/many_core", factorization_on_route<3, ZEB_KIV_FACTOR_MANY_CORE>},
    {"direct_solver/factor/3d/disk", factorization_on_disk<3>},
    {"direct_solver/factor/blocks", factorization_in_blocks},
    {"direct_solver/market", users_matrices}};

}  // namespace
}  // namespace zeb::bench
