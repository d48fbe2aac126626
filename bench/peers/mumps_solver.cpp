/*
 * Solves with MUMPS, for real or complex values, through one structure `id_` that all steps share.
 * The constructor starts the instance, sets its controls, hands over the matrix and analyses it;
 * factorization and solution follow in that order. `id_` points into the vectors of the object,
 * which must therefore neither move nor change their size.
 */
#include <dmumps_c.h>
#include <zmumps_c.h>

#include <cstring>
#include <filesystem>

#include "bench/peers/direct_solvers.hpp"

namespace zeb::bench {
namespace {

template <class T>
class mumps_peer : public peer_solver_of<T> {
  using instance = std::conditional_t<is_complex<T>, ZMUMPS_STRUC_C, DMUMPS_STRUC_C>;
  using values_pointer = decltype(instance::a);

 public:
  mumps_peer(const peer_system_of<T>& system, bool on_disk) : position_(system.order.size()) {
    const bool is_unsymmetric = system.type > 10;
    const auto stored = is_unsymmetric ? system.whole : test::upper_triangle(system.whole);
    // The starts count from 1, so row i ends after ia[i + 1] - 1 entries: starts 1, 3, 4 give the
    // rows 1, 1, 2.
    for (int i = 0; i < stored.rows; ++i) rows_.resize(stored.ia[i + 1] - 1, i + 1);
    // MUMPS wants the inverse, from 1: the order 2, 0, 1 becomes the positions 2, 3, 1.
    for (int i = 0; i < std::ssize(position_); ++i) position_[system.order[i]] = i + 1;
    columns_ = stored.ja;
    values_ = stored.a;

    constexpr int whole_world = -987654;
    id_.comm_fortran = whole_world;
    id_.par = 1;
    // 0 is unsymmetric, 1 positive definite and 2 symmetric in general, which covers the types -2
    // and 6.
    id_.sym = is_unsymmetric ? 0 : system.type == 2 ? 1 : 2;
    // Must come after the three settings above, which it reads, and before the controls, which it
    // fills with defaults.
    run(start);
    for (const int stream : {1, 2, 3}) control(stream) = -1;
    if (!position_.empty()) control(given_ordering) = 1;
    // In percent, on top of the workspace that the analysis estimates.
    control(memory_margin) = 50;
    control(out_of_core) = on_disk;
    std::strncpy(id_.ooc_tmpdir, std::filesystem::temp_directory_path().c_str(),
                 sizeof id_.ooc_tmpdir - 1);
    id_.n = stored.rows;
    id_.nnz = stored.entries();
    id_.irn = rows_.data();
    id_.jcn = columns_.data();
    id_.a = reinterpret_cast<values_pointer>(values_.data());
    id_.perm_in = position_.data();
    run(analysis);
  }

  // Runs before the members are destroyed, so the arrays still exist when MUMPS lets go.
  ~mumps_peer() override { run(end); }

  void factorize() override { run(factorization); }

  void solve(const T* b, T* x, int nrhs) override {
    // MUMPS overwrites the right-hand sides with the solution, so b is copied and the work is done
    // in x. The factor of type size_t keeps the product out of int.
    std::copy_n(b, std::size_t{1} * id_.n * nrhs, x);
    id_.rhs = reinterpret_cast<values_pointer>(x);
    id_.nrhs = nrhs;
    id_.lrhs = id_.n;
    run(solution);
  }

  footprint after_factorization() const override {
    constexpr int entries_of_factor = 9, megabytes_used = 22;
    return {1.0 * id_.infog[entries_of_factor - 1], 1e6 * id_.infog[megabytes_used - 1]};
  }

 private:
  // The values count on from those given: `start` is -1, `factorization` 2 and `solution` 3.
  enum job { end = -2, start, analysis = 1, factorization, solution };
  enum { given_ordering = 7, memory_margin = 14, out_of_core = 22 };

  // By the numbers of the MUMPS manual, which start at 1.
  int& control(int number) { return id_.icntl[number - 1]; }

  void run(job what) {
    id_.job = what;
    if constexpr (is_complex<T>) {
      zmumps_c(&id_);
    } else {
      dmumps_c(&id_);
    }
  }

  instance id_ = {};
  std::vector<int> rows_, columns_, position_;
  std::vector<T> values_;
};

}  // namespace

template <class T>
std::unique_ptr<peer_solver_of<T>> mumps_solver(const peer_system_of<T>& system, bool on_disk) {
  return std::make_unique<mumps_peer<T>>(system, on_disk);
}

// The template is defined here alone, so other sources can link only to these two types.
template std::unique_ptr<peer_solver> mumps_solver(const peer_system&, bool);
template std::unique_ptr<peer_solver_of<zeb_complex_double>> mumps_solver(
    const peer_system_of<zeb_complex_double>&, bool);

}  // namespace zeb::bench
