/// Sequences of plane rotations on the calling thread. Rotations of neighbouring lines, the only
/// ones that the QR iterations use, have loops of their own; the other pivots are LAPACK's.

#include <algorithm>
#include <cstddef>

#include "core/openblas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/pack.hpp"

ZEB_OPENBLAS_REAL(ZEB_LASR, lasr)

namespace zeb::core {
namespace {

/// Rotations in the order of their turn. Each takes up a line that the one before it has left, so
/// that line stays in registers, and every element is loaded and stored once.
template <class T>
struct rotation_chain {
  int length;
  const T* c;
  const T* s;
  int direction;  ///< 1 or -1. Seen from the other end, a rotation has the opposite sine.
  T* first_line;
  std::ptrdiff_t to_next_line;

  rotation_chain(char direct, int rotations, const T* cosines, const T* sines, T* a,
                 std::ptrdiff_t line_distance)
      : length(rotations),
        c(direct == 'F' ? cosines : cosines + rotations - 1),
        s(direct == 'F' ? sines : sines + rotations - 1),
        direction(direct == 'F' ? 1 : -1),
        first_line(direct == 'F' ? a : a + rotations * line_distance),
        to_next_line(direction * line_distance) {}
};

/// Runs a chain over `count` packs of each line, which begin at `offset` and lie `spacing` apart.
/// One alone would wait for its own results.
template <class Pack, int count, class T>
void rotate_packs(const rotation_chain<T> chain, std::ptrdiff_t offset, std::ptrdiff_t spacing) {
  T* line = chain.first_line + offset;
  Pack carried[count];
  for (int i = 0; i < count; ++i) carried[i] = Pack::load(line + i * spacing);

  for (int g = 0; g < chain.length; ++g, line += chain.to_next_line) {
    const T c = chain.c[g * chain.direction];
    const T s = chain.s[g * chain.direction] * static_cast<T>(chain.direction);
    // As in LAPACK, an identity does not spread an infinity to the neighbouring line.
    const bool identity = c == 1 && s == 0;
#pragma GCC unroll 8
    for (int i = 0; i < count; ++i) {
      const Pack x = carried[i], y = Pack::load(line + chain.to_next_line + i * spacing);
      if (identity) [[unlikely]] {
        x.store(line + i * spacing);
        carried[i] = y;
      } else {
        (y * s + x * c).store(line + i * spacing);
        carried[i] = y * c - x * s;
      }
    }
  }
  for (int i = 0; i < count; ++i) carried[i].store(line + i * spacing);
}

template <class T>
void rotate_from_left(char direct, int m, int n, const T* c, const T* s, T* a, std::ptrdiff_t lda) {
  const rotation_chain<T> chain(direct, m - 1, c, s, a, 1);
  for_each_group<8>(0, n, [&](int first, auto columns) {
    rotate_packs<pack<T, 1>, columns>(chain, first * lda, lda);
  });
}

/// In chains short enough for the prefetcher to follow each column.
template <int bytes, class T>
void rotate_from_right(char direct, int m, int n, const T* c, const T* s, T* a, int lda) {
  constexpr int longest_chain = 32;
  for (int done = 0, length = 0; done < n - 1; done += length) {
    length = std::min(longest_chain, n - 1 - done);
    const int g = direct == 'F' ? done : n - 1 - done - length;
    const rotation_chain<T> chain(direct, length, c + g, s + g, at(a, lda, 0, g), lda);
    for_each_strip<T, bytes>(m, [&]<class Pack>(int row, Pack, auto packs) {
      rotate_packs<Pack, packs>(chain, row, Pack::size);
    });
  }
}

template <class T>
void apply_sequence(char side, char pivot, char direct, int m, int n, const T* c, const T* s, T* a,
                    int lda) {
  const bool served_here = (side == 'L' || side == 'R') && pivot == 'V' &&
                           (direct == 'F' || direct == 'B') && m > 0 && n > 0 && lda >= m;
  if (!served_here) return openblas::lasr(side, pivot, direct, m, n, c, s, a, lda);
  if ((side == 'L' ? m : n) == 1) return;
  with_widest_vectors([&](auto bytes) {
    if (side == 'L') {
      rotate_from_left(direct, m, n, c, s, a, lda);
    } else {
      rotate_from_right<bytes>(direct, m, n, c, s, a, lda);
    }
  });
}

/// All sequences on one strip of A after the other, so that a strip is fetched only once.
template <class T>
void apply_sequences(char side, char pivot, char direct, int m, int n, int k, const T* cs, int ldcs,
                     T* a, int lda, T*, void*, void*) {
  const int wrong = pivot != 'V' && pivot != 'T' && pivot != 'B' ? 2
                    : direct != 'F' && direct != 'B'             ? 3
                                                                 : 0;
  if (wrong != 0) return static_cast<void>(bad_argument(routine_name<T>("LASR3"), wrong));

  const bool left = side == 'L';
  const int veclen = left ? n : m, widest_strip = left ? 8 : 256;
  for (int first = 0, width = 0; first < veclen; first += width) {
    width = std::min(widest_strip, veclen - first);
    for (std::ptrdiff_t sequence = 0; sequence < k; ++sequence) {
      const T* const c = at(cs, ldcs, 0, 2 * sequence);
      if (left) {
        apply_sequence('L', pivot, direct, m, width, c, c + ldcs, at(a, lda, 0, first), lda);
      } else {
        apply_sequence('R', pivot, direct, width, n, c, c + ldcs, a + first, lda);
      }
    }
  }
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_ROTATIONS(p, T, R)                                   \
  ZEB_DEFINE(zeb_lapack_##p##lasr, 9, zeb::core::apply_sequence<T>)     \
  ZEB_DEFINE(zeb_lapack_x##p##lasr3, 13, zeb::core::apply_sequences<T>) \
  ZEB_DEFINE(zeb_lapack_x##p##lasr3_csd, 13, zeb::core::apply_sequences<T>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_ROTATIONS)
