/// The kernel-call thunks and the tables, both made from the core's lists of kernels.

#include "spblas/thunks.hpp"

#include <cstdint>

#include "zeb_core/scratch.hpp"
#include "zeb_core/spblas/auxiliary.hpp"

namespace zeb::spblas {
namespace {

// First index of the one-based ranges that the kernels take, both ends included. Each thunk passes
// its address with that of the last index, so that a single call covers 1 to m, 1 to n or 1 to
// nnz. It must be an object with an address, as the kernels take their scalars by pointer.
constexpr int range_start = 1;

/// The general one-based COO product by way of two row-major buffers. False, with C untouched, if
/// they would be large, would not pay or are refused.
template <class T>
bool coo_mm_through_buffers(const int* m, const int* n, const int* k, const T* alpha,
                            ZEB_COO_ARRAYS(T), const T* b, const int* ldb, T* c, const int* ldc,
                            const T* beta) {
  // Keeps the two buffers together below 131072 bytes. It is the element count that neither may
  // reach: 16384 for float, 8192 for double, 4096 for a complex number of two doubles.
  constexpr std::int64_t elements_limit = 131072 / (2 * sizeof(T));
  // The larger of m, the rows of C, and k, the rows of B, so that one size does for both buffers.
  // The same number is the leading dimension given to matcopy.
  const int p = std::max(*m, *k);
  // Widened before the multiplication, because p * n can leave the range of int: 100000 by 100000
  // already does.
  const std::int64_t count = std::int64_t{p} * *n;
  // Asks for at least two columns and for more than three entries per row of p. With m = 100, k =
  // 80 and n = 8 in double, count is 800, below 8192, so the buffers are used from nnz = 301 on.
  // An empty product with n = 0 leaves here too.
  if (count >= elements_limit || *n <= 1 || std::int64_t{3} * p >= *nnz) return false;

  // Both are requested and checked before any work starts, so a refusal can still fall back to the
  // plain kernel with C as it was.
  const scratch<T> product(count), sums(count);
  if (!product || !sums) return false;
  // The cast to int loses nothing, since count is below elements_limit here, at most 16383 for
  // float.
  core::zeros(sums.data(), static_cast<int>(count));
  // The end of the range, n, comes before m and k, as in the plain kernel's call. beta is not
  // among the arguments; it is applied by matcopy.
  core::coo_buffered_mm(range_start, n, m, k, alpha, val, rowind, colind, nnz, b, ldb, c, ldc,
                        product.data(), sums.data());
  // Must come after the kernel, whose result it takes from product. This is the step where beta
  // enters.
  core::matcopy(m, n, c, ldc, product.data(), p, beta);
  // Tells the thunk that C is finished. If the plain kernel ran as well, beta and the product
  // would be applied twice.
  return true;
}

// m appears twice: first as the end of the range, which runs over rows, then as the row count of
// the matrix. The parameter letters is unused, but the kernel lists hand the same three arguments
// to every macro of this kind.
#define ZEB_CSR_MV_THUNK(name, letters, T)                                   \
  void name##_call(ZEB_CSR_MV_OPERANDS(T)) {                                 \
    name(&range_start, m, m, k, alpha, val, indx, pntrb, pntre, x, y, beta); \
  }
// Some of these kernels split the work by rows and others by columns, and the letters tell which.
// For m = 100 and n = 8 the range ends at 100 or at 8; the wrong end would leave part of C undone
// or run past it.
#define ZEB_CSR_MM_THUNK(name, letters, T)                                                         \
  void name##_call(ZEB_CSR_MM_OPERANDS(T)) {                                                       \
    name(&range_start, ranges_over_rows(letters) ? m : n, m, n, k, alpha, val, indx, pntrb, pntre, \
         b, ldb, c, ldc, beta);                                                                    \
  }
// The range runs over the n right-hand sides. They can be solved independently, while the rows of
// one solution depend on each other. c holds the right-hand sides on entry and the solutions on
// return.
#define ZEB_CSR_SM_THUNK(name, letters, T)                                     \
  void name##_call(ZEB_CSR_SM_OPERANDS(T)) {                                   \
    name(&range_start, n, m, n, alpha, val, indx, pntrb, pntre, c, ldc, flag); \
  }
// The range runs over the stored entries, so nnz is passed twice: as the end of the range and as
// the entry count. There is no beta among the arguments.
#define ZEB_COO_MV_THUNK(name, letters, T)                                \
  void name##_call(ZEB_COO_VECTOR_OPERANDS(T)) {                          \
    name(&range_start, nnz, m, k, alpha, val, rowind, colind, nnz, x, y); \
  }
// Only the kernel 1ng__f tries the buffers; for other letters the test stops at its first half.
// When the buffers are declined, C is still untouched, and the plain kernel does the whole product
// over columns 1 to n.
#define ZEB_COO_MM_THUNK(name, letters, T)                                                        \
  void name##_call(const int* m, const int* n, const int* k, const T* alpha, ZEB_COO_ARRAYS(T),   \
                   const T* b, const int* ldb, T* c, const int* ldc, const T* beta) {             \
    if (letters == spelled("1ng__f") &&                                                           \
        coo_mm_through_buffers(m, n, k, alpha, val, rowind, colind, nnz, b, ldb, c, ldc, beta)) { \
      return;                                                                                     \
    }                                                                                             \
    name(&range_start, n, m, k, alpha, val, rowind, colind, nnz, b, ldb, c, ldc, beta);           \
  }
// Solves in place, so there is no b. The range covers the columns 1 to n of c.
#define ZEB_COO_SM_THUNK(name, letters, T)                                                      \
  void name##_call(const int* m, const int* n, const int* k, const T* alpha, ZEB_COO_ARRAYS(T), \
                   T* c, const int* ldc) {                                                      \
    name(&range_start, n, m, k, alpha, val, rowind, colind, nnz, c, ldc);                       \
  }
// The range covers the columns 1 to n. Mind the order at the end: beta stands before c here, but
// after ldc in the CSR and COO products.
#define ZEB_DIA_MM_THUNK(name, letters, T)                                                      \
  void name##_call(const int* m, const int* n, const int* k, const T* alpha, ZEB_DIA_ARRAYS(T), \
                   const T* b, const int* ldb, const T* beta, T* c, const int* ldc) {           \
    name(&range_start, n, m, k, alpha, val, lval, idiag, ndiag, b, ldb, beta, c, ldc);          \
  }
// There is neither alpha nor k. The four arguments from off_first to main_end come from
// ZEB_DIA_LAYOUT and are handed on unchanged.
#define ZEB_DIA_SM_THUNK(name, letters, T)                                                    \
  void name##_call(const int* m, const int* n, ZEB_DIA_ARRAYS(T), T* c, const int* ldc,       \
                   ZEB_DIA_LAYOUT) {                                                          \
    name(&range_start, n, m, val, lval, idiag, ndiag, c, ldc, off_first, off_end, main_first, \
         main_end);                                                                           \
  }
// The first m ends the range and the second is the size of the matrix. beta stands between x and
// y.
#define ZEB_BSR_GEMV_THUNK(name, letters, T)                                  \
  void name##_call(ZEB_BSR_GEMV_OPERANDS(T)) {                                \
    name(&range_start, m, m, lb, alpha, val, indx, pntrb, pntre, x, beta, y); \
  }
// Called like the gemv thunk, but without beta.
#define ZEB_BSR_MV_THUNK(name, letters, T)                              \
  void name##_call(ZEB_BSR_MV_OPERANDS(T)) {                            \
    name(&range_start, m, m, lb, alpha, val, indx, pntrb, pntre, x, y); \
  }

/// The one COO mv kernel that has a thunk.
#define ZEB_COO_GENERAL_MV_KERNEL(X, p, T) ZEB_CODE(ng__, p, T, X, coo, mvout_par, 1, f)

// Defines one `_call` function for each kernel in a list and each type. The table rows below refer
// to these functions by name, so a list that goes through ZEB_THUNKS must also be expanded here,
// and before the tables.
ZEB_EACH_KERNEL(ZEB_CSR_MV_PAR_KERNELS, ZEB_CSR_MV_THUNK)
ZEB_EACH_KERNEL(ZEB_CSR_MM_PAR_KERNELS, ZEB_CSR_MM_THUNK)
ZEB_EACH_KERNEL(ZEB_CSR_SM_PAR_KERNELS, ZEB_CSR_SM_THUNK)
ZEB_EACH_KERNEL(ZEB_COO_GENERAL_MV_KERNEL, ZEB_COO_MV_THUNK)
ZEB_EACH_KERNEL(ZEB_COO_MM_PAR_KERNELS, ZEB_COO_MM_THUNK)
ZEB_EACH_KERNEL(ZEB_COO_SM_PAR_KERNELS, ZEB_COO_SM_THUNK)
ZEB_EACH_KERNEL(ZEB_DIA_MM_PAR_KERNELS, ZEB_DIA_MM_THUNK)
ZEB_EACH_KERNEL(ZEB_DIA_SM_PAR_KERNELS, ZEB_DIA_SM_THUNK)
ZEB_EACH_KERNEL(ZEB_BSR_GEMV_PAR_KERNELS, ZEB_BSR_GEMV_THUNK)
ZEB_EACH_KERNEL(ZEB_BSR_MV_PAR_KERNELS, ZEB_BSR_MV_THUNK)

/// A plain jump to the kernel. Its own address in a table would be bound when the library loads,
/// and not on the first call.
template <auto kernel, class... Arguments>
void direct(Arguments... arguments) {
  // A row names only the kernel, as direct<name>. The argument types are deduced from the function
  // type of the table, so a kernel that cannot be called with the operands of its table fails to
  // compile.
  kernel(arguments...);
}

}  // namespace

// The comma at the end belongs to the row: it lets several lists stand one after the other in one
// initializer.
#define ZEB_THUNK_ROW(name, letters, T) {letters, name##_call},
// For kernels whose own arguments already match the function type of the table.
#define ZEB_KERNEL_ROW(name, letters, T) {letters, direct<name>},
// KERNELS is itself a macro, a list that applies the row macro it is given to each of its kernels.
#define ZEB_THUNKS(KERNELS, p, T) KERNELS(ZEB_THUNK_ROW, p, T)
// Can be joined with ZEB_THUNKS in one table, as for the CSR products, because both make rows of
// the same type.
#define ZEB_DIRECT(KERNELS, p, T) KERNELS(ZEB_KERNEL_ROW, p, T)

/// The rows of the member `table` of the `tables` at hand.
#define ZEB_ROWS(table, ...) static constexpr decltype(tables::table)::row table[] = {__VA_ARGS__};

// clang-format off
#define ZEB_DEFINE_TABLES(p, T, R)                                                                 \
  template <>                                                                                      \
  const csr_tables<T>& csr_kernels() {                                                             \
    using tables = csr_tables<T>;                                                                  \
    ZEB_ROWS(mv, ZEB_THUNKS(ZEB_CSR_MV_PAR_KERNELS, p, T) ZEB_DIRECT(ZEB_CSR_MV_SEQ_KERNELS, p, T))\
    ZEB_ROWS(mm, ZEB_THUNKS(ZEB_CSR_MM_PAR_KERNELS, p, T) ZEB_DIRECT(ZEB_CSR_MM_SEQ_KERNELS, p, T))\
    ZEB_ROWS(sv, ZEB_DIRECT(ZEB_CSR_SV_SEQ_KERNELS, p, T))                                         \
    ZEB_ROWS(sm, ZEB_THUNKS(ZEB_CSR_SM_PAR_KERNELS, p, T))                                         \
    static constexpr tables all{{mv}, {mm}, {sv}, {sm}};                                           \
    return all;                                                                                    \
  }                                                                                                \
  template <>                                                                                      \
  const coo_tables<T>& coo_kernels() {                                                             \
    using tables = coo_tables<T>;                                                                  \
    ZEB_ROWS(mv_par, ZEB_DIRECT(ZEB_COO_MV_PAR_KERNELS, p, T))                                     \
    ZEB_ROWS(mv, ZEB_THUNKS(ZEB_COO_GENERAL_MV_KERNEL, p, T)                                       \
                 ZEB_DIRECT(ZEB_COO_MV_SEQ_KERNELS, p, T))                                         \
    ZEB_ROWS(sv, ZEB_DIRECT(ZEB_COO_SV_SEQ_KERNELS, p, T))                                         \
    ZEB_ROWS(mm, ZEB_THUNKS(ZEB_COO_MM_PAR_KERNELS, p, T))                                         \
    ZEB_ROWS(sm, ZEB_THUNKS(ZEB_COO_SM_PAR_KERNELS, p, T))                                         \
    static constexpr tables all{{mv_par}, {mv}, {sv}, {mm}, {sm}};                                 \
    return all;                                                                                    \
  }                                                                                                \
  template <>                                                                                      \
  const dia_tables<T>& dia_kernels() {                                                             \
    using tables = dia_tables<T>;                                                                  \
    ZEB_ROWS(mv_par, ZEB_DIRECT(ZEB_DIA_MV_PAR_KERNELS, p, T))                                     \
    ZEB_ROWS(sv, ZEB_DIRECT(ZEB_DIA_SV_SEQ_KERNELS, p, T))                                         \
    ZEB_ROWS(diagonal_sv, ZEB_DIRECT(ZEB_DIA_DIAGONAL_SV_KERNELS, p, T))                           \
    ZEB_ROWS(diagonal_sm, ZEB_DIRECT(ZEB_DIA_DIAGONAL_SM_KERNELS, p, T))                           \
    ZEB_ROWS(mm, ZEB_THUNKS(ZEB_DIA_MM_PAR_KERNELS, p, T))                                         \
    ZEB_ROWS(sm, ZEB_THUNKS(ZEB_DIA_SM_PAR_KERNELS, p, T))                                         \
    static constexpr tables all{{mv_par}, {sv}, {diagonal_sv}, {diagonal_sm}, {mm}, {sm}};         \
    return all;                                                                                    \
  }                                                                                                \
  template <>                                                                                      \
  const bsr_tables<T>& bsr_kernels() {                                                             \
    using tables = bsr_tables<T>;                                                                  \
    ZEB_ROWS(gemv, ZEB_THUNKS(ZEB_BSR_GEMV_PAR_KERNELS, p, T))                                     \
    ZEB_ROWS(mv, ZEB_THUNKS(ZEB_BSR_MV_PAR_KERNELS, p, T))                                         \
    static constexpr tables all{{gemv}, {mv}};                                                     \
    return all;                                                                                    \
  }
// clang-format on
ZEB_FOR_ALL_TYPES(ZEB_DEFINE_TABLES)

}  // namespace zeb::spblas
