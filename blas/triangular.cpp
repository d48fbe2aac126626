/// Products and solves with a triangular matrix. Both share out slices of B, each of which meets
/// the whole triangle; a solve with a large triangle and a narrow B halves the triangle first.

#include <cstddef>

#include "blas/batch.hpp"
#include "blas/thread_count.hpp"
#include "common/region.hpp"
#include "zeb/blas.hpp"
#include "zeb/serv.h"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/split.hpp"

namespace zeb::blas {
namespace {

/// One product or solve; what every index of its region reads.
template <class T>
struct triangular_region_args {
  char transa, uplo, side, diag;
  int m, n;
  const T* a;
  T* b;
  int lda, ldb;
  T alpha;

  bool is_left() const { return side == 'L'; }
  int order() const { return is_left() ? m : n; }

  /// The dimension of B that the triangle does not span.
  int breadth() const { return is_left() ? n : m; }

  /// The same problem on some rows and columns of B.
  triangular_region_args on_block(share rows, share columns) const {
    triangular_region_args part = *this;
    part.m = rows.count;
    part.n = columns.count;
    part.b = at(b, ldb, rows.first, columns.first);
    return part;
  }

  /// The whole triangle with a part of the breadth.
  triangular_region_args slice(share part) const {
    return is_left() ? on_block({0, m}, part) : on_block(part, {0, n});
  }

  /// A diagonal block of the triangle with the part of B that it meets.
  triangular_region_args diagonal_block(share block, T scale) const {
    triangular_region_args part = is_left() ? on_block(block, {0, n}) : on_block({0, m}, block);
    part.a = at(a, lda, block.first, block.first);
    part.alpha = scale;
    return part;
  }
};

/// Runs the serial trmm or trsm kernel on one slice of B.
template <class T, const auto& kernel>
void triangular_region_body(int ithr, int nthr, const triangular_region_args<T>& args) {
  const share part = static_share(ithr, nthr, args.breadth());
  if (part.empty()) return;
  const auto slice = args.slice(part);
  kernel(slice.side, slice.uplo, slice.transa, slice.diag, slice.m, slice.n, slice.alpha, slice.a,
         slice.lda, slice.b, slice.ldb);
}

template <const auto& kernel, class T>
void run_on_slices(const triangular_region_args<T>& args) {
  run_region(threads_for_length(zeb_serv_get_max_threads(), args.breadth()),
             triangular_region_body<T, kernel>, args);
}

/// B := alpha op(A) B, or alpha B op(A).
template <class T>
void trmm(char side, char uplo, char transa, char diag, int m, int n, T alpha, const T* a, int lda,
          T* b, int ldb) {
  run_on_slices<core::trmm, T>({transa, uplo, side, diag, m, n, a, b, lda, ldb, alpha});
}

/// Halving moves the work into gemm, which needs no broad B to occupy every thread. With alpha = 0
/// the triangle must not be read: the kernel knows that, but the coupling block's product does not.
template <class T>
bool pays_to_halve(const triangular_region_args<T>& args) {
  constexpr int least_order = 512, widest_slice = 40;
  return args.order() >= least_order &&
         args.breadth() / zeb_serv_get_max_threads() <= widest_slice && args.alpha != T{0};
}

/// Scales the open part of B by alpha and takes from it what the solved part contributes.
template <class T>
void eliminate(const triangular_region_args<T>& args, share solved, share open) {
  const auto& [transa, uplo, side, diag, m, n, a, b, lda, ldb, alpha] = args;
  if (args.is_left()) {
    layer::gemm(transa, 'N', open.count, n, solved.count, T{-1},
                at(transa, a, lda, open.first, solved.first), lda, at(b, ldb, solved.first, 0), ldb,
                alpha, at(b, ldb, open.first, 0), ldb);
  } else {
    layer::gemm('N', transa, m, open.count, solved.count, T{-1}, at(b, ldb, 0, solved.first), ldb,
                at(transa, a, lda, solved.first, open.first), lda, alpha, at(b, ldb, 0, open.first),
                ldb);
  }
}

template <class T>
void trsm_recursive(const triangular_region_args<T>& args) {
  if (!pays_to_halve(args)) return run_on_slices<core::trsm>(args);

  const share leading{0, round_up(args.order() / 2, 8)};
  const share trailing{leading.count, args.order() - leading.count};
  const bool op_is_lower = (args.uplo == 'L') == (args.transa == 'N');
  const bool forwards = op_is_lower == args.is_left();
  const share first = forwards ? leading : trailing, second = forwards ? trailing : leading;

  trsm_recursive(args.diagonal_block(first, args.alpha));
  eliminate(args, first, second);
  trsm_recursive(args.diagonal_block(second, T{1}));
}

/// Overwrites B with the X of op(A) X = alpha B, or of X op(A) = alpha B.
template <class T>
void trsm(char side, char uplo, char transa, char diag, int m, int n, T alpha, const T* a, int lda,
          T* b, int ldb) {
  trsm_recursive<T>({transa, uplo, side, diag, m, n, a, b, lda, ldb, alpha});
}

/// A single problem is solved on all threads; several, one after another on this one.
template <class T>
void trsm_batch(const char* side, const char* uplo, const char* transa, const char* diag,
                const int* m_array, const int* n_array, const T* alpha, const T* const* a,
                const int* lda_array, T* const* b, const int* ldb_array, int group_count,
                const int* group_size, int copy_flag) {
  const batch_groups groups{group_count, group_size};
  const auto solve_each_by = [&](const auto& solver) {
    groups.for_each_problem([&](int group, std::ptrdiff_t problem) {
      const auto solve = [&](auto m, auto n, auto lda, auto ldb) {
        solver(side + group, uplo + group, transa + group, diag + group, m, n, alpha + group,
               a[problem], lda, b[problem], ldb);
      };
      with_integers_of(group, copy_flag, solve, m_array, n_array, lda_array, ldb_array);
    });
  };
  if (groups.is_single_problem()) {
    solve_each_by(layer::trsm);
  } else {
    solve_each_by(core::trsm);
  }
}

}  // namespace
}  // namespace zeb::blas

#define ZEB_EXPORT_TRIANGULAR(p, T, R)                               \
  ZEB_DEFINE(zeb_blas_##p##trmm, 11, zeb::blas::trmm<T>)             \
  ZEB_DEFINE(zeb_blas_##p##trsm, 11, zeb::blas::trsm<T>)             \
  ZEB_DEFINE(zeb_blas_##p##trsm_batch, 14, zeb::blas::trsm_batch<T>) \
  ZEB_DEFINE(zeb_blas_##p##trsm_direct, 11, zeb_blas_x##p##trsm)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_TRIANGULAR)

void zeb_blas_sptrmm() noexcept { zeb_blas_xsptrmm(); }
void zeb_blas_dptrmm() noexcept { zeb_blas_xdptrmm(); }
