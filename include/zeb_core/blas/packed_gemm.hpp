/// Packed operands: how the caller's buffer is laid out, and what the kernel interface adds for
/// them.
///
/// The "lines" of an operand are the rows of op(A) or the columns of op(B); each is as long as the
/// depth k.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zeb/blas/packed.h"
#include "zeb_core/blas/kernel_interface.hpp"
#include "zeb_core/split.hpp"

namespace zeb {

enum class gemm_side : std::int32_t { a, b };

/// Of two things, the one that belongs to an operand.
template <class Thing>
constexpr Thing& by_side(gemm_side side, Thing& for_a, Thing& for_b) {
  return side == gemm_side::a ? for_a : for_b;
}

enum class packed_layout : std::int32_t {
  /// Panels of a part of the depth, one after the other, arranged inside by the core.
  kernel,
  /// An ordinary column-major matrix with a padded leading dimension.
  plain,
};

/// Outlasts the pack in the caller's buffer. Each layout writes only its own fields.
struct packed_gemm_header {
  std::int32_t data_offset;   ///< Plain layout: in elements, from the start of the buffer.
  gemm_extents block;         ///< Kernel layout: the block sizes of every compute.
  gemm_extents part_extents;  ///< Kernel layout: what one planned thread covers.
  std::int32_t reserved[4];
  gemm_side side;  ///< Kernel layout.
  packed_layout layout;
};
static_assert(offsetof(packed_gemm_header, layout) == 48);

inline constexpr std::size_t page_bytes = 4096;

/// The first multiple of `boundary` at or after an address.
inline std::byte* align_up(const void* address, std::size_t boundary) {
  const auto number = reinterpret_cast<std::uintptr_t>(address);
  return static_cast<std::byte*>(const_cast<void*>(address)) +
         (round_up(number, boundary) - number);
}

inline packed_gemm_header* header_of(const void* buffer) {
  return reinterpret_cast<packed_gemm_header*>(align_up(buffer, 128));
}

/// Where the elements begin; less than two pages into the buffer.
inline std::byte* packed_data_of(const void* buffer) {
  return align_up(header_of(buffer), page_bytes) + page_bytes;
}

/// A length that keeps neighbouring columns out of each other's cache sets.
constexpr std::int64_t padded_length(std::int64_t length, int element_size) {
  return round_up(length, 2048 / element_size) + 512 / element_size;
}

enum class buffer_operation { attach_a = 1, attach_b = 2, work_on_b = 4, work_on_a = 5 };

/// Where the blocks of both operands lie: in an attached buffer, or in the core's work buffer. An
/// area has the depth of a panel as its rows, and the lines of all panels as its columns.
template <class Operand>
struct gemm_buffer_record {
  packed_gemm_header* header;  ///< Of the buffer attached last.
  Operand a_area, b_area;
  buffer_operation operation;  ///< Tells the three functions which area is meant.
  gemm_extents block;          ///< The core's proposal, until a plan or a header replaces it.

  void (*attach)(const void* buffer, gemm_buffer_record& record);
  void (*get_work_buffer)(gemm_buffer_record& record);
  void (*release_work_buffer)(gemm_buffer_record& record);
};

}  // namespace zeb

/// zeb_blas_?gemm_initialize_buffers: fills the buffer record for a pack or a compute.
#define ZEB_INITIALIZE_BUFFERS_OF(name, Operand)                                           \
  void name(const Operand* a, const Operand* b, const zeb::gemm_kernel_blocking* blocking, \
            zeb::gemm_buffer_record<Operand>* buffers)
#define ZEB_INITIALIZE_BUFFERS(name, T, R) ZEB_INITIALIZE_BUFFERS_OF(name, zeb::gemm_operand_desc)
ZEB_DECLARE_REAL(ZEB_INITIALIZE_BUFFERS, zeb_blas_, gemm_initialize_buffers)

/// zeb_blas_x?gemm_pack: data := alpha op(src), column-major, m x k for the identifier A and k x n
/// for B. Any other identifier writes nothing.
#define ZEB_XGEMM_PACK(name, T, Scalar)                                                          \
  void name(const char* identifier, const char* trans, const int* m, const int* n, const int* k, \
            const Scalar* alpha, const T* src, const int* ld, T* data, const int* data_ld)
ZEB_DECLARE_REAL(ZEB_XGEMM_PACK, zeb_blas_x, gemm_pack)

namespace zeb::core {

template <class T>
inline constexpr auto initialize_buffers =
    member_for<T, ZEB_REAL(zeb_blas_, gemm_initialize_buffers)>;

inline constexpr overloads<ZEB_REAL(zeb_blas_x, gemm_pack)> gemm_pack;

}  // namespace zeb::core
