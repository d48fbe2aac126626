/// The nested dissection against that of METIS, in time and in the entries of the factor; and
/// what the rest of the analysis adds to it.

#include "zeb/direct_solver/ordering.h"

#include <metis.h>

#include <functional>

#include "bench/direct_solver/problems.hpp"

namespace zeb::bench {
namespace {

class ordering_problem {
 public:
  explicit ordering_problem(const test::grid& shape)
      : graph_(part_of(test::grid_matrix(shape), std::not_equal_to())),
        perm_(graph_.rows),
        iperm_(graph_.rows) {}

  void order() {
    const int zero_based = 0, spare = 0, defaults[ZEB_KIV_ORDERING_OPTION_COUNT] = {};
    int parts = 1, tree[4], error = 0;
    zeb_kiv_metis_nodend_vortane_vyn(&graph_.rows, graph_.ia.data(), graph_.ja.data(), &zero_based,
                                     defaults, perm_.data(), iperm_.data(), &spare, tree, &parts,
                                     &error);
  }

  void order_by_metis() {
    METIS_NodeND(&graph_.rows, graph_.ia.data(), graph_.ja.data(), nullptr, nullptr, perm_.data(),
                 iperm_.data());
  }

  /// Under the last ordering. Each row climbs the elimination tree as far as that is known.
  double factor_entries() const {
    const int n = graph_.rows;
    std::vector<int> parent(n, n), reached_by(n, -1);
    double entries = n;
    for (int row = 0; row < n; ++row) {
      graph_.for_each_in_row(perm_[row], [&](int vertex, double) {
        for (int j = iperm_[vertex]; j < row && reached_by[j] != row; j = parent[j]) {
          reached_by[j] = row;
          parent[j] = std::min(parent[j], row);
          ++entries;
        }
      });
    }
    return entries;
  }

 private:
  test::csr_matrix<double> graph_;
  std::vector<int> perm_, iperm_;
};

/// METIS is serial and takes seconds, so it runs once.
void measure_analysis(const std::string& name, const test::grid& shape) {
  ordering_problem problem(shape);
  const double seconds = seconds_of_one_run([&] { problem.order_by_metis(); });
  const double entries = problem.factor_entries();
  const double ordering =
      measure({.problem = name + ", ordering",
               .layer = [&] { problem.order(); },
               .has_serial = false,
               .peers = {{.name = "METIS", .seconds = [=] { return seconds; }}},
               .remark =
                   [&](double) {
                     return formatted("%.3f of its entries", problem.factor_entries() / entries);
                   }});

  solver_problem whole(name, 2, shape);
  measure({.problem = name + ", analysis",
           .layer = whole.phase(ZEB_KIV_ANALYSE),
           .has_serial = false,
           .remark = [&](double all) {
             return formatted("the rest takes %.2f of the ordering", all / ordering - 1);
           }});
}

const family families[] = {
    {"direct_solver/analysis/2d", [] { measure_analysis("2-D", solver_grid(2, 2)); }},
    {"direct_solver/analysis/3d", [] { measure_analysis("3-D", solver_grid(3, 2)); }},
    {"direct_solver/analysis/27_points",
     [] { measure_analysis("27 points, 3 unknowns", block_grid); }}};

}  // namespace
}  // namespace zeb::bench
