/// The generation of Q from the reflectors of a QR factorization, block by block from the last.
///
/// The vectors of a block move into the workspace and leave unit columns behind. One product with
/// the block reflector then forms these columns of Q and updates those to their right.

#include <algorithm>
#include <cstdint>

#include "common/region.hpp"
#include "zeb/serv.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/qr.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::lapack {
namespace {

using core::tuning_query;

/// The arguments, and the workspace with its three areas.
template <class T>
struct q_generation {
  int m, n, k;
  T* a;
  int lda;
  const T* tau;
  T* ws;
  int nb;

  /// In an nb x k array.
  T* t_of(share block) const { return at(ws, nb, 0, block.first); }
  /// n x nb.
  T* update_area() const { return at(ws, nb, 0, k); }
  /// m x nb.
  T* reflector_copy() const { return at(update_area(), nb, 0, n); }

  bool has_columns_to_its_right(share block) const { return block.end() < n; }
};

/// Forms the triangle of one block, if it will be needed.
template <class T>
void orgqr_t_body(int index, int, const q_generation<T>& q) {
  const share block = nth_block(index, q.nb, q.k);
  if (!q.has_columns_to_its_right(block)) return;
  const thread_override serial(1);
  core::larft('F', 'C', q.m - block.first, block.count, at(q.a, q.lda, block.first, block.first),
              q.lda, q.tau + block.first, q.t_of(block), q.nb);
}

/// Moves one vector of the block that begins at i0 into the copy, and leaves a unit column.
template <class T>
struct orgqr_v_body {
  const q_generation<T>& q;
  int i0;

  void operator()(int index, int) const {
    T* const column = at(q.a, q.lda, 0, i0 + index);
    std::copy(column + i0, column + q.m, at(q.reflector_copy(), q.m, i0, index));
    std::fill_n(column, q.m, T{0});
    column[i0 + index] = T{1};
  }
};

/// Forms the last columns of Q, from `first` on, by the unblocked routine.
template <class T>
void generate_last_columns(const q_generation<T>& q, int first) {
  int info;
  core::ung2r(q.m - first, q.n - first, q.k - first, at(q.a, q.lda, first, first), q.lda,
              q.tau + first, q.update_area(), &info);
  for (int j = first; j < q.n; ++j) std::fill_n(at(q.a, q.lda, 0, j), first, T{0});
}

/// At least the last nx reflectors are left to the unblocked routine.
template <class T>
void generate_by_blocks(const q_generation<T>& q, int nx) {
  const int nblocks = blocks_for(q.k - nx, q.nb);
  const int kk = nth_block(nblocks - 1, q.nb, q.k).end();
  if (kk < q.n) generate_last_columns(q, kk);

  const region_affinity affinity;
  run_region(nblocks, orgqr_t_body<T>, q, affinity);
  for (int index = nblocks - 1; index >= 0; --index) {
    const share block = nth_block(index, q.nb, q.k);
    const int i = block.first;
    if (q.has_columns_to_its_right(block)) {
      run_region(block.count, orgqr_v_body<T>{q, i}, affinity);
      core::larfb('L', 'N', 'F', 'C', q.m - i, q.n - i, block.count, q.reflector_copy() + i, q.m,
                  q.t_of(block), q.nb, at(q.a, q.lda, i, i), q.lda, q.update_area(), q.n);
    } else {
      generate_last_columns(q, i);
    }
  }
}

template <class T>
int tuning(tuning_query query, int m, int n, int k) {
  const int selector = query == tuning_query::block_size ? -2 : -1;
  return core::ilaenv(query, routine_name<T>("ORGQR", "UNGQR"), " ", m, n, k, selector);
}

/// The workspace has room for blocks of `widest`, which may be fewer than q.nb.
template <class T>
void generate(q_generation<T> q, int widest) {
  int nbmin = 2, nx = 0;
  if (1 < q.nb && q.nb < q.k) {
    nx = std::max(0, tuning<T>(tuning_query::crossover, q.m, q.n, q.k));
    if (nx < q.k && widest < q.nb) {
      q.nb = widest;
      nbmin = std::max(2, tuning<T>(tuning_query::least_block_size, q.m, q.n, q.k));
    }
  }
  if (q.nb >= nbmin && q.nb < q.k && nx < q.k) return generate_by_blocks(q, nx);
  // A short workspace may end before the update area begins.
  int info;
  core::ung2r(q.m, q.n, q.k, q.a, q.lda, q.tau, q.ws, &info);
}

template <class T>
void orgqr(int m, int n, int k, T* a, int lda, const T* tau, T* work, int lwork, int& info) {
  if (zeb_serv_get_max_threads() == 1) return core::ungqr(m, n, k, a, lda, tau, work, lwork, &info);
  const bool query = lwork == -1;
  info = 0;
  if (n <= 0) return core::report_lwork(work, 1);
  if (std::max(m, n) <= 50) {
    if (query) return core::report_lwork_in_real_part(work, n);
    return core::ung2r(m, n, k, a, lda, tau, work, &info);
  }

  const int nb = tuning<T>(tuning_query::block_size, m, n, k);
  const std::int64_t per_column = std::max<std::int64_t>(1, std::int64_t{m} + n + k);
  const std::int64_t lwkopt = per_column * nb;
  core::report_lwork_in_real_part(work, lwkopt);
  if (query) return;

  const auto own = lwork < lwkopt ? scratch<T>(lwkopt) : scratch<T>();
  const bool is_short = lwork < lwkopt && !own;
  if (is_short && lwork < per_column) return core::ungqr(m, n, k, a, lda, tau, work, lwork, &info);
  generate<T>({m, n, k, a, lda, tau, own ? own.data() : work, nb},
              is_short ? static_cast<int>(lwork / per_column) : nb);
  core::report_lwork_in_real_part(work, lwkopt);
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_ORGQR(stem, T) ZEB_DEFINE(zeb_lapack_##stem##gqr, 9, zeb::lapack::orgqr<T>)
ZEB_FOR_UNITARY_STEMS(ZEB_EXPORT_ORGQR)
