/// The rank-k and rank-2k updates of one triangle of C: by ranges of columns that hold equal shares
/// of the triangle or, for a small C and a long k, by parts of k.

#include "blas/rank_update.hpp"

#include <algorithm>

#include "blas/triangle_split.hpp"
#include "common/region.hpp"
#include "zeb/serv.h"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"

namespace zeb::blas {
namespace {

/// Takes one index through its columns from top to bottom: update_diagonal(uplo, columns) for the
/// block on the diagonal, update_rectangle(rows, columns) for the rest, which may have no rows.
template <class T, class Diagonal, class Rectangle>
void update_own_columns(int ithr, int nthr, const syrk_region_args<T>& args,
                        Diagonal update_diagonal, Rectangle update_rectangle) {
  const triangle side = args.uplo == 'U' ? triangle::upper : triangle::lower;
  const share columns = triangle_column_range(ithr, nthr, args.n, side);
  if (columns.empty()) return;
  if (side == triangle::upper) {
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
  core::gemm(args.trans, args.trans == 'N' ? args.transposed() : 'N', rows.count, columns.count,
             args.k, alpha, at(args.trans, x, ldx, rows.first, 0), ldx,
             at(args.trans, y, ldy, columns.first, 0), ldy, beta,
             at(args.c, args.ldc, rows.first, columns.first), args.ldc);
}

template <class T>
void syrk_plain_body(int ithr, int nthr, const syrk_region_args<T>& args) {
  const auto update_diagonal = [&](char uplo, share columns) {
    const auto through = [&](auto kernel, auto alpha, auto beta) {
      kernel(uplo, args.trans, columns.count, args.k, alpha,
             at(args.trans, args.a, args.lda, columns.first, 0), args.lda, beta,
             at(args.c, args.ldc, columns.first, columns.first), args.ldc);
    };
    if (args.hermitian) {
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
    const auto through = [&](auto kernel, auto beta) {
      kernel(uplo, args.trans, columns.count, args.k, args.alpha,
             at(args.trans, args.a, args.lda, columns.first, 0), args.lda,
             at(args.trans, args.b, args.ldb, columns.first, 0), args.ldb, beta,
             at(args.c, args.ldc, columns.first, columns.first), args.ldc);
    };
    if (args.hermitian) {
      through(core::her2k, std::real(args.beta));
    } else {
      through(core::syr2k, args.beta);
    }
  };
  update_own_columns(ithr, nthr, args, update_diagonal, [&](share rows, share columns) {
    multiply_rectangle(args, rows, columns, args.alpha, args.a, args.lda, args.b, args.ldb,
                       args.beta);
    multiply_rectangle(args, rows, columns, args.second_alpha(), args.b, args.ldb, args.a, args.lda,
                       T{1});
  });
}

template <class Args>
void rank_update(Args& args, void (*plain_body)(int, int, const Args&)) {
  constexpr int least_columns = 4;
  const int nthr = zeb_serv_get_max_threads();
  run_region(std::clamp(args.n / least_columns, 1, nthr), plain_body, args);
}

/// C := alpha op(A) op(A)' + beta C. The Hermitian update is the one whose scalars are not of the
/// element type.
template <class T, class Scalar>
void syrk(char uplo, char trans, int n, int k, Scalar alpha, const T* a, int lda, Scalar beta, T* c,
          int ldc) {
  constexpr bool hermitian = !std::is_same_v<Scalar, T>;
  syrk_region_args<T> args{hermitian, trans, uplo, n, k, alpha, beta, a, c, lda, ldc};
  rank_update(args, syrk_plain_body<T>);
}

/// C := P + P' + beta C with P = alpha op(A) op(B)'; Hermitian where beta is not of the element
/// type.
template <class T, class Beta>
void syr2k(char uplo, char trans, int n, int k, T alpha, const T* a, int lda, const T* b, int ldb,
           Beta beta, T* c, int ldc) {
  constexpr bool hermitian = !std::is_same_v<Beta, T>;
  syr2k_region_args<T> args{{hermitian, trans, uplo, n, k, alpha, beta, a, c, lda, ldc}, b, ldb};
  rank_update(args, syr2k_plain_body<T>);
}

}  // namespace
}  // namespace zeb::blas

#define ZEB_EXPORT_SYMMETRIC_UPDATES(p, T, R)                    \
  ZEB_DEFINE(zeb_blas_##p##syrk, 10, zeb::blas::syrk<T, T>)      \
  ZEB_DEFINE(zeb_blas_##p##syrk_direct, 10, zeb_blas_x##p##syrk) \
  ZEB_DEFINE(zeb_blas_##p##syr2k, 12, zeb::blas::syr2k<T, T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SYMMETRIC_UPDATES)

#define ZEB_EXPORT_HERMITIAN_UPDATES(p, T, R)               \
  ZEB_DEFINE(zeb_blas_##p##herk, 10, zeb::blas::syrk<T, R>) \
  ZEB_DEFINE(zeb_blas_##p##her2k, 12, zeb::blas::syr2k<T, R>)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_HERMITIAN_UPDATES)
