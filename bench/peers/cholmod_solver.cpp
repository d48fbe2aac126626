#include <cholmod.h>
#include <dlfcn.h>

#include "bench/peers/direct_solvers.hpp"

namespace zeb::bench {
namespace {

thread_local bool is_factorizing = false;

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

  void factorize() override {
    is_factorizing = true;
    cholmod_factorize(a_, factor_, &common_);
    is_factorizing = false;
  }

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

  footprint after_factorization() const override {
    return {1.0 * factor_->xsize, 1.0 * common_.memory_usage};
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

/// CHOLMOD opens an OpenMP region of four threads for every little copy. They fight the threads of
/// OpenBLAS, and even a region of one costs a system call. With this in front of OpenMP's own entry
/// it runs as if built without OpenMP, which is several times as fast.
extern "C" [[gnu::visibility("default")]] void GOMP_parallel(void (*body)(void*), void* data,
                                                             unsigned threads, unsigned flags) {
  static const auto in_openmp =
      reinterpret_cast<decltype(&GOMP_parallel)>(dlsym(RTLD_NEXT, "GOMP_parallel"));
  zeb::bench::is_factorizing ? body(data) : in_openmp(body, data, threads, flags);
}
