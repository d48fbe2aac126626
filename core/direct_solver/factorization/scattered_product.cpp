/// D B' is packed once, in groups of columns that fill the registers. Then one strip of A after
/// another is copied to the stack, where it stays in the first cache while it meets every group.

#include "core/direct_solver/factorization/scattered_product.hpp"

#include <algorithm>

#include "core/lapack/strip_update.hpp"
#include "core/parallel.hpp"
#include "zeb_core/pack.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {
namespace {

/// The most columns of A in one strip: 30 KiB with the widest vectors.
constexpr int strip_depth_limit = 160;

/// Below this depth a tile is over before anything that it fetches ahead could arrive.
constexpr int least_depth_to_fetch_ahead = 16;

/// The compiler drops every call of a function that does nothing but its built-in prefetch.
void fetch_to_first_cache(const void* address) { asm volatile("prefetcht0 (%0)" : : "r"(address)); }
void fetch_to_second_cache(const void* address) {
  asm volatile("prefetcht1 (%0)" : : "r"(address));
}

/// Rows of the product that share a vector: its lanes [begin, end) stand for the rows from `first`
/// + begin on.
struct vector_rows {
  int first, begin, end;
  bool whole;  ///< Every lane is used, and their places are consecutive.
};

/// `vectors` vectors of rows of the product, for one span of its depth.
template <class T, int bytes, int vectors>
class product_strip {
 public:
  static constexpr int height = bytes / sizeof(T);

  /// The rows from `top` on, as far as `end`.
  product_strip(const scattered_product<T>& product, int top, int end, share span)
      : product_(product), top_(top), span_(span) {
    for (int v = 0; v < vectors; ++v) rows_[v] = rows_of_vector(top + v * height, end);
    copy_rows_of_a();
  }

  void subtract(const T* packed) const {
    const int below = top_ + vectors * height;
    const bool fetches_ahead = span_.count >= least_depth_to_fetch_ahead;
    const int share_of_a = fetches_ahead ? blocks_for(span_.count, product_.columns) : 0;
    core::for_each_group<core::register_tile<T, bytes>::columns>(
        0, product_.columns, [&](int j, auto width) {
          if (product_.lower_only && j >= below) return;
          if (fetches_ahead) {
            fetch_next_strip(j * share_of_a, (j + width) * share_of_a);
            fetch_tile_of_c(j, width);
          }
          subtract_tile<width>(j,
                               packed + std::ptrdiff_t{j} * product_.depth + span_.first * width);
        });
  }

 private:
  static constexpr int lanes = bytes / sizeof(real_t<T>);
  using vector = core::vector_of<real_t<T>, lanes>;

  /// A short vector moves up over rows that are done, so that it reads nothing beyond A.
  vector_rows rows_of_vector(int top, int end) const {
    if (end < height) return {0, top, end, false};
    if (end - top < height) return {end - height, top + height - end, height, false};
    const placement places = product_.row_places;
    return {top, 0, height, places[top + height - 1] - places[top] == height - 1};
  }

  void copy_rows_of_a() {
    const T* a = at(product_.a, product_.lda, 0, span_.first);
    if (vectors == 1 && rows_[0].end < height) {
      for (int l = 0; l < span_.count; ++l, a += product_.lda) {
        a_[l][0] = vector{};
        T* const copy = reinterpret_cast<T*>(a_[l]);
        for (int i = 0; i < height; ++i) {
          if (i < rows_[0].end) copy[i] = a[i];
        }
      }
      return;
    }
    for (int l = 0; l < span_.count; ++l, a += product_.lda) {
      for (int v = 0; v < vectors; ++v) {
        a_[l][v] = *reinterpret_cast<const vector*>(a + rows_[v].first);
      }
    }
  }

  /// Asks the second cache for some columns of the strip below this one.
  void fetch_next_strip(int first, int end) const {
    const int top = top_ + vectors * height;
    const int below = std::min(blocks_for(product_.rows - top, height), vectors);
    if (below <= 0) return;
    for (int l = first; l < std::min(end, span_.count); ++l) {
      const T* const a = at(product_.a, product_.lda, top, span_.first + l);
      for (int v = 1; v <= below; ++v) fetch_to_second_cache(a + v * height - 1);
    }
  }

  void fetch_tile_of_c(int first, int width) const {
    const int last = product_.row_places[rows_[vectors - 1].first + rows_[vectors - 1].end - 1];
    for (int j = first; j < first + width; ++j) {
      const T* const c = column_of_c(j);
      for (const vector_rows& rows : rows_) {
        fetch_to_first_cache(c + product_.row_places[rows.first]);
      }
      fetch_to_first_cache(c + last);
    }
  }

  T* column_of_c(int j) const { return at(product_.c, product_.ldc, 0, product_.column_places[j]); }

  template <int width>
  void subtract_tile(int first, const T* b) const {
    const auto for_each_vector = [](auto visit) {
#pragma GCC unroll 8
      for (int j = 0; j < width; ++j) {
#pragma GCC unroll 4
        for (int v = 0; v < vectors; ++v) visit(v, j);
      }
    };
    vector sums[vectors][width], by_imaginary[vectors][width];
    for_each_vector([&](int v, int j) { sums[v][j] = by_imaginary[v][j] = vector{}; });
    for (int l = 0; l < span_.count; ++l, b += width) {
      for_each_vector([&](int v, int j) {
        sums[v][j] += a_[l][v] * std::real(b[j]);
        if constexpr (is_complex<T>) by_imaginary[v][j] += a_[l][v] * b[j].imag();
      });
    }
    if constexpr (is_complex<T>) {
      for_each_vector([&](int v, int j) {
        sums[v][j] += core::times_i(by_imaginary[v][j], std::make_integer_sequence<int, lanes>{});
      });
    }
    T* columns[width];
    for (int j = 0; j < width; ++j) columns[j] = column_of_c(first + j);
#pragma GCC unroll 4
    for (int v = 0; v < vectors; ++v) subtract_vectors(rows_[v], sums[v], columns);
  }

  template <int width>
  void subtract_vectors(const vector_rows& rows, const vector (&sums)[width],
                        T* const (&columns)[width]) const {
    const placement places = product_.row_places.from(rows.first);
    if (rows.whole) {
      const int place = places[0];
#pragma GCC unroll 8
      for (int j = 0; j < width; ++j) *reinterpret_cast<vector*>(columns[j] + place) -= sums[j];
      return;
    }
    alignas(bytes) vector spilled[width];
#pragma GCC unroll 8
    for (int j = 0; j < width; ++j) spilled[j] = sums[j];
    const T* const elements = reinterpret_cast<const T*>(spilled);
    for (int i = rows.begin; i < rows.end; ++i) {
      const int place = places[i];
#pragma GCC unroll 8
      for (int j = 0; j < width; ++j) columns[j][place] -= elements[j * height + i];
    }
  }

  alignas(bytes) vector a_[strip_depth_limit][vectors];
  const scattered_product<T>& product_;
  int top_;
  share span_;
  vector_rows rows_[vectors];
};

template <int bytes, class T>
void subtract_strips(const scattered_product<T>& product, share rows, share span, const T* packed) {
  constexpr int height = bytes / sizeof(T);
  const int end = rows.end();
  for (int top = rows.first; top < end; top += 3 * height) {
    if (end - top > 2 * height) {
      product_strip<T, bytes, 3>(product, top, end, span).subtract(packed);
    } else if (end - top > height) {
      product_strip<T, bytes, 2>(product, top, end, span).subtract(packed);
    } else {
      product_strip<T, bytes, 1>(product, top, end, span).subtract(packed);
    }
  }
}

/// Each group of columns of D B' is stored row after row. B is read in the order of its memory.
template <class T>
void pack_right_factor(const scattered_product<T>& product, T* __restrict packed) {
  const int ld = product.ldb, depth = product.depth;
  const auto mirror = [wanted = product.conjugating](T x) { return wanted ? conjugate(x) : x; };
  core::with_widest_vectors([&](auto bytes) {
    const auto fill_row = [&](int l, auto value_of) {
      constexpr int widest = core::register_tile<T, bytes>::columns;
      core::for_each_group<widest>(0, product.columns, [&](int first, auto width) {
        T values[width];
        for (int j = 0; j < width; ++j) values[j] = value_of(first + j);
        std::copy_n(values, +width, packed + std::ptrdiff_t{first} * depth + l * width);
      });
    };
    for (int l = 0; l < depth; ++l) {
      const T* const b = at(product.b, ld, 0, l);
      const T* const d = product.d != nullptr ? at(product.d, product.ldd, l, l) : nullptr;
      if (d == nullptr) {
        fill_row(l, [&](int j) { return mirror(b[j]); });
      } else if (product.pivots == nullptr || product.pivots[l] > 0) {
        fill_row(l, [&, pivot = *d](int j) { return pivot * mirror(b[j]); });
      } else {
        const T pair[2][2] = {{d[0], mirror(d[1])}, {d[1], d[1 + product.ldd]}};
        for (int k = 0; k < 2; ++k) {
          fill_row(l + k, [&](int j) {
            return pair[k][0] * mirror(b[j]) + pair[k][1] * mirror(b[j + ld]);
          });
        }
        ++l;
      }
    }
  });
}

template <class T>
[[gnu::noinline]] void subtract_rows(const scattered_product<T>& product, share rows,
                                     const T* packed) {
  const int spans = blocks_for(product.depth, strip_depth_limit);
  core::with_widest_vectors([&](auto bytes) {
    for (int index = 0; index < spans; ++index) {
      const share span =
          spans == 1 ? share{0, product.depth} : balanced_share(index, spans, product.depth);
      subtract_strips<bytes>(product, rows, span, packed);
    }
  });
}

/// A depth of 1 is all scattering, and wants no tiles.
template <class T>
void subtract_outer_product(const scattered_product<T>& product) {
  const T d = product.d != nullptr ? *product.d : T{1};
  for (int j = 0; j < product.columns; ++j) {
    const T factor = d * (product.conjugating ? conjugate(product.b[j]) : product.b[j]);
    T* const c = at(product.c, product.ldc, 0, product.column_places[j]);
    for (int i = product.lower_only ? j : 0; i < product.rows; ++i) {
      c[product.row_places[i]] -= product.a[i] * factor;
    }
  }
}

}  // namespace

int sections_for(int rows, double multiplications) {
  constexpr int least_rows = 48;
  constexpr double least_multiplications = 2.5e5;
  const double wanted =
      std::min<double>(rows / least_rows, multiplications / least_multiplications);
  return wanted < 2 ? 1 : static_cast<int>(std::min<double>(wanted, zeb_serv_get_max_threads()));
}

template <class T>
void scattered_product<T>::subtract(T* buffer, bool may_go_parallel) const {
  if (rows == 0 || columns == 0) return;
  if (depth == 1) return subtract_outer_product(*this);
  pack_right_factor(*this, buffer);
  const int sections = may_go_parallel ? sections_for(rows, 1.0 * rows * columns * depth) : 1;
  core::run_sections(sections, [&](int index, int count) {
    subtract_rows(*this, balanced_share(index, count, rows), buffer);
  });
}

template struct scattered_product<float>;
template struct scattered_product<double>;
template struct scattered_product<zeb_complex_float>;
template struct scattered_product<zeb_complex_double>;

}  // namespace zeb::direct_solver
