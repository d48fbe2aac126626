/// The named COO kernels. Each hands its letters to one of a few functions, which are kept out of
/// line because hundreds of kernels share them.

#include "zeb_core/spblas/coo.hpp"

#include <algorithm>

#include "core/spblas/kernels.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::core::spblas {
namespace {

/// The entries chained row by row, for a solve. Without memory for the chains, every row is
/// searched for among all entries.
template <class T>
struct coo_rows : whole_rows {
  template <class Visit>
  void walk(int i, Visit visit) const {
    for (int e = head ? head[i] : search(i, 0); e < nnz; e = head ? next[e] : search(i, e + 1)) {
      entries.walk(e, visit);
    }
  }

  /// The first entry of row i from `entry` on, or nnz.
  int search(int i, int entry) const {
    while (entry < nnz && entries.row_of(entry) != i) ++entry;
    return entry;
  }

  /// Builds the chains of m rows in `links`, which holds m + nnz integers.
  void chain(int m, int* links) {
    head = links;
    next = links + m;
    std::fill_n(head, m, nnz);
    for (int e = nnz - 1; e >= 0; --e) next[e] = std::exchange(head[entries.row_of(e)], e);
  }

  coo_entries<T> entries;
  int nnz;
  int* head = nullptr;
  int* next = nullptr;
};

/// y += alpha M x for a diagonal M. Its kernel also serves the transpose with the index arrays in
/// their places, so the row of any other entry may lie beyond y.
template <class T>
void add_stored_diagonal(matrix_form form, coo_entries<T> a, share entries, product<T> operands) {
  if (form.takes_nothing()) return;
  for (int e = entries.first; e < entries.end(); ++e) {
    if (a.rowind[e] != a.colind[e]) continue;
    const int i = a.row_of(e);
    operands.c(i, 0) += operands.alpha * (form.value(a.val[e]) * operands.b(i, 0));
  }
}

template <class T>
[[gnu::noipa]] void coo_mv(kernel_letters letters, share entries, ZEB_COO_VECTOR_OPERANDS(T)) {
  const matrix_form form(letters);
  const coo_entries<T> a{val, rowind, colind, index_base(letters.base == '1')};
  const product<T> operands = vector_product(*alpha, x, y);
  if (form.type == 'd') {
    add_stored_diagonal(form, a, below(entries, *nnz), operands);
  } else {
    add_product(form, a, below(entries, *nnz), operands);
  }
  if (entries.first == 0) add_unit_diagonal(form, {0, std::min(*m, *k)}, operands);
}

template <class T>
[[gnu::noipa]] void coo_mm(kernel_letters letters, share columns, ZEB_COO_MM_OPERANDS(T)) {
  const matrix_form form(letters);
  const coo_entries<T> a{val, rowind, colind, index_base(letters.base == '1')};
  const bool row_major = letters.layout == 'c';
  const product<T> operands{*alpha, laid_out(row_major, b, *ldb), laid_out(row_major, c, *ldc),
                            columns};
  scale(*beta, operands.c, {0, *m}, columns);
  add_product(form, a, {0, *nnz}, operands);
  add_unit_diagonal(form, {0, std::min(*m, *k)}, operands);
}

template <class T>
[[gnu::noipa]] void coo_solve(kernel_letters letters, int m, ZEB_COO_ARRAYS(T), view<T> c,
                              share columns) {
  if (m <= 0 || columns.empty()) return;
  coo_rows<T> a{{}, {val, rowind, colind, index_base(letters.base == '1')}, std::max(*nnz, 0)};
  const scratch<int> links(std::size_t{0} + m + a.nnz);
  if (links.granted_or_warn(routine_name<T>("COOSM"))) a.chain(m, links.data());
  solve(matrix_form(letters), a, {0, m}, c, columns);
}

/// `result` first holds B by rows, so that an entry meets neighbours in memory on both sides.
template <class T>
void buffered_mm(int first, int last, int m, int k, T alpha, const T* val, const int* rowind,
                 const int* colind, int nnz, const T* b, int ldb, T*, const int*, T* result,
                 T* sums) {
  const share columns{0, last - first + 1};
  const auto b_by_rows = laid_out(true, result, columns.count);
  const auto sums_by_rows = laid_out(true, sums, columns.count);
  for_each_element(b_by_rows, {0, k}, columns,
                   [=](int i, int j) { b_by_rows(i, j) = *at(b, ldb, i, first - 1 + j); });

  const product<T> operands{alpha, laid_out<const T>(true, result, columns.count), sums_by_rows,
                            columns};
  add_product(matrix_form(spelled("1ng__c")), coo_entries<T>{val, rowind, colind, 1}, {0, nnz},
              operands);

  const auto by_columns = laid_out(false, result, std::max(m, k));
  for_each_element(by_columns, {0, m}, columns,
                   [=](int i, int j) { by_columns(i, j) = sums_by_rows(i, j); });
}

}  // namespace
}  // namespace zeb::core::spblas

using namespace zeb::core::spblas;

#define ZEB_EXPORT_MV_PAR(name, letters, T)                                                \
  void name(ZEB_RANGE, ZEB_COO_VECTOR_OPERANDS(T)) noexcept {                              \
    coo_mv(letters, range_of(*first, *last), m, k, alpha, val, rowind, colind, nnz, x, y); \
  }
#define ZEB_EXPORT_MV_SEQ(name, letters, T)                                  \
  void name(ZEB_COO_VECTOR_OPERANDS(T)) noexcept {                           \
    coo_mv(letters, {0, *nnz}, m, k, alpha, val, rowind, colind, nnz, x, y); \
  }
#define ZEB_EXPORT_MM_PAR(name, letters, T)                                                    \
  void name(ZEB_RANGE, ZEB_COO_MM_OPERANDS(T)) noexcept {                                      \
    coo_mm(letters, range_of(*first, *last), m, k, alpha, val, rowind, colind, nnz, b, ldb, c, \
           ldc, beta);                                                                         \
  }
#define ZEB_EXPORT_SV_SEQ(name, letters, T)                                                   \
  void name(const int* m, const int*, const T*, ZEB_COO_ARRAYS(T), const T*, T* y) noexcept { \
    coo_solve(letters, *m, val, rowind, colind, nnz, as_column(y), one_column);               \
  }
#define ZEB_EXPORT_SM_PAR(name, letters, T)                                                    \
  void name(ZEB_RANGE, const int* m, const int*, const T*, ZEB_COO_ARRAYS(T), T* c,            \
            const int* ldc) noexcept {                                                         \
    coo_solve(letters, *m, val, rowind, colind, nnz, laid_out(letters.layout == 'c', c, *ldc), \
              range_of(*first, *last));                                                        \
  }
#define ZEB_EXPORT_BUFFERED_MM(p, T, R) \
  ZEB_DEFINE(zeb_spblas_##p##coo1ng__c__mmout_par, 15, buffered_mm<T>)

ZEB_EACH_KERNEL(ZEB_COO_MV_PAR_KERNELS, ZEB_EXPORT_MV_PAR)
ZEB_EACH_KERNEL(ZEB_COO_MV_SEQ_KERNELS, ZEB_EXPORT_MV_SEQ)
ZEB_EACH_KERNEL(ZEB_COO_MM_PAR_KERNELS, ZEB_EXPORT_MM_PAR)
ZEB_EACH_KERNEL(ZEB_COO_SV_SEQ_KERNELS, ZEB_EXPORT_SV_SEQ)
ZEB_EACH_KERNEL(ZEB_COO_SM_PAR_KERNELS, ZEB_EXPORT_SM_PAR)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_BUFFERED_MM)
