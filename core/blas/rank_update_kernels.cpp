/*
 * Carries out rank-k and rank-2k updates of one triangle of C, a panel at a time. The entry
 * function cuts a panel into squares on the diagonal and rectangles beside it. Rectangles become
 * general products, while squares go to a routine that respects the triangle. For Hermitian kinds
 * the diagonal is kept real along the way.
 */
#include "core/blas/rank_update_kernels.hpp"

#include "zeb_core/blas.hpp"
#include "zeb_core/blas/gemm_variants.hpp"
#include "zeb_core/blas/triangle_pieces.hpp"
#include "zeb_core/define.hpp"

namespace zeb::core {
namespace {

// Assigning a real value clears the imaginary part and keeps the real one. The block must start on
// the diagonal of C, or other elements would be changed.
template <class T>
void make_diagonal_real(const gemm_operand_desc& square) {
  for (int i = 0; i < square.rows; ++i) *square.at<T>(i, i) = std::real(*square.at<T>(i, i));
}

template <class T>
void update_block(const gemm_call_record& call, const gemm_operand_desc& a,
                  const gemm_operand_desc& b, const gemm_operand_desc& c) {
  const T alpha = call.alpha.as<T>(), beta = call.beta.as<T>();
  const T* const a_data = a.at<T>(0, 0);
  const T* const b_data = b.at<T>(0, 0);
  T* const c_data = c.at<T>(0, 0);
  const char uplo = triangle_option(call.uplo);
  // The descriptors have the sizes of op(A), so the depth is the number of columns whatever the
  // option.
  const int n = c.rows, k = a.columns;
  // The kernels leave the diagonal alone when beta is 1 and there is nothing to add.
  if (is_hermitian(call.kind)) make_diagonal_real<T>(c);
  switch (call.kind) {
    case operation_kind::general:
      return gemm(a.trans(), b.trans(), n, c.columns, k, alpha, a_data, a.ld, b_data, b.ld, beta,
                  c_data, c.ld);
    case operation_kind::symmetric_rank_k:
      return syrk(uplo, a.trans(), n, k, alpha, a_data, a.ld, beta, c_data, c.ld);
    // The scalars of herk are real, so the imaginary parts of alpha and beta are dropped.
    case operation_kind::hermitian_rank_k:
      return herk(uplo, a.trans(), n, k, std::real(alpha), a_data, a.ld, std::real(beta), c_data,
                  c.ld);
    case operation_kind::symmetric_rank_2k:
      // One option serves both factors: that of A is passed, and B's own is not read.
      return syr2k(uplo, a.trans(), n, k, alpha, a_data, a.ld, b_data, b.ld, beta, c_data, c.ld);
    case operation_kind::hermitian_rank_2k:
      return her2k(uplo, a.trans(), n, k, alpha, a_data, a.ld, b_data, b.ld, std::real(beta),
                   c_data, c.ld);
  }
}

/// One of the two products of a rank-2k update, on the triangle of a square.
template <class T>
void add_one_product(const gemm_call_record& call, const triangle_piece& square) {
  const auto& [on_diagonal, a, b, c] = square;
  // Whatever the imaginary parts hold must not reach the real ones through a complex beta.
  if (is_hermitian(call.kind)) make_diagonal_real<T>(c);
  // A single product is not symmetric, so syr2k, which adds both, does not fit; gemmt computes
  // just the triangle.
  gemmt(triangle_option(call.uplo), a.trans(), b.trans(), c.rows, a.columns, call.alpha.as<T>(),
        a.at<T>(0, 0), a.ld, b.at<T>(0, 0), b.ld, call.beta.as<T>(), c.at<T>(0, 0), c.ld);
  // The other product contributes the conjugate on the diagonal, so clearing early loses nothing:
  // 3 + 2i and 3 - 2i add up to 6 either way.
  if (is_hermitian(call.kind)) make_diagonal_real<T>(c);
}

template <class T>
int update_panel(const gemm_call_record& call, const gemm_operand_desc& a,
                 const gemm_operand_desc& b, const gemm_operand_desc& c, int& diagonal_offset,
                 const gemm_kernel_info&) {
  gemm_call_record on_rectangle = call;
  // A rectangle has no triangle to respect, and its elements (i, i) are not on the diagonal of C,
  // so they must keep their imaginary parts.
  on_rectangle.kind = operation_kind::general;
  for_each_triangle_piece(call.uplo, a, b, c, diagonal_offset, [&](const triangle_piece& piece) {
    if (piece.on_diagonal && is_rank_2k(call.kind)) {
      add_one_product<T>(call, piece);
    } else {
      update_block<T>(piece.on_diagonal ? call : on_rectangle, piece.a, piece.b, piece.c);
    }
  });
  return 0;
}

}  // namespace

template <class T>
void choose_rank_update_functions(gemm_kernel_info& info) {
  info.entry = update_panel<T>;
  info.block = update_block<T>;
}

#define ZEB_INSTANTIATE_CHOICE(p, T, R) \
  template void choose_rank_update_functions<T>(gemm_kernel_info&);
// The template is defined only here, so each element type has to be instantiated for other sources
// to link.
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE_CHOICE)

}  // namespace zeb::core
