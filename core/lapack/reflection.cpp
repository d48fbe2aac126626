/// One Householder reflector H = I - tau v v', applied to a block or to both sides of a triangle.
///
/// The blocks of a band reduction are so small that a BLAS call for each half of the work would
/// spend most of its time getting started. They go through loops that do both halves while the
/// block is at hand.

#include <algorithm>
#include <cstddef>

#include "core/blas/hermitian_product.hpp"
#include "core/lapack/reflector_loops.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/pack.hpp"

namespace zeb::core {
namespace {

constexpr int largest_small_order = 128;

/// C := H C for a few columns side by side.
template <int bytes, int width, class T>
void reflect_columns(int m, const T* v, T tau, T* c, int ldc) {
  T sums[width] = {};
  add_products<bytes, width>(0, m, v, c, ldc, sums);
  for (T& sum : sums) sum *= -tau;
  add_multiples<bytes, width>(0, m, v, sums, c, ldc);
}

/// C := C H, in strips of rows whose product with v stays in registers.
template <int bytes, class T>
void reflect_rows(int m, int n, const T* v, T tau, T* c, int ldc) {
  for_each_strip<T, bytes>(m, [&]<class Pack>(int row, Pack, auto packs) {
    const auto place = [&](int i, int j) { return at(c, ldc, row + i * Pack::size, j); };
    Pack sums[packs] = {};
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < packs; ++i) sums[i] += Pack::load(place(i, j)) * v[j];
    }
    for (int i = 0; i < packs; ++i) sums[i] = sums[i] * -tau;
    for (int j = 0; j < n; ++j) {
      const T weight = conjugate(v[j]);
      for (int i = 0; i < packs; ++i) (sums[i] * weight).add_to(place(i, j));
    }
  });
}

/// One triangle of C := H C H'.
template <int bytes, class T>
void reflect_triangle(bool upper, int n, const T* v, T tau, T* c, int ldc, T* w) {
  std::fill_n(w, n, T{0});
  add_hermitian_product<bytes>(upper, n, c, ldc, {0, n}, v, w);
  T dot{0};
  for (int i = 0; i < n; ++i) dot += conjugate(v[i]) * w[i];
  const T alpha = T{-0.5} * tau * dot;
  for (int i = 0; i < n; ++i) w[i] = -conjugate(tau) * (w[i] + alpha * v[i]);

  for (int j = 0; j < n; ++j) {
    T* const column = at(c, ldc, 0, j);
    const T of_v = conjugate(w[j]), of_w = conjugate(v[j]);
    for_each_run<T, bytes>(
        upper ? 0 : j, upper ? j + 1 : n, [&]<class Pack>(int first, int packs, Pack) {
          for (int i = first; packs > 0; --packs, i += Pack::size) {
            (Pack::load(v + i) * of_v + Pack::load(w + i) * of_w).add_to(column + i);
          }
        });
    if constexpr (is_complex<T>) column[j].imag(0);
  }
}

/// Calls kernel(bytes, v) with the elements of v side by side. False if they are too many.
template <class T, class Kernel>
bool by_own_loops(int order, const T* v, int incv, const Kernel& kernel) {
  if (order > largest_small_order) return false;
  with_widest_vectors([&](auto bytes) {
    alignas(64) real_t<T> room[largest_small_order * reals_in<T>];
    T* const gathered = reinterpret_cast<T*>(room);
    for (std::ptrdiff_t i = 0; i < order; ++i) gathered[i] = v[i * incv];
    kernel(bytes, gathered);
  });
  return true;
}

template <class T>
void reflect(char side, int m, int n, const T* v, int incv, T tau, T* c, int ldc, T* w) {
  const bool left = side == 'L';
  const auto kernel = [&](auto bytes, const T* vector) {
    constexpr int register_bytes = bytes;
    if (!left) return reflect_rows<register_bytes>(m, n, vector, tau, c, ldc);
    for_each_group<4>(0, n, [&](int first, auto width) {
      reflect_columns<register_bytes, width>(m, vector, tau, at(c, ldc, 0, first), ldc);
    });
  };
  if (by_own_loops(left ? m : n, v, incv, kernel)) return;

  gemv(left ? adjoint<T> : 'N', m, n, T{1}, c, ldc, v, incv, T{0}, w, 1);
  left ? gerc(m, n, -tau, v, incv, w, 1, c, ldc) : gerc(m, n, -tau, w, 1, v, incv, c, ldc);
}

template <class T>
void reflect_both_sides(char uplo, int n, const T* v, int incv, T tau, T* c, int ldc, T* w) {
  const auto kernel = [&](auto bytes, const T* vector) {
    reflect_triangle<bytes>(uplo == 'U', n, vector, tau, c, ldc, w);
  };
  if (by_own_loops(n, v, incv, kernel)) return;

  hemv(uplo, n, T{1}, c, ldc, v, incv, T{0}, w, 1);
  axpy(n, T{-0.5} * tau * dotc(n, v, incv, w, 1), v, incv, w, 1);
  her2(uplo, n, -tau, v, incv, w, 1, c, ldc);
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_REFLECTIONS(p, T, R)                      \
  ZEB_DEFINE(zeb_lapack_##p##larf, 9, zeb::core::reflect<T>) \
  ZEB_DEFINE(zeb_lapack_##p##larfy, 8, zeb::core::reflect_both_sides<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_REFLECTIONS)
