#include <umfpack.h>

#include "bench/peers/direct_solvers.hpp"

namespace zeb::bench {
namespace {

/// It reads our rows as columns, so it factorizes the transpose and solves with the transpose of
/// that.
class umfpack_peer : public peer_solver {
  using index = SuiteSparse_long;

 public:
  explicit umfpack_peer(const peer_system& system)
      : n_(system.whole.rows), values_(system.whole.a) {
    for (const int start : system.whole.ia) starts_.push_back(start - 1);
    for (const int column : system.whole.ja) columns_.push_back(column - 1);
    const std::vector<index> order(system.order.begin(), system.order.end());
    umfpack_dl_defaults(control_);
    if (!order.empty()) control_[UMFPACK_STRATEGY] = UMFPACK_STRATEGY_SYMMETRIC;
    // Its default, minimum degree alone, would be far from its best in three dimensions.
    control_[UMFPACK_ORDERING] = order.empty() ? UMFPACK_ORDERING_CHOLMOD : UMFPACK_ORDERING_GIVEN;
    control_[UMFPACK_IRSTEP] = 0;
    umfpack_dl_qsymbolic(n_, n_, starts_.data(), columns_.data(), values_.data(),
                         order.empty() ? nullptr : order.data(), &symbolic_, control_, nullptr);
  }

  ~umfpack_peer() override {
    umfpack_dl_free_numeric(&numeric_);
    umfpack_dl_free_symbolic(&symbolic_);
  }

  void factorize() override {
    umfpack_dl_free_numeric(&numeric_);
    umfpack_dl_numeric(starts_.data(), columns_.data(), values_.data(), symbolic_, &numeric_,
                       control_, info_);
  }

  /// It takes one column a call, so the loop is the user's, who would run it in parallel.
  void solve(const double* b, double* x, int nrhs) override {
#pragma omp parallel for if (nrhs > 1)
    for (int j = 0; j < nrhs; ++j) {
      umfpack_dl_solve(UMFPACK_At, starts_.data(), columns_.data(), values_.data(), x + j * n_,
                       b + j * n_, numeric_, control_, nullptr);
    }
  }

  footprint after_factorization() const override {
    return {info_[UMFPACK_LU_ENTRIES], info_[UMFPACK_PEAK_MEMORY] * info_[UMFPACK_SIZE_OF_UNIT]};
  }

 private:
  index n_;
  std::vector<double> values_;
  std::vector<index> starts_, columns_;
  double control_[UMFPACK_CONTROL], info_[UMFPACK_INFO] = {};
  void *symbolic_ = nullptr, *numeric_ = nullptr;
};

}  // namespace

std::unique_ptr<peer_solver> umfpack_solver(const peer_system& system) {
  return std::make_unique<umfpack_peer>(system);
}

}  // namespace zeb::bench
