/// The core's side of the real products with packed operands.
///
/// A packed block is an ordinary matrix with one line in each column and the padded depth as its
/// leading dimension. So the blocks of a pack join into the larger ones of a compute, which the
/// layer's threaded product multiplies.

#include "core/blas/packed_gemm.hpp"

#include <algorithm>

#include "zeb/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/trans.hpp"

namespace zeb::core {
namespace {

/// B := alpha op(A), which is rows x columns. As in a product, A is not read when alpha is 0.
template <class T>
void scaled_copy(bool transposed, int rows, int columns, T alpha, const T* a, int lda, T* b,
                 int ldb) {
  if (alpha == 0) {
    for (int j = 0; j < columns; ++j) std::fill_n(at(b, ldb, 0, j), rows, T{0});
  } else if (transposed) {
    omatcopy('C', 'T', columns, rows, alpha, a, lda, b, ldb);
  } else {
    omatcopy('C', 'N', rows, columns, alpha, a, lda, b, ldb);
  }
}

template <class T>
int packed_ld(const gemm_operand_desc& block) {
  return round_up(block.rows, packed_blocking<T>.granule.depth);
}

/// The option that makes the columns of a packed block the lines of this operand.
template <gemm_side side>
constexpr char packed_trans = side == gemm_side::a ? 'T' : 'N';

/// A compute packs with an alpha of 1, so its source can stay where it is.
template <class T, gemm_side side>
void pack_block(const gemm_operand_desc& source, gemm_operand_desc& destination,
                gemm_scalar alpha) {
  if (!(destination.flags & operand_packed)) {
    destination = source;
    return;
  }
  const bool transposed = (source.trans() == 'N') != (packed_trans<side> == 'N');
  scaled_copy(transposed, destination.rows, destination.columns, alpha.as<T>(), source.at<T>(0, 0),
              source.ld, destination.at<T>(0, 0), packed_ld<T>(destination));
}

/// A block of either kind as an operand of an ordinary product.
template <class T, gemm_side side>
struct block_as_matrix {
  char trans;
  const T* data;
  int ld;

  explicit block_as_matrix(const gemm_operand_desc& block)
      : trans(block.flags & operand_packed ? packed_trans<side> : block.trans()),
        data(block.at<T>(0, 0)),
        ld(block.flags & operand_packed ? packed_ld<T>(block) : block.ld) {}
};

template <class T>
void multiply_blocks(gemm_scalar alpha, const gemm_operand_desc& a, const gemm_operand_desc& b,
                     gemm_scalar beta, const gemm_operand_desc& c) {
  const block_as_matrix<T, gemm_side::a> left(a);
  const block_as_matrix<T, gemm_side::b> right(b);
  layer::gemm(left.trans, right.trans, c.rows, c.columns, b.rows, alpha.as<T>(), left.data, left.ld,
              right.data, right.ld, beta.as<T>(), c.at<T>(0, 0), c.ld);
}

/// A product without depth scales C on all threads.
template <class T>
void scale_block(const gemm_operand_desc& c, gemm_scalar beta) {
  if (c.rows <= 0 || c.columns <= 0) return;
  T* const data = c.at<T>(0, 0);
  layer::gemm('N', 'N', c.rows, c.columns, 0, T{0}, data, c.ld, data, c.ld, beta.as<T>(), data,
              c.ld);
}

template <class T>
void pack_plain(char identifier, char trans, int m, int n, int k, T alpha, const T* src, int ld,
                T* data, int data_ld) {
  const packed_shape shape(identifier, m, n, k);
  scaled_copy(trans != 'N', shape.rows, shape.columns, alpha, src, ld, data, data_ld);
}

template <class T>
std::size_t pack_size(char identifier, int m, int n, int k) {
  constexpr gemm_kernel_blocking blocking = packed_blocking<T>;
  const packed_shape shape(identifier, m, n, k);
  const int rounding = identifier == 'A' ? blocking.row_rounding : blocking.column_rounding;
  const std::size_t count = elements(round_up<std::size_t>(shape.lines, rounding),
                                     round_up<std::size_t>(shape.depth, blocking.granule.depth));
  return shape.buffer_bytes(sizeof(T), count * sizeof(T));
}

}  // namespace

template <class T>
void choose_packed_functions(gemm_kernel_info& info) {
  info.scale = scale_block<T>;
  info.pack_a = pack_block<T, gemm_side::a>;
  info.pack_b = pack_block<T, gemm_side::b>;
  info.block_product = multiply_blocks<T>;
}

}  // namespace zeb::core

#define ZEB_EXPORT_PACKED_KERNELS(p, T, R)                                     \
  template void zeb::core::choose_packed_functions<T>(zeb::gemm_kernel_info&); \
  ZEB_DEFINE(zeb_blas_##p##gemm_initialize_buffers, 4,                         \
             zeb::core::prepare_buffers<zeb::gemm_operand_desc>)               \
  ZEB_DEFINE(zeb_blas_x##p##gemm_pack, 10, zeb::core::pack_plain<T>)           \
  ZEB_DEFINE(zeb_blas_##p##gemm_pack_get_size, 4, zeb::core::pack_size<T>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_PACKED_KERNELS)
