/// Products and triangular solves with one column, by loops that neither pack nor lock. A sparse
/// factor consists mostly of blocks so small that a BLAS would spend longer preparing than
/// computing.
#pragma once

#include <algorithm>
#include <cstddef>
#include <utility>

#include "zeb_core/pack.hpp"
#include "zeb_core/scalar.hpp"
#include "zeb_core/simd.hpp"
#include "zeb_core/split.hpp"

namespace zeb {

/// x / d. The squared modulus of a complex d is formed in a wider exponent range, where it neither
/// overflows nor vanishes.
template <class T>
T quotient(T x, T d) {
  if constexpr (is_complex<T>) {
    using R = real_t<T>;
    if (d.imag() == 0) return x / d.real();
    using wide = std::conditional_t<std::is_same_v<R, float>, double, long double>;
    const wide a = x.real(), c = x.imag(), u = d.real(), v = d.imag();
    const wide squared_modulus = u * u + v * v;
    return {static_cast<R>((a * u + c * v) / squared_modulus),
            static_cast<R>((c * u - a * v) / squared_modulus)};
  } else {
    return x / d;
  }
}

template <class T>
constexpr T conjugate_if(bool wanted, T x) {
  return wanted ? conjugate(x) : x;
}

/// Flips the signs of the imaginary parts; a second call restores every bit.
template <class T>
void conjugate_in_place(int rows, int columns, T* a, std::ptrdiff_t ld) {
  for (int j = 0; is_complex<T> && j < columns; ++j) {
    T* const column = at(a, ld, 0, j);
    for (int i = 0; i < rows; ++i) column[i] = conjugate(column[i]);
  }
}

/// A column-major block, or its conjugate.
template <class T>
struct dense_block {
  T* a;
  int rows, columns, ld;
  bool conjugated = false;

  dense_block part(share row_share, share column_share) const {
    return {at(a, ld, row_share.first, column_share.first), row_share.count, column_share.count, ld,
            conjugated};
  }

  operator dense_block<const T>() const { return {a, rows, columns, ld, conjugated}; }
};

/// Which triangle of a square block is meant, and in which form.
struct triangle {
  bool upper;  ///< As it is stored.
  bool transposed;
  bool conjugated;
  bool unit;  ///< The diagonal counts as 1 and is not read.

  bool is_solved_downwards() const { return upper == transposed; }
};

/// Each library holds one instance for each element type.
template <class T>
struct column_loops {
  /// y := alpha A x, added to y if `accumulate`. A has at least one column.
  static void multiply(T alpha, dense_block<const T> a, const T* x, T* y, bool accumulate);

  /// y += alpha transpose(A) x.
  static void add_transposed_product(T alpha, dense_block<const T> a, const T* x, T* y);

  /// x := inverse(triangle of A) x.
  static void solve(triangle shape, int order, const T* a, int lda, T* x);
};

extern template struct column_loops<float>;
extern template struct column_loops<double>;
extern template struct column_loops<zeb_complex_float>;
extern template struct column_loops<zeb_complex_double>;

namespace detail {

template <class T, int size>
using pack = core::pack<T, size>;

/// Calls body(a pack) for the largest kind of pack, up to `size` elements, that `rows` can fill.
template <class T, int size, class Body>
void with_pack_for(int rows, const Body& body) {
  if (rows >= size) {
    body(pack<T, size>{});
  } else if constexpr (size > 1) {
    with_pack_for<T, size / 2>(rows, body);
  }
}

template <class T, int size>
pack<T, size> conjugate_if(bool wanted, pack<T, size> x) {
  if constexpr (is_complex<T>) {
    if (!wanted) return x;
    return [&]<int... lane>(std::integer_sequence<int, lane...>)->pack<T, size> {
      return {x.values * decltype(x.values){(lane % 2 == 0 ? 1 : -1)...}};
    }
    (std::make_integer_sequence<int, 2 * size>{});
  } else {
    return x;
  }
}

/// x with zeros in all but its last `kept` elements.
template <class T, int size>
pack<T, size> last_of(int kept, pack<T, size> x) {
  if constexpr (size == 1) {
    return kept > 0 ? x : pack<T, size>{};
  } else {
    using vector = decltype(x.values);
    using integer = std::conditional_t<sizeof(real_t<T>) == 4, int, long>;
    using integers [[gnu::vector_size(sizeof(vector))]] = integer;
    return [&]<int... lane>(std::integer_sequence<int, lane...>)->pack<T, size> {
      // A sign in place of a comparison: GCC 13 and 14 crash where AVX-512 code keeps its mask.
      const integers sign = size - kept - 1 - integers{(lane / reals_in<T>)...};
      const integers is_kept = sign >> (8 * sizeof(integer) - 1);
      return {reinterpret_cast<vector>(is_kept & reinterpret_cast<integers>(x.values))};
    }
    (std::make_integer_sequence<int, size * reals_in<T>>{});
  }
}

/// A x for `packs` packs of rows from `row` on. A conjugate A is conj(A conj(x)).
template <class Pack, int packs, class T>
void multiply_strip(T alpha, dense_block<const T> a, int row, const T* x, Pack (&sums)[packs]) {
  for (Pack& sum : sums) sum = Pack{};
  for (int j = 0; j < a.columns; ++j) {
    const T* const strip = at(a.a, a.ld, row, j);
    const T factor = zeb::conjugate_if(a.conjugated, x[j]);
    for (int p = 0; p < packs; ++p) sums[p] += Pack::load(strip + p * Pack::size) * factor;
  }
  for (Pack& sum : sums) sum = conjugate_if(a.conjugated, sum) * alpha;
}

/// The rows that do not fill a pack are taken by one that overlaps the pack before it.
template <class Pack, class T>
void multiply_by_packs(T alpha, dense_block<const T> a, const T* x, T* y, bool accumulate) {
  const int last = a.rows - Pack::size;
  Pack tail[1];
  multiply_strip(alpha, a, last, x, tail);
  if (accumulate) tail[0] += Pack::load(y + last);
  core::for_each_group<4>(0, blocks_for(last, Pack::size), [&](int index, auto packs) {
    Pack sums[packs];
    multiply_strip(alpha, a, index * Pack::size, x, sums);
    for (int p = 0; p < packs; ++p) {
      T* const target = y + (index + p) * Pack::size;
      accumulate ? sums[p].add_to(target) : sums[p].store(target);
    }
  });
  tail[0].store(y + last);
}

/// Four columns at a time, so that x is loaded once for four independent sums.
template <class Pack, class T>
void add_dot_products(T alpha, dense_block<const T> a, const T* x, T* y) {
  // A pack's dot product conjugates A, and transpose(A) x is conj(adjoint(A) conj(x)).
  const bool mirrored = !a.conjugated;
  const int last = a.rows - Pack::size, whole = round_up(last, Pack::size);
  const auto rows_left = [&](Pack x_or_a) { return last_of(a.rows - whole, x_or_a); };
  const Pack tail = rows_left(conjugate_if(mirrored, Pack::load(x + last)));
  core::for_each_group<4>(0, a.columns, [&](int first, auto width) {
    typename Pack::dot_product sums[width];
    const auto rows_of_a = [&](int row, int j) {
      return Pack::load(at(a.a, a.ld, row, first + j));
    };
    for (int row = 0; row < whole; row += Pack::size) {
      const Pack factors = conjugate_if(mirrored, Pack::load(x + row));
      for (int j = 0; j < width; ++j) sums[j].add(rows_of_a(row, j), factors);
    }
    for (int j = 0; j < width; ++j) {
      sums[j].add(rows_left(rows_of_a(last, j)), tail);
      y[first + j] += alpha * zeb::conjugate_if(mirrored, sums[j].total());
    }
  });
}

/// The order of the triangles along the diagonal that are solved element by element.
constexpr int scalar_triangle = 8;

/// Transposed and reversed as needed, every case is a lower triangle.
template <class T>
void solve_scalar_triangle(triangle shape, int order, const T* a, std::ptrdiff_t lda, T* x) {
  const std::ptrdiff_t step = shape.is_solved_downwards() ? 1 : -1;
  const std::ptrdiff_t row_step = step * (shape.transposed ? lda : 1);
  const std::ptrdiff_t column_step = step * (shape.transposed ? 1 : lda);
  if (step < 0) {
    a = at(a, lda, order - 1, order - 1);
    x += order - 1;
  }
  T known[scalar_triangle];
#pragma GCC unroll 8
  for (int i = 0; i < scalar_triangle; ++i) {
    if (i == order) return;
    const T* const row = a + i * row_step;
    T rest = zeb::conjugate_if(shape.conjugated, x[i * step]);
#pragma GCC unroll 8
    for (int j = 0; j < i; ++j) rest -= row[j * column_step] * known[j];
    known[i] = shape.unit ? rest : quotient(rest, row[i * column_step]);
    x[i * step] = zeb::conjugate_if(shape.conjugated, known[i]);
  }
}

}  // namespace detail

template <class T>
void column_loops<T>::multiply(T alpha, dense_block<const T> a, const T* x, T* y, bool accumulate) {
  // The processor fetches only so many long columns ahead at once.
  const int most_columns = a.rows * sizeof(T) <= 512 ? a.columns : 8;
  core::with_widest_vectors([&](auto bytes) {
    detail::with_pack_for<T, bytes / sizeof(T)>(a.rows, [&]<class Pack>(Pack) {
      for_each_block(a.columns, most_columns, [&](share columns) {
        detail::multiply_by_packs<Pack>(alpha, a.part({0, a.rows}, columns), x + columns.first, y,
                                        accumulate || columns.first > 0);
      });
    });
  });
}

template <class T>
void column_loops<T>::add_transposed_product(T alpha, dense_block<const T> a, const T* x, T* y) {
  core::with_widest_vectors([&](auto bytes) {
    detail::with_pack_for<T, bytes / sizeof(T)>(
        a.rows, [&]<class Pack>(Pack) { detail::add_dot_products<Pack>(alpha, a, x, y); });
  });
}

// Block column by block column, so that the triangle is read along its columns in every case.
template <class T>
void column_loops<T>::solve(triangle shape, int order, const T* a, int lda, T* x) {
  const dense_block<const T> whole{a, order, order, lda, shape.conjugated};
  const int blocks = blocks_for(order, detail::scalar_triangle);
  for (int done = 0; done < blocks; ++done) {
    const int index = shape.is_solved_downwards() ? done : blocks - 1 - done;
    const share own = nth_block(index, detail::scalar_triangle, order);
    const share others = shape.upper ? share{0, own.first} : share{own.end(), order - own.end()};
    if (shape.transposed && !others.empty()) {
      add_transposed_product(T{-1}, whole.part(others, own), x + others.first, x + own.first);
    }
    detail::solve_scalar_triangle(shape, own.count, at(a, lda, own.first, own.first), lda,
                                  x + own.first);
    if (!shape.transposed && !others.empty()) {
      multiply(T{-1}, whole.part(others, own), x + own.first, x + others.first, true);
    }
  }
}

}  // namespace zeb
