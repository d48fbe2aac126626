/// The CSR and CSC drivers. The arrays of a CSC matrix are the CSR arrays of its transpose, so both
/// end in the same kernels.

#include "zeb/spblas/csr.h"

#include "spblas/operands.hpp"
#include "spblas/options.hpp"
#include "spblas/thunks.hpp"
#include "zeb_core/define.hpp"

namespace zeb::spblas {
namespace {

// Computes products and solves with a sparse matrix stored by rows or by columns, against one
// dense vector or a block of them. The drivers turn their option letters into a csr_view, whose
// kernel letters pick an entry from the kernel table of the scalar type. Products put the sign of
// a transposed antisymmetric matrix into alpha. Solves first copy the right side into the result,
// where the kernel then works in place. The short forms take fixed types and a single row pointer
// array.
enum storage { csr, csc };

/// A call in terms of the CSR matrix that the arrays describe.
template <class T>
struct csr_view {
  // For CSC the operation and the triangle flip together, which keeps the result the same.
  // Untransposed lower CSC arrays become a transposed upper CSR matrix; conjugation, unit diagonal
  // and index base stay as they were.
  csr_view(storage format, char transa, spblas_descriptor descriptor)
      : op(format == csc ? operation_of<T>(transa).flipped() : operation_of<T>(transa)),
        a(format == csc ? descriptor.flipped() : descriptor) {}

  kernel_letters letters() const { return letters_for<T>(op, a); }

  /// Whether a solve leaves alpha to its kernel: only that of a stored diagonal applies it.
  bool kernel_scales() const { return a.type == 'D' && !a.unit; }

  operation op;
  spblas_descriptor a;
};

template <class T>
void multiply_vector(const csr_view<T>& view, int rows, int columns, T alpha, ZEB_CSR_ARRAYS(T),
                     const T* x, T beta, T* y) {
  const T factor = signed_alpha(alpha, view.op, view.a);
  csr_kernels<T>().mv[view.letters()](&rows, &columns, &factor, val, indx, pntrb, pntre, x, y,
                                      &beta);
}

/// y := alpha op(A) x + beta y.
template <class T, storage format>
void mv(char transa, int m, int k, T alpha, const char* matdescra, ZEB_CSR_ARRAYS(T), const T* x,
        T beta, T* y) {
  const csr_view<T> view(format, transa, decode(matdescra));
  // An unknown type has no kernel letters, so the call ends with y untouched: not even beta is
  // applied.
  if (!view.a.has_known_type()) return;
  // These are the sizes of the matrix that the arrays describe. A CSC matrix with m = 2 and k = 3
  // gives 3 rows and 2 columns.
  const int rows = format == csc ? k : m;
  const int columns = format == csc ? m : k;
  // With N, only a general CSC matrix needs its second size.
  const bool passed_as_square = transa == 'N' && (format == csr || view.a.type != 'G');
  // With N, a CSR matrix of m = 2 and k = 3 goes in as 2 by 2; with T it goes in as 2 by 3.
  multiply_vector(view, rows, passed_as_square ? rows : columns, alpha, val, indx, pntrb, pntre, x,
                  beta, y);
}

/// C := alpha op(A) B + beta C.
template <class T, storage format>
void mm(char transa, int m, int n, int k, T alpha, const char* matdescra, ZEB_CSR_ARRAYS(T),
        const T* b, int ldb, T beta, T* c, int ldc) {
  const csr_view<T> view(format, transa, decode(matdescra));
  if (!view.a.has_known_type()) return;
  const int rows = format == csc ? k : m;
  const int columns = format == csc ? m : k;
  const T factor = signed_alpha(alpha, view.op, view.a);
  csr_kernels<T>().mm[view.letters()](&rows, &n, &columns, &factor, val, indx, pntrb, pntre, b,
                                      &ldb, c, &ldc, &beta);
}

/// y := alpha inv(op(A)) x.
template <class T, storage format>
void sv(char transa, int m, T alpha, const char* matdescra, ZEB_CSR_ARRAYS(T), const T* x, T* y) {
  // Types other than T become D here, so the kernel lookup needs no test for an unknown type.
  const csr_view<T> view(format, transa, decode(matdescra).triangular_or_diagonal());
  // The kernel overwrites y, so y must hold the right side first. With alpha = 2 a triangular
  // solve starts from 2x, but a stored diagonal starts from x, or alpha would be applied twice.
  copy_and_scale(vector_of(m), !view.kernel_scales(), alpha, x, m, y, m);
  if (view.a.is_identity()) return;
  csr_kernels<T>().sv[view.letters()](&m, &alpha, val, indx, pntrb, pntre, y);
}

/// C := alpha inv(op(A)) B.
template <class T, storage format>
void sm(char transa, int m, int n, T alpha, const char* matdescra, ZEB_CSR_ARRAYS(T), const T* b,
        int ldb, T* c, int ldc) {
  const csr_view<T> view(format, transa, decode(matdescra).triangular_or_diagonal());
  // Zero-based indexing goes with row-major operands, which are copied as m lines of length n
  // instead of n lines of length m.
  copy_and_scale(lines_of(m, n, view.a.zero_based), !view.kernel_scales(), alpha, b, ldb, c, ldc);
  if (view.a.is_identity()) return;
  const int other_base = 0;
  csr_kernels<T>().sm[view.letters()](&m, &n, &alpha, val, indx, pntrb, pntre, c, &ldc,
                                      &other_base);
}

/// y := op(A) x.
template <class T, bool zero_based>
void gemv(char transa, int m, const T* a, const int* ia, const int* ja, const T* x, T* y) {
  const csr_view<T> view(csr, transa, described_by('G', 'L', 'N', zero_based));
  // Row i ends where row i + 1 begins, so ia + 1 serves as the array of row ends and ia needs m +
  // 1 entries.
  multiply_vector(view, m, m, T{1}, a, ja, ia, ia + 1, x, T{0}, y);
}

/// y := A x.
template <class T, bool zero_based>
void symv(char uplo, int m, const T* a, const int* ia, const int* ja, const T* x, T* y) {
  const csr_view<T> view(csr, 'N', described_by('S', uplo, 'N', zero_based));
  multiply_vector(view, m, m, T{1}, a, ja, ia, ia + 1, x, T{0}, y);
}

/// y := inv(op(A)) x.
template <class T, bool zero_based>
void trsv(char uplo, char transa, char diag, int m, const T* a, const int* ia, const int* ja,
          const T* x, T* y) {
  // A diag other than N counts as unit, and a uplo other than L as upper. Both letters must
  // already be in upper case.
  const csr_view<T> view(csr, transa, described_by('T', uplo, diag, zero_based));
  const T one{1};
  layer::copy(m, x, 1, y, 1);
  csr_kernels<T>().sv[view.letters()](&m, &one, a, ja, ia, ia + 1, y);
}

}  // namespace
}  // namespace zeb::spblas

// The number is the count of the driver's parameters and must change with its signature. The
// argument `format` both completes the exported name and selects the enumerator.
#define ZEB_EXPORT_STORAGE(p, T, format)                                                  \
  ZEB_DEFINE(zeb_spblas_zeb_##p##format##mv, 12, zeb::spblas::mv<T, zeb::spblas::format>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##format##mm, 15, zeb::spblas::mm<T, zeb::spblas::format>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##format##sv, 10, zeb::spblas::sv<T, zeb::spblas::format>) \
  ZEB_DEFINE(zeb_spblas_zeb_##p##format##sm, 13, zeb::spblas::sm<T, zeb::spblas::format>)
#define ZEB_EXPORT_SHORT_FORMS(prefix, T, zero_based)              \
  ZEB_DEFINE(prefix##csrgemv, 7, zeb::spblas::gemv<T, zero_based>) \
  ZEB_DEFINE(prefix##csrsymv, 7, zeb::spblas::symv<T, zero_based>) \
  ZEB_DEFINE(prefix##csrtrsv, 9, zeb::spblas::trsv<T, zero_based>)
#define ZEB_EXPORT_CSR(p, T, R)                        \
  ZEB_EXPORT_STORAGE(p, T, csr)                        \
  ZEB_EXPORT_STORAGE(p, T, csc)                        \
  ZEB_EXPORT_SHORT_FORMS(zeb_spblas_zeb_##p, T, false) \
  ZEB_EXPORT_SHORT_FORMS(zeb_spblas_zeb_cspblas_##p, T, true)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_CSR)
