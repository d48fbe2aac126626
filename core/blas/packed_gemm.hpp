/// What the core's real and integer products share of packed operands.
#pragma once

#include <algorithm>
#include <cstddef>

#include "zeb_core/blas/packed_gemm.hpp"

namespace zeb::core {

/// Flags an area, or a block of it, that lies in an attached buffer. Every other block stays where
/// the caller has it: its pack function only describes it.
inline constexpr int operand_packed = 32;

/// In an area, each line takes as many elements as a full panel is deep.
inline void* packed_area_address(std::ptrdiff_t i, std::ptrdiff_t j,
                                 const gemm_operand_desc& area) {
  return static_cast<std::byte*>(area.data) + (j * area.rows + i) * area.element_size;
}

template <class Operand>
void attach_buffer(const void* buffer, gemm_buffer_record<Operand>& record) {
  Operand& area = record.operation == buffer_operation::attach_a ? record.a_area : record.b_area;
  record.header = header_of(buffer);
  area.data = packed_data_of(buffer);
  area.flags = operand_packed;
}

/// Proposes blocks so large that one call of the block product usually gets the whole work.
template <class Operand>
void prepare_buffers(const Operand& a, const Operand& b, const gemm_kernel_blocking& blocking,
                     gemm_buffer_record<Operand>* record) {
  const auto empty_area = [](const Operand& source) {
    Operand area{};
    area.element_size = source.element_size;
    area.element_address = packed_area_address;
    return area;
  };
  const auto no_work_buffer = [](gemm_buffer_record<Operand>&) {};
  constexpr int edge = 1 << 15, depth = 1 << 14;
  *record = {.header = nullptr,
             .a_area = empty_area(a),
             .b_area = empty_area(b),
             .operation = buffer_operation::attach_a,
             .block = {round_up(edge, blocking.granule.rows),
                       round_up(edge, blocking.granule.columns), depth},
             .attach = attach_buffer<Operand>,
             .get_work_buffer = no_work_buffer,
             .release_work_buffer = no_work_buffer};
}

/// The shape of op(X) for an identifier: empty for one that names neither operand.
struct packed_shape {
  int rows = 0, columns = 0;
  int lines = 0, depth = 0;

  packed_shape(char identifier, int m, int n, int k) {
    if (identifier != 'A' && identifier != 'B') return;
    lines = std::max(0, identifier == 'A' ? m : n);
    depth = std::max(0, k);
    rows = identifier == 'A' ? lines : depth;
    columns = identifier == 'A' ? depth : lines;
  }

  /// The size of a buffer that serves either layout, given what the kernel layout takes.
  std::size_t buffer_bytes(int element_size, std::size_t kernel_layout_bytes) const {
    const std::size_t plain_ld = padded_length(rows, element_size);
    return 2 * page_bytes + std::max(plain_ld * columns * element_size, kernel_layout_bytes);
  }
};

/// The blocking of a real product with packed operands; every packed line begins a cache line.
template <class T>
inline constexpr gemm_kernel_blocking packed_blocking{
    .granule = {8, 4, 64 / sizeof(T)}, .row_rounding = 8, .column_rounding = 4};

/// Stores the functions of such a product.
template <class T>
void choose_packed_functions(gemm_kernel_info& info);

}  // namespace zeb::core
