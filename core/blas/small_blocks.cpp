/// One idea serves all: a few rows of the left factor are copied to the stack, a pair of registers
/// for each column, and multiplied by elements of the right factor, which is read where it lies.

#include "core/blas/small_blocks.hpp"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

#include "core/reciprocal.hpp"
#include "core/view.hpp"
#include "zeb_core/column_loops.hpp"
#include "zeb_core/scalar.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core {
namespace {

/// Consecutive elements of a column in two registers: the upper and the lower half of real ones,
/// the real and the imaginary parts of complex ones.
template <class T, int bytes>
struct alignas(bytes) strip {
  using R = real_t<T>;
  static constexpr int lanes = bytes / sizeof(R);
  static constexpr int height = is_complex<T> ? lanes : 2 * lanes;

  vector_of<R, lanes> first, second;

  T get(int i) const {
    const R* const parts = reinterpret_cast<const R*>(this);
    if constexpr (is_complex<T>) {
      return {parts[i], parts[lanes + i]};
    } else {
      return parts[i];
    }
  }

  void set(int i, T x) {
    R* const parts = reinterpret_cast<R*>(this);
    parts[i] = std::real(x);
    if constexpr (is_complex<T>) parts[lanes + i] = x.imag();
  }

  void add_product(const strip& x, T factor) {
    first += x.first * std::real(factor);
    second += x.second * std::real(factor);
    if constexpr (is_complex<T>) {
      first -= x.second * factor.imag();
      second += x.first * factor.imag();
    }
  }

  strip times(T factor) const {
    strip product{first * std::real(factor), second * std::real(factor)};
    if constexpr (is_complex<T>) {
      product.first -= second * factor.imag();
      product.second += first * factor.imag();
    }
    return product;
  }

  strip over(T divisor) const {
    strip result;
    for (int i = 0; i < height; ++i) result.set(i, quotient(get(i), divisor));
    return result;
  }

  strip conjugated_if(bool wanted) const {
    return is_complex<T> && wanted ? strip{first, -second} : *this;
  }
};

/// Calls copy(i, j) for every element, along the direction in which `a` is contiguous.
template <class Strip, class T>
void for_each_element(view<T> a, int rows, int columns, auto copy) {
  if (a.row_step != 1) {
    for (int i = 0; i < rows; ++i) {
      for (int j = 0; j < columns; ++j) copy(i, j, a(i, j));
    }
    return;
  }
  for (int j = 0; j < columns; ++j) {
    T* const __restrict column = &a(0, j);
    if (rows == Strip::height) {
      for (int i = 0; i < Strip::height; ++i) copy(i, j, column[i]);
    } else {
      for (int i = 0; i < rows; ++i) copy(i, j, column[i]);
    }
  }
}

template <class Strip, class T>
void load(view<T> a, int rows, int columns, Strip* __restrict x) {
  if (rows < Strip::height) std::fill_n(x, columns, Strip{});
  for_each_element<Strip>(a, rows, columns, [&](int i, int j, T& source) { x[j].set(i, source); });
}

template <class Strip, class T>
void store(const Strip* __restrict x, int rows, int columns, view<T> a) {
  for_each_element<Strip>(a, rows, columns, [&](int i, int j, T& target) { target = x[j].get(i); });
}

/// Calls body(first column, width as a constant) for groups of columns that fill the registers.
void for_column_groups(int columns, auto body) {
  constexpr int width = 4;
  int j = 0;
  for (; j + width <= columns; j += width) body(j, std::integral_constant<int, width>{});
  for (; j < columns; ++j) body(j, std::integral_constant<int, 1>{});
}

/// sums := the first `depth` strips of x times the leading columns of b.
template <class Strip, class T, int width>
void multiply_strips(const Strip* x, int depth, view<const T> b, Strip (&sums)[width]) {
  for (Strip& sum : sums) sum = Strip{};
  for (int l = 0; l < depth; ++l) {
    for (int j = 0; j < width; ++j) sums[j].add_product(x[l], b(l, j));
  }
}

/// Rows [begin, end) of a column of C := sum + beta C.
template <class Strip, class T>
void add_to_column(const Strip sum, int begin, int end, T beta, T* __restrict c) {
  const auto update = [&](int from, int to) {
    if (beta == T{0}) {
      for (int i = from; i < to; ++i) c[i] = sum.get(i);
    } else if (beta == T{1}) {
      for (int i = from; i < to; ++i) c[i] += sum.get(i);
    } else {
      for (int i = from; i < to; ++i) c[i] = sum.get(i) + beta * c[i];
    }
  };
  end - begin == Strip::height ? update(0, Strip::height) : update(begin, end);
}

/// X := X inverse(U), given the diagonal, or its reciprocals if they are usable.
template <bool divides, class Strip, class T>
void solve_strips(Strip* x, int order, view<const T> u, const T* diagonal, bool unit) {
  for_column_groups(order, [&](int first, auto width) {
    Strip known[width];
    multiply_strips(x, first, u.from(0, first), known);
    for (int j = 0; j < width; ++j) {
      Strip& unknown = x[first + j];
      unknown = Strip{unknown.first - known[j].first, unknown.second - known[j].second};
      if (!unit) {
        const T pivot = diagonal[first + j];
        unknown = divides ? unknown.over(pivot) : unknown.times(pivot);
      }
      for (int l = j + 1; l < width; ++l) known[l].add_product(unknown, u(first + j, first + l));
    }
  });
}

/// X := X U. From the right, since a column needs the old ones to its left.
template <class Strip, class T>
void multiply_by_triangle(Strip* x, int order, view<const T> u, const T* diagonal, bool unit) {
  for_column_groups(order, [&](int done, auto width) {
    const int first = order - done - width;
    Strip sums[width];
    multiply_strips(x, first, u.from(0, first), sums);
    for (int j = 0; j < width; ++j) {
      Strip& column = x[first + j];
      for (int l = j + 1; l < width; ++l) sums[l].add_product(column, u(first + j, first + l));
      if (!unit) column = column.times(diagonal[first + j]);
      column = Strip{column.first + sums[j].first, column.second + sums[j].second};
    }
  });
}

}  // namespace

// X conj(B) is conj(conj(X) B), so the right factor never needs conjugating.
template <class T>
void small_blocks<T>::multiply(char shape, char transa, char transb, int m, int n, int k, T alpha,
                               const T* a, int lda, const T* b, int ldb, T beta, T* c, int ldc) {
  const auto left = view_of(transa, a, lda), right = view_of(transb, b, ldb);
  with_widest_vectors([=](auto bytes) {
    using Strip = strip<T, bytes>;
    Strip x[small_depth_limit];
    for (int top = 0; top < m; top += Strip::height) {
      const int rows = std::min(Strip::height, m - top);
      load(left.from(top, 0), rows, k, x);
      if (is_complex<T> && (transa == 'C') != (transb == 'C')) {
        for (int l = 0; l < k; ++l) x[l] = x[l].conjugated_if(true);
      }
      const int begin = shape == 'U' ? top : 0, end = shape == 'L' ? top + rows : n;
      for_column_groups(end - begin, [&](int offset, auto width) {
        Strip sums[width];
        multiply_strips(x, k, right.from(0, begin + offset), sums);
        for (int j = 0; j < width; ++j) {
          const int column = begin + offset + j;
          add_to_column(sums[j].conjugated_if(transb == 'C').times(alpha),
                        shape == 'L' ? std::max(0, column - top) : 0,
                        shape == 'U' ? std::min(rows, column - top + 1) : rows, beta,
                        at(c, ldc, top, column));
        }
      });
    }
  });
}

// Transposed and reversed as needed, every case is an upper triangle on the right.
template <class T>
void small_blocks<T>::apply_triangle(bool inverse, char side, char uplo, char transa, char diag,
                                     int m, int n, T alpha, const T* a, int lda, T* b, int ldb) {
  auto u = view_of(transa, a, lda);
  auto rhs = view_of('N', b, ldb);
  bool upper = (uplo == 'U') == (transa == 'N');
  if (side == 'L') {
    u = u.transposed();
    rhs = rhs.transposed();
    upper = !upper;
    std::swap(m, n);
  }
  if (!upper) {
    u = u.rows_reversed(n).columns_reversed(n);
    rhs = rhs.columns_reversed(n);
  }

  const bool unit = diag == 'U', conjugated = is_complex<T> && transa == 'C';
  real_t<T> diagonal_parts[small_depth_limit * reals_in<T>];
  T* const diagonal = reinterpret_cast<T*>(diagonal_parts);
  bool divides = false;
  for (int j = 0; j < n && !unit; ++j) {
    diagonal[j] = inverse ? T{1} / u(j, j) : u(j, j);
    divides |= inverse && !is_usable_reciprocal(diagonal[j]);
  }
  for (int j = 0; j < n && divides; ++j) diagonal[j] = u(j, j);

  with_widest_vectors([=](auto bytes) {
    using Strip = strip<T, bytes>;
    Strip x[small_depth_limit];
    for (int top = 0; top < m; top += Strip::height) {
      const int rows = std::min(Strip::height, m - top);
      load(rhs.from(top, 0), rows, n, x);
      for (int j = 0; j < n && alpha != T{1}; ++j) x[j] = x[j].times(alpha);
      for (int j = 0; j < n && conjugated; ++j) x[j] = x[j].conjugated_if(true);
      if (divides) {
        solve_strips<true>(x, n, u, diagonal, unit);
      } else if (inverse) {
        solve_strips<false>(x, n, u, diagonal, unit);
      } else {
        multiply_by_triangle(x, n, u, diagonal, unit);
      }
      for (int j = 0; j < n && conjugated; ++j) x[j] = x[j].conjugated_if(true);
      store(x, rows, n, rhs.from(top, 0));
    }
  });
}

template struct small_blocks<float>;
template struct small_blocks<double>;
template struct small_blocks<zeb_complex_float>;
template struct small_blocks<zeb_complex_double>;

}  // namespace zeb::core
