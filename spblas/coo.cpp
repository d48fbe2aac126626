/// The COO drivers. No COO kernel transposes: the index arrays change places instead.

#include "zeb/spblas/coo.h"

#include <algorithm>
#include <utility>

#include "spblas/operands.hpp"
#include "spblas/options.hpp"
#include "spblas/thunks.hpp"
#include "zeb_core/define.hpp"

namespace zeb::spblas {
namespace {

/// A call as its kernel is to see it.
template <class T>
struct coo_view {
  // Exchanging the index arrays transposes without touching val: an entry at row 5, column 2 is
  // read at row 2, column 5. Symmetric, skew and diagonal types are never exchanged, as their
  // transposes differ from them by a sign at most. For a Hermitian matrix only 'T' exchanges,
  // because 'C' gives the matrix itself.
  coo_view(char transa, spblas_descriptor a, const int* rowind, const int* colind)
      : op(operation_of<T>(transa)),
        exchanged(a.type == 'H' ? transa == 'T'
                                : op.transposes && (a.type == 'G' || a.type == 'T')),
        rows(exchanged ? colind : rowind),
        columns(exchanged ? rowind : colind) {
    // A Hermitian matrix is its own conjugate transpose.
    const bool conjugates = op.conjugates && a.type != 'H' && !a.is_identity();
    // An exchange moves a stored lower triangle above the diagonal, so the letters must then name
    // the flipped one.
    letters = letters_for<T>(conjugates ? 's' : 'n', exchanged ? a.flipped() : a);
  }

  // The order of these members matters: exchanged is computed from op, and rows and columns from
  // exchanged, and C++ initialises members in the order of their declaration.
  operation op;
  bool exchanged;
  const int* rows;
  const int* columns;
  kernel_letters letters;
};

/// y += alpha M x by the kernel that takes a range of entries.
template <class T>
void add_all_entries(const coo_view<T>& view, int m, int k, T alpha, const T* val, const int* nnz,
                     const T* x, T* y) {
  // The range runs from 1 to nnz, also for zero-based indices, so nnz is passed twice: as its end
  // and as the number of entries.
  const int first = 1;
  coo_kernels<T>().mv_par[view.letters](&first, nnz, &m, &k, &alpha, val, view.rows, view.columns,
                                        nnz, x, y);
}

/// y := alpha op(A) x + beta y.
template <class T>
void mv(char transa, int m, int k, T alpha, const char* matdescra, ZEB_COO_ARRAYS(T), const T* x,
        T beta, T* y) {
  const spblas_descriptor a = decode(matdescra);
  // The length of y has to be taken before m and k may change places below. A transposed 3 by 5
  // matrix gives 5.
  const int len = transa == 'N' ? m : k;
  apply_beta(vector_of(len), beta, y, len);
  // By now y has been scaled, so an unknown type leaves beta y behind.
  if (!a.has_known_type()) return;

  const coo_view<T> view(transa, a, rowind, colind);
  if (view.exchanged) std::swap(m, k);
  if (a.type == 'D') {
    coo_kernels<T>().mv[view.letters](&m, &k, &alpha, val, rowind, colind, nnz, x, y);
  } else {
    add_all_entries(view, m, k, signed_alpha(alpha, view.op, a), val, nnz, x, y);
  }
}

/// C := alpha op(A) B + beta C.
template <class T>
void mm(char transa, int m, int n, int k, T alpha, const char* matdescra, ZEB_COO_ARRAYS(T),
        const T* b, int ldb, T beta, T* c, int ldc) {
  const spblas_descriptor a = decode(matdescra);
  // Here beta is left to the kernel, so an unknown type returns with C unchanged, unlike in mv().
  if (!a.has_known_type()) return;

  const coo_view<T> view(transa, a, rowind, colind);
  if (view.exchanged && a.type == 'G') std::swap(m, k);
  const T factor = signed_alpha(alpha, view.op, a);
  coo_kernels<T>().mm[view.letters](&m, &n, &k, &factor, val, view.rows, view.columns, nnz, b, &ldb,
                                    c, &ldc, &beta);
}

/// y := inv(op(A)) y.
template <class T>
void solve_vector(char transa, spblas_descriptor a, int m, T alpha, ZEB_COO_ARRAYS(T), const T* x,
                  T* y) {
  // The right-hand side must already be in y: sv() puts alpha x there, trsv() a copy of x. The
  // system is square, so m serves as both dimensions and an exchange needs no swap.
  const coo_view<T> view(transa, a, rowind, colind);
  coo_kernels<T>().sv[view.letters](&m, &m, &alpha, val, view.rows, view.columns, nnz, x, y);
}

/// y := alpha inv(op(A)) x.
template <class T>
void sv(char transa, int m, T alpha, const char* matdescra, ZEB_COO_ARRAYS(T), const T* x, T* y) {
  const spblas_descriptor a = decode(matdescra).triangular_or_diagonal();
  copy_and_scale(vector_of(m), true, alpha, x, m, y, m);
  // The inverse of an identity changes nothing, and y already holds alpha x.
  if (!a.is_identity()) solve_vector(transa, a, m, alpha, val, rowind, colind, nnz, x, y);
}

/// C := alpha inv(op(A)) B.
template <class T>
void sm(char transa, int m, int n, T alpha, const char* matdescra, ZEB_COO_ARRAYS(T), const T* b,
        int ldb, T* c, int ldc) {
  const spblas_descriptor a = decode(matdescra).triangular_or_diagonal();
  copy_and_scale(lines_of(m, n, a.zero_based), true, alpha, b, ldb, c, ldc);
  if (a.is_identity()) return;
  const coo_view<T> view(transa, a, rowind, colind);
  // The kernel is given C but not B, so it relies on the scaled copy made above.
  coo_kernels<T>().sm[view.letters](&m, &n, &m, &alpha, val, view.rows, view.columns, nnz, c, &ldc);
}

/// y := op(A) x.
template <class T, bool zero_based>
void gemv(char transa, int m, ZEB_COO_ARRAYS(T), const T* x, T* y) {
  const coo_view<T> view(transa, described_by('G', 'L', 'N', zero_based), rowind, colind);
  const T one{1};
  // Both kernels add to y, so it must start from zero. As this happens before x is read, x and y
  // must not overlap.
  core::zeros(y, m);
  if (!zero_based && (transa == 'N' || transa == 'T')) {
    coo_kernels<T>().mv[view.letters](&m, &m, &one, val, view.rows, view.columns, nnz, x, y);
  } else {
    add_all_entries(view, m, m, one, val, nnz, x, y);
  }
}

/// y := A x.
template <class T, bool zero_based>
void symv(char uplo, int m, ZEB_COO_ARRAYS(T), const T* x, T* y) {
  // A symmetric matrix equals its transpose, so 'N' covers both cases and the index arrays stay in
  // place. Here too y is cleared before x is read.
  const coo_view<T> view('N', described_by('S', uplo, 'N', zero_based), rowind, colind);
  std::fill_n(y, m, T{0});
  add_all_entries(view, m, m, T{1}, val, nnz, x, y);
}

/// y := inv(op(A)) x.
template <class T, bool zero_based>
void trsv(char uplo, char transa, char diag, int m, ZEB_COO_ARRAYS(T), const T* x, T* y) {
  layer::copy(m, x, 1, y, 1);
  solve_vector(transa, described_by('T', uplo, diag, zero_based), m, T{1}, val, rowind, colind, nnz,
               x, y);
}

}  // namespace
}  // namespace zeb::spblas

// The numbers count the parameters of each driver, where ZEB_COO_ARRAYS stands for four: val,
// rowind, colind and nnz. For gemv that is 2 + 4 + 2 = 8. A driver that gains a parameter needs
// its number changed too.
#define ZEB_EXPORT_SHORT_FORMS(prefix, T, zero_based)              \
  ZEB_DEFINE(prefix##coogemv, 8, zeb::spblas::gemv<T, zero_based>) \
  ZEB_DEFINE(prefix##coosymv, 8, zeb::spblas::symv<T, zero_based>) \
  ZEB_DEFINE(prefix##cootrsv, 10, zeb::spblas::trsv<T, zero_based>)
// The short forms are exported twice for each type, as their index base is fixed by the name:
// one-based under the plain prefix, zero-based under cspblas. The other four read theirs from
// matdescra.
#define ZEB_EXPORT_COO(p, T, R)                                 \
  ZEB_DEFINE(zeb_spblas_zeb_##p##coomv, 12, zeb::spblas::mv<T>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##coomm, 15, zeb::spblas::mm<T>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##coosv, 10, zeb::spblas::sv<T>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##coosm, 13, zeb::spblas::sm<T>) \
  ZEB_EXPORT_SHORT_FORMS(zeb_spblas_zeb_##p, T, false)          \
  ZEB_EXPORT_SHORT_FORMS(zeb_spblas_zeb_cspblas_##p, T, true)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_COO)
