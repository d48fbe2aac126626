/// Reduces a band matrix in a full array to real upper bidiagonal form by plane rotations. Each one
/// that removes an element of the band makes one just outside it, which further rotations chase off
/// the end of the matrix. The array has room for that element, so no workspace is needed.

#include <algorithm>
#include <cmath>

#include "core/openblas.hpp"
#include "zeb_core/argument_checks.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/reductions.hpp"

#define ZEB_LARTG(name, T, R) void name(const T* f, const T* g, R* cosine, T* sine, T* r)
ZEB_OPENBLAS_ALL(ZEB_LARTG, lartg)

namespace zeb::core {
namespace {

/// The rows or the columns of a matrix. Those of a matrix that is not wanted have length 0.
template <class T>
struct lines {
  T* data;
  int length;
  int between, along;  ///< The steps from line to line, and from element to element of one.

  T* element(int line, int index) const {
    return at(data, between, 0, line) + std::ptrdiff_t{index} * along;
  }

  void rotate(int kept, int cleared, real_t<T> cosine, T sine) const {
    if (length > 0) rot(length, element(kept, 0), along, element(cleared, 0), along, cosine, sine);
  }

  void scale(int line, T factor) const {
    if (length > 0) scal(length, factor, element(line, 0), along);
  }

  /// The same lines from element `first` to element `last`.
  lines part(int first, int last) const {
    return {element(0, first), last - first + 1, between, along};
  }
};

template <class T>
lines<T> rows_of(T* a, int lda, int columns) {
  return {a, columns, 1, lda};
}

template <class T>
lines<T> columns_of(T* a, int lda, int rows) {
  return {a, rows, lda, 1};
}

/// What a transformation from one side works on: the rows of A, or its columns.
template <class T>
struct side {
  lines<T> a;
  int reach;        ///< How far beyond the diagonal a line of A runs.
  lines<T> factor;  ///< Q or P', which takes the inverse of each transformation.
  lines<T> c;       ///< Takes each transformation as A does.

  /// Makes element `index` of line `cleared` zero by a rotation with line `kept`. Apart from that
  /// element, both lines are zero outside first to last.
  void clear(int kept, int cleared, int index, int first, int last) const {
    real_t<T> cosine;
    T sine, r;
    openblas::lartg(a.element(kept, index), a.element(cleared, index), &cosine, &sine, &r);
    a.part(first, last).rotate(kept, cleared, cosine, sine);
    *a.element(kept, index) = r;
    *a.element(cleared, index) = 0;
    factor.rotate(kept, cleared, cosine, conjugate(sine));
    c.rotate(kept, cleared, cosine, sine);
  }

  /// Turns a line that begins with element `index`, and has one more at most, until that is real.
  void make_real(int line, int index) const {
    T& leading = *a.element(line, index);
    if (std::imag(leading) == 0) return;
    const real_t<T> magnitude = std::abs(leading);
    const T phase = leading / magnitude;
    leading = magnitude;
    if (index + 1 < a.length) *a.element(line, index + 1) *= conjugate(phase);
    factor.scale(line, phase);
    c.scale(line, conjugate(phase));
  }
};

/// Clears an element with the line before it. That line becomes one element too long, which the
/// other side clears, and so on in turns.
template <class T>
void chase(const side<T>* turn, const side<T>* next, int line, int index) {
  while (*turn->a.element(line, index) != T{0}) {
    const int room = turn->a.length - 1 - line;
    const int last = line + std::min(turn->reach, room);
    turn->clear(line - 1, line, index, index, last);
    if (turn->reach > room) return;
    index = line - 1;
    line = last;
    std::swap(turn, next);
  }
}

template <class T>
void reduce_band(const side<T>& left, const side<T>& right) {
  const int m = right.a.length, n = left.a.length, order = std::min(m, n);
  for (int i = 0; i < order; ++i) {
    for (int k = std::min(right.reach, m - 1 - i); k >= 1; --k) chase(&left, &right, i + k, i);
    for (int k = std::min(left.reach, n - 1 - i); k >= 2; --k) chase(&right, &left, i + k, i);
  }
  // A wide matrix is left with an element in column m, which moves up that column and out.
  if (m < n) {
    for (int i = m - 1; i >= 0; --i) right.clear(i, m, i, std::max(0, i - 1), i);
  }
  for (int i = 0; i < order; ++i) {
    left.make_real(i, i);
    if (i + 1 < order) right.make_real(i + 1, i);
  }
}

template <class T>
void clear_outside_band(int m, int n, int kl, int ku, T* a, int lda) {
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < m; ++i) {
      if (i - j > kl || j - i > ku) *at(a, lda, i, j) = 0;
    }
  }
}

template <class T>
void reduce(char vect, const void* /*reserved*/, int m, int n, int ncc, int kl, int ku, T* ab,
            int ldab, T* q, int ldq, T* pt, int ldpt, T* c, int ldc, T* /*work*/, int& info) {
  info = check_arguments(routine_name<T>("GBBRDM"), {{14, ncc > 0 && ldc < m}});
  if (info != 0 || m == 0 || n == 0) return;

  const int q_order = vect == 'Q' || vect == 'B' ? m : 0;
  const int pt_order = vect == 'P' || vect == 'B' ? n : 0;
  laset('F', q_order, q_order, T{0}, T{1}, q, ldq);
  laset('F', pt_order, pt_order, T{0}, T{1}, pt, ldpt);
  clear_outside_band(m, n, kl, ku, ab, ldab);

  // The result has a diagonal above the main one even if A has none.
  reduce_band<T>(
      {.a = rows_of(ab, ldab, n),
       .reach = std::max(ku, 1),
       .factor = columns_of(q, ldq, q_order),
       .c = rows_of(c, ldc, ncc)},
      {.a = columns_of(ab, ldab, m), .reach = kl, .factor = rows_of(pt, ldpt, pt_order), .c = {}});
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_GBBRDM(p, T, R) ZEB_DEFINE(zeb_lapack_x##p##gbbrdm, 17, zeb::core::reduce<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_GBBRDM)
