/// The BLAS on compact matrices: packing, unpacking, the product and the triangular solve.

#include "core/compact.hpp"

#include <algorithm>
#include <type_traits>

#include "zeb_core/define.hpp"

namespace zeb::core {
namespace {

/// Calls visit(i, j) for every element, in the order of storage.
template <class Visit>
void for_each_element(int layout, int rows, int columns, const Visit& visit) {
  // The inner loop follows the contiguous direction: a row-major 2 by 3 matrix is visited as
  // (0,0), (0,1), (0,2), (1,0) and so on.
  const bool by_rows = layout == ZEB_ROW_MAJOR;
  for (int line = 0; line < (by_rows ? rows : columns); ++line) {
    for (int place = 0; place < (by_rows ? columns : rows); ++place) {
      visit(by_rows ? line : place, by_rows ? place : line);
    }
  }
}

// Interleaves the matrices of the array a, one lane for each. In a pack of width 4 with a count of
// 2, lanes 2 and 3 both copy the matrix of lane 1.
template <class T>
void gepack(int layout, int rows, int columns, const T* const* a, int lda, real_t<T>* ap, int ldap,
            int format, int nm) {
  for_each_pack<T>(layout, format, nm, [&](const auto& pack) {
    const auto packed = pack.matrix(ap, ldap, rows, columns);
    for (int lane = 0; lane < pack.width; ++lane) {
      // Spare lanes get a real matrix too, the last one: later solves will divide by them.
      const auto source =
          laid_out(layout == ZEB_ROW_MAJOR, a[pack.first() + std::min(lane, pack.count - 1)], lda);
      for_each_element(layout, rows, columns,
                       [&](int i, int j) { packed(i, j).set(lane, source(i, j)); });
    }
  });
}

template <class T>
void geunpack(int layout, int rows, int columns, T* const* a, int lda, const real_t<T>* ap,
              int ldap, int format, int nm) {
  for_each_pack<T>(layout, format, nm, [&](const auto& pack) {
    const auto packed = pack.matrix(ap, ldap, rows, columns);
    // Stops at the count, not the width: spare lanes have no matrix of their own to be written to.
    for (int lane = 0; lane < pack.count; ++lane) {
      const auto target = laid_out(layout == ZEB_ROW_MAJOR, a[pack.first() + lane], lda);
      for_each_element(layout, rows, columns,
                       [&](int i, int j) { target(i, j) = packed(i, j)[lane]; });
    }
  });
}

/// op(A) of one pack.
template <class Element>
struct operand {
  view<const Element> matrix;
  bool conjugated;

  // Conjugates on reading, so the packed matrix itself stays as it is.
  Element operator()(int i, int j) const {
    return conjugated ? conjugate(matrix(i, j)) : matrix(i, j);
  }

  // Swaps the indices only and keeps the conjugation, since a solve from the right needs the plain
  // transpose of op(A).
  operand transposed() const { return {matrix.transposed(), conjugated}; }
};

/// The op(A) that has `rows` and `columns`.
template <class Pack, class R>
operand<typename Pack::element> operand_of(const Pack& pack, int trans, const R* a, int lda,
                                           int rows, int columns) {
  if (trans == ZEB_NO_TRANSPOSE) return {pack.matrix(a, lda, rows, columns), false};
  // The stored matrix has the dimensions of op(A) exchanged: for an op(A) of 2 by 3 it is 3 by 2.
  return {pack.matrix(a, lda, columns, rows).transposed(), trans == ZEB_CONJUGATE_TRANSPOSE};
}

template <class T>
void gemm(int layout, int transa, int transb, int m, int n, int k, T alpha, const real_t<T>* ap,
          int lda, const real_t<T>* bp, int ldb, T beta, real_t<T>* cp, int ldc, int format,
          int nm) {
  // With alpha = 0 the sum over l is empty, so neither A nor B is read.
  const int depth = alpha == T{0} ? 0 : k;
  // Without depth the sums are zero, and a zero factor keeps them so even if alpha is infinite or
  // NaN. What remains is C := beta C.
  const T factor = depth > 0 ? alpha : T{0};
  // With beta = 0 the old C is not read, so a NaN in it cannot reach the result.
  const bool reads_c = beta != T{0};
  for_each_pack<T>(layout, format, nm, [=]<class Pack>(const Pack& pack) {
    using element = typename Pack::element;
    const auto a = operand_of(pack, transa, ap, lda, m, k);
    const auto b = operand_of(pack, transb, bp, ldb, k, n);
    const auto c = pack.matrix(cp, ldc, m, n);
    // Computes `rows` neighbouring elements of column j. The sums stay in local variables over the
    // whole depth, and C is touched once at the end.
    const auto compute_rows = [&]<int rows>(std::integral_constant<int, rows>, int first, int j) {
      element sums[rows] = {};
      for (int l = 0; l < depth; ++l) {
        for (int i = 0; i < rows; ++i) sums[i] += a(first + i, l) * b(l, j);
      }
      for (int i = 0; i < rows; ++i) {
        const element product = sums[i] * factor;
        c(first + i, j) = reads_c ? product + c(first + i, j) * beta : product;
      }
    };
    for (int j = 0; j < n; ++j) {
      // One sum alone would wait for each of its additions.
      constexpr std::integral_constant<int, 4> together;
      int i = 0;
      // With m = 7, rows 0 to 3 are computed together, then rows 4, 5 and 6 one by one.
      for (; i + together <= m; i += together) compute_rows(together, i, j);
      for (; i < m; ++i) compute_rows(std::integral_constant<int, 1>{}, i, j);
    }
  });
}

/// Overwrites B with the X of A X = alpha B, row by row from the tip of the triangle.
template <class Element>
void substitute(const operand<Element>& a, bool is_lower, bool has_unit_diagonal, int order,
                int breadth, const Element& alpha, const view<Element>& b) {
  for (int solved = 0; solved < order; ++solved) {
    const int i = is_lower ? solved : order - 1 - solved;
    // The solved rows are the `solved` ones from here on. In an upper triangle of order 4 with one
    // row solved, i is 2 and the sum covers row 3 alone.
    const int first_solved = is_lower ? 0 : i + 1;
    for (int j = 0; j < breadth; ++j) {
      // Alpha is applied here, once for each element; the rows b(l, j) subtracted below already
      // hold X and must not be scaled again.
      Element rest = alpha * b(i, j);
      for (int l = first_solved; l < first_solved + solved; ++l) rest -= a(i, l) * b(l, j);
      // A unit diagonal is implied, so a(i, i) is not read and may hold anything.
      b(i, j) = has_unit_diagonal ? rest : rest / a(i, i);
    }
  }
}

template <class T>
void trsm(int layout, int side, int uplo, int transa, int diag, int m, int n, T alpha,
          const real_t<T>* ap, int lda, real_t<T>* bp, int ldb, int format, int nm) {
  const bool is_left = side == ZEB_LEFT;
  // Transposing turns an upper triangle into a lower one: upper and transposed make both
  // comparisons false, which are equal, so op(A) counts as lower.
  const bool op_is_lower = (uplo == ZEB_LOWER) == (transa == ZEB_NO_TRANSPOSE);
  const int order = is_left ? m : n, breadth = is_left ? n : m;
  for_each_pack<T>(layout, format, nm, [=]<class Pack>(const Pack& pack) {
    const auto a = operand_of(pack, transa, ap, lda, order, order);
    const auto b = pack.matrix(bp, ldb, m, n);
    // Answers without reading A, so a zero on its diagonal cannot put a NaN into B.
    if (alpha == T{0}) return for_each_element(layout, m, n, [&](int i, int j) { b(i, j) = T{0}; });
    // A solve from the right is the transposed solve from the left.
    substitute<typename Pack::element>(is_left ? a : a.transposed(), op_is_lower == is_left,
                                       diag == ZEB_UNIT, order, breadth, alpha,
                                       is_left ? b : b.transposed());
  });
}

}  // namespace
}  // namespace zeb::core

// The number after each exported name is the parameter count of the function behind it, and has to
// change with its signature.
#define ZEB_EXPORT_KERNELS(p, T, R)                                      \
  ZEB_DEFINE(zeb_blas_x##p##gepack_compact, 9, zeb::core::gepack<T>)     \
  ZEB_DEFINE(zeb_blas_x##p##geunpack_compact, 9, zeb::core::geunpack<T>) \
  ZEB_DEFINE(zeb_blas_x##p##gemm_compact, 16, zeb::core::gemm<T>)        \
  ZEB_DEFINE(zeb_blas_x##p##trsm_compact, 14, zeb::core::trsm<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_KERNELS)
