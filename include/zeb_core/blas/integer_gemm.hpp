/// The kernel interface of the integer products: the records of the real ones, with offsets and
/// sums.
///
/// (A + ao)(B + bo) is A B, plus bo times the row sums of A, plus ao times the column sums of B,
/// plus k ao bo. So the kernels multiply the bare matrices, and `finish_block` adds the rest.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "zeb/blas/integer.h"
#include "zeb_core/blas/packed_gemm.hpp"

/// Expands MACRO(family, element type of A, element type of B) for both families.
#define ZEB_FOR_INTEGER_FAMILIES(MACRO) \
  MACRO(s16s16s32, std::int16_t, std::int16_t) MACRO(s8u8s32, std::int8_t, std::uint8_t)

/// The names of a routine in both families, as a list.
#define ZEB_INTEGER(prefix, name) prefix##s16s16s32##name, prefix##s8u8s32##name

namespace zeb {

struct gemm_int_operand_desc : gemm_operand_desc {
  using offset_fn = const void* (*)(std::ptrdiff_t i, std::ptrdiff_t j,
                                    const gemm_int_operand_desc&);

  const void* offset = nullptr;  ///< ao, bo or co; null for none.
  std::int32_t* sums = nullptr;  ///< One for each line; null where none are wanted.
  offset_fn offset_address = nullptr;

  /// The offset that belongs to element (i, j); there must be one.
  template <class T = void>
  const T* offset_at(std::ptrdiff_t i, std::ptrdiff_t j) const {
    return static_cast<const T*>(offset_address(i, j, *this));
  }

  gemm_int_operand_desc block(int i, int j, int block_rows, int block_columns) const {
    return {gemm_operand_desc::block(i, j, block_rows, block_columns),
            offset != nullptr ? offset_at(i, j) : nullptr, nullptr, offset_address};
  }
};

/// One offset for all elements.
inline const void* gemm_offset_addr_f(std::ptrdiff_t, std::ptrdiff_t,
                                      const gemm_int_operand_desc& x) {
  return x.offset;
}

/// A row of offsets: one for each column.
inline const void* gemm_offset_addr_r(std::ptrdiff_t, std::ptrdiff_t j,
                                      const gemm_int_operand_desc& x) {
  return static_cast<const std::byte*>(x.offset) + j * x.element_size;
}

/// A column of offsets: one for each row.
inline const void* gemm_offset_addr_c(std::ptrdiff_t i, std::ptrdiff_t j,
                                      const gemm_int_operand_desc& x) {
  return gemm_offset_addr_r(j, i, x);
}

enum class offset_code { none = -1, fixed, row, column };

/// Of the option offsetc, which may be absent.
constexpr offset_code offset_code_of(const char* offsetc) {
  using enum offset_code;
  const char option = offsetc != nullptr ? upper_case(*offsetc) : no_option;
  return option == 'F' ? fixed : option == 'R' ? row : option == 'C' ? column : none;
}

inline gemm_int_operand_desc with_offset(const gemm_operand_desc& x, const void* offset,
                                         offset_code code = offset_code::fixed) {
  return {x, code == offset_code::none ? nullptr : offset, nullptr,
          code == offset_code::row      ? gemm_offset_addr_r
          : code == offset_code::column ? gemm_offset_addr_c
                                        : gemm_offset_addr_f};
}

struct gemm_int_call_record : gemm_call_record {
  offset_code offsetc;
};

struct gemm_int_kernel_info {
  /// Makes `destination` hold `source`, unscaled, and adds the sum of each line to the
  /// destination's sums.
  using pack_fn = void (*)(const gemm_int_operand_desc& source, gemm_int_operand_desc& destination,
                           gemm_scalar unused);
  pack_fn pack_a, pack_b;

  /// C := A B, or C + A B, modulo 2^32, for blocks that a pack function has made. May go parallel.
  void (*block_product)(const gemm_int_operand_desc& a, const gemm_int_operand_desc& b,
                        bool add_to_c, const gemm_int_operand_desc& c);

  gemm_kernel_blocking blocking;
};

/// How far the sums of a buffer in the kernel layout lie behind its first element, before they are
/// moved up to a page boundary.
constexpr std::int64_t packed_sums_distance(int lines, int depth, int element_size,
                                            const gemm_kernel_blocking& blocking) {
  const auto padded = [&](int length, int multiple) {
    return padded_length(round_up<std::int64_t>(std::max(length, 0), multiple), element_size);
  };
  return padded(lines, std::max(blocking.row_rounding, blocking.column_rounding)) *
         padded(depth, blocking.granule.depth) * element_size;
}

/// Arithmetic modulo 2^32.
constexpr std::uint32_t wrapping(std::int32_t x) { return static_cast<std::uint32_t>(x); }

/// The nearest integer, halves away from zero, or the nearer end of the range.
inline std::int32_t round_and_saturate(double x) {
  constexpr double lowest = INT32_MIN, highest = INT32_MAX;
  return static_cast<std::int32_t>(std::min(highest, std::max(lowest, x + std::copysign(0.5, x))));
}

/// The scalars that lead from the bare product to C.
struct integer_scaling {
  double alpha, beta;
  std::int32_t ao, bo;
  int depth;

  /// Whether the bare product is all there is to store in C, or to add to it.
  bool is_direct(offset_code offsetc, const gemm_int_operand_desc& c) const {
    const bool no_co = offsetc == offset_code::fixed && c.offset != nullptr &&
                       *c.offset_at<std::int32_t>(0, 0) == 0;
    return no_co && ao == 0 && bo == 0 && alpha == 1 && (beta == 0 || beta == 1) && depth > 0;
  }
};

/// The integer sums of a block of C over the whole depth.
struct block_sums {
  const std::int32_t* products;
  int ld;
  const std::int32_t* rows_of_a;
  const std::int32_t* columns_of_b;
};

/// Adds the offsets to the sums, scales them and rounds them into the block of C.
inline void finish_block(integer_scaling scaling, block_sums sums, const gemm_int_operand_desc& c) {
  const auto [alpha, beta, ao, bo, depth] = scaling;
  const int rows = c.rows;
  for (int j = 0; j < c.columns; ++j) {
    const std::int32_t* const products = at(sums.products, sums.ld, 0, j);
    const std::uint32_t column_term =
        wrapping(ao) * (wrapping(sums.columns_of_b[j]) + wrapping(depth) * wrapping(bo));
    std::int32_t* const column = c.at<std::int32_t>(0, j);
    const auto finish_column = [&, alpha = alpha, beta = beta, bo = bo](auto offset_of_row) {
      for (int i = 0; i < rows; ++i) {
        const auto sum = static_cast<std::int32_t>(wrapping(products[i]) + column_term +
                                                   wrapping(bo) * wrapping(sums.rows_of_a[i]));
        const double old_part = beta == 0 ? 0 : beta * column[i];
        column[i] = round_and_saturate(alpha * sum + old_part + offset_of_row(i));
      }
    };
    const std::int32_t* const co = c.offset != nullptr ? c.offset_at<std::int32_t>(0, j) : nullptr;
    if (co != nullptr && co != c.offset_at(1, j)) {
      finish_column([co](int i) { return co[i]; });
    } else {
      finish_column([offset = co != nullptr ? *co : 0](int) { return offset; });
    }
  }
}

}  // namespace zeb

/// zeb_blas_xgemm_s16s16s32, zeb_blas_xgemm_s8u8s32: the whole product. May go parallel.
ZEB_DECLARE_INTEGER(ZEB_INTEGER_GEMM, zeb_blas_xgemm_, )

/// The twins of zeb_blas_x?gemm_pack; they copy the elements as they are, whatever alpha is.
#define ZEB_INTEGER_XGEMM_PACK(name, A, B) ZEB_XGEMM_PACK(name, A, float)
ZEB_DECLARE_INTEGER(ZEB_INTEGER_XGEMM_PACK, zeb_blas_xgemm_, _pack)

/// The twins of the three operations that fill the records.
ZEB_DECLARE_INTEGER(ZEB_MAP_THREAD_TO_KERNEL, zeb_blas_gemm_, _map_thread_to_kernel)

#define ZEB_INITIALIZE_INTEGER_KERNEL_INFO(name, A, B)                                  \
  void name(const zeb::gemm_int_call_record* call, const zeb::gemm_int_operand_desc* a, \
            const zeb::gemm_int_operand_desc* b, const zeb::gemm_int_operand_desc* c,   \
            const zeb::gemm_kernel_blocking* blocking, zeb::gemm_int_kernel_info* info)
ZEB_DECLARE_INTEGER(ZEB_INITIALIZE_INTEGER_KERNEL_INFO, zeb_blas_gemm_, _initialize_kernel_info)

#define ZEB_INITIALIZE_INTEGER_BUFFERS(name, A, B) \
  ZEB_INITIALIZE_BUFFERS_OF(name, zeb::gemm_int_operand_desc)
ZEB_DECLARE_INTEGER(ZEB_INITIALIZE_INTEGER_BUFFERS, zeb_blas_gemm_, _initialize_buffers)

namespace zeb::core {

/// Of a routine's members in the order of ZEB_INTEGER, the one whose A has this element type.
template <class A, auto... members>
inline constexpr auto integer_member_for = std::get<sizeof(A) == 1>(std::tuple{members...});

inline constexpr overloads<ZEB_INTEGER(zeb_blas_xgemm_, _pack)> integer_gemm_pack;

}  // namespace zeb::core
