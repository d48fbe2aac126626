/// Right-hand sides on their way into the factor's order, and solutions on their way back:
/// permuted, matched and scaled as the matrix was. On the calling thread, and without any state.

#include <algorithm>

#include "direct_solver/solve/row_map.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"

namespace zeb::direct_solver {
namespace {

/// The arguments that gather and scatter have in common.
template <class T>
struct transfer {
  int n, nrhs;
  int first;  ///< The first position that is moved, from 1.
  int mtype;
  const int* perm;
  const int* match_perm;
  const real_t<T>* scale;
  bool scaling, divide, transposed;

  bool is_unsymmetric() const { return mtype > 10; }

  row_map<real_t<T>> side(bool of_the_rows) const {
    if (!scaling) return {perm, nullptr, nullptr, false};
    if (of_the_rows) return {perm, match_perm, scale + n, divide};
    return {perm, nullptr, scale, divide};
  }
};

template <class T>
void gather(const transfer<T>& job, const T* b, T* x) {
  row_map map = job.side(job.is_unsymmetric() && !job.transposed);
  if (job.is_unsymmetric()) map.divide = false;
  for (int k = 0; k < job.nrhs; ++k) {
    const T* const source = at(b, job.n, 0, k);
    T* const target = at(x, job.n, 0, k);
    for (int i = job.first - 1; i < job.n; ++i) {
      const int row = map.row_at(i);
      target[i] = map.scaled(source[row], row);
    }
  }
}

/// Destination 1 is b; destination 0 is x itself, column by column through `work`.
template <class T>
void scatter(const transfer<T>& job, int destination, T* x, T* b, T* work) {
  if (destination != 0 && destination != 1) return;
  const row_map map = job.side(job.is_unsymmetric() && job.transposed);
  for (int k = 0; k < job.nrhs; ++k) {
    T* const source = at(x, job.n, 0, k);
    T* const target = destination == 1 ? at(b, job.n, 0, k) : work;
    for (int i = job.first - 1; i < job.n; ++i) {
      const int row = map.row_at(i);
      target[row] = map.scaled(source[i], row);
    }
    if (destination == 1) continue;
    if (job.first == 1) {
      std::copy_n(work, job.n, source);
    } else {
      for (int i = job.first - 1; i < job.n; ++i) source[map.row_at(i)] = work[map.row_at(i)];
    }
  }
}

/// The scatter that also tells its caller how many threads the columns could have kept busy.
template <class T>
void scatter_and_lower(const transfer<T>& job, int destination, T* x, T* b, T* work, int& nthreads,
                       int nrhs_cap) {
  nthreads = std::min({nthreads, job.nrhs, nrhs_cap});
  scatter(job, destination, x, b, work);
}

}  // namespace
}  // namespace zeb::direct_solver

#define ZEB_TRANSFER(is_transposed)                                                            \
  {                                                                                            \
    .n = *n, .nrhs = *nrhs, .first = *first, .mtype = *mtype, .perm = perm,                    \
    .match_perm = match_perm, .scale = scale, .scaling = *scaling > 0, .divide = *divide != 0, \
    .transposed = is_transposed                                                                \
  }

#define ZEB_EXPORT_GATHER(name, T, R)         \
  ZEB_DEFINE_LONG(ZEB_KIV_GATHER(name, T, R), \
                  zeb::direct_solver::gather<T>(ZEB_TRANSFER(*trans != 0), b, x))

#define ZEB_EXPORT_TRANSFERS(sp, c, T, R)                                                          \
  ZEB_EXPORT_GATHER(zeb_kiv_##sp##c##psol_fwgath_vortane, T, R)                                    \
  ZEB_EXPORT_GATHER(zeb_kiv_##sp##c##psol_fwgath_vortane_vyn, T, R)                                \
  ZEB_DEFINE_LONG(ZEB_KIV_SCATTER(zeb_kiv_##sp##c##psol_bwscat_vortane, T, R),                     \
                  zeb::direct_solver::scatter_and_lower<T>(ZEB_TRANSFER(*trans > 0), *destination, \
                                                           x, b, work, *nthreads, *nrhs_cap))      \
  ZEB_DEFINE_LONG(                                                                                 \
      ZEB_KIV_SCATTER(zeb_kiv_##sp##c##psol_bwscat_vortane_vyn, T, R),                             \
      zeb::direct_solver::scatter<T>(ZEB_TRANSFER(*trans > 0), *destination, x, b, work))
ZEB_KIV_FOR_ALL_PREFIXES(ZEB_EXPORT_TRANSFERS)
