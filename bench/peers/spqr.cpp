#include <SuiteSparseQR.hpp>

#include "bench/peers/least_squares.hpp"

namespace zeb::bench {
namespace {

class spqr_peer : public peer_qr {
 public:
  spqr_peer(const test::csr_matrix<double>& a, int ordering) : ordering_(ordering) {
    cholmod_l_start(&common_);
    cholmod_sparse* transpose =
        cholmod_l_allocate_sparse(a.columns, a.rows, a.entries(), 1, 1, 0, CHOLMOD_REAL, &common_);
    std::ranges::copy(a.ia, static_cast<long*>(transpose->p));
    std::ranges::copy(a.ja, static_cast<long*>(transpose->i));
    std::ranges::copy(a.a, static_cast<double*>(transpose->x));
    a_ = cholmod_l_transpose(transpose, 1, &common_);
    cholmod_l_free_sparse(&transpose, &common_);
  }

  ~spqr_peer() override {
    SuiteSparseQR_free(&factors_, &common_);
    cholmod_l_free_sparse(&a_, &common_);
    cholmod_l_finish(&common_);
  }

  void minimize(const double* b, double* x) override {
    cholmod_dense given = column(b);
    take(SuiteSparseQR<double>(ordering_, SPQR_NO_TOL, a_, &given, &common_), x);
  }

  void analyse() override {
    SuiteSparseQR_free(&factors_, &common_);
    factors_ = SuiteSparseQR_symbolic<double>(ordering_, false, a_, &common_);
  }

  void factorize() override { SuiteSparseQR_numeric<double>(SPQR_NO_TOL, a_, factors_, &common_); }

  void solve(const double* b, double* x) override {
    cholmod_dense given = column(b);
    cholmod_dense* c = SuiteSparseQR_qmult<double>(SPQR_QTX, factors_, &given, &common_);
    take(SuiteSparseQR_solve<double>(SPQR_RETX_EQUALS_B, factors_, c, &common_), x);
    cholmod_l_free_dense(&c, &common_);
  }

  std::size_t peak_bytes() const override { return common_.memory_usage; }

 private:
  cholmod_dense column(const double* b) const {
    const std::size_t m = a_->nrow;
    return {m, 1, m, m, const_cast<double*>(b), nullptr, CHOLMOD_REAL, CHOLMOD_DOUBLE};
  }

  void take(cholmod_dense* result, double* x) {
    std::copy_n(static_cast<double*>(result->x), a_->ncol, x);
    cholmod_l_free_dense(&result, &common_);
  }

  int ordering_;
  cholmod_common common_;
  cholmod_sparse* a_;
  SuiteSparseQR_factorization<double>* factors_ = nullptr;
};

}  // namespace

std::unique_ptr<peer_qr> spqr(const test::csr_matrix<double>& a, bool by_metis) {
  return std::make_unique<spqr_peer>(a, by_metis ? SPQR_ORDERING_METIS : SPQR_ORDERING_DEFAULT);
}

}  // namespace zeb::bench
