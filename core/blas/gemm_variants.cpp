/// The relatives of gemm: the product on one triangle, with a real A, and of tiny matrices.

#include "zeb_core/blas/gemm_variants.hpp"

#include "core/blas/tiled_product.hpp"
#include "core/openblas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core {
namespace {

/// A tile on the stack that is written before it is read; an array of complex would be cleared.
template <class T, int order>
class stack_tile {
 public:
  T* data() { return reinterpret_cast<T*>(numbers_); }
  T& operator()(int i, int j) { return *at(data(), order, i, j); }

 private:
  alignas(64) real_t<T> numbers_[reals_in<T> * order * order];
};

constexpr int triangle_tile = 32;

/// The whole product is formed, and half of it kept. Inlined, the tile would lie on the stack once
/// for each halving.
template <class T>
[[gnu::noinline]] void update_tile(bool is_lower, char transa, char transb, int n, int k, T alpha,
                                   const T* a, int lda, const T* b, int ldb, T beta, T* c,
                                   int ldc) {
  stack_tile<T, triangle_tile> product;
  gemm(transa, transb, n, n, k, alpha, a, lda, b, ldb, T{0}, product.data(), triangle_tile);
  for (int j = 0; j < n; ++j) {
    for (int i = is_lower ? j : 0; i < (is_lower ? n : j + 1); ++i) {
      T& element = *at(c, ldc, i, j);
      element = beta == T{0} ? product(i, j) : product(i, j) + beta * element;
    }
  }
}

/// C := alpha op(A) op(B) + beta C on one triangle. Halving leaves large rectangles to gemm, and
/// small diagonal tiles.
template <class T>
void gemmt_by_halves(char uplo, char transa, char transb, int n, int k, T alpha, const T* a,
                     int lda, const T* b, int ldb, T beta, T* c, int ldc) {
  const bool is_lower = uplo == 'L';
  if constexpr (std::is_same_v<T, double>) {
    if (tiles_pay_on_triangle(n, k) && alpha != 0) {
      return multiply_by_tiles(is_lower ? 'L' : 'U', n, n, k, alpha,
                               factor::general(transa, a, lda), factor::general(transb, b, ldb),
                               beta, c, ldc);
    }
  }
  if (n <= triangle_tile) {
    return update_tile(is_lower, transa, transb, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  }

  const share leading{0, round_up(n / 2, triangle_tile)},
      trailing{leading.count, n - leading.count};
  for (const share half : {leading, trailing}) {
    gemmt_by_halves(uplo, transa, transb, half.count, k, alpha, at(transa, a, lda, half.first, 0),
                    lda, at(transb, b, ldb, 0, half.first), ldb, beta,
                    at(c, ldc, half.first, half.first), ldc);
  }
  const share rows = is_lower ? trailing : leading, columns = is_lower ? leading : trailing;
  gemm(transa, transb, rows.count, columns.count, k, alpha, at(transa, a, lda, rows.first, 0), lda,
       at(transb, b, ldb, 0, columns.first), ldb, beta, at(c, ldc, rows.first, columns.first), ldc);
}

/// The real A is made complex one tile at a time, so that no memory can be refused.
template <class T>
void mixed_gemm(char transa, char transb, int m, int n, int k, T alpha, const real_t<T>* a, int lda,
                const T* b, int ldb, T beta, T* c, int ldc) {
  constexpr int tile_order = 64;
  stack_tile<T, tile_order> tile;
  const auto add_product = [&](share inner) {
    for_each_block(m, tile_order, [&](share rows) {
      for (int l = 0; l < inner.count; ++l) {
        for (int i = 0; i < rows.count; ++i) {
          tile(i, l) = *at(transa, a, lda, rows.first + i, inner.first + l);
        }
      }
      gemm('N', transb, rows.count, n, inner.count, alpha, tile.data(), tile_order,
           at(transb, b, ldb, inner.first, 0), ldb, inner.first == 0 ? beta : T{1}, c + rows.first,
           ldc);
    });
  };
  // Without any depth, one empty product still scales C.
  if (k <= 0 || alpha == T{0}) return add_product({0, 0});
  for_each_block(k, tile_order, add_product);
}

/// This core generates no code: its gemm kernel is quick on small blocks as it is.
template <class T>
void tiny_gemm(char transa, char transb, int m, int n, int k, T alpha, const T* a, int lda,
               const T* b, int ldb, T beta, T* c, int ldc, const int* /*flag*/) {
  gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_GEMMT(p, T, R) \
  ZEB_DEFINE(zeb_blas_x##p##gemmt, 13, zeb::core::gemmt_by_halves<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_GEMMT)

#define ZEB_EXPORT_JIT(p, T, R) ZEB_DEFINE(zeb_blas_zeb_##p##gemm_jit, 14, zeb::core::tiny_gemm<T>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_JIT)

ZEB_OPENBLAS_COMPLEX_MEMBERS(ZEB_GEMM, gemm3m)
#define ZEB_EXPORT_3M(p, T, R) ZEB_DEFINE(zeb_blas_x##p##gemm3m, 13, zeb::openblas::p##gemm3m)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_3M)

ZEB_DEFINE(zeb_blas_xscgemm, 13, zeb::core::mixed_gemm<zeb_complex_float>)
ZEB_DEFINE(zeb_blas_xdzgemm, 13, zeb::core::mixed_gemm<zeb_complex_double>)
