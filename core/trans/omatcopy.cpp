#include <algorithm>
#include <utility>

#include "zeb_core/define.hpp"
#include "zeb_core/trans.hpp"

namespace zeb::core {
namespace {

/// b[i row_step + j column_step] := f(A(i, j)), by tiles whose cache lines stay in the first cache.
template <class T, class Function>
void copy_by_tiles(size_t rows, size_t columns, const T* a, size_t lda, T* b, size_t row_step,
                   size_t column_step, Function f) {
  constexpr size_t tile = 128 / sizeof(T);
  for (size_t j0 = 0; j0 < columns; j0 += tile) {
    const size_t j1 = std::min(j0 + tile, columns);
    for (size_t i = 0; i < rows; ++i) {
      for (size_t j = j0; j < j1; ++j) b[i * row_step + j * column_step] = f(a[i + j * lda]);
    }
  }
}

template <class T>
void scaled_copy(char ordering, char trans, size_t rows, size_t columns, T alpha, const T* a,
                 size_t lda, T* b, size_t ldb) {
  if (upper_case(ordering) == 'R') std::swap(rows, columns);
  trans = upper_case(trans);
  const bool transposed = trans == 'T' || trans == 'C';
  const bool conjugated = trans == 'R' || trans == 'C';
  copy_by_tiles(rows, columns, a, lda, b, transposed ? ldb : 1, transposed ? 1 : ldb, [=](T x) {
    if (conjugated) x = conjugate(x);
    // A complex product with 1 would turn an infinite part into NaN.
    return alpha == T{1} ? x : alpha * x;
  });
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_OMATCOPY(p, T, R) \
  ZEB_DEFINE(zeb_trans_zeb_##p##omatcopy, 9, zeb::core::scaled_copy<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_OMATCOPY)
