/// How a product whose rows add into many elements of the result goes parallel. Each section takes
/// a stretch of rows and adds into a vector of its own, which covers only the elements from the
/// lowest to the highest that it reaches; these vectors are then summed by ranges.
#pragma once

#include <algorithm>
#include <climits>
#include <cstddef>
#include <cstdint>
#include <span>
#include <type_traits>

#include "core/parallel.hpp"
#include "core/spblas/parallel.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core::multiply {

/// Calls body(part) for parts that cover a range of a vector, in parallel if it is long or each of
/// its elements has many terms.
template <class Body>
void share_out_range(share range, int terms, Body body) {
  const bool is_short = std::int64_t{range.count} * terms < fewest_entries_for_threads;
  const int parts = is_short ? 1 : zeb_serv_get_max_threads();
  share_out_pieces(parts, parts, [&](int index) {
    const share part = balanced_share(index, parts, range.count);
    body(share{range.first + part.first, part.count});
  });
}

/// The smallest range that holds the columns of these rows, and if asked the rows' own numbers.
template <class T>
share reach_of(const spblas::csr_rows<T>& a, share rows, bool with_own_rows) {
  if (rows.empty()) return {0, 0};
  return with_widest_vectors([=](auto) {
    int lowest = with_own_rows ? rows.first + a.base : INT_MAX;
    int highest = with_own_rows ? rows.end() - 1 + a.base : INT_MIN;
    for (int row = rows.first; row < rows.end();) {
      // Rows that follow each other without a gap make one long loop.
      const int first = a.entries(row).first;
      do ++row;
      while (row < rows.end() && a.pntrb[row] == a.pntre[row - 1]);
      for (int e = first, end = a.entries(row - 1).end(); e < end; ++e) {
        const int column = a.indx[e];
        lowest = std::min(lowest, column);
        highest = std::max(highest, column);
      }
    }
    return lowest > highest ? share{0, 0} : share{lowest - a.base, highest - lowest + 1};
  });
}

/// The same, or all columns if already the first rows reach nearly all: a scan of all rows took up
/// to an eighth of the time of a product. The number of columns is 0 where it is not known.
template <class T>
share reach_or_all(const spblas::csr_rows<T>& a, share rows, bool with_own_rows, int columns) {
  const share first_rows{rows.first, rows.count / 64};
  const bool is_wide = columns > 0 && reach_of(a, first_rows, false).count > columns - columns / 8;
  return is_wide ? share{0, columns} : reach_of(a, rows, with_own_rows);
}

/// Rows whose walk also asks the memory for the elements of `out` that later entries will change.
template <class T>
struct rows_asking_ahead : spblas::whole_rows {
  /// With 5 to 20 random entries a row, it took two thirds of the time of a plain walk.
  static constexpr int distance = 64;

  /// Those at the front of `rows` that have so many entries behind them.
  static share part_of(const spblas::csr_rows<T>& a, share rows) {
    if (a.pntre != a.pntrb + 1) return {rows.first, 0};
    const int* const ends = a.pntre + rows.first;
    const int last_end = ends[rows.count - 1] - distance;
    return {rows.first,
            static_cast<int>(std::upper_bound(ends, ends + rows.count, last_end) - ends)};
  }

  template <class Visit>
  void walk(int i, Visit visit) const {
    const share row = a.entries(i);
    for (std::ptrdiff_t e = row.first; e < row.end(); ++e) {
      __builtin_prefetch(out + (a.indx[e + distance] - a.base), 1);
      visit(a.indx[e] - a.base, a.val[e]);
    }
  }

  spblas::csr_rows<T> a;
  const T* out;
};

/// out += alpha A' x for some rows of a general matrix. Four products are ready before the first is
/// added, so that none waits for a sum on its way to memory: 0.85 to 0.95 of the time.
template <bool asks_ahead, class T>
void add_transposed(const spblas::csr_rows<T>& a, share rows, T alpha, const T* x, T* out) {
  constexpr int distance = asks_ahead ? rows_asking_ahead<T>::distance : 0;
  const T* const values = a.val;
  const int* const columns = a.indx;
  T* const by_column = out - a.base;
  for (int i = rows.first; i < rows.end(); ++i) {
    const T factor = alpha * x[i];
    const auto add_entries = [=](std::ptrdiff_t first, auto count) {
      T terms[count];
      for (int k = 0; k < count; ++k) {
        terms[k] = values[first + k] * factor;
        if (asks_ahead) __builtin_prefetch(by_column + columns[first + k + distance], 1);
      }
      for (int k = 0; k < count; ++k) by_column[columns[first + k]] += terms[k];
    };
    const share row = a.entries(i);
    std::ptrdiff_t e = row.first;
    for (; e + 4 <= row.end(); e += 4) add_entries(e, std::integral_constant<int, 4>{});
    for (; e < row.end(); ++e) add_entries(e, std::integral_constant<int, 1>{});
  }
}

/// What one section adds to the result.
template <class T>
struct private_vector {
  /// As if it were the whole result.
  T* whole() const { return elements.data() - reach.first; }

  share rows;           ///< Of the matrix, in blocks.
  share reach;          ///< Of the result, in elements.
  scratch<T> elements;  ///< None if they were refused, or would be far larger than the rows.
};

/// Multiplies `scaled` elements of `out` by beta, and then adds the private vectors in their order.
template <class T>
void add_private_vectors(std::span<const private_vector<T>> vectors, share scaled, T beta, T* out) {
  int lowest = scaled.first, end = scaled.end();
  for (const auto& own : vectors) {
    if (!own.elements) continue;
    lowest = end == 0 ? own.reach.first : std::min(lowest, own.reach.first);
    end = std::max(end, own.reach.end());
  }
  const int count = static_cast<int>(vectors.size());
  share_out_range({lowest, end - lowest}, count, [&](share range) {
    constexpr int elements_in_cache = 1024;
    for_each_block_of(range, elements_in_cache, [&](share block) {
      spblas::scale(beta, as_column(out), overlap(block, scaled), spblas::one_column);
      for (const auto& own : vectors) {
        if (!own.elements) continue;
        const T* const terms = own.whole();
        const share part = overlap(block, own.reach);
        for (int i = part.first; i < part.end(); ++i) out[i] += terms[i];
      }
    });
  });
}

/// Multiplies `scaled` elements of `out`, which are all or none, by beta, and has add(some rows, a
/// vector, is_long) add all of `rows` to it. A row adds to the elements of its columns, and to its
/// own if `with_own_rows`. Rows without a private vector come last, on the calling thread.
template <class T, class Add>
void spread_rows(const spblas::csr_rows<T>& a, int block_size, share rows, bool with_own_rows,
                 share scaled, T beta, T* out, Add add) {
  // With 3 to 5 random entries a row, vectors of up to twice the rows' size took two fifths of the
  // time of a serial loop.
  constexpr int most_sections = 64, largest_vector = 2, bytes_in_near_caches = 1 << 20;
  const std::size_t area = elements(block_size, block_size);
  const int sections = std::min(spblas::threads_for(a, rows, area), most_sections);
  private_vector<T> vectors[most_sections];
  if (sections == 1) {
    vectors[0].rows = rows;
  } else {
    const auto share_of = spblas::cut_by_entries(a, rows);
    share_out_pieces(sections, sections, [&](int index) {
      private_vector<T>& own = vectors[index];
      own.rows = share_of(index, sections);
      const share reach = reach_or_all(a, own.rows, with_own_rows, scaled.count / block_size);
      own.reach = {reach.first * block_size, reach.count * block_size};
      const std::size_t room = spblas::entries_of(a, own.rows) * (area * sizeof(T) + sizeof(int));
      if (own.reach.count * sizeof(T) <= largest_vector * room)
        own.elements = scratch<T>(own.reach.count);
      if (!own.elements) return;
      std::fill_n(own.elements.data(), own.reach.count, T{0});
      add(own.rows, own.whole(), own.reach.count * sizeof(T) > bytes_in_near_caches);
    });
  }
  add_private_vectors(std::span<const private_vector<T>>(vectors, sections), scaled, beta, out);
  for (const auto& own : std::span(vectors, sections)) {
    if (!own.elements) add(own.rows, out, false);
  }
}

}  // namespace zeb::core::multiply
