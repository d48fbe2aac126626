/// The nested dissection against that of METIS, in time and in the entries of the factor.

#include "zeb/direct_solver/ordering.h"

#include <metis.h>

#include <functional>

#include "bench/direct_solver/contest.hpp"

namespace zeb::bench {
namespace {

class ordering_problem {
 public:
  // METIS takes a graph without self-loops, so the entries on the diagonal are dropped.
  explicit ordering_problem(const test::grid& shape)
      : graph_(part_of(test::grid_matrix(shape), std::not_equal_to())),
        perm_(graph_.rows),
        iperm_(graph_.rows) {}

  // Both ways of ordering write to the same perm_ and iperm_, so factor_entries counts for
  // whichever ran last.
  void order() {
    const int zero_based = 0, spare = 0, defaults[ZEB_KIV_ORDERING_OPTION_COUNT] = {};
    int parts = 1, tree[4], error = 0;
    zeb_kiv_metis_nodend_vortane_vyn(&graph_.rows, graph_.ia.data(), graph_.ja.data(), &zero_based,
                                     defaults, perm_.data(), iperm_.data(), &spare, tree, &parts,
                                     &error);
  }

  void order_by_metis() {
    // The null pointers stand for the vertex weights and the options: all vertices weigh the same
    // and METIS uses its defaults.
    METIS_NodeND(&graph_.rows, graph_.ia.data(), graph_.ja.data(), nullptr, nullptr, perm_.data(),
                 iperm_.data());
  }

  /// Under the last ordering. Each row climbs the elimination tree as far as that is known.
  double factor_entries() const {
    const int n = graph_.rows;
    // A parent of n marks a vertex whose parent is not known yet, and ends the climb, as n is
    // never below a row.
    std::vector<int> parent(n, n), reached_by(n, -1);
    // The diagonal counts from the start. With edges 0-1 and 0-2 in the order 0, 1, 2, row 1 adds
    // one entry and row 2 climbs from 0 to 1 and adds two, one of them fill: 3 + 1 + 2 = 6.
    double entries = n;
    for (int row = 0; row < n; ++row) {
      graph_.for_each_in_row(perm_[row], [&](int vertex, double) {
        // The climb stops at the row itself or where this row has already been, so an entry is
        // counted once.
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
void measure_ordering(const char* name, const test::grid& shape) {
  ordering_problem problem(shape);
  const double seconds = seconds_of_one_run([&] { problem.order_by_metis(); });
  // The entries are counted before our ordering replaces that of METIS. The peer below merely
  // returns its stored seconds and leaves perm_ alone.
  const double entries = problem.factor_entries();
  measure({.problem = name,
           .layer = [&] { problem.order(); },
           .peers = {{.name = "METIS", .seconds = [=] { return seconds; }}},
           .remark =
               [&](double) {
                 // Below 1, our ordering gives the smaller factor.
                 return formatted("%.3f of its entries", problem.factor_entries() / entries);
               }});
}

const family families[] = {
    {"direct_solver/ordering/2d", [] { measure_ordering("2-D", solver_grid(2, 2)); }},
    {"direct_solver/ordering/3d", [] { measure_ordering("3-D", solver_grid(3, 2)); }},
    {"direct_solver/ordering/blocks",
     [] { measure_ordering("27 points, 3 unknowns", block_grid); }}};

}  // namespace
}  // namespace zeb::bench
