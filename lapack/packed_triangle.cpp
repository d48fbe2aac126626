/// Copies a block between a packed triangle and a full array. The core's kernels know the packed
/// layout; a block that the array holds transposed is turned tile by tile on the way.
///
/// Both directions are one body: of the element types Packed and Full, the const one is the source.

#include "zeb_core/lapack/packed_triangle.hpp"

#include <algorithm>
#include <cstdint>
#include <type_traits>

#include "zeb_core/argument_checks.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/split.hpp"
#include "zeb_core/trans.hpp"

namespace zeb::lapack {
namespace {

/// The width of a piece of columns, and the edge of a tile.
constexpr int nb = 24;

/// Rows and columns of the matrix, counted from 0.
struct block {
  share rows, columns;

  /// A part of this block, given relative to its first element.
  block part(share some_rows, share some_columns) const {
    return {{rows.first + some_rows.first, some_rows.count},
            {columns.first + some_columns.first, some_columns.count}};
  }

  bool is_strictly_inside(char uplo) const {
    return uplo == 'L' ? columns.end() <= rows.first : rows.end() <= columns.first;
  }
};

template <class Packed>
struct packed_triangle {
  char uplo;
  int n;
  Packed* ap;

  /// Fills the triangle from an array that holds the block untransposed, or the other way round.
  void copy(block part, auto* a, int lda) const {
    const auto run = [&](auto kernel) {
      kernel(uplo, ap, n, part.rows.first + 1, part.columns.first + 1, part.rows.count,
             part.columns.count, a, lda);
    };
    if constexpr (std::is_const_v<Packed>) {
      run(core::ppunpack);
    } else {
      run(core::pppack);
    }
  }
};

/// Calls visit(staged, held) for the elements of a tile that lie in the triangle: their places in
/// the staging tile and in the array that holds the tile transposed.
void for_each_element(char uplo, block tile, auto* staging, auto* a, int lda, auto visit) {
  for (int q = 0; q < tile.columns.count; ++q) {
    const share inside = core::rows_in_triangle(uplo, tile.rows, tile.columns.first + q);
    for (int row = inside.first; row < inside.end(); ++row) {
      const int p = row - tile.rows.first;
      visit(*at(staging, nb, p, q), *at(a, lda, q, p));
    }
  }
}

/// Packs one tile.
template <class T>
void copy_tile(packed_triangle<T> triangle, char trans, block tile, T* staging, const T* a,
               int lda) {
  if (tile.is_strictly_inside(triangle.uplo)) {
    core::omatcopy('C', trans, tile.columns.count, tile.rows.count, T{1}, a, lda, staging, nb);
  } else {
    for_each_element(triangle.uplo, tile, staging, a, lda,
                     [=](T& staged, T held) { staged = trans == 'C' ? conjugate(held) : held; });
  }
  triangle.copy(tile, staging, nb);
}

/// Unpacks one tile.
template <class T>
void copy_tile(packed_triangle<const T> triangle, char trans, block tile, T* staging, T* a,
               int lda) {
  triangle.copy(tile, staging, nb);
  if (tile.is_strictly_inside(triangle.uplo)) {
    core::omatcopy('C', trans, tile.rows.count, tile.columns.count, T{1}, staging, nb, a, lda);
  } else {
    for_each_element(triangle.uplo, tile, staging, a, lda, [=](const T& staged, T& held) {
      held = trans == 'C' ? conjugate(staged) : staged;
    });
  }
}

template <class Packed, class Full>
void copy_by_tiles(packed_triangle<Packed> triangle, char trans, block whole, Full* a, int lda) {
  alignas(16) std::remove_const_t<Full> staging[nb * nb];
  for_each_block(whole.columns.count, nb, [&](share columns) {
    for_each_block(whole.rows.count, nb, [&](share rows) {
      copy_tile(triangle, trans, whole.part(rows, columns), staging,
                at(a, lda, columns.first, rows.first), lda);
    });
  });
}

template <class Packed, class Full>
void copy_by_columns(packed_triangle<Packed> triangle, block whole, Full* a, int lda) {
  for_each_block(whole.columns.count, nb, [&](share columns) {
    triangle.copy(whole.part({0, whole.rows.count}, columns), at(a, lda, 0, columns.first), lda);
  });
}

/// Whether `count` rows or columns from `first` (from 1) on end within the matrix.
bool fits(std::int64_t first, int count, int n) { return count >= 0 && count <= n - first + 1; }

template <class Packed, class Full>
void copy_block(char uplo, char trans, int n, Packed* ap, int i, int j, int rows, int cols, Full* a,
                int lda, int& info) {
  info = -first_wrong({{1, !names_triangle(uplo)},
                       {2, !names_operation(trans)},
                       {3, n < 0},
                       {5, i < 1 || i > n},
                       {6, uplo == 'U' ? j < i || j > n : j > i || j < 1},
                       {7, !fits(i, rows, n)},
                       {8, !fits(j, cols, n)},
                       {10, lda < std::max(1, trans == 'N' ? rows : cols)}});
  if (info != 0) return;

  const packed_triangle<Packed> triangle{uplo, n, ap};
  const block whole{{i - 1, rows}, {j - 1, cols}};
  if (trans == 'N') {
    copy_by_columns(triangle, whole, a, lda);
  } else {
    copy_by_tiles(triangle, trans, whole, a, lda);
  }
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_PACKED_TRIANGLE(p, T, R)                                   \
  ZEB_DEFINE(zeb_lapack_##p##tppack, 11, zeb::lapack::copy_block<T, const T>) \
  ZEB_DEFINE(zeb_lapack_##p##tpunpack, 11, zeb::lapack::copy_block<const T, T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_PACKED_TRIANGLE)
