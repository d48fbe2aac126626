/// Real products with packed operands: the pack of alpha op(X), and C := op(A) op(B) + beta C.
///
/// Both walk their blocks on the calling thread; the threads are those of the core's block product.

#include "zeb_core/blas/packed_gemm.hpp"

#include <cstdint>

#include "blas/gemm_planner.hpp"
#include "blas/packed_product.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/define.hpp"

namespace zeb::blas {
namespace {

// The policy through which packed_product reaches the core for float and double. Its three core
// operations run in the order map, kernel info, buffers, since each reads what the one before has
// filled in.
template <class T>
struct real_family {
  using operand = gemm_operand_desc;
  using call_record = gemm_call_record;
  using kernel_info = gemm_kernel_info;

  // Only float asks the processor question. Where the answer is yes, a compute maps the threads
  // twice.
  static constexpr bool asks_for_tqw = std::is_same_v<T, float>;
  static constexpr auto map_thread_to_kernel = core::map_thread_to_kernel<T>;
  static constexpr auto initialize_kernel_info = core::initialize_kernel_info<T>;
  static constexpr auto initialize_buffers = core::initialize_buffers<T>;
  // Only a pack plans its blocks; a compute takes them from the header of the packed buffer.
  static constexpr auto plan_blocking = gemm_plan_blocking;
};

/// On two kinds of processor, vectors and small or thin products are faster in the plain layout.
bool prefers_plain_layout(const gemm_thread_map& map, gemm_extents sizes) {
  // The sizes count only on these two kinds; all others go on to the kernel layout.
  if (map.processor != 7 && map.processor != 9) return false;
  const auto [m, n, k] = sizes;
  // The wide type keeps the products with the thread count below from overflowing.
  const std::int64_t threads = map.threads;
  const bool large_c_or_short_k = m > 378 || n > 378 || k < 378 * threads;
  const bool thin_a = m < 96 * threads || k < 96 * threads;
  const bool little_to_share = (m <= 128 && n <= 128) || n <= threads || k <= threads;
  // With 4 threads, m = n = 100 and k = 300 meet all three conditions and stay plain. With k =
  // 2000 the first one fails, as 2000 is not below 378 * 4 = 1512, and the kernel layout is used.
  return m == 1 || n == 1 || (large_c_or_short_k && thin_a && little_to_share);
}

template <class T>
void pack_by_blocks(gemm_side side, const pack_request<T>& request, T alpha,
                    const gemm_thread_map& map) {
  const auto [m, n, k] = request.sizes;
  // A pack has no C. Its descriptor has null data and is there for m and n, from which the product
  // takes its sizes.
  packed_product<real_family<T>> product(request.call(alpha), request.describe(gemm_side::a),
                                         request.describe(gemm_side::b),
                                         describe_operand<T>(no_option, m, n, nullptr, m));
  // This must come first: it fills in the granule read below and the block depth by which the loop
  // steps.
  product.prepare_pack(side, request.dest, map);

  constexpr int least_width = 192;
  const gemm_extents granule = product.info().blocking.granule;
  // Blocks start at multiples of the width, so it is rounded up to whole granules: a granule of 40
  // lines would give 200.
  const int width = round_up(least_width, by_side(side, granule.rows, granule.columns));
  product.for_each_pack_block(side, width, [&](share lines, share depth) {
    gemm_operand_desc destination = product.packed_block(side, lines, depth);
    product.pack(side, lines, depth, destination);
  });
}

template <class T>
void gemm_pack(char identifier, const char* trans, int m, int n, int k, T alpha, const T* src,
               int ld, T* dest) {
  const pack_request<T> request{identifier, pack_option(trans), {m, n, k}, src, ld, dest};
  // With another interface version the kernel records cannot be used, so the core packs in the
  // plain layout.
  if (zeb_blas_get_kernel_api_version() != kernel_api_version) {
    return gemm_pack_plain(core::gemm_pack, request, alpha);
  }
  // On this path an identifier other than A or B leaves dest untouched.
  if (!request.side()) return;
  const gemm_thread_map map = thread_map_for_pack();
  // The choice is written into the buffer's header, where a later compute finds it, so the two
  // calls need not agree in any other way.
  if (prefers_plain_layout(map, request.sizes)) {
    return gemm_pack_plain(core::gemm_pack, request, alpha);
  }
  pack_by_blocks(*request.side(), request, alpha, map);
}

template <class T>
void compute_by_blocks(const compute_operand<T>& a, const compute_operand<T>& b, T beta,
                       const gemm_operand_desc& c) {
  packed_product<real_family<T>> product(
      describe_call(operation_kind::general, no_option, a.trans, b.trans, T{1}, beta), a.describe(),
      b.describe(), c);
  // The block sizes come from a packed buffer's header, so the blocks of C below match the packed
  // ones. An operand without a kernel buffer gets a work buffer and is packed block by block.
  product.prepare_compute(a.kernel_buffer(), b.kernel_buffer());

  // The first panel applies a beta of 0 or 1 on its way, provided that there is a panel.
  if (beta != 1 && (beta != 0 || product.sizes().depth <= 0)) {
    // A beta of 0.5 scales all of C once, and the panels then only add to it. With k = 0 and beta
    // 0 no panel would run, so C is cleared here.
    product.info().scale(c, beta);
    beta = 1;
  }
  product.for_each_c_block(product.block_sizes(), [&](share rows, share columns) {
    product.for_each_panel(
        rows, columns, [&](const auto& a_block, const auto& b_block, bool first) {
          // The factor is 1 because alpha was applied by the pack. Beta belongs to the first panel
          // of each block of C; a later one must add to the sum so far.
          product.info().block_product(T{1}, a_block, b_block, first ? beta : T{1},
                                       product.c_block(rows, columns));
        });
  });
}

/// Operands that are not packed, or packed in the plain layout, make an ordinary product.
template <class T>
void gemm_compute_plain(const compute_operand<T>& a, const compute_operand<T>& b, T beta, T* c,
                        int ldc) {
  // The rows and columns are those of op(A) and op(B), so the inner dimension is a.columns.
  layer::gemm(a.trans, b.trans, a.rows, b.columns, a.columns, T{1}, a.data, a.ld, b.data, b.ld,
              beta, c, ldc);
}

template <class T>
void gemm_compute(char transa, char transb, int m, int n, int k, const T* a, int lda, const T* b,
                  int ldb, T beta, T* c, int ldc) {
  const compute_operand<T> left{transa, a, lda, m, k}, right{transb, b, ldb, k, n};
  // One buffer in the kernel layout is enough; the other operand may be a matrix or a plain
  // buffer.
  if (computes_by_blocks(left, right)) {
    compute_by_blocks(left, right, beta, describe_operand(no_option, m, n, c, ldc));
  } else {
    gemm_compute_plain(left.as_matrix(), right.as_matrix(), beta, c, ldc);
  }
}

}  // namespace
}  // namespace zeb::blas

#define ZEB_EXPORT_PACKED_GEMM(p, T, R)                           \
  ZEB_DEFINE(zeb_blas_##p##gemm_pack, 9, zeb::blas::gemm_pack<T>) \
  ZEB_DEFINE(zeb_blas_##p##gemm_compute, 12, zeb::blas::gemm_compute<T>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_PACKED_GEMM)
