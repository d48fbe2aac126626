/*
 * Makes short real reflectors, gathers them into a triangle T and applies them, with vector loops
 * over stack arrays. A caller takes reflectors from generate, falling back on another routine when
 * it returns false, then passes V and tau to form_triangle, and V and T to apply_block.
 * form_triangle first collects the products between reflectors, then solves for T a few rows at a
 * time. Apart from these, reflect_short applies a single reflector, by an unrolled kernel if it
 * has at most 10 elements and acts from the left.
 */
#include "core/lapack/qr/small_reflectors.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "core/lapack/reflector_loops.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/lapack/larfx.hpp"
#include "zeb_core/pack.hpp"

namespace zeb::core {
namespace {

/// C := C - V op(T) V' C for a few columns side by side.
template <int bytes, int width, class T>
void apply_to_columns(bool transposed, int m, int k, const T* v, int ldv, const T* t, int ldt, T* c,
                      int ldc) {
  T products[small_reflectors<T>::most_reflectors][width];
  // All products are taken before C changes. The diagonal of V is an implied 1, so row s of C
  // enters as it is and the loop over V starts at row s + 1.
  for (int s = 0; s < k; ++s) {
    for (int j = 0; j < width; ++j) products[s][j] = *at(c, ldc, s, j);
    add_products<bytes, width>(s + 1, m, at(v, ldv, 0, s), c, ldc, products[s]);
  }
  for (int s = 0; s < k; ++s) {
    T factors[width] = {};
    // Walks row s of op(T) within the stored upper triangle. For s = 1 and k = 3 it reads T(0,1)
    // and T(1,1) if transposed, otherwise T(1,1) and T(1,2).
    for (int r = transposed ? 0 : s; r < (transposed ? s + 1 : k); ++r) {
      const T weight = *at(t, ldt, std::min(r, s), std::max(r, s));
      for (int j = 0; j < width; ++j) factors[j] -= weight * products[r][j];
    }
    for (int j = 0; j < width; ++j) *at(c, ldc, s, j) += factors[j];
    add_multiples<bytes, width>(s + 1, m, at(v, ldv, 0, s), factors, c, ldc);
  }
}

/// Column j of T is -tau(j) T V' v(j). Both products run on neighbouring reflectors side by side
/// in one register, so that no sum has to cross its lanes.
template <class T, int lanes>
class triangle_by_packs {
 public:
  triangle_by_packs(int n, int k, const T* v, int ldv) : k_(k) {
    // Stops before k - 1 because the last reflector has no later one to be paired with.
    for (int first = 0; first < k - 1; first += lanes) multiply_vectors(first, n, v, ldv);
  }

  void write(const T* tau, T* t, int ldt) const {
    for (int first = 0; first < k_; first += lanes) write_rows(first, tau, t, ldt);
  }

 private:
  using limits = small_reflectors<T>;
  using Pack = pack<T, lanes>;

  void multiply_vectors(int first, int n, const T* v, int ldv) {
    alignas(Pack) T rows[limits::longest][lanes];
    // Zeros stand for what lies on and above the diagonal of V and for lanes past the last
    // reflector. That V may hold other numbers there does not matter.
    for (int i = first; i < n; ++i) Pack{}.store(rows[i]);
    for (int s = first; s < std::min(first + lanes, k_); ++s) {
      for (int i = s + 1; i < n; ++i) rows[i][s - first] = *at(v, ldv, i, s);
    }
    for (int j = first + 1; j < k_; ++j) {
      // Row j enters unmultiplied, for the implied 1 of reflector j.
      Pack sum = Pack::load(rows[j]);
      for (int i = j + 1; i < n; ++i) sum += Pack::load(rows[i]) * *at(v, ldv, i, j);
      sum.store(&products_[j][first]);
    }
  }

  void write_rows(int first, const T* tau, T* t, int ldt) const {
    static constexpr auto one_among_zeros = [] {
      std::array<T, 2 * lanes> numbers{};
      numbers[lanes] = 1;
      return numbers;
    }();
    Pack columns[limits::most_reflectors];
    for (int j = first; j < k_; ++j) {
      // Loads the rows of the unit vector e(j) that this group covers. With 4 lanes, first = 4 and
      // j = 6, the load starts at element 2 and the 1 lands in lane 2, which is row 6; once j is
      // past the group, all lanes are 0.
      Pack sum = Pack::load(&one_among_zeros[lanes - std::min(j - first, lanes)]);
      for (int s = first; s < j; ++s) sum = sum - columns[s] * products_[j][s];
      columns[j] = sum * tau[j];
      // Keeps the store on and above the diagonal, so whatever the caller has below it survives.
      const int count = std::min(j - first + 1, lanes);
      for (int lane = 0; lane < lanes; ++lane) {
        if (lane < count) *at(t, ldt, first + lane, j) = columns[j].values[lane];
      }
    }
  }

  int k_;
  /// That of reflector j with each earlier one.
  alignas(Pack) T products_[limits::most_reflectors][limits::most_reflectors];
};

template <int order, class T>
void reflect_unrolled(int n, const T* v, T tau, T* c, int ldc) {
  // A local copy cannot overlap C, so its elements need not be reread after each store. The first
  // element is used as given, not taken as 1.
  T vector[order];
  std::copy_n(v, order, vector);
  for (int j = 0; j < n; ++j) {
    T* const column = at(c, ldc, 0, j);
    T sum = 0;
    for (int i = 0; i < order; ++i) sum += vector[i] * column[i];
    sum *= tau;
    for (int i = 0; i < order; ++i) column[i] -= sum * vector[i];
  }
}

template <class T, int... index>
constexpr auto unrolled_kernels(std::integer_sequence<int, index...>) {
  return std::array{reflect_unrolled<index + 1, T>...};
}

template <class T>
void reflect_short(char side, int m, int n, const T* v, T tau, T* c, int ldc, T* work) {
  static constexpr auto kernels = unrolled_kernels<T>(std::make_integer_sequence<int, 10>{});
  if (m <= 0 || n <= 0 || tau == 0) return;
  // kernels[m - 1] has order m, so m = 10 takes the last one. These calls leave `work` untouched.
  if (side == 'L' && m <= std::ssize(kernels)) return kernels[m - 1](n, v, tau, c, ldc);
  larf(side, m, n, v, 1, tau, c, ldc, work);
}

}  // namespace

template <class T>
[[gnu::flatten]] bool small_reflectors<T>::generate(int n, T& alpha, T* x, T& tau) {
  using numbers = std::numeric_limits<T>;
  // Squares lost to underflow are too small to matter beside a sum of at least this size, 2^-918
  // for double.
  constexpr T least_safe_sum = numbers::min() / (numbers::epsilon() * numbers::epsilon());
  constexpr int longest_generated = 1024, bytes = 16;
  if (n > longest_generated) return false;
  if (n <= 1) {
    tau = 0;
    return true;
  }
  T squares = 0;
  add_products<bytes, 1>(0, n - 1, x, x, 0, &squares);
  const T total = squares + alpha * alpha;
  // Written as a negation so that a NaN also fails. A zero x fails too, and nothing has been
  // changed yet.
  if (!(squares >= least_safe_sum && total <= numbers::max())) return false;

  // beta takes the sign opposite to alpha, so alpha - beta cannot cancel. For alpha = 3 and x = 4,
  // beta = -5, x becomes 4 / 8 = 0.5 and tau = 8 / 5 = 1.6.
  const T beta = -std::copysign(std::sqrt(total), alpha), scale = 1 / (alpha - beta);
  for (int i = 0; i < n - 1; ++i) x[i] *= scale;
  tau = (beta - alpha) / beta;
  alpha = beta;
  return true;
}

template <class T>
void small_reflectors<T>::form_triangle(int n, int k, const T* v, int ldv, const T* tau, T* t,
                                        int ldt) {
  with_widest_vectors([&](auto bytes) {
    triangle_by_packs<T, bytes / sizeof(T)>(n, k, v, ldv).write(tau, t, ldt);
  });
}

template <class T>
void small_reflectors<T>::apply_block(bool transposed, int m, int n, int k, const T* v, int ldv,
                                      const T* t, int ldt, T* c, int ldc) {
  with_widest_vectors([&](auto bytes) {
    // The value is carried by the type of `bytes`; as a named constant it can be a template
    // argument in the inner lambda.
    constexpr int register_bytes = bytes;
    for_each_group<4>(0, n, [&](int first, auto width) {
      apply_to_columns<register_bytes, width>(transposed, m, k, v, ldv, t, ldt,
                                              at(c, ldc, 0, first), ldc);
    });
  });
}

template struct small_reflectors<float>;
template struct small_reflectors<double>;

}  // namespace zeb::core

ZEB_DEFINE(zeb_lapack_slarfx, 8, zeb::core::reflect_short<float>)
ZEB_DEFINE(zeb_lapack_ps_dlarfx, 8, zeb::core::reflect_short<double>)
