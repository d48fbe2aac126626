/// The product of a matrix with the Q of a QR, LQ, QL or RQ factorization. One region forms the
/// triangles of all blocks of reflectors, a second one takes each slice of C through all blocks.

#include <algorithm>
#include <cstdint>
#include <type_traits>

#include "common/region.hpp"
#include "zeb/serv.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/q_application.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::lapack {
namespace {

/// The workspace is an array of nb rows: k columns of triangles, then nb for each slice.
template <class T>
struct ormqr_region_args {
  q_application<T> q;
  T* ws;
  int nb;

  T* t_of(share block) const { return at(ws, nb, 0, block.first); }
  T* area_of(share slice) const { return at(ws, nb, 0, std::ptrdiff_t{q.k} + slice.first); }
};

template <class T>
void ormqr_t_body(int index, int, const ormqr_region_args<T>& args) {
  const thread_override serial(1);
  const share block = nth_block(index, args.nb, args.q.k);
  args.q.form_triangle(block, args.t_of(block), args.nb);
}

template <class T>
void ormqr_apply_body(int index, int, const ormqr_region_args<T>& args) {
  const thread_override serial(1);
  const share slice = nth_block(index, args.nb, args.q.nw());
  for (int step = 0; step < blocks_for(args.q.k, args.nb); ++step) {
    const share block = args.q.block_in_turn(step, args.nb);
    args.q.apply(block, args.t_of(block), args.nb, slice, args.area_of(slice), args.nb);
  }
}

/// False when `work` is too short and scratch is refused; C is then untouched.
template <class T>
bool apply_in_parallel(const q_application<T>& q, int nb, T* work, int lwork, std::int64_t lwkopt) {
  const auto own = lwork < lwkopt ? scratch<T>(lwkopt) : scratch<T>();
  if (lwork < lwkopt && !own) return false;
  const ormqr_region_args<T> args{q, own ? own.data() : work, nb};
  const region_affinity affinity;
  run_region(blocks_for(q.k, nb), ormqr_t_body<T>, args, affinity);
  run_region(blocks_for(q.nw(), nb), ormqr_apply_body<T>, args, affinity);
  return true;
}

/// An empty C counts as one row or column, except for QR.
template <class Kind>
std::int64_t workspace_length(std::int64_t nw, int k, int nb) {
  if (!std::is_same_v<Kind, qr_kind>) nw = std::max<std::int64_t>(nw, 1);
  const std::int64_t blocked = nb < k ? (((nw - 1) / nb + 1) * nb + k) * nb : 0;
  return std::max<std::int64_t>({1, nw, blocked});
}

template <class Kind, class T>
void apply_q(char side, char trans, int m, int n, int k, const T* a, int lda, const T* tau, T* c,
             int ldc, T* work, int lwork, int& info) {
  const q_application<T> q{Kind::storage, side == 'L', trans == 'N', m, n, k, a, lda, tau, c, ldc};
  const char options[] = {side, trans, '\0'};
  // The core knows no letters but these.
  side = q.left ? 'L' : 'R';
  trans = q.notran ? 'N' : adjoint<T>;
  if (zeb_serv_get_max_threads() == 1) {
    return Kind::serial(side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, &info);
  }

  info = 0;
  const int nb =
      core::ilaenv(core::tuning_query::block_size, Kind::template name<T>, options, m, n, k);
  const std::int64_t lwkopt = workspace_length<Kind>(q.nw(), k, nb);
  const bool query = lwork == -1;
  core::report_lwork_in_real_part(work, q.empty() && !query ? 1 : lwkopt);
  if (query || q.empty()) return;

  const int nbmin = std::max(2, core::ilaenv(core::tuning_query::least_block_size,
                                             Kind::template name<T>, options, m, n, k));
  if (nb < nbmin || nb >= k || !apply_in_parallel(q, nb, work, lwork, lwkopt)) {
    Kind::unblocked(side, trans, m, n, k, a, lda, tau, c, ldc, work, &info);
  }
  core::report_lwork_in_real_part(work, lwkopt);
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_APPLY_Q(stem, T)                                             \
  ZEB_DEFINE(zeb_lapack_##stem##mqr, 13, zeb::lapack::apply_q<zeb::qr_kind, T>) \
  ZEB_DEFINE(zeb_lapack_##stem##mlq, 13, zeb::lapack::apply_q<zeb::lq_kind, T>) \
  ZEB_DEFINE(zeb_lapack_##stem##mql, 13, zeb::lapack::apply_q<zeb::ql_kind, T>) \
  ZEB_DEFINE(zeb_lapack_##stem##mrq, 13, zeb::lapack::apply_q<zeb::rq_kind, T>)
ZEB_FOR_UNITARY_STEMS(ZEB_EXPORT_APPLY_Q)
