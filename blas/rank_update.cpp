/// The rank-k and rank-2k updates of one triangle of C: by ranges of columns that hold equal shares
/// of the triangle or, for a small C and a long k, by parts of k.

#include "blas/rank_update.hpp"

#include "blas/rank_update_ksplit.hpp"
#include "blas/rank_update_models.hpp"
#include "blas/slabs.hpp"
#include "blas/thread_count.hpp"
#include "blas/triangle_split.hpp"
#include "common/region.hpp"
#include "zeb/serv.h"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::blas {
namespace {

/// Takes one index through its columns from top to bottom: update_diagonal(uplo, columns) for the
/// block on the diagonal, update_rectangle(rows, columns) for the rest, which may have no rows.
template <class T, class Diagonal, class Rectangle>
void update_own_columns(int ithr, int nthr, const syrk_region_args<T>& args,
                        Diagonal update_diagonal, Rectangle update_rectangle) {
  // Any uplo other than U is taken as lower.
  const triangle side = args.uplo == 'U' ? triangle::upper : triangle::lower;
  const share columns = triangle_column_range(ithr, nthr, args.n, side);
  // An index without columns has nothing to update and calls no kernel.
  if (columns.empty()) return;
  if (side == triangle::upper) {
    // With n = 100 and columns 60 to 79, the upper case updates rows 0 to 59 and then the 20 by 20
    // block at (60, 60). The lower case updates that block and then rows 80 to 99. No two indices
    // share a column of C, so they need no locks.
    update_rectangle(share{0, columns.first}, columns);
    update_diagonal('U', columns);
  } else {
    update_diagonal('L', columns);
    update_rectangle(share{columns.end(), args.n - columns.end()}, columns);
  }
}

/// One rectangle of C := alpha op(X) op(Y)' + beta C.
template <class T>
void multiply_rectangle(const syrk_region_args<T>& args, share rows, share columns, T alpha,
                        const T* x, int ldx, const T* y, int ldy, T beta) {
  // The rows of the rectangle select rows of op(X), and its columns select rows of op(Y). Beta
  // reaches this rectangle only, so each part of the triangle must be scaled by exactly one of its
  // calls.
  core::gemm(args.trans, args.transb(), rows.count, columns.count, args.k, alpha,
             at(args.trans, x, ldx, rows.first, 0), ldx, at(args.trans, y, ldy, columns.first, 0),
             ldy, beta, at(args.c, args.ldc, rows.first, columns.first), args.ldc);
}

template <class T>
void syrk_plain_body(int ithr, int nthr, const syrk_region_args<T>& args) {
  const auto update_diagonal = [&](char uplo, share columns) {
    // The scalars are parameters because herk takes real ones and syrk takes the element type; all
    // else is the same for both.
    const auto through = [&](auto kernel, auto alpha, auto beta) {
      // The block on the diagonal is a smaller update of the same kind, of order columns.count, so
      // A and C both start at columns.first.
      kernel(uplo, args.trans, columns.count, args.k, alpha,
             at(args.trans, args.a, args.lda, columns.first, 0), args.lda, beta,
             at(args.c, args.ldc, columns.first, columns.first), args.ldc);
    };
    // The kind is a value held in args, so both branches are compiled for every element type.
    // std::real also accepts real numbers, which lets the Hermitian branch compile for them.
    if (is_hermitian(args.kind)) {
      // Nothing is lost here: a Hermitian update is given real scalars, which were widened to T
      // when the arguments were stored.
      through(core::herk, std::real(args.alpha), std::real(args.beta));
    } else {
      through(core::syrk, args.alpha, args.beta);
    }
  };
  update_own_columns(ithr, nthr, args, update_diagonal, [&](share rows, share columns) {
    multiply_rectangle(args, rows, columns, args.alpha, args.a, args.lda, args.a, args.lda,
                       args.beta);
  });
}

template <class T>
void syr2k_plain_body(int ithr, int nthr, const syr2k_region_args<T>& args) {
  const auto update_diagonal = [&](char uplo, share columns) {
    // Only beta differs in type here, since alpha stays complex in her2k.
    const auto through = [&](auto kernel, auto beta) {
      kernel(uplo, args.trans, columns.count, args.k, args.alpha,
             at(args.trans, args.a, args.lda, columns.first, 0), args.lda,
             at(args.trans, args.b, args.ldb, columns.first, 0), args.ldb, beta,
             at(args.c, args.ldc, columns.first, columns.first), args.ldc);
    };
    if (is_hermitian(args.kind)) {
      through(core::her2k, std::real(args.beta));
    } else {
      through(core::syr2k, args.beta);
    }
  };
  update_own_columns(ithr, nthr, args, update_diagonal, [&](share rows, share columns) {
    // The rectangle is the sum of two products, and the first one also applies beta.
    multiply_rectangle(args, rows, columns, args.alpha, args.a, args.lda, args.b, args.ldb,
                       args.beta);
    // A and B change places for the second product. Its beta must be 1: passing 0.5 again would
    // leave a quarter of the old C, and 0 would wipe out the first product.
    multiply_rectangle(args, rows, columns, args.second_alpha(), args.b, args.ldb, args.a, args.lda,
                       T{1});
  });
}

// A plain function pointer, so a lambda can serve as a body only if it captures nothing. What a
// body needs must travel in args.
template <class Args>
using region_body = void (*)(int ithr, int nthr, const Args& args);

/// False when the slabs are refused; C is then untouched.
template <class T, template <class> class Args>
bool update_by_k_parts(int nthr, Args<T>& args, region_body<Args<T>> ksplit_body) {
  // Each index gets a slab of n by n elements, so the memory grows with the thread count: n = 100
  // on 4 threads takes 40,000 elements.
  args.slab_ld = args.n;
  args.slab_size = elements(args.n, args.n);
  // This object owns the slabs, and args only borrows their address. It must live until both
  // passes below are over.
  const scratch<T> slabs(elements(args.slab_size, nthr), slab_alignment);
  // The refusal comes before any body has run, so the caller can still do the whole update by
  // columns, which uses no slab.
  if (!slabs.granted_or_warn(rank_update_name<T>(args.kind))) return false;
  args.scratch = slabs.data();
  // The lambda adapts one reduction to the arguments of both the rank-k and the rank-2k update.
  const region_body<Args<T>> reduce_body = [](int ithr, int parts, const Args<T>& shared) {
    syrk_ksplit_reduce_body<T>(ithr, parts, shared);
  };
  run_region_pair(nthr, ksplit_body, reduce_body, args);
  return true;
}

/// By parts of k where that pays and the slabs are granted, else by columns.
template <class T, template <class> class Args>
void rank_update(Args<T>& args, region_body<Args<T>> plain_body, region_body<Args<T>> ksplit_body) {
  const int nthr = zeb_serv_get_max_threads();
  // A single thread has no parts of k to share out, and the split also depends on the interface
  // version.
  const bool may_split_k = zeb_blas_get_kernel_api_version() == kernel_api_version && nthr >= 2;
  // The order of the tests keeps the slabs from being requested unless the split pays. If they are
  // refused, the condition is false and the update goes on by columns.
  if (may_split_k && ksplit_pays<T>(args.kind, args.n, args.k) &&
      update_by_k_parts(nthr, args, ksplit_body)) {
    return;
  }
  // The thread count is derived from n and not from k, because here the columns of C are divided.
  run_region(threads_for_length(nthr, args.n), plain_body, args);
}

/// C := alpha op(A) op(A)' + beta C.
template <operation_kind kind, class T, class Scalar>
void syrk(char uplo, char trans, int n, int k, Scalar alpha, const T* a, int lda, Scalar beta, T* c,
          int ldc) {
  // The arguments are not const, because the split by k later enters its slabs in them. The kind
  // becomes a field, so one body serves both symmetric and Hermitian updates.
  syrk_region_args<T> args{kind, trans, uplo, n, k, alpha, beta, a, c, lda, ldc};
  rank_update(args, syrk_plain_body<T>, syrk_ksplit_body<T>);
}

/// C := P + P' + beta C, with P = alpha op(A) op(B)'.
template <operation_kind kind, class T, class Beta>
void syr2k(char uplo, char trans, int n, int k, T alpha, const T* a, int lda, const T* b, int ldb,
           Beta beta, T* c, int ldc) {
  // The inner braces fill the part that syrk uses as well, which is how the shared helpers can
  // work on either kind of arguments.
  syr2k_region_args<T> args{{kind, trans, uplo, n, k, alpha, beta, a, c, lda, ldc}, b, ldb};
  rank_update(args, syr2k_plain_body<T>, syr2k_ksplit_body<T>);
}

}  // namespace
}  // namespace zeb::blas

using enum zeb::operation_kind;

// syrk_direct is bound to the kernel itself, so it takes no part in the choice of threads or of
// the split.
#define ZEB_EXPORT_SYMMETRIC_UPDATES(p, T, R)                                 \
  ZEB_DEFINE(zeb_blas_##p##syrk, 10, zeb::blas::syrk<symmetric_rank_k, T, T>) \
  ZEB_DEFINE(zeb_blas_##p##syrk_direct, 10, zeb_blas_x##p##syrk)              \
  ZEB_DEFINE(zeb_blas_##p##syr2k, 12, zeb::blas::syr2k<symmetric_rank_2k, T, T>)
// Complex types get the symmetric updates here as well as the Hermitian ones below. The two differ
// in conjugation and in the type of their scalars.
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SYMMETRIC_UPDATES)

#define ZEB_EXPORT_HERMITIAN_UPDATES(p, T, R)                                 \
  ZEB_DEFINE(zeb_blas_##p##herk, 10, zeb::blas::syrk<hermitian_rank_k, T, R>) \
  ZEB_DEFINE(zeb_blas_##p##her2k, 12, zeb::blas::syr2k<hermitian_rank_2k, T, R>)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_HERMITIAN_UPDATES)
