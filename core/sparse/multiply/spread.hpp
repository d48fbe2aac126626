/// How a product whose rows add into many elements of the result goes parallel. Each section takes
/// a stretch of rows and adds into a vector of its own, which covers only the elements from the
/// lowest to the highest that it reaches; these vectors are then summed by ranges.
#pragma once

#include <algorithm>
#include <climits>
#include <cstddef>
#include <cstdint>

#include "core/spblas/parallel.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::core::multiply {

/// Calls body(part) for parts that cover a range of a vector, in parallel if it is long.
template <class Body>
void share_out_range(share range, Body body) {
  const int parts = range.count < fewest_entries_for_threads ? 1 : zeb_serv_get_max_threads();
  spblas::share_out_pieces(parts, parts, [&](int index) {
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

template <class T>
struct private_vector {
  /// As if it were the whole result.
  T* whole() const { return elements - reach.first; }

  share rows;   ///< Of the matrix, in blocks.
  share reach;  ///< Of the result, in elements.
  T* elements;
};

/// Adds the private vectors to `out`, in their order.
template <class T>
void add_private_vectors(const private_vector<T>* vectors, int count, T* out) {
  int lowest = INT_MAX, end = 0;
  for (int index = 0; index < count; ++index) {
    if (vectors[index].reach.empty()) continue;
    lowest = std::min(lowest, vectors[index].reach.first);
    end = std::max(end, vectors[index].reach.end());
  }
  if (end == 0) return;
  share_out_range({lowest, end - lowest}, [&](share range) {
    for (int index = 0; index < count; ++index) {
      const share reach = vectors[index].reach;
      const T* const terms = vectors[index].whole();
      const int stop = std::min(range.end(), reach.end());
      for (int i = std::max(range.first, reach.first); i < stop; ++i) out[i] += terms[i];
    }
  });
}

/// Has add(some rows, a vector) add all of `rows` to `out`. A row adds to the elements of its
/// columns, and to its own if `with_own_rows`. It stays serial if the private vectors together
/// would be larger than the matrix, or are refused.
template <class T, class Add>
void spread_rows(const spblas::csr_rows<T>& a, int block_size, share rows, bool with_own_rows,
                 T* out, Add add) {
  const std::size_t area = elements(block_size, block_size);
  const int sections = spblas::threads_for(a, rows, area);
  if (sections == 1) return add(rows, out);
  const scratch<private_vector<T>> vectors(sections);
  if (!vectors) return add(rows, out);

  const auto share_of = spblas::cut_by_entries(a, rows);
  spblas::share_out_pieces(sections, sections, [&](int index) {
    const share own = share_of(index, sections);
    const share reach = reach_of(a, own, with_own_rows);
    vectors[index] = {own, {reach.first * block_size, reach.count * block_size}, nullptr};
  });
  std::size_t total = 0;
  for (int index = 0; index < sections; ++index) total += vectors[index].reach.count;
  const std::size_t matrix_bytes = spblas::entries_of(a, rows) * (area * sizeof(T) + sizeof(int));
  const auto room = total * sizeof(T) <= matrix_bytes ? scratch<T>(total) : scratch<T>();
  if (!room) return add(rows, out);

  T* next = room.data();
  for (int index = 0; index < sections; ++index) {
    vectors[index].elements = next;
    next += vectors[index].reach.count;
  }
  spblas::share_out_pieces(sections, sections, [&](int index) {
    const private_vector<T>& own = vectors[index];
    std::fill_n(own.elements, own.reach.count, T{0});
    add(own.rows, own.whole());
  });
  add_private_vectors(vectors.data(), sections, out);
}

}  // namespace zeb::core::multiply
