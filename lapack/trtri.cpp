/// The inverse of a triangular matrix, in place. The driver opens no region: it casts the work into
/// products and solves on square blocks, and each of those runs on all threads.

#include "zeb_core/lapack/trtri.hpp"

#include "zeb/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/split.hpp"

namespace zeb::lapack {
namespace {

/// The matrix, and the operations on its blocks. T(d) is the triangle on the rows and columns d.
template <class T>
struct triangle {
  char uplo, diag;
  T* a;
  int lda;

  T* block(share rows, share columns) const { return at(a, lda, rows.first, columns.first); }

  /// B := alpha inverse(T(rows)) B for side L, alpha B inverse(T(columns)) for side R.
  void solve(char side, T alpha, share rows, share columns) const {
    apply(layer::trsm, side, alpha, rows, columns);
  }

  /// The same with the triangle itself.
  void multiply(char side, T alpha, share rows, share columns) const {
    apply(layer::trmm, side, alpha, rows, columns);
  }

  /// A(rows, columns) += A(rows, inner) A(inner, columns).
  void add_product(share rows, share inner, share columns) const {
    layer::gemm('N', 'N', rows.count, columns.count, inner.count, T{1}, block(rows, inner), lda,
                block(inner, columns), lda, T{1}, block(rows, columns), lda);
  }

  int invert(share diagonal) const {
    int info = 0;
    core::trti2(uplo, diag, diagonal.count, block(diagonal, diagonal), lda, &info);
    return info;
  }

 private:
  void apply(auto routine, char side, T alpha, share rows, share columns) const {
    const share diagonal = side == 'L' ? rows : columns;
    routine(side, uplo, 'N', diag, rows.count, columns.count, alpha, block(diagonal, diagonal), lda,
            block(rows, columns), lda);
  }
};

/// Calls body(share) for the blocks as large as j that lie before it.
void for_blocks_before(share j, auto body) { for_each_block(j.first, j.count, body); }

/// The same for those behind it, up to `end`.
void for_blocks_behind(share j, int end, auto body) {
  for (int first = j.end(); first < end; first += j.count) body(share{first, j.count});
}

/// One step of Gauss-Jordan elimination on the leading nn rows and columns, with the diagonal block
/// j for its pivot. Afterwards block column j is that of the inverse.
template <class T>
void eliminate_upper(const triangle<T>& a, share j, int nn) {
  for_blocks_behind(j, nn, [&](share i) { a.solve('L', T{-1}, j, i); });
  for_blocks_before(j, [&](share k) {
    for_blocks_behind(j, nn, [&](share l) { a.add_product(k, j, l); });
    a.solve('R', T{1}, k, j);
  });
  a.invert(j);
}

/// Afterwards block row j is that of the inverse.
template <class T>
void eliminate_lower(const triangle<T>& a, share j, int nn) {
  for_blocks_behind(j, nn, [&](share i) { a.solve('R', T{-1}, i, j); });
  for_blocks_behind(
      j, nn, [&](share i) { for_blocks_before(j, [&](share k) { a.add_product(i, j, k); }); });
  for_blocks_before(j, [&](share k) { a.solve('L', T{1}, j, k); });
  a.invert(j);
}

/// Extends the inverse of the leading triangle by the rows and columns that fill no whole block.
template <class T>
void append_remainder(const triangle<T>& a, share remainder) {
  const share leading{0, remainder.first};
  if (a.uplo == 'U') {
    a.multiply('L', T{-1}, leading, remainder);
    for_blocks_before(remainder, [&](share k) { a.solve('R', T{1}, k, remainder); });
  } else {
    a.multiply('R', T{-1}, remainder, leading);
    for_blocks_before(remainder, [&](share k) { a.solve('L', T{1}, remainder, k); });
  }
  a.invert(remainder);
}

template <class T>
void invert_by_blocks(const triangle<T>& a, int n, int nb) {
  const int nn = n / nb * nb;
  const auto eliminate = a.uplo == 'U' ? eliminate_upper<T> : eliminate_lower<T>;
  for_each_block(nn, nb, [&](share j) { eliminate(a, j, nn); });
  if (nn < n) append_remainder(a, {nn, n - nn});
}

/// Counted from 1; 0 if there is none.
template <class T>
int first_zero_on_diagonal(int n, const T* a, int lda) {
  for (int i = 0; i < n; ++i) {
    if (*at(a, lda, i, i) == T{0}) return i + 1;
  }
  return 0;
}

template <class T>
void trtri(char uplo, char diag, int n, T* a, int lda, int& info) {
  constexpr routine_name<T> name("TRTRI");
  info = core::check_triangle(name, uplo, diag, n, lda);
  if (info == 0 && diag == 'N') info = first_zero_on_diagonal(n, a, lda);
  if (info != 0 || n == 0) return;

  const triangle<T> whole{uplo, diag, a, lda};
  const int nb = core::ilaenv(core::tuning_query::block_size, name, " ", n);
  if (nb > 1 && nb < n) {
    invert_by_blocks(whole, n, nb);
  } else {
    info = whole.invert({0, n});
  }
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_TRTRI(p, T, R) ZEB_DEFINE(zeb_lapack_##p##trtri, 6, zeb::lapack::trtri<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_TRTRI)
