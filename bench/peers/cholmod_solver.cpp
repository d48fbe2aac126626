#include <cholmod.h>

#include "bench/peers/direct_solvers.hpp"

namespace zeb::bench {
namespace {

class cholmod_peer : public peer_solver {
 public:
  explicit cholmod_peer(const peer_system& system) {
    cholmod_start(&common_);
    const bool is_ordered = !system.order.empty();
    if (is_ordered) {
      common_.nmethods = 1;
      common_.method[0].ordering = CHOLMOD_GIVEN;
    }
    common_.supernodal = CHOLMOD_SUPERNODAL;

    // The rows of the upper triangle are the columns of the lower one.
    const auto upper = test::upper_triangle(system.whole);
    a_ = cholmod_allocate_sparse(upper.rows, upper.rows, upper.entries(), 1, 1, -1, CHOLMOD_REAL,
                                 &common_);
    std::ranges::transform(upper.ia, static_cast<int*>(a_->p), [](int start) { return start - 1; });
    std::ranges::transform(upper.ja, static_cast<int*>(a_->i),
                           [](int column) { return column - 1; });
    std::ranges::copy(upper.a, static_cast<double*>(a_->x));
    int* const order = is_ordered ? const_cast<int*>(system.order.data()) : nullptr;
    factor_ = cholmod_analyze_p(a_, order, nullptr, 0, &common_);
  }

  ~cholmod_peer() override {
    for (cholmod_dense** block : {&y_, &e_}) cholmod_free_dense(block, &common_);
    cholmod_free_factor(&factor_, &common_);
    cholmod_free_sparse(&a_, &common_);
    cholmod_finish(&common_);
  }

  void factorize() override { cholmod_factorize(a_, factor_, &common_); }

  void solve(const double* b, double* x, int nrhs) override {
    const std::size_t n = a_->nrow, columns = nrhs;
    const auto dense = [&](const double* data) {
      return cholmod_dense{n,       columns,      n * columns,   n, const_cast<double*>(data),
                           nullptr, CHOLMOD_REAL, CHOLMOD_DOUBLE};
    };
    // A result that has the right shape is used as it is.
    cholmod_dense given = dense(b), result = dense(x), *target = &result;
    cholmod_solve2(CHOLMOD_A, factor_, &given, nullptr, &target, nullptr, &y_, &e_, &common_);
  }

 private:
  cholmod_common common_;
  cholmod_sparse* a_;
  cholmod_factor* factor_;
  cholmod_dense *y_ = nullptr, *e_ = nullptr;
};

}  // namespace

std::unique_ptr<peer_solver> cholmod_solver(const peer_system& system) {
  return std::make_unique<cholmod_peer>(system);
}

}  // namespace zeb::bench
