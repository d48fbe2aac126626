/// Integer products, C := alpha (op(A) + ao) (op(B) + bo) + beta C + co, with and without packed
/// operands. Nothing here opens a region or asks for memory; any threads are the core's.

#include "zeb_core/blas/integer_gemm.hpp"

#include <algorithm>
#include <cstdint>

#include "blas/gemm_planner.hpp"
#include "blas/packed_product.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/define.hpp"

namespace zeb::blas {
namespace {

/// A family goes by the element type of A, which is also that of both offsets.
template <class A>
struct integer_family {
  using operand = gemm_int_operand_desc;
  using call_record = gemm_int_call_record;
  using kernel_info = gemm_int_kernel_info;

  static constexpr bool asks_for_tqw = true;
  static constexpr auto map_thread_to_kernel =
      core::integer_member_for<A, ZEB_INTEGER(zeb_blas_gemm_, _map_thread_to_kernel)>;
  static constexpr auto initialize_kernel_info =
      core::integer_member_for<A, ZEB_INTEGER(zeb_blas_gemm_, _initialize_kernel_info)>;
  static constexpr auto initialize_buffers =
      core::integer_member_for<A, ZEB_INTEGER(zeb_blas_gemm_, _initialize_buffers)>;
  static constexpr auto plan_blocking = gemm_int_plan_blocking;
};

template <class A>
using integer_product = packed_product<integer_family<A>>;

/// The sums of the lines of an attached operand, over the whole depth; they lie behind its
/// elements.
template <class A>
std::int32_t* packed_sums(integer_product<A>& product, gemm_side side) {
  const auto distance = packed_sums_distance(product.lines(side), product.sizes().depth, sizeof(A),
                                             product.info().blocking);
  const auto* const data = static_cast<std::byte*>(product.area(side).data);
  return reinterpret_cast<std::int32_t*>(align_up(data + distance, page_bytes));
}

template <class A>
void pack_by_blocks(gemm_side side, const pack_request<A>& request) {
  const auto [m, n, k] = request.sizes;
  integer_product<A> product(
      {request.call(1.0), offset_code::fixed}, with_offset(request.describe(gemm_side::a), nullptr),
      with_offset(request.describe(gemm_side::b), nullptr),
      with_offset(describe_operand<std::int32_t>(no_option, m, n, nullptr, m), nullptr));
  product.prepare_pack(side, request.dest, thread_map_for_pack());

  std::int32_t* const sums = packed_sums(product, side);
  std::fill_n(sums, product.lines(side), 0);
  const gemm_extents block = product.block_sizes();
  product.for_each_pack_block(
      side, by_side(side, block.rows, block.columns), [&](share lines, share depth) {
        gemm_int_operand_desc destination = product.packed_block(side, lines, depth);
        destination.sums = sums + lines.first;
        product.pack(side, lines, depth, destination);
      });
}

/// The elements of B travel as A, which has their size; the core's pack function knows their sign.
template <class A>
void gemm_int_pack(char identifier, const char* trans, int m, int n, int k, const void* src, int ld,
                   void* dest) {
  const pack_request<A> request{identifier, pack_option(trans),
                                {m, n, k},  static_cast<const A*>(src),
                                ld,         static_cast<A*>(dest)};
  if (zeb_blas_get_ikernel_api_version() != kernel_api_version) {
    gemm_pack_plain(core::integer_gemm_pack, request, 1.0F);
  } else if (request.side()) {
    pack_by_blocks(*request.side(), request);
  }
}

/// Sums the bare product of one block into `target`, or onto it.
template <class A>
void multiply_panels(integer_product<A>& product, share rows, share columns, bool add_to_target,
                     const gemm_int_operand_desc& target) {
  product.for_each_panel(rows, columns, [&](const auto& a_block, const auto& b_block, bool first) {
    product.info().block_product(a_block, b_block, add_to_target || !first, target);
  });
}

/// A block that needs scaling is first summed in a tile on the stack. If the old C is not needed,
/// it is summed in place instead, and may be large enough for the core to share among threads.
constexpr int tile_edge = 144;
constexpr int in_place_edge = 8 * tile_edge;

/// Where the sums of these lines are once all panels are multiplied. For an operand that is packed
/// on the way they gather in `room`, but only if the other operand's offset needs them.
template <class A>
const std::int32_t* line_sums(integer_product<A>& product, gemm_side side, share lines,
                              std::int32_t other_offset, std::int32_t* room) {
  if (product.is_attached(side)) return packed_sums(product, side) + lines.first;
  std::fill_n(room, lines.count, 0);
  product.area(side).sums = other_offset != 0 ? room : nullptr;
  return room;
}

/// Sums the whole depth before it rounds, so that the result does not depend on the panels.
template <class A>
void compute_scaled_block(integer_product<A>& product, const integer_scaling& scaling, share rows,
                          share columns) {
  std::int32_t tile[tile_edge * tile_edge], room[in_place_edge];
  const gemm_int_operand_desc c = product.c_block(rows, columns);
  const gemm_int_operand_desc target{
      scaling.beta == 0 ? gemm_operand_desc{c}
                        : describe_operand(no_option, c.rows, c.columns, tile, c.rows)};
  const block_sums sums{
      .products = target.at<std::int32_t>(0, 0),
      .ld = target.ld,
      .rows_of_a = line_sums(product, gemm_side::a, rows, scaling.bo, room),
      .columns_of_b = line_sums(product, gemm_side::b, columns, scaling.ao, room)};
  if (scaling.depth == 0) {
    for (int j = 0; j < c.columns; ++j) std::fill_n(target.at<std::int32_t>(0, j), c.rows, 0);
  }
  multiply_panels(product, rows, columns, false, target);
  finish_block(scaling, sums, c);
}

template <class A>
void compute_blocks(integer_product<A>& product) {
  const gemm_int_call_record& call = product.call();
  const auto offset_of = [&](gemm_side side) {
    return *product.source(side).template offset_at<A>(0, 0);
  };
  const integer_scaling scaling{call.alpha.as<double>(), call.beta.as<double>(),
                                offset_of(gemm_side::a), offset_of(gemm_side::b),
                                std::max(0, product.sizes().depth)};
  gemm_extents block = product.block_sizes();
  if (scaling.is_direct(call.offsetc, product.c())) {
    product.for_each_c_block(block, [&](share rows, share columns) {
      multiply_panels(product, rows, columns, scaling.beta == 1, product.c_block(rows, columns));
    });
  } else {
    const int edge = scaling.beta == 0 ? in_place_edge : tile_edge;
    // A packed block may begin at any multiple of its granule.
    const gemm_extents granule = product.info().blocking.granule;
    block.rows = std::min(block.rows, edge - edge % granule.rows);
    block.columns = std::min(block.columns, edge - edge % granule.columns);
    product.for_each_c_block(block, [&](share rows, share columns) {
      compute_scaled_block(product, scaling, rows, columns);
    });
  }
}

/// Operands that are not packed, or packed in the plain layout, make an ordinary product.
template <class A, class B>
void gemm_int_compute_plain(const char* offsetc, float alpha, const compute_operand<A>& a,
                            const A* ao, const compute_operand<B>& b, const A* bo, float beta,
                            std::int32_t* c, int ldc, const std::int32_t* co) {
  layer::integer_gemm(a.trans, b.trans, offsetc, a.rows, b.columns, a.columns, alpha, a.data, a.ld,
                      ao, b.data, b.ld, bo, beta, c, ldc, co);
}

template <class A, class B>
void gemm_int_compute(char transa, char transb, const char* offsetc, int m, int n, int k,
                      float alpha, const A* a, int lda, const A* ao, const B* b, int ldb,
                      const A* bo, float beta, std::int32_t* c, int ldc, const std::int32_t* co) {
  const compute_operand<A> left{transa, a, lda, m, k};
  const compute_operand<B> right{transb, b, ldb, k, n};
  if (!computes_by_blocks(left, right)) {
    return gemm_int_compute_plain(offsetc, alpha, left.as_matrix(), ao, right.as_matrix(), bo, beta,
                                  c, ldc, co);
  }
  const gemm_int_call_record call{
      describe_call(operation_kind::general, no_option, transa, transb, alpha, beta),
      offset_code_of(offsetc)};
  integer_product<A> product(
      call, with_offset(left.describe(), ao), with_offset(right.describe(), bo),
      with_offset(describe_operand(no_option, m, n, c, ldc), co, call.offsetc));
  product.prepare_compute(left.kernel_buffer(), right.kernel_buffer());
  compute_blocks(product);
}

}  // namespace
}  // namespace zeb::blas

#define ZEB_EXPORT_INTEGER_GEMM(family, A, B)                                                      \
  ZEB_INTEGER_GEMM(zeb_blas_gemm_##family, A, B) noexcept {                                        \
    if (*m <= 0 || *n <= 0) return;                                                                \
    zeb_blas_xgemm_##family(transa, transb, offsetc, m, n, k, alpha, a, lda, ao, b, ldb, bo, beta, \
                            c, ldc, co);                                                           \
  }                                                                                                \
  ZEB_DEFINE(zeb_blas_gemm_##family##_pack, 8, zeb::blas::gemm_int_pack<A>)                        \
  ZEB_DEFINE(zeb_blas_gemm_##family##_compute, 17, zeb::blas::gemm_int_compute<A, B>)
ZEB_FOR_INTEGER_FAMILIES(ZEB_EXPORT_INTEGER_GEMM)
