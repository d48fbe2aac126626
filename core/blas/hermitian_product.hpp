/// The product of a symmetric or Hermitian matrix with a vector, which is bound by memory: each
/// entry of the stored triangle is read once, for its own place and for that of its mirror image.
#pragma once

#include "zeb_core/pack.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core {
namespace detail {

/// For a block of `width` columns that lies wholly beside the diagonal.
template <int bytes, int width, class T>
void add_block_and_mirror(share rows, int first_column, T alpha, const T* h, int ldh, const T* v,
                          T* y) {
  const T* const block = at(h, ldh, 0, first_column);
  for_each_run<T, bytes>(rows.first, rows.end(), [&]<class Pack>(int first, int packs, Pack) {
    T weights[width];
    for (int j = 0; j < width; ++j) weights[j] = alpha * v[first_column + j];
    typename Pack::dot_product mirrored[width];
    for (int i = first; packs > 0; --packs, i += Pack::size) {
      const Pack part_of_v = Pack::load(v + i);
      Pack sum = Pack::load(y + i);
#pragma GCC unroll 8
      for (int j = 0; j < width; ++j) {
        const Pack entries = Pack::load_once(at(block, ldh, i, j));
        sum += entries * weights[j];
        mirrored[j].add(part_of_v, entries);
      }
      sum.store(y + i);
    }
    for (int j = 0; j < width; ++j) y[first_column + j] += alpha * conjugate(mirrored[j].total());
  });
}

/// For a block of `width` columns on the diagonal.
template <int width, class T>
void add_diagonal_block(bool upper, T alpha, const T* h, int ldh, const T* v, T* y) {
  T sums[width];
#pragma GCC unroll 8
  for (int j = 0; j < width; ++j) {
    sums[j] = std::real(*at(h, ldh, j, j)) * v[j];
#pragma GCC unroll 8
    for (int i = 0; i < j; ++i) {
      const T entry = upper ? *at(h, ldh, i, j) : conjugate(*at(h, ldh, j, i));
      sums[i] += entry * v[j];
      sums[j] += conjugate(entry) * v[i];
    }
  }
  for (int j = 0; j < width; ++j) y[j] += alpha * sums[j];
}

}  // namespace detail

/// Adds to y what some columns of the stored triangle contribute to alpha H v.
template <int bytes, class T>
void add_hermitian_product(bool upper, int order, const T* h, int ldh, share columns, const T* v,
                           T* y, T alpha = T{1}) {
  // As many columns at a time as there are registers for.
  constexpr int widest = bytes == 64 && !is_complex<T> ? 8 : 4;
  // The order falls by one from each product of a reduction to the next. Running backwards at every
  // other order, a product begins with the columns that the last one has left in the cache.
  const bool backwards = order % 2 == 1;
  for_each_group<widest>(0, columns.count, [&](int done, auto width) {
    const int first = backwards ? columns.end() - done - width : columns.first + done;
    const share beside = upper ? share{0, first} : share{first + width, order - first - width};
    detail::add_block_and_mirror<bytes, width>(beside, first, alpha, h, ldh, v, y);
    detail::add_diagonal_block<width>(upper, alpha, at(h, ldh, first, first), ldh, v + first,
                                      y + first);
  });
}

}  // namespace zeb::core
