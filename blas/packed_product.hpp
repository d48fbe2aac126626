/// What the real and the integer products with packed operands share: the plain layout, and the way
/// through the kernel interface to the blocks of the kernel layout.
#pragma once

#include <cstddef>
#include <optional>

#include "zeb/serv.h"
#include "zeb_core/blas/packed_gemm.hpp"

namespace zeb::blas {

/// The arguments of a pack.
template <class T>
struct pack_request {
  char identifier, trans;
  gemm_extents sizes;
  const T* src;
  int ld;
  T* dest;

  /// Nothing for an identifier that names neither operand.
  std::optional<gemm_side> side() const {
    if (identifier != 'A' && identifier != 'B') return std::nullopt;
    return identifier == 'A' ? gemm_side::a : gemm_side::b;
  }

  /// The option of one operand; the other one is not part of a pack.
  char trans_of(gemm_side operand) const { return operand == side() ? trans : no_option; }

  gemm_operand_desc describe(gemm_side operand) const {
    const int rows = operand == gemm_side::a ? sizes.rows : sizes.depth;
    const int columns = operand == gemm_side::a ? sizes.depth : sizes.columns;
    return operand == side() ? describe_operand(trans, rows, columns, src, ld)
                             : describe_operand<T>(no_option, rows, columns, nullptr, 0);
  }

  gemm_call_record call(gemm_scalar alpha) const {
    return describe_call(operation_kind::general, no_option, trans_of(gemm_side::a),
                         trans_of(gemm_side::b), alpha, 1.0);
  }
};

/// A pack without a transposition option takes its source as stored.
inline char pack_option(const char* trans) { return trans != nullptr ? upper_case(*trans) : 'N'; }

/// The pack plans for the threads of the BLAS domain.
inline gemm_thread_map thread_map_for_pack() {
  constexpr int blas_domain = 1;
  gemm_thread_map map;
  map.threads = map.parts = zeb_serv_domain_get_max_threads(blas_domain);
  return map;
}

template <class T>
int plain_ld(int rows) {
  return static_cast<int>(padded_length(rows, sizeof(T)));
}

/// Writes the header of the plain layout, and has the core's `kernel` store the matrix behind it.
template <class T, class Scalar>
void gemm_pack_plain(const auto& kernel, const pack_request<T>& request, Scalar alpha) {
  const auto [m, n, k] = request.sizes;
  T* const data = reinterpret_cast<T*>(packed_data_of(request.dest));
  packed_gemm_header& header = *header_of(request.dest);
  header.layout = packed_layout::plain;
  header.data_offset = static_cast<int>(data - request.dest);
  kernel(request.identifier, request.trans, m, n, k, alpha, request.src, request.ld, data,
         plain_ld<T>(request.identifier == 'A' ? m : k));
}

/// An operand as a compute is given it: a matrix or, with the option P, a packed buffer.
template <class T>
struct compute_operand {
  char trans;
  const T* data;
  int ld;
  int rows, columns;

  bool packed() const { return trans == 'P'; }

  /// The buffer if it has the kernel layout, else null.
  const T* kernel_buffer() const {
    return packed() && header_of(data)->layout != packed_layout::plain ? data : nullptr;
  }

  /// The operand as an ordinary matrix, a packed one being taken for one of the plain layout.
  compute_operand as_matrix() const {
    if (!packed()) return *this;
    return {'N', data + header_of(data)->data_offset, plain_ld<T>(rows), rows, columns};
  }

  gemm_operand_desc describe() const {
    const compute_operand x = kernel_buffer() != nullptr ? *this : as_matrix();
    return describe_operand(x.trans, rows, columns, x.data, x.ld);
  }
};

/// Whether a compute goes through the kernel interface.
template <class A, class B>
bool computes_by_blocks(const compute_operand<A>& a, const compute_operand<B>& b) {
  return zeb_blas_get_kernel_api_version() == kernel_api_version &&
         (a.kernel_buffer() != nullptr || b.kernel_buffer() != nullptr);
}

/// The records of one pack or one compute in the kernel layout. `Family` names the types of the
/// records, the core's three operations that fill them, and the planner.
template <class Family>
class packed_product {
 public:
  using operand = typename Family::operand;
  using call_record = typename Family::call_record;

  packed_product(const call_record& call, const operand& a, const operand& b, const operand& c)
      : call_(call), a_(a), b_(b), c_(c) {}

  ~packed_product() {
    if (unpacked_side_) buffers_.release_work_buffer(buffers_);
  }

  packed_product(const packed_product&) = delete;
  packed_product& operator=(const packed_product&) = delete;

  /// Plans the blocks of one operand, and writes the header of its buffer.
  void prepare_pack(gemm_side side, void* buffer, gemm_thread_map map) {
    map.tqw_processor = on_tqw_processor();
    ask_core(map);
    attach(side, buffer);
    buffers_.block = Family::plan_blocking(sizes(), info_.blocking.granule, buffers_.block, map);
    buffers_.header->layout = packed_layout::kernel;
    buffers_.header->side = side;
    buffers_.header->block = buffers_.block;
    buffers_.header->part_extents = map.part_extents;
    shape_area(side, lines(side));
  }

  /// Attaches the buffers that are not null, and gets a work buffer for an operand without one.
  void prepare_compute(const void* a_buffer, const void* b_buffer) {
    gemm_thread_map map;
    map.tqw_processor = on_tqw_processor();
    // That family of processors is mapped twice, first as for a product without packing.
    if (map.tqw_processor) Family::map_thread_to_kernel(&map, &info_.blocking);
    ask_core(map);
    if (a_buffer != nullptr) attach(gemm_side::a, a_buffer);
    if (b_buffer != nullptr) attach(gemm_side::b, b_buffer);
    buffers_.block = buffers_.header->block;
    shape_area(gemm_side::a, buffers_.block.rows);
    shape_area(gemm_side::b, buffers_.block.columns);
    if (a_buffer == nullptr) get_work_buffer(gemm_side::a);
    if (b_buffer == nullptr) get_work_buffer(gemm_side::b);
  }

  const call_record& call() const { return call_; }
  const auto& info() const { return info_; }
  const operand& c() const { return c_; }
  const operand& source(gemm_side side) const { return by_side(side, a_, b_); }
  operand& area(gemm_side side) { return by_side(side, buffers_.a_area, buffers_.b_area); }

  gemm_extents sizes() const { return {c_.rows, c_.columns, a_.columns}; }
  gemm_extents block_sizes() const { return buffers_.block; }
  int lines(gemm_side side) const { return by_side(side, c_.rows, c_.columns); }
  bool is_attached(gemm_side side) const { return side != unpacked_side_; }

  operand c_block(share rows, share columns) const {
    return c_.block(rows.first, columns.first, rows.count, columns.count);
  }

  /// Where a block lies in an attached buffer; `depth` is one panel.
  operand packed_block(gemm_side side, share block_lines, share depth) {
    const gemm_kernel_blocking& blocking = info_.blocking;
    const auto panel_lines = round_up<std::ptrdiff_t>(
        lines(side), by_side(side, blocking.row_rounding, blocking.column_rounding));
    const std::ptrdiff_t panel = depth.first / buffers_.block.depth;
    const std::ptrdiff_t padded_depth = round_up(depth.count, blocking.granule.depth);
    operand block = shaped_like(area(side), block_lines, depth);
    block.data = area(side).template at<std::byte>(0, panel * panel_lines) +
                 padded_depth * block_lines.first * block.element_size;
    return block;
  }

  /// Hands a block of the source to the core's pack function.
  void pack(gemm_side side, share block_lines, share depth, operand& destination) const {
    const share rows = by_side(side, block_lines, depth),
                columns = by_side(side, depth, block_lines);
    by_side(side, info_.pack_a, info_.pack_b)(
        source(side).block(rows.first, columns.first, rows.count, columns.count), destination,
        call_.alpha);
  }

  /// A block for the block product: from the attached buffer, or packed now into the work buffer.
  operand product_block(gemm_side side, share block_lines, share depth) {
    if (is_attached(side)) return packed_block(side, block_lines, depth);
    operand block = shaped_like(area(side), block_lines, depth);
    pack(side, block_lines, depth, block);
    return block;
  }

  /// Calls body(lines, depth) for the blocks of one operand, panel by panel.
  template <class Body>
  void for_each_pack_block(gemm_side side, int width, Body body) const {
    for_each_block(sizes().depth, buffers_.block.depth, [&](share depth) {
      for_each_block(lines(side), width, [&](share block_lines) { body(block_lines, depth); });
    });
  }

  /// Calls body(rows, columns) for the blocks of C, row by row.
  template <class Body>
  void for_each_c_block(gemm_extents block, Body body) const {
    for_each_block(c_.rows, block.rows, [&](share rows) {
      for_each_block(c_.columns, block.columns, [&](share columns) { body(rows, columns); });
    });
  }

  /// Calls body(A block, B block, whether they are the first) for the panels of a block of C.
  template <class Body>
  void for_each_panel(share rows, share columns, Body body) {
    for_each_block(sizes().depth, buffers_.block.depth, [&](share depth) {
      const operand a_block = product_block(gemm_side::a, rows, depth);
      const operand b_block = product_block(gemm_side::b, columns, depth);
      body(a_block, b_block, depth.first == 0);
    });
  }

 private:
  static bool on_tqw_processor() { return Family::asks_for_tqw && zeb_serv_cpuistqw() != 0; }

  static operand shaped_like(operand block, share block_lines, share depth) {
    block.rows = depth.count;
    block.columns = block_lines.count;
    return block;
  }

  void ask_core(gemm_thread_map& map) {
    map.packs_operands = true;
    Family::map_thread_to_kernel(&map, &info_.blocking);
    info_.blocking.packs_operands = true;
    Family::initialize_kernel_info(&call_, &a_, &b_, &c_, &info_.blocking, &info_);
    Family::initialize_buffers(&a_, &b_, &info_.blocking, &buffers_);
  }

  void attach(gemm_side side, const void* buffer) {
    buffers_.operation =
        side == gemm_side::a ? buffer_operation::attach_a : buffer_operation::attach_b;
    buffers_.attach(buffer, buffers_);
  }

  void shape_area(gemm_side side, int columns) {
    area(side) = area(side).block(0, 0, buffers_.block.depth, columns);
  }

  void get_work_buffer(gemm_side side) {
    buffers_.operation =
        side == gemm_side::a ? buffer_operation::work_on_a : buffer_operation::work_on_b;
    buffers_.get_work_buffer(buffers_);
    unpacked_side_ = side;
  }

  call_record call_;
  operand a_, b_, c_;
  typename Family::kernel_info info_{};
  gemm_buffer_record<operand> buffers_{};
  std::optional<gemm_side> unpacked_side_;
};

}  // namespace zeb::blas
