/// Sparse least squares, step by step and as a whole.

#include "zeb_core/sparse/qr.hpp"
#include "bench/bench.hpp"
#include "bench/direct_solver/other_solvers.hpp"
#include "bench/matrix_market.hpp"
#include "bench/peers/least_squares.hpp"
#include "tests/support/least_squares.hpp"

namespace zeb::bench {
namespace {

/// All that a factorization holds, except the buffers of its workers.
double megabytes_of(const sparse::sparse_qr_context& c) {
  // cb_storage_size counts doubles, while the two bytes() calls already give bytes.
  const double beside_the_stages =
      c.fronts.bytes() + c.front_ptrs.bytes() + c.cb_storage_size * sizeof(double);
  // Brings kilobytes of 1024 to megabytes of a million: a memory_kb of 1000 alone gives 1.024 MB.
  return (c.memory_kb * 1024 + beside_the_stages) / 1e6;
}

class qr_rows {
 public:
  // The dimensions only choose the peer's thread count. The peer starts with the METIS ordering,
  // which steps() keeps and whole() may replace.
  qr_rows(std::string name, test::csr_matrix<double> a, int dimensions = 2)
      : name_(std::move(name)), a_(std::move(a)), peer_threads_(best_threads_in(dimensions)) {
    if constexpr (ZEB_WITH_SPQR) peer_ = spqr(a_, true);
  }

  // Each row works on what the one before left in qr_ and peer_, so the order of reorder,
  // factorize and solve must stay. The memory is read after the factorization; without a peer its
  // figure prints as nan.
  void steps() {
    measure({.problem = name_ + ", reorder",
             .layer = [&] { qr_.reorder(); },
             .has_serial = false,
             .peers = peer_that([&] { peer_->analyse(); })});
    measure({.problem = name_ + ", factorize",
             .layer = [&] { qr_.factorize(); },
             .peers = peer_that([&] { peer_->factorize(); }),
             .remark =
                 [&](double) {
                   return formatted("%.0f MB, the peer %.0f", megabytes_of(*owner_->qr_context),
                                    peer_ ? peer_->peak_bytes() / 1e6 : NAN);
                 }});
    // Layer and peer write the same x_, so the error belongs to whichever ran last.
    measure({.problem = name_ + ", solve",
             .layer = [&] { qr_.solve(b_, x_); },
             .has_serial = false,
             .peers = peer_that([&] { peer_->solve(b_.data(), x_.data()); }),
             .error = [&] { return test::fit(a_, x_, b_).error; }});
  }

  // The choice comes first because it replaces peer_ and peer_threads_, which the measured work
  // reads when it runs.
  void whole() {
    if constexpr (ZEB_WITH_SPQR) choose_for_one_call();
    measure({.problem = name_ + ", all steps",
             .layer = [&] { qr_.all(b_, x_); },
             .has_serial = false,
             .peers = peer_that([&] { peer_->minimize(b_.data(), x_.data()); }),
             .error = [&] { return test::fit(a_, x_, b_).error; },
             .remark =
                 [&](double) {
                   const test::fit result(a_, x_, b_);
                   return formatted("|r| %.8g (%.0e of the scale), |x| %.8g", result.residual,
                                    result.residual / result.scale, test::norm_of(x_));
                 }});
  }

 private:
  /// Gives the peer the ordering and the thread count with which it is fastest.
  void choose_for_one_call() {
    // Tries both orderings, each with one thread and with the most. If the first takes 3 s and 2 s
    // and the second 2.5 s and 1.8 s, the second stays, with the most threads.
    double least = INFINITY;
    for (const bool by_metis : {false, true}) {
      std::unique_ptr<peer_qr> candidate = spqr(a_, by_metis);
      bool is_best = false;
      for (const int threads : {1, zeb_serv_get_max_threads()}) {
        const double seconds =
            seconds_on(threads, [&] { candidate->minimize(b_.data(), x_.data()); });
        if (seconds >= least) continue;
        least = seconds;
        peer_threads_ = threads;
        is_best = true;
      }
      // Waits for both thread counts, since a moved candidate could not run the second. An
      // ordering that never beats the least so far leaves peer_ and peer_threads_ as a matching
      // pair.
      if (is_best) peer_ = std::move(candidate);
    }
  }

  // Without a peer the list is empty and the row shows the layer alone. The work is copied, but
  // the thread count is read through this at each run.
  std::vector<peer> peer_that(action work) const {
    if (!peer_) return {};
    return {{.name = "SPQR", .seconds = [=, this] { return seconds_on(peer_threads_, work); }}};
  }

  // The order of declaration matters: owner_ is made from a_, qr_ from owner_, and b_ and x_ take
  // their lengths from a_.
  std::string name_;
  test::csr_matrix<double> a_;
  int peer_threads_;
  test::handle owner_ = test::handle_of(a_);
  test::qr_steps<double> qr_{owner_};
  std::vector<double> b_ = std::vector<double>(a_.rows, 1), x_ = std::vector<double>(a_.columns);
  std::unique_ptr<peer_qr> peer_;
};

qr_rows plane() { return {"gradient, 500 x 500", test::gradient_matrix<double>(500, 500)}; }
qr_rows cube() { return {"gradient, 36 x 36 x 36", test::gradient_matrix<double>(36, 36, 36), 3}; }
qr_rows square() { return {"stencil, 400 x 400", test::grid_matrix({.nx = 400, .ny = 400})}; }

const family plane_steps("sparse/qr/plane", [] { plane().steps(); });
const family square_steps("sparse/qr/square", [] { square().steps(); });
const family cube_steps("sparse/qr/cube", [] { cube().steps(); });

// Holds functions rather than problems, so each one is built, measured and freed before the next.
const family wholes("sparse/qr/whole", [] {
  for (const auto problem : {plane, square, cube}) problem().whole();
});

const family files("sparse/qr/files", [] {
  for_each_market_matrix([](const market_matrix& file) {
    // Least squares here wants at least as many rows as columns; square matrices stay in.
    if (file.is_complex || file.whole.rows < file.whole.columns) return;
    qr_rows(file.name, file.real_part()).whole();
  });
});

}  // namespace
}  // namespace zeb::bench
