#include <algorithm>
#include <utility>

#include "zeb_core/define.hpp"
#include "zeb_core/trans.hpp"

namespace zeb::core {
namespace {

/// The distances to the next row and to the next column.
struct steps {
  size_t row, column;
};

/// B(i, j) := f(A(i, j)), by tiles whose cache lines stay in the first cache.
template <class T, class Function>
void copy_by_tiles(size_t rows, size_t columns, const T* a, steps in_a, T* b, steps in_b,
                   Function f) {
  constexpr size_t tile = 128 / sizeof(T);
  for (size_t j0 = 0; j0 < columns; j0 += tile) {
    const size_t j1 = std::min(j0 + tile, columns);
    for (size_t i = 0; i < rows; ++i) {
      for (size_t j = j0; j < j1; ++j) {
        b[i * in_b.row + j * in_b.column] = f(a[i * in_a.row + j * in_a.column]);
      }
    }
  }
}

template <class T>
void scaled_copy(char ordering, char trans, size_t rows, size_t columns, T alpha, const T* a,
                 size_t lda, size_t stride_a, T* b, size_t ldb, size_t stride_b) {
  if (upper_case(ordering) == 'R') std::swap(rows, columns);
  trans = upper_case(trans);
  const bool transposed = trans == 'T' || trans == 'C';
  const bool conjugated = trans == 'R' || trans == 'C';
  const auto scaled = [=](T x) {
    if (conjugated) x = conjugate(x);
    // A complex product with 1 would turn an infinite part into NaN.
    return alpha == T{1} ? x : alpha * x;
  };
  // Across columns whose distance is a power of two, a tile does not stay in the cache. But up to
  // four rows are not worth a loop along each column.
  if (!transposed && stride_a == 1 && stride_b == 1 && rows > 4) {
    for (size_t j = 0; j < columns; ++j) {
      for (size_t i = 0; i < rows; ++i) b[i + j * ldb] = scaled(a[i + j * lda]);
    }
    return;
  }
  const steps in_b = transposed ? steps{ldb, stride_b} : steps{stride_b, ldb};
  copy_by_tiles(rows, columns, a, {stride_a, lda}, b, in_b, scaled);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_OMATCOPY(p, T, R)                                                              \
  ZEB_DEFINE_LONG(                                                                                \
      ZEB_OMATCOPY(zeb_trans_zeb_##p##omatcopy, T, R),                                            \
      zeb::core::scaled_copy(ordering, trans, rows, columns, alpha, a, lda, 1, b, ldb, 1))        \
  ZEB_DEFINE_LONG(ZEB_OMATCOPY2_SEQ(zeb_trans_zeb_##p##omatcopy2_seq, T, R),                      \
                  zeb::core::scaled_copy(ordering, trans, rows, columns, alpha, a, lda, stride_a, \
                                         b, ldb, stride_b))
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_OMATCOPY)
