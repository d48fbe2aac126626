/// Transposition in place. It needs no memory, so it cannot fail.

#include <algorithm>
#include <atomic>
#include <cstring>

#include "core/parallel.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/split.hpp"
#include "zeb_core/trans.hpp"

namespace zeb::core {
namespace {

constexpr overloads<ZEB_ALL(zeb_trans_zeb_, imatcopy_square_t_par)> offer_square;

int threads_for(size_t elements) { return elements < 50'000 ? 1 : zeb_serv_get_max_threads(); }

/// Exchanges the tile at (i0, j0) with its mirror image. Both pass through the stack, since the
/// columns of a matrix whose order is a power of two would push each other out of the cache.
template <class T, size_t tile>
void swap_tiles(size_t n, T* a, size_t i0, size_t j0) {
  const size_t height = std::min(tile, n - i0), width = std::min(tile, n - j0);
  alignas(64) real_t<T> room[2][tile * tile * reals_in<T>];
  T* const own = reinterpret_cast<T*>(room[0]);
  T* const mirror = reinterpret_cast<T*>(room[1]);
  for (size_t j = 0; j < width; ++j) std::copy_n(at(a, n, i0, j0 + j), height, own + j * tile);
  for (size_t i = 0; i < height; ++i) std::copy_n(at(a, n, j0, i0 + i), width, mirror + i * tile);
  for (size_t j = 0; j < width; ++j) {
    for (size_t i = 0; i < height; ++i) *at(a, n, i0 + i, j0 + j) = mirror[j + i * tile];
  }
  for (size_t i = 0; i < height; ++i) {
    for (size_t j = 0; j < width; ++j) *at(a, n, j0 + j, i0 + i) = own[i + j * tile];
  }
}

template <class T>
void transpose_square(size_t n, T* a) {
  if (offer_square(n, a, n) != 0) return;
  constexpr size_t tile = sizeof(T) > 8 ? 16 : 32;
  std::atomic<size_t> next_column = 0;
  run_sections(threads_for(n * n), [&](int, int) {
    for (size_t j0; (j0 = next_column.fetch_add(tile)) < n;) {
      for (size_t i0 = j0; i0 < n; i0 += tile) swap_tiles<T, tile>(n, a, i0, j0);
    }
  });
}

/// Transposes a rows x columns matrix whose elements are runs of `run` numbers, by following the
/// cycles of the permutation, each from its lowest place.
template <class T>
void transpose_by_cycles(size_t rows, size_t columns, size_t run, T* a) {
  const size_t places = rows * columns;
  const auto target_of = [=](size_t place) { return place % rows * columns + place / rows; };
  const auto is_lowest = [&](size_t first) {
    size_t place = target_of(first);
    while (place > first) place = target_of(place);
    return place == first;
  };
  constexpr size_t shortest_slice = 64;
  const size_t slices = std::min<size_t>(threads_for(places * run), run / shortest_slice);
  run_sections(static_cast<int>(slices), [&](int slice, int sections) {
    const size_t begin = run * slice / sections, end = run * (slice + 1) / sections;
    for (size_t first = 1; first + 1 < places; ++first) {
      if (!is_lowest(first)) continue;
      T* const held = a + first * run;
      for (size_t place = target_of(first); place != first; place = target_of(place)) {
        std::swap_ranges(held + begin, held + end, a + place * run + begin);
      }
    }
  });
}

/// For a matrix without gaps. If one side divides the other, it is a row or a column of squares.
template <class T>
void transpose(size_t rows, size_t columns, T* a) {
  const size_t side = std::min(rows, columns), squares = std::max(rows, columns) / side;
  if (side == 1) return;
  if (side * squares != std::max(rows, columns)) return transpose_by_cycles(rows, columns, 1, a);

  if (rows > columns) transpose_by_cycles(squares, side, side, a);
  for (size_t square = 0; square < squares; ++square)
    transpose_square(side, a + square * side * side);
  if (columns > rows) transpose_by_cycles(side, squares, side, a);
}

/// Gives the columns another distance.
template <class T>
void respace(size_t rows, size_t columns, T* a, size_t from, size_t to) {
  if (from == to) return;
  for (size_t step = 0; step < columns; ++step) {
    const size_t j = to < from ? step : columns - 1 - step;
    std::memmove(a + j * to, a + j * from, rows * sizeof(T));
  }
}

template <class T>
void scaled_in_place(char ordering, char trans, size_t rows, size_t columns, T alpha, T* a,
                     size_t lda, size_t ldb) {
  if (rows == 0 || columns == 0) return;
  if (upper_case(ordering) == 'R') std::swap(rows, columns);
  trans = upper_case(trans);

  respace(rows, columns, a, lda, rows);
  T* const end = a + rows * columns;
  if (trans == 'R' || trans == 'C') std::transform(a, end, a, conjugate<T>);
  if (alpha != T{1}) std::transform(a, end, a, [alpha](T x) { return alpha * x; });
  if (trans == 'T' || trans == 'C') {
    transpose(rows, columns, a);
    std::swap(rows, columns);
  }
  respace(rows, columns, a, rows, ldb);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_IMATCOPY(p, T, R) \
  ZEB_DEFINE(zeb_trans_zeb_##p##imatcopy, 8, zeb::core::scaled_in_place<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_IMATCOPY)
