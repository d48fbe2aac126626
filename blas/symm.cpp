/// Products with a symmetric or Hermitian matrix, split along the longer side of C.
///
/// If A does not span that side, each thread multiplies the whole A with a slice of B. If it does,
/// each thread multiplies a band of A with the whole B, and reads the part of its band that is not
/// stored from the mirror image.

#include <algorithm>

#include "blas/thread_count.hpp"
#include "common/region.hpp"
#include "zeb/serv.h"
#include "zeb_core/blas.hpp"
#include "zeb_core/blas/kernel_interface.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/split.hpp"

namespace zeb::blas {
namespace {

/// A kind of matrix: its kernel, and the option that turns a block into its mirror image.
struct symmetric {
  static constexpr auto kernel = core::symm;
  static constexpr char mirror = 'T';
};

struct hermitian {
  static constexpr auto kernel = core::hemm;
  static constexpr char mirror = 'C';
};

/// The arguments of one call, shared by the indices of its regions.
template <class T>
struct symm_region_args {
  char uplo, side;
  int m, n;
  T alpha, beta;
  const T* a;
  const T* b;
  T* c;
  int lda, ldb, ldc;
};

/// Multiplies the whole A with one block of B, into the same block of C.
template <class Kind, class T>
void multiply_slice(const symm_region_args<T>& args, share rows, share columns) {
  Kind::kernel(args.side, args.uplo, rows.count, columns.count, args.alpha, args.a, args.lda,
               at(args.b, args.ldb, rows.first, columns.first), args.ldb, args.beta,
               at(args.c, args.ldc, rows.first, columns.first), args.ldc);
}

/// A block off the diagonal of A as gemm can read it: in place, or through its mirror image.
template <class Kind, class T>
gemm_operand_desc off_diagonal_block(const gemm_operand_desc& a, share rows, share columns) {
  const bool is_stored = a.flags & (rows.first > columns.first ? operand_lower : operand_upper);
  if (is_stored) return a.block(rows.first, columns.first, rows.count, columns.count);
  return describe_operand(Kind::mirror, rows.count, columns.count,
                          a.at<T>(columns.first, rows.first), a.ld);
}

/// Computes the rows (side L) or columns of C that belong to one band of A: from the part of the
/// band before the diagonal block, from that block, and from the part after it.
template <class Kind, class T>
void multiply_band(const symm_region_args<T>& args, share band) {
  const bool is_left = args.side == 'L';
  const int order = is_left ? args.m : args.n;
  const auto along_a = [&](const gemm_operand_desc& x, share part) {
    return is_left ? x.block(part.first, 0, part.count, args.n)
                   : x.block(0, part.first, args.m, part.count);
  };
  const gemm_operand_desc a = describe_triangle(args.uplo, order, args.a, args.lda);
  const gemm_operand_desc b = describe_operand('N', args.m, args.n, args.b, args.ldb);
  const gemm_operand_desc c =
      along_a(describe_operand('N', args.m, args.n, args.c, args.ldc), band);

  const auto add_off_diagonal = [&](share depth, T beta) {
    const gemm_operand_desc left =
        is_left ? off_diagonal_block<Kind, T>(a, band, depth) : along_a(b, depth);
    const gemm_operand_desc right =
        is_left ? along_a(b, depth) : off_diagonal_block<Kind, T>(a, depth, band);
    core::gemm(left.trans(), right.trans(), c.rows, c.columns, depth.count, args.alpha,
               left.at<T>(0, 0), left.ld, right.at<T>(0, 0), right.ld, beta, c.at<T>(0, 0), c.ld);
  };

  const share head{0, band.first}, tail{band.end(), order - band.end()};
  if (!head.empty()) add_off_diagonal(head, args.beta);
  Kind::kernel(args.side, args.uplo, c.rows, c.columns, args.alpha, a.at<T>(band.first, band.first),
               a.ld, along_a(b, band).template at<T>(0, 0), b.ld, head.empty() ? args.beta : T{1},
               c.at<T>(0, 0), c.ld);
  if (!tail.empty()) add_off_diagonal(tail, T{1});
}

/// A stray letter for the side, or for the triangle of a band, leaves C as it is.
template <class Kind, class T>
void symm_region_body(int ithr, int nthr, const symm_region_args<T>& args) {
  const bool is_left = args.side == 'L', is_right = args.side == 'R';
  if (is_left && args.n >= args.m) {
    multiply_slice<Kind>(args, {0, args.m}, static_share(ithr, nthr, args.n));
  } else if (is_right && args.m >= args.n) {
    multiply_slice<Kind>(args, static_share(ithr, nthr, args.m), {0, args.n});
  } else if ((is_left || is_right) && (args.uplo == 'L' || args.uplo == 'U')) {
    multiply_band<Kind>(args, balanced_share(ithr, nthr, is_left ? args.m : args.n));
  }
}

/// C := alpha A B + beta C, or alpha B A + beta C.
template <class Kind, class T>
void symm(char side, char uplo, int m, int n, T alpha, const T* a, int lda, const T* b, int ldb,
          T beta, T* c, int ldc) {
  const symm_region_args<T> args{uplo, side, m, n, alpha, beta, a, b, c, lda, ldb, ldc};
  run_region(threads_for_length(zeb_serv_get_max_threads(), std::max(m, n)),
             symm_region_body<Kind, T>, args);
}

}  // namespace
}  // namespace zeb::blas

#define ZEB_EXPORT_SYMM(p, T, R) \
  ZEB_DEFINE(zeb_blas_##p##symm, 12, zeb::blas::symm<zeb::blas::symmetric, T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SYMM)

#define ZEB_EXPORT_HEMM(p, T, R) \
  ZEB_DEFINE(zeb_blas_##p##hemm, 12, zeb::blas::symm<zeb::blas::hermitian, T>)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_HEMM)
