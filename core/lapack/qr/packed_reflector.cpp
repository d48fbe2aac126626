#include "core/lapack/qr/packed_reflector.hpp"

#include <algorithm>

#include "core/lapack/strip_update.hpp"
#include "core/work_buffer.hpp"
#include "zeb_core/pack.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core {
namespace {

constexpr int most_reflectors = 32, columns_at_once = 8, rows_at_once = 256;

template <class T>
[[gnu::noinline]] void subtract_product(int m, int n, const strip_update<T>& update) {
  with_widest_vectors([=](auto bytes) {
    using tile = register_tile<T, bytes>;
    for_each_group<tile::columns>(0, n, [&](int first, auto width) {
      update.from(0, first).template on_rows<tile::lanes, tile::vectors, width>(m);
    });
  });
}

/// V, V' and op(T) as full matrices whose columns are whole cache lines, padded with zeros.
template <class T>
class packed_reflector {
 public:
  packed_reflector(int m, int k)
      : m_(m),
        k_(k),
        // An odd number of lines, so that the columns do not push each other out of the cache.
        long_ld_((blocks_for(m, line) | 1) * line),
        short_ld_(round_up(k, line)) {}

  void pack(bool transposed, const T* v, int ldv, const T* t, int ldt) const {
    std::fill_n(v_transposed(), elements(short_ld_, m_ + k_), T{0});
    for (int s = 0; s < k_; ++s) {
      T* const column = at(v_plain(), long_ld_, 0, s);
      std::fill_n(column, s, T{0});
      column[s] = 1;
      std::copy(at(v, ldv, s + 1, s), at(v, ldv, m_, s), column + s + 1);
      for (int r = 0; r <= s; ++r) {
        *at(transposed ? 'T' : 'N', triangle(), short_ld_, r, s) = *at(t, ldt, r, s);
      }
    }
    for (int i = 0; i < m_; ++i) {
      for (int s = 0; s < k_; ++s)
        *at(v_transposed(), short_ld_, s, i) = *at(v_plain(), long_ld_, i, s);
    }
  }

  /// For at most `columns_at_once`. Two subtractions from 0 leave op(T) V' C.
  void apply(int n, T* c, int ldc) const {
    alignas(64) T w[most_reflectors * columns_at_once], z[most_reflectors * columns_at_once];
    for (T* block : {w, z}) std::fill_n(block, short_ld_ * n, T{0});
    // One long sum for each element would gather m rounding errors.
    for_each_block(m_, rows_at_once, [&](share rows) {
      subtract_product<T>(short_ld_, n,
                          {rows.count, at(v_transposed(), short_ld_, 0, rows.first), short_ld_,
                           c + rows.first, ldc, w, short_ld_});
    });
    subtract_product<T>(short_ld_, n, {k_, triangle(), short_ld_, w, short_ld_, z, short_ld_});
    subtract_product<T>(m_, n, {k_, v_plain(), long_ld_, z, short_ld_, c, ldc});
  }

 private:
  static constexpr int line = 64 / sizeof(T);

  T* v_plain() const { return room_.as<T>(); }
  T* v_transposed() const { return at(v_plain(), long_ld_, 0, k_); }
  T* triangle() const { return at(v_transposed(), short_ld_, 0, m_); }

  int m_, k_, long_ld_, short_ld_;
  work_buffer room_;
};

/// Within these limits it ran up to 1.7 times as fast as the products of the BLAS. Both copies of V
/// are read again for every few columns, so they must stay near the second cache.
template <class T>
bool packing_pays(int m, int n, int k) {
  constexpr int fewest_reflectors = 3, most_bytes = 1 << 20;
  static_assert(16 * most_bytes <= work_buffer::bytes);  // Padding makes V' several times larger.
  return k >= fewest_reflectors && k <= most_reflectors && n >= columns_at_once &&
         elements(m, k) * sizeof(T) <= most_bytes;
}

}  // namespace

template <class T>
bool apply_packed_block(bool transposed, int m, int n, int k, const T* v, int ldv, const T* t,
                        int ldt, T* c, int ldc) {
  if (!packing_pays<T>(m, n, k)) return false;
  const packed_reflector<T> reflector(m, k);
  reflector.pack(transposed, v, ldv, t, ldt);
  for_each_block(n, columns_at_once,
                 [&](share some) { reflector.apply(some.count, at(c, ldc, 0, some.first), ldc); });
  return true;
}

template bool apply_packed_block(bool, int, int, int, const float*, int, const float*, int, float*,
                                 int);
template bool apply_packed_block(bool, int, int, int, const double*, int, const double*, int,
                                 double*, int);

}  // namespace zeb::core
