/// The serial product with the Q of a QR, LQ, QL or RQ factorization, blocked and unblocked.

#include <algorithm>
#include <cstdint>

#include "zeb/serv.hpp"
#include "zeb_core/argument_checks.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/q_application.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::core {
namespace {

/// Reports the first wrong argument, and returns `info`.
template <class T>
int check(const char* routine, char side, char trans, const q_application<T>& q, bool short_work) {
  // The numbers are positions in the argument list of apply_q. unblocked_apply_q shares the first
  // ten, and having no lwork it passes false for the twelfth. Vectors stored by rows need only k
  // rows in A, those stored by columns need nq.
  return check_arguments(routine, {{1, side != 'L' && side != 'R'},
                                   {2, trans != 'N' && trans != adjoint<T>},
                                   {3, q.m < 0},
                                   {4, q.n < 0},
                                   {5, q.k < 0 || q.k > q.nq()},
                                   {7, q.lda < std::max(1, q.storage.rowwise ? q.k : q.nq())},
                                   {10, q.ldc < std::max(1, q.m)},
                                   {12, short_work}});
}

template <class T>
bool has_single_column(const q_application<T>& q) {
  return q.left && q.n == 1 && !q.storage.backward && !q.storage.rowwise;
}

/// Takes the only column of C through the reflectors of a QR factorization one by one. In blocks,
/// their triangles would cost more than the product.
template <class T>
void reflect_column(const q_application<T>& q) {
  const thread_override serial(1);
  for (int step = 0; step < q.k; ++step) {
    // Row i holds the implied 1 of this reflector. With m = 5 and i = 2, two elements lie below
    // it; k <= m keeps the count from going negative.
    const int i = q.block_in_turn(step, 1).first, below = q.m - i - 1;
    // The stored vector begins one below the diagonal, since a(i, i) belongs to R. The implied 1
    // enters as the bare *c in the product, which must be formed before *c changes.
    const T* const v = at(q.a, q.lda, i, i) + 1;
    T* const c = q.c + i;
    // The adjoint of I - tau v v' differs only in its conjugated tau.
    const T tau = q.notran ? q.tau[i] : conjugate(q.tau[i]);
    const T product = tau * (*c + dotc(below, v, 1, c + 1, 1));
    *c -= product;
    axpy(below, -product, v, 1, c + 1, 1);
  }
}

/// A single reflector is a block whose triangle is its tau.
template <class T>
void apply_one_by_one(const q_application<T>& q, T* work) {
  if (has_single_column(q)) return reflect_column(q);
  const thread_override serial(1);
  for (int step = 0; step < q.k; ++step) {
    const share reflector = q.block_in_turn(step, 1);
    q.apply(reflector, q.tau + reflector.first, 1, {0, q.nw()}, work, q.nw());
  }
}

/// `work` holds the nb x nb triangle, then nw x nb elements.
template <class T>
void apply_by_blocks(const q_application<T>& q, int nb, T* work) {
  const thread_override serial(1);
  for (int step = 0; step < blocks_for(q.k, nb); ++step) {
    const share block = q.block_in_turn(step, nb);
    // Each block overwrites the triangle of the one before, so it must be applied before the next
    // is formed.
    q.form_triangle(block, work, nb);
    q.apply(block, work, nb, {0, q.nw()}, work + nb * nb, q.nw());
  }
}

template <class Kind, class T>
void unblocked_apply_q(char side, char trans, int m, int n, int k, const T* a, int lda,
                       const T* tau, T* c, int ldc, T* work, int& info) {
  const q_application<T> q{Kind::storage, side == 'L', trans == 'N', m, n, k, a, lda, tau, c, ldc};
  info = check(Kind::template unblocked_name<T>, side, trans, q, /*short_work=*/false);
  if (info == 0 && !q.empty()) apply_one_by_one(q, work);
}

template <class Kind, class T>
void apply_q(char side, char trans, int m, int n, int k, const T* a, int lda, const T* tau, T* c,
             int ldc, T* work, int lwork, int& info) {
  const q_application<T> q{Kind::storage, side == 'L', trans == 'N', m, n, k, a, lda, tau, c, ldc};
  info = check(Kind::template name<T>, side, trans, q, lwork != -1 && lwork < std::max(1, q.nw()));
  if (info != 0) return;
  if (lwork != -1 && q.empty()) return report_lwork(work, 1);

  // With k = 0 a workspace query still gets here, and the lower bound keeps nb positive.
  const int nb = std::clamp(k, 1, 32);
  // For nw = 100 and k = 40, nb is 32 and this is (100 + 32) * 32 = 4224. The sum and product are
  // taken in 64 bits, as they can exceed an int.
  const std::int64_t lwkopt = (std::int64_t{q.nw()} + nb) * nb;
  if (lwork != -1 && has_single_column(q)) {
    reflect_column(q);
  } else if (lwork >= lwkopt) {
    apply_by_blocks(q, nb, work);
  } else if (lwork != -1) {
    // The caller's array is too small for blocks but has passed the check for nw elements, which
    // is all that single reflectors need if this allocation fails.
    const scratch<T> own(lwkopt);
    own ? apply_by_blocks(q, nb, own.data()) : apply_one_by_one(q, work);
  }
  // A query, with lwork = -1, falls through every branch above and only gets this size.
  report_lwork(work, lwkopt);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_KIND(kind, T, blocked, unblocked)                      \
  ZEB_DEFINE(zeb_lapack_x##blocked, 13, zeb::core::apply_q<zeb::kind, T>) \
  ZEB_DEFINE(zeb_lapack_##unblocked, 12, zeb::core::unblocked_apply_q<zeb::kind, T>)

// The stem is pasted before each suffix: dor would give dormqr for the blocked routine and dorm2r
// for the unblocked one.
#define ZEB_EXPORT_APPLY_Q(stem, T)                 \
  ZEB_EXPORT_KIND(qr_kind, T, stem##mqr, stem##m2r) \
  ZEB_EXPORT_KIND(lq_kind, T, stem##mlq, stem##ml2) \
  ZEB_EXPORT_KIND(ql_kind, T, stem##mql, stem##m2l) \
  ZEB_EXPORT_KIND(rq_kind, T, stem##mrq, stem##mr2)
ZEB_FOR_UNITARY_STEMS(ZEB_EXPORT_APPLY_Q)
