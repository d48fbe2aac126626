/// The general matrix product: by blocks of C or, for a small C and a long k, by parts of k.

#include <algorithm>
#include <cstdint>

#include "blas/slabs.hpp"
#include "common/region.hpp"
#include "zeb/serv.h"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::blas {
namespace {

/// The arguments of one call, shared by the indices of its regions.
template <class T>
struct gemm_region_args {
  char transa, transb;
  int m, n, k;
  T alpha, beta;
  const T* a;
  const T* b;
  T* c;
  int lda, ldb, ldc;

  // Only for the split along k.
  T* scratch = nullptr;
  std::ptrdiff_t slab_size = 0;
  int slab_ld = 0;
};

struct grid {
  int row_blocks, column_blocks;
};

/// Trades column blocks for up to four row blocks, unless the columns have a good width already.
grid grid_for(int nthr, int m, int n) {
  grid blocks{1, nthr};
  const bool narrow_at_first = n / nthr <= 192;
  while (blocks.column_blocks % 2 == 0) {
    if (narrow_at_first && n / blocks.column_blocks > 96) break;
    if (m / blocks.row_blocks < 144 || blocks.row_blocks >= 4) break;
    blocks = {2 * blocks.row_blocks, blocks.column_blocks / 2};
  }
  return blocks;
}

/// Computes the block of C that the grid assigns to this index.
template <class T>
void gemm_partition_body(int ithr, int nthr, const gemm_region_args<T>& args) {
  const grid blocks = grid_for(nthr, args.m, args.n);
  const share rows = static_share(ithr / blocks.column_blocks, blocks.row_blocks, args.m);
  const share columns = static_share(ithr % blocks.column_blocks, blocks.column_blocks, args.n);
  if (columns.empty()) return;
  core::gemm(args.transa, args.transb, rows.count, columns.count, args.k, args.alpha,
             at(args.transa, args.a, args.lda, rows.first, 0), args.lda,
             at(args.transb, args.b, args.ldb, 0, columns.first), args.ldb, args.beta,
             at(args.c, args.ldc, rows.first, columns.first), args.ldc);
}

/// Multiplies one part of k: part 0 into C, every other one into its slab.
template <class T>
void gemm_ksplit_body(int part, int parts, const gemm_region_args<T>& args) {
  const share depth = static_share(part, parts, args.k);
  const auto multiply_into = [&](T beta, T* c, int ldc) {
    core::gemm(args.transa, args.transb, args.m, args.n, depth.count, args.alpha,
               at(args.transa, args.a, args.lda, 0, depth.first), args.lda,
               at(args.transb, args.b, args.ldb, depth.first, 0), args.ldb, beta, c, ldc);
  };
  if (part == 0) {
    multiply_into(args.beta, args.c, args.ldc);
  } else {
    multiply_into(T{0}, args.scratch + (part - 1) * args.slab_size, args.slab_ld);
  }
}

/// Adds the slabs to this index's columns of C.
template <class T>
void gemm_ksplit_reduce_body(int ithr, int parts, const gemm_region_args<T>& args) {
  const share columns = balanced_share(ithr, parts, args.n);
  for (int j = columns.first; j < columns.end(); ++j) {
    add_slabs(args.m, at(args.scratch, args.slab_ld, 0, j), args.slab_size, parts - 1,
              at(args.c, args.ldc, 0, j));
  }
}

/// Into how many parts k is cut; below 2, not at all.
int k_parts_for(int nthr, int m, int n, int k) {
  constexpr int shortest_part = 336;
  const bool small_c = m >= 64 && m <= 128 && n >= 64 && n <= 256;
  const bool long_k = k >= std::int64_t{std::max(m, n)} * nthr;
  return small_c && long_k ? std::min(nthr, k / shortest_part) : 0;
}

/// False when the slabs are refused; C is then untouched.
template <class T>
bool gemm_by_k_parts(int parts, gemm_region_args<T> args) {
  args.slab_ld = args.m;
  args.slab_size = elements(args.m, args.n);
  const scratch<T> slabs(elements(args.slab_size, parts - 1), slab_alignment);
  if (!slabs.granted_or_warn(routine_name<T>("GEMM"))) return false;
  args.scratch = slabs.data();
  run_region_pair(parts, gemm_ksplit_body<T>, gemm_ksplit_reduce_body<T>, args);
  return true;
}

/// As many threads as get enough columns: the shorter the columns, the more each one needs.
int threads_with_enough_columns(int nthr, int m, int n) {
  const int least_columns = m < 144 ? 4 : m < 288 ? 2 : 1;
  return std::clamp(n / least_columns, 1, nthr);
}

/// C := alpha op(A) op(B) + beta C.
template <class T>
void gemm(char transa, char transb, int m, int n, int k, T alpha, const T* a, int lda, const T* b,
          int ldb, T beta, T* c, int ldc) {
  const gemm_region_args<T> args{transa, transb, m, n, k, alpha, beta, a, b, c, lda, ldb, ldc};
  const int nthr = zeb_serv_get_max_threads();
  const int parts = k_parts_for(nthr, m, n, k);
  if (parts >= 2 && gemm_by_k_parts(parts, args)) return;
  run_region(threads_with_enough_columns(nthr, m, n), gemm_partition_body<T>, args);
}

}  // namespace
}  // namespace zeb::blas

#define ZEB_EXPORT_GEMM(p, T, R) ZEB_DEFINE(zeb_blas_##p##gemm, 13, zeb::blas::gemm<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_GEMM)
