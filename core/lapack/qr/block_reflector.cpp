/// The block reflector H = I - V T V' of k reflectors: its triangle T, and its product with a
/// matrix. V is only read, and not at all where its ones and zeros are implied.

#include <algorithm>

#include "core/lapack/qr/packed_reflector.hpp"
#include "core/lapack/qr/small_reflectors.hpp"
#include "core/lapack/strip_update.hpp"
#include "core/parallel.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/qr.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"
#include "zeb_core/trans.hpp"

namespace zeb::core {
namespace {

/// V as a length x k matrix, however it is stored: a unit triangle above a rectangle or, backward,
/// below it.
template <class T>
struct vectors {
  bool backward, rowwise;
  int length, k;
  const T* v;
  int ldv;

  share triangle() const { return {backward ? length - k : 0, k}; }
  share rectangle() const { return {backward ? 0 : k, length - k}; }

  /// The options that make V, and V', of what is stored.
  char plain() const { return rowwise ? adjoint<T> : 'N'; }
  char adjoined() const { return rowwise ? 'N' : adjoint<T>; }

  char uplo_of_v() const { return backward == rowwise ? 'L' : 'U'; }
  char uplo_of_t() const { return backward ? 'L' : 'U'; }

  const T* address_of(share rows) const { return at(plain(), v, ldv, rows.first, 0); }

  /// Element (i, j) of the triangle.
  T in_triangle(int i, int j) const {
    const T stored = *at(plain(), address_of(triangle()), ldv, i, j);
    return rowwise ? conjugate(stored) : stored;
  }

  /// The reflectors that come before reflector j in H, which are the rows of column j of T.
  share before(int j) const { return backward ? share{j + 1, k - j - 1} : share{0, j}; }
  share after(int j) const { return backward ? share{0, j} : share{j + 1, k - j - 1}; }
};

/// Adds to column j of T the triangle's part of the products of vector j with those before it.
template <class T>
void add_products_in_triangle(const vectors<T>& v, int j, T* column) {
  const share earlier = v.before(j), later = v.after(j);
  for (int i = earlier.first; i < earlier.end(); ++i) column[i] += conjugate(v.in_triangle(j, i));
  for (int row = later.first; row < later.end(); ++row) {
    const T x = v.in_triangle(row, j);
    for (int i = earlier.first; i < earlier.end(); ++i) {
      column[i] += conjugate(v.in_triangle(row, i)) * x;
    }
  }
}

template <class T>
void form_triangle(char direct, char storev, int n, int k, const T* stored, int ldv, const T* tau,
                   T* t, int ldt) {
  if (n <= 0 || k <= 0) return;
  if (k == 1) {
    *t = *tau;
    return;
  }
  if constexpr (!is_complex<T>) {
    using loops = small_reflectors<T>;
    if (direct == 'F' && storev == 'C' && n <= loops::longest && k <= loops::most_reflectors)
      return loops::form_triangle(n, k, stored, ldv, tau, t, ldt);
  }
  const vectors<T> v{direct != 'F', storev != 'C', n, k, stored, ldv};
  herk(v.uplo_of_t(), v.adjoined(), k, n - k, real_t<T>{1}, v.address_of(v.rectangle()), ldv,
       real_t<T>{0}, t, ldt);
  for (int step = 0; step < k; ++step) {
    const int j = v.backward ? k - 1 - step : step;
    const share earlier = v.before(j);
    T* const column = at(t, ldt, 0, j);
    add_products_in_triangle(v, j, column);
    for (int i = earlier.first; i < earlier.end(); ++i) column[i] *= -tau[j];
    trmv(v.uplo_of_t(), 'N', 'N', earlier.count, at(t, ldt, earlier.first, earlier.first), ldt,
         column + earlier.first, 1);
    column[j] = tau[j];
  }
}

// OpenBLAS multiplies without packing its operands where W has at most this many elements and the
// product at most this many terms. Slices and stretches cut to fit were measured a tenth to a fifth
// faster.
constexpr int unpacked_area = 1200, unpacked_volume = 1'000'000;

/// Slices and stretches are whole vector registers long.
constexpr int granule = 8;
constexpr int round_down(int count) { return count / granule * granule; }

/// The product of op(H) with a slice of C: `width` columns from the left, or rows from the right.
/// Both are told as C := C - C V op(T) V', the left one with C' in the place of C.
template <class T>
struct slice_product {
  vectors<T> v;
  bool left;
  int width;
  T* c;
  int ldc;
  T* w;
  int ldw;

  /// The part of C that meets these rows of V.
  T* c_at(share rows) const { return at(left ? 'T' : 'N', c, ldc, 0, rows.first); }

  void w_times_triangle(char uplo, char trans, char diag, const T* triangle, int ld) const {
    trmm('R', uplo, trans, diag, width, v.k, T{1}, triangle, ld, w, ldw);
  }

  /// The rectangle of V is taken in stretches of this many rows.
  int stretch() const {
    if (elements(width, v.k) > unpacked_area) return v.length;
    return round_down(unpacked_volume / (width * v.k));
  }
  int stretches() const { return blocks_for(v.rectangle().count, stretch()); }

  share rows_of_stretch(int index) const {
    const share rows = nth_block(index, stretch(), v.rectangle().count);
    return {v.rectangle().first + rows.first, rows.count};
  }

  /// W := C V.
  void project() const {
    if (left) {
      omatcopy('C', 'C', v.k, width, T{1}, c_at(v.triangle()), ldc, w, ldw);
    } else {
      lacpy('A', width, v.k, c_at(v.triangle()), ldc, w, ldw);
    }
    w_times_triangle(v.uplo_of_v(), v.plain(), 'U', v.address_of(v.triangle()), v.ldv);
    for (int index = 0; index < stretches(); ++index) {
      const share rows = rows_of_stretch(index);
      gemm(left ? adjoint<T> : 'N', v.plain(), width, v.k, rows.count, T{1}, c_at(rows), ldc,
           v.address_of(rows), v.ldv, T{1}, w, ldw);
    }
  }

  /// C := C - W V' on the rectangle, beginning with the stretch that is still in the cache.
  void subtract_by_stretches() const {
    for (int index = stretches() - 1; index >= 0; --index) {
      const share rows = rows_of_stretch(index);
      if (left) {
        gemm(v.plain(), adjoint<T>, rows.count, width, v.k, T{-1}, v.address_of(rows), v.ldv, w,
             ldw, T{1}, c_at(rows), ldc);
      } else {
        gemm('N', v.adjoined(), width, rows.count, v.k, T{-1}, w, ldw, v.address_of(rows), v.ldv,
             T{1}, c_at(rows), ldc);
      }
    }
  }

  /// Strips run down the columns of both C and V, and hold W' on the stack.
  bool suits_strips() const {
    return left && !v.rowwise && width % granule == 0 && elements(width, v.k) <= unpacked_area;
  }

  /// The same by a kernel that fetches C ahead of its use. It takes a tenth off the time of a QR
  /// factorization of order 1000 to 3000, and a quarter at 20000 x 500.
  void subtract_by_strips() const {
    real_t<T> room[unpacked_area * reals_in<T>];
    T* const w_adjoint = reinterpret_cast<T*>(room);
    omatcopy('C', 'C', width, v.k, T{1}, w, ldw, w_adjoint, v.k);
    const share all = v.rectangle();
    const strip_update<T> update{v.k, v.address_of(all), v.ldv, w_adjoint, v.k, c_at(all), ldc};
    with_widest_vectors([&](auto bytes) {
      using tile = register_tile<T, bytes>;
      static_assert(granule % tile::columns == 0);
      // So many rows of V stay in the second cache while the columns of C pass by.
      constexpr int height = 50 * tile::rows;
      for (int index = blocks_for(all.count, height) - 1; index >= 0; --index) {
        const share rows = nth_block(index, height, all.count);
        for (int j = 0; j < width; j += tile::columns) {
          update.from(rows.first, j)
              .template on_rows<tile::lanes, tile::vectors, tile::columns>(rows.count);
        }
      }
    });
  }

  /// C := C - W V'.
  void subtract() const {
    suits_strips() ? subtract_by_strips() : subtract_by_stretches();
    w_times_triangle(v.uplo_of_v(), v.adjoined(), 'U', v.address_of(v.triangle()), v.ldv);
    for (int j = 0; j < (left ? width : v.k); ++j) {
      T* const column = at(c_at(v.triangle()), ldc, 0, j);
      if (left) {
        for (int i = 0; i < v.k; ++i) column[i] -= conjugate(*at(w, ldw, j, i));
      } else {
        for (int i = 0; i < width; ++i) column[i] -= *at(w, ldw, i, j);
      }
    }
  }
};

/// As many threads as get enough work.
int threads_for(int length, int width, int k) {
  constexpr double least_terms = 150'000;
  const double worth = std::min<double>(width / granule, 1.0 * length * width * k / least_terms);
  return worth < 2 ? 1 : static_cast<int>(std::min<double>(worth, zeb_serv_get_max_threads()));
}

/// A wide block would leave slivers; it repays the packing, and takes its part of C whole.
int slice_width(int k, int width) {
  const int fitting = round_down(unpacked_area / k);
  return fitting >= 3 * granule ? fitting : width;
}

/// Whether BLAS has too little to work on: one column, or a few reflectors.
template <class T>
bool suits_direct_loops(int n, int k) {
  constexpr int few = 4;
  return k <= (n == 1 ? small_reflectors<T>::most_reflectors : few);
}

template <class T>
void apply_block(char side, char trans, char direct, char storev, int m, int n, int k,
                 const T* stored, int ldv, const T* t, int ldt, T* c, int ldc, T* work,
                 int ldwork) {
  if (m <= 0 || n <= 0 || k <= 0) return;
  const bool left = side == 'L';
  const int length = left ? m : n, width = left ? n : m, step = slice_width(k, width);
  const vectors<T> v{direct != 'F', storev != 'C', length, k, stored, ldv};
  const char trans_of_t = left != (trans == 'N') ? 'N' : adjoint<T>;

  const auto multiply = [&](share part) {
    for_each_block(part.count, step, [&](share slice) {
      T* const corner = at(left ? 'T' : 'N', c, ldc, part.first + slice.first, 0);
      const slice_product<T> product{v, left, slice.count, corner, ldc, work + part.first, ldwork};
      product.project();
      product.w_times_triangle(v.uplo_of_t(), trans_of_t, 'N', t, ldt);
      product.subtract();
    });
  };
  const int threads = threads_for(length, width, k);
  if constexpr (!is_complex<T>) {
    if (threads == 1 && left && !v.backward && !v.rowwise) {
      const bool transposed = trans != 'N';
      if (apply_packed_block(transposed, m, n, k, stored, ldv, t, ldt, c, ldc)) return;
      if (suits_direct_loops<T>(n, k))
        return small_reflectors<T>::apply_block(transposed, m, n, k, stored, ldv, t, ldt, c, ldc);
    }
  }
  if (threads == 1) return multiply({0, width});
  run_sections(threads, [&](int index, int sections) {
    multiply(divbythreadsnb(index, sections, width, granule));
  });
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_BLOCK_REFLECTOR(p, T, R)                         \
  ZEB_DEFINE(zeb_lapack_##p##larft, 9, zeb::core::form_triangle<T>) \
  ZEB_DEFINE(zeb_lapack_##p##larfb, 15, zeb::core::apply_block<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_BLOCK_REFLECTOR)
