/// The DIA drivers. They apply beta and alpha themselves; the kernels only add or solve.

#include "zeb/spblas/dia.h"

#include <algorithm>

#include "spblas/operands.hpp"
#include "spblas/options.hpp"
#include "spblas/thunks.hpp"
#include "zeb_core/define.hpp"

namespace zeb::spblas {
namespace {

/// What a product asks of its kernel. Only a general or diagonal matrix may be rectangular, and
/// its kernel is told the sizes of op(A).
template <class T>
struct dia_product {
  // For a transposed G with m = 2 and k = 3, rows is 3 and columns 2. A transposed triangular or
  // symmetric matrix keeps m and k in place, and only its letters or the sign of alpha can tell of
  // the transposition.
  dia_product(char transa, spblas_descriptor a, int m, int k, T callers_alpha) {
    const operation op = operation_of<T>(transa);
    const bool turned = op.transposes && (a.type == 'G' || a.type == 'D');
    letters = letters_for<T>(op, a);
    rows = turned ? k : m;
    columns = turned ? m : k;
    alpha = signed_alpha(callers_alpha, op, a);
  }

  /// y += alpha op(A) x.
  void add_to_vector(ZEB_DIA_ARRAYS(T), const T* x, T* y) const {
    // The kernel receives no beta, so y must already be scaled or cleared when this is called.
    const int first = 1;
    dia_kernels<T>().mv_par[letters](&first, &rows, &rows, &columns, &alpha, val, lval, idiag,
                                     ndiag, x, y);
  }

  // Valid only for a known type; the drivers let prepare_product rule out the others before they
  // build this.
  kernel_letters letters;
  int rows, columns;
  // Already negated for a transposed antisymmetric matrix, so it can differ from the caller's
  // alpha.
  T alpha;
};

/// Applies beta, and adds the product with an identity. True if a kernel has more to add.
template <class T>
bool prepare_product(char transa, spblas_descriptor a, int m, int n, int k, T alpha, const T* b,
                     int ldb, T beta, T* c, int ldc) {
  // The result has m rows for N and k rows otherwise. This runs before the type is tested, so a
  // matrix of unknown type still has beta applied to C.
  apply_beta(lines_of(transa == 'N' ? m : k, n), beta, c, ldc);
  // A rectangular identity has min(m, k) ones. With m = 3, k = 2 and N, the first two rows of C
  // gain alpha B and the third keeps only beta C.
  if (a.is_identity()) add_multiple(lines_of(std::min(m, k), n), alpha, b, ldb, c, ldc);
  return a.has_known_type() && !a.is_identity();
}

/// y := alpha op(A) x + beta y.
template <class T>
void mv(char transa, int m, int k, T alpha, const char* matdescra, ZEB_DIA_ARRAYS(T), const T* x,
        T beta, T* y) {
  const spblas_descriptor a = decode(matdescra, dia_traits);
  // A vector is passed as a block of one column, so the leading dimensions of 1 are never used to
  // reach a second one.
  if (!prepare_product(transa, a, m, 1, k, alpha, x, 1, beta, y, 1)) return;
  dia_product<T>(transa, a, m, k, alpha).add_to_vector(val, lval, idiag, ndiag, x, y);
}

/// C := alpha op(A) B + beta C.
template <class T>
void mm(char transa, int m, int n, int k, T alpha, const char* matdescra, ZEB_DIA_ARRAYS(T),
        const T* b, int ldb, T beta, T* c, int ldc) {
  const spblas_descriptor a = decode(matdescra, dia_traits);
  if (!prepare_product(transa, a, m, n, k, alpha, b, ldb, beta, c, ldc)) return;
  const dia_product<T> call(transa, a, m, k, alpha);
  dia_kernels<T>().mm[call.letters](&call.rows, &n, &call.columns, &call.alpha, val, lval, idiag,
                                    ndiag, b, &ldb, &beta, c, &ldc);
}

/// Where the core found the diagonals of a stored triangle.
struct diagonal_layout {
  diagonal_layout(spblas_descriptor a, const int* idiag, const int* ndiag) {
    // The locators share one signature, and each fills all five members through their addresses;
    // until one has run, the members are uninitialised.
    const auto find = [&](auto locator) {
      locator(idiag, ndiag, &off_first, &off_end, &main_first, &main_end, &count);
    };
    // The choice follows the stored triangle and its diagonal, not the operation, which reaches
    // the kernel through its letters.
    if (a.lower) {
      a.unit ? find(zeb_spblas_find_diag_par_lu) : find(zeb_spblas_find_diag_par_ln);
    } else {
      a.unit ? find(zeb_spblas_find_diag_par_uu) : find(zeb_spblas_find_diag_par_un);
    }
  }

  int off_first, off_end, main_first, main_end, count;
};

/// y := alpha inv(op(A)) x, with A triangular or diagonal.
template <class T>
void solve_vector(char transa, spblas_descriptor a, int m, T alpha, ZEB_DIA_ARRAYS(T), const T* x,
                  T* y) {
  const kernel_letters letters = letters_for<T>(operation_of<T>(transa), a);
  // The DIA solve kernels take no alpha, so it is applied here in every case, unlike in the CSR
  // drivers. The kernels then overwrite y, which holds alpha x.
  copy_and_scale(vector_of(m), true, alpha, x, m, y, m);
  // A unit diagonal matches neither branch: its inverse changes nothing, and y is already the
  // answer.
  if (a.type == 'T') {
    const diagonal_layout found(a, idiag, ndiag);
    dia_kernels<T>().sv[letters](&m, val, lval, idiag, y, &found.off_first, &found.off_end,
                                 &found.main_first, &found.main_end);
  } else if (!a.unit) {
    dia_kernels<T>().diagonal_sv[letters](&m, val, lval, idiag, ndiag, y);
  }
}

/// y := alpha inv(op(A)) x.
template <class T>
void sv(char transa, int m, T alpha, const char* matdescra, ZEB_DIA_ARRAYS(T), const T* x, T* y) {
  // Types other than T are solved as diagonal, so solve_vector only has to tell T from D.
  solve_vector(transa, decode(matdescra, dia_traits).triangular_or_diagonal(), m, alpha, val, lval,
               idiag, ndiag, x, y);
}

/// C := alpha inv(op(A)) B.
template <class T>
void sm(char transa, int m, int n, T alpha, const char* matdescra, ZEB_DIA_ARRAYS(T), const T* b,
        int ldb, T* c, int ldc) {
  const spblas_descriptor a = decode(matdescra, dia_traits).triangular_or_diagonal();
  const kernel_letters letters = letters_for<T>(operation_of<T>(transa), a);
  // DIA descriptors have no indexing letter, so the operands are column-major: n lines of length
  // m.
  copy_and_scale(lines_of(m, n), true, alpha, b, ldb, c, ldc);
  if (a.type == 'T') {
    // The layout depends on the matrix alone, so one search serves all n right sides.
    const diagonal_layout found(a, idiag, ndiag);
    dia_kernels<T>().sm[letters](&m, &n, val, lval, idiag, ndiag, c, &ldc, &found.off_first,
                                 &found.off_end, &found.main_first, &found.main_end);
  } else if (!a.unit) {
    dia_kernels<T>().diagonal_sm[letters](&m, &n, val, lval, idiag, ndiag, c, &ldc);
  }
}

/// y := op(A) x, with A square.
template <class T>
void overwrite_with_product(char transa, spblas_descriptor a, int m, ZEB_DIA_ARRAYS(T), const T* x,
                            T* y) {
  // The kernel only adds to y, so old contents would end up in the result. Since y is cleared
  // before x is read, the two must not overlap.
  std::fill_n(y, m, T{0});
  dia_product<T>(transa, a, m, m, T{1}).add_to_vector(val, lval, idiag, ndiag, x, y);
}

template <class T>
void gemv(char transa, int m, ZEB_DIA_ARRAYS(T), const T* x, T* y) {
  // Type G leaves the triangle and diagonal letters blank, so the L and N given here have no
  // effect.
  overwrite_with_product(transa, described_by('G', 'L', 'N', false), m, val, lval, idiag, ndiag, x,
                         y);
}

template <class T>
void symv(char uplo, int m, ZEB_DIA_ARRAYS(T), const T* x, T* y) {
  // N is enough because a symmetric matrix equals its transpose. Only an upper-case L selects the
  // lower triangle; other letters mean upper.
  overwrite_with_product('N', described_by('S', uplo, 'N', false), m, val, lval, idiag, ndiag, x,
                         y);
}

template <class T>
void trsv(char uplo, char transa, char diag, int m, ZEB_DIA_ARRAYS(T), const T* x, T* y) {
  // An alpha of one makes this the plain solve. A diag other than N counts as unit, and then the
  // stored main diagonal is not asked for by the kernel letters.
  solve_vector(transa, described_by('T', uplo, diag, false), m, T{1}, val, lval, idiag, ndiag, x,
               y);
}

}  // namespace
}  // namespace zeb::spblas

// Each number is the parameter count of its driver, with the DIA arrays counted as four: for
// diagemv, transa, m, val, lval, idiag, ndiag, x and y make 8.
#define ZEB_EXPORT_DIA(p, T, R)                                    \
  ZEB_DEFINE(zeb_spblas_zeb_##p##diamv, 12, zeb::spblas::mv<T>)    \
  ZEB_DEFINE(zeb_spblas_zeb_##p##diamm, 15, zeb::spblas::mm<T>)    \
  ZEB_DEFINE(zeb_spblas_zeb_##p##diasv, 10, zeb::spblas::sv<T>)    \
  ZEB_DEFINE(zeb_spblas_zeb_##p##diasm, 13, zeb::spblas::sm<T>)    \
  ZEB_DEFINE(zeb_spblas_zeb_##p##diagemv, 8, zeb::spblas::gemv<T>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##diasymv, 8, zeb::spblas::symv<T>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##diatrsv, 10, zeb::spblas::trsv<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_DIA)
