/// The level-3 kernel interface: the records in which a driver describes a product to the core, and
/// through which the core hands back the functions that compute its blocks.
///
/// The records are the same for every precision and live on the driver's stack; the core keeps no
/// pointer to them. A driver asks for the version, maps its thread, and has the kernel information
/// filled in.
#pragma once

#include <complex>
#include <cstddef>

#include "zeb/overloads.hpp"
#include "zeb_core/member_for.hpp"
#include "zeb_core/scalar.hpp"
#include "zeb_core/serv.hpp"

namespace zeb {

/// The only version of the interface that the drivers know.
inline constexpr int kernel_api_version = 2;

enum operand_flag : int {
  operand_as_stored = 1,
  operand_transposed = 2,
  operand_adjoint = 4,
  operand_lower = 8,
  operand_upper = 16,
};

/// Describes op(X), or a block of it.
struct gemm_operand_desc {
  using address_fn = void* (*)(std::ptrdiff_t i, std::ptrdiff_t j, const gemm_operand_desc&);

  void* data;
  int rows, columns;
  int ld;
  int whole_rows;  ///< Of the operand that a block was cut from.
  int element_size;
  int flags;  ///< Of operand_flag.
  address_fn element_address;

  /// The address of element (i, j) of op(X).
  template <class T = void>
  T* at(std::ptrdiff_t i, std::ptrdiff_t j) const {
    return static_cast<T*>(element_address(i, j, *this));
  }

  /// The block that begins at (i, j).
  gemm_operand_desc block(int i, int j, int block_rows, int block_columns) const {
    return {at(i, j),   block_rows,   block_columns, ld,
            whole_rows, element_size, flags,         element_address};
  }

  /// The option with which a BLAS routine reads the stored array as op(X).
  char trans() const {
    return flags & operand_as_stored ? 'N' : flags & operand_adjoint ? 'C' : 'T';
  }
};

inline void* gemm_elem_addr_n(std::ptrdiff_t i, std::ptrdiff_t j, const gemm_operand_desc& x) {
  return static_cast<std::byte*>(x.data) + (j * x.ld + i) * x.element_size;
}

inline void* gemm_elem_addr_t(std::ptrdiff_t i, std::ptrdiff_t j, const gemm_operand_desc& x) {
  return gemm_elem_addr_n(j, i, x);
}

/// Stands for an option that a call does not have. Every other option is in upper case.
inline constexpr char no_option = '\0';

constexpr int operation_flags(char trans) {
  return trans == 'N'   ? operand_as_stored
         : trans == 'T' ? operand_transposed
         : trans == 'C' ? operand_adjoint
                        : 0;
}

constexpr int triangle_flags(char uplo) {
  return uplo == 'L' ? operand_lower : uplo == 'U' ? operand_upper : 0;
}

/// The descriptor of op(X), which has `rows` and `columns`.
template <class T>
gemm_operand_desc describe_operand(char trans, int rows, int columns, const T* x, int ld) {
  const bool as_stored = trans == 'N' || trans == no_option;
  return {.data = const_cast<T*>(x),
          .rows = rows,
          .columns = columns,
          .ld = ld,
          .whole_rows = rows,
          .element_size = sizeof(T),
          .flags = operation_flags(trans),
          .element_address = as_stored ? gemm_elem_addr_n : gemm_elem_addr_t};
}

/// The descriptor of a square matrix of which only one triangle counts.
template <class T>
gemm_operand_desc describe_triangle(char uplo, int n, const T* x, int ld) {
  gemm_operand_desc triangle = describe_operand('N', n, n, x, ld);
  triangle.flags |= triangle_flags(uplo);
  return triangle;
}

/// A number of any element type, held without loss.
class gemm_scalar {
 public:
  template <class T>
  requires std::is_floating_point_v<real_t<T>>
  constexpr gemm_scalar(T value) : value_(value) {}

  template <class T>
  constexpr T as() const {
    if constexpr (is_complex<T>) {
      return static_cast<T>(value_);
    } else {
      return static_cast<T>(value_.real());
    }
  }

 private:
  std::complex<double> value_;
};

enum class operation_code { other = -1, as_stored, transposed, adjoint, absent };
enum class triangle_code { other = -1, upper, lower, absent };

enum class operation_kind {
  general = 0,
  symmetric_rank_k = 3,
  hermitian_rank_k,
  symmetric_rank_2k,
  hermitian_rank_2k,
};

constexpr bool is_hermitian(operation_kind kind) {
  return kind == operation_kind::hermitian_rank_k || kind == operation_kind::hermitian_rank_2k;
}

constexpr bool is_rank_2k(operation_kind kind) {
  return kind == operation_kind::symmetric_rank_2k || kind == operation_kind::hermitian_rank_2k;
}

constexpr operation_code operation_code_of(char trans) {
  using enum operation_code;
  if (trans == no_option) return absent;
  return trans == 'N' ? as_stored : trans == 'T' ? transposed : trans == 'C' ? adjoint : other;
}

constexpr triangle_code triangle_code_of(char uplo) {
  using enum triangle_code;
  if (uplo == no_option) return absent;
  return uplo == 'U' ? upper : uplo == 'L' ? lower : other;
}

/// The option for a BLAS routine; whatever is not the lower triangle is the upper one.
constexpr char triangle_option(triangle_code uplo) {
  return uplo == triangle_code::lower ? 'L' : 'U';
}

/// What is to be computed: C := alpha op(A) op(B) + beta C, on all of C or on one triangle.
struct gemm_call_record {
  operation_kind kind;
  triangle_code uplo;
  operation_code transa, transb;
  gemm_scalar alpha, beta;
};

constexpr gemm_call_record describe_call(operation_kind kind, char uplo, char transa, char transb,
                                         gemm_scalar alpha, gemm_scalar beta) {
  return {kind, triangle_code_of(uplo), operation_code_of(transa), operation_code_of(transb), alpha,
          beta};
}

/// One number for each dimension of a product: the rows and columns of C, and the inner one.
struct gemm_extents {
  int rows, columns, depth;

  bool operator==(const gemm_extents&) const = default;
};

struct gemm_kernel_info;
namespace blas {
struct spin_barrier;
}

/// The processor, and the place of the calling thread among those that share a product.
struct gemm_thread_map {
  int processor = zeb_serv_cpu_detect();
  bool tqw_processor = false;  ///< What zeb_serv_cpuistqw says, where the driver asks.
  bool packs_operands = false;
  int part = 0;
  int threads = 0;
  int parts = 0;

  // Written by the planner of a packed product.
  gemm_extents grid{};
  gemm_extents part_extents{};

  /// Offered by a rank update: computes one whole product when it is called for every part, on
  /// threads that all run at once and share the slot and the barrier below. This core never does.
  void (*sync_body)(const gemm_call_record& call, const gemm_operand_desc& a,
                    const gemm_operand_desc& b, const gemm_operand_desc& c,
                    const gemm_thread_map& map, const gemm_kernel_info& info) = nullptr;
  void** sync_scratch = nullptr;
  blas::spin_barrier* sync_barrier = nullptr;
};

/// The multiples in which the kernels want their blocks; all positive.
struct gemm_kernel_blocking {
  gemm_extents granule;
  int row_rounding, column_rounding;  ///< Of a whole packed operand.
  bool packs_operands = false;        ///< Set by a driver that wants the pack functions.
};

/// The functions that compute a call.
struct gemm_kernel_info {
  /// C := beta C.
  void (*scale)(const gemm_operand_desc& c, gemm_scalar beta);

  /// Makes `destination`, whose rows are the depth, hold alpha times `source`.
  using pack_fn = void (*)(const gemm_operand_desc& source, gemm_operand_desc& destination,
                           gemm_scalar alpha);
  pack_fn pack_a, pack_b;

  /// C := alpha A B + beta C for blocks that a pack function has made. May go parallel.
  void (*block_product)(gemm_scalar alpha, const gemm_operand_desc& a, const gemm_operand_desc& b,
                        gemm_scalar beta, const gemm_operand_desc& c);

  /// For a rank update: C := alpha A B + beta C on those elements of a block that lie in the call's
  /// triangle, whose diagonal runs through (i, i + diagonal_offset). That is one product also for
  /// the rank-2k kinds. Non-zero if it declines; the caller then cuts the block for `block`.
  int (*entry)(const gemm_call_record& call, const gemm_operand_desc& a, const gemm_operand_desc& b,
               const gemm_operand_desc& c, int& diagonal_offset, const gemm_kernel_info& info);

  /// The general kind: C := alpha A B + beta C. Any other kind: that whole update, with both
  /// products if it has two, on the triangle of a square.
  void (*block)(const gemm_call_record& call, const gemm_operand_desc& a,
                const gemm_operand_desc& b, const gemm_operand_desc& c);

  gemm_kernel_blocking blocking;
};

}  // namespace zeb

/// The version of the interface, and of its twin for integer products.
ZEB_DECLARE(int zeb_blas_get_kernel_api_version())
ZEB_DECLARE(int zeb_blas_get_ikernel_api_version())

/// zeb_blas_?gemm_map_thread_to_kernel: chooses the blocking for a thread.
#define ZEB_MAP_THREAD_TO_KERNEL(name, T, R) \
  void name(const zeb::gemm_thread_map* map, zeb::gemm_kernel_blocking* blocking)
ZEB_DECLARE_ALL(ZEB_MAP_THREAD_TO_KERNEL, zeb_blas_, gemm_map_thread_to_kernel)

/// zeb_blas_?gemm_initialize_kernel_info: stores the functions for a call; `blocking` may be the
/// one inside `info`.
#define ZEB_INITIALIZE_KERNEL_INFO(name, T, R)                                  \
  void name(const zeb::gemm_call_record* call, const zeb::gemm_operand_desc* a, \
            const zeb::gemm_operand_desc* b, const zeb::gemm_operand_desc* c,   \
            const zeb::gemm_kernel_blocking* blocking, zeb::gemm_kernel_info* info)
ZEB_DECLARE_ALL(ZEB_INITIALIZE_KERNEL_INFO, zeb_blas_, gemm_initialize_kernel_info)

namespace zeb::core {

template <class T>
inline constexpr auto map_thread_to_kernel =
    member_for<T, ZEB_ALL(zeb_blas_, gemm_map_thread_to_kernel)>;

template <class T>
inline constexpr auto initialize_kernel_info =
    member_for<T, ZEB_ALL(zeb_blas_, gemm_initialize_kernel_info)>;

}  // namespace zeb::core
