#include <dmumps_c.h>

#include <cstring>
#include <filesystem>

#include "bench/peers/direct_solvers.hpp"

namespace zeb::bench {
namespace {

class mumps_peer : public peer_solver {
 public:
  mumps_peer(const peer_system& system, bool on_disk) : position_(system.order.size()) {
    const auto stored = system.type == 11 ? system.whole : test::upper_triangle(system.whole);
    for (int i = 0; i < stored.rows; ++i) {
      rows_.resize(stored.ia[i + 1] - 1, i + 1);
      position_[system.order[i]] = i + 1;
    }
    columns_ = stored.ja;
    values_ = stored.a;

    constexpr int whole_world = -987654;
    id_.comm_fortran = whole_world;
    id_.par = 1;
    id_.sym = system.type == 11 ? 0 : system.type == 2 ? 1 : 2;
    run(start);
    for (const int stream : {1, 2, 3}) control(stream) = -1;
    control(given_ordering) = 1;
    control(memory_margin) = 50;
    control(out_of_core) = on_disk;
    std::strncpy(id_.ooc_tmpdir, std::filesystem::temp_directory_path().c_str(),
                 sizeof id_.ooc_tmpdir - 1);
    id_.n = stored.rows;
    id_.nnz = stored.entries();
    id_.irn = rows_.data();
    id_.jcn = columns_.data();
    id_.a = values_.data();
    id_.perm_in = position_.data();
    run(analysis);
  }

  ~mumps_peer() override { run(end); }

  void factorize() override { run(factorization); }

  void solve(const double* b, double* x, int nrhs) override {
    std::copy_n(b, std::size_t{1} * id_.n * nrhs, x);
    id_.rhs = x;
    id_.nrhs = nrhs;
    id_.lrhs = id_.n;
    run(solution);
  }

 private:
  enum job { end = -2, start, analysis = 1, factorization, solution };
  enum { given_ordering = 7, memory_margin = 14, out_of_core = 22 };

  int& control(int number) { return id_.icntl[number - 1]; }

  void run(job what) {
    id_.job = what;
    dmumps_c(&id_);
  }

  DMUMPS_STRUC_C id_ = {};
  std::vector<int> rows_, columns_, position_;
  std::vector<double> values_;
};

}  // namespace

std::unique_ptr<peer_solver> mumps_solver(const peer_system& system, bool on_disk) {
  return std::make_unique<mumps_peer>(system, on_disk);
}

}  // namespace zeb::bench
