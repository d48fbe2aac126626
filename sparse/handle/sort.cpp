/*
 * Puts the indices of each row of a compressed record into ascending order, or finds that they
 * already are. ensure_sorted consults the record's sorted flag first, then the scan of
 * rows_are_sorted, and only if both fail copies the arrays and calls order, which sorts in place.
 * order picks the element type, goes through the rows in parallel loops and then refreshes the
 * diagonal positions. zeb_sparse_order_i4 goes straight to order, with no scan and no copy.
 */
#include "sparse/handle/sort.hpp"

#include <algorithm>
#include <atomic>

#include "common/region.hpp"
#include "sparse/handle/arrays.hpp"
#include "sparse/handle/diagonal.hpp"
#include "sparse/handle/row_sort.hpp"
#include "zeb/sparse/convert.h"

namespace zeb::sparse {
namespace {

constexpr int row_grain = 5000;

template <class Entries>
void sort_each_row(row_pattern pattern, int rows, const Entries& entries) {
  run_loop(rows, row_grain, [&](int begin, int end) {
    for (int row = begin; row < end; ++row) sort_row(entries, pattern.begin(row), pattern.end(row));
  });
}

/// Every value array that the record has moves with the indices, `size` elements an entry.
template <class T, class Size>
void sort_rows_by(const sparse_storage_record& a, int rows, Size size) {
  const auto sort = [&](const auto& entries) { sort_each_row(a.pattern(), rows, entries); };
  T* const values = a.values.as<T>();
  T* const conjugates = a.values_conj.as<T>();
  // Both value arrays have to move in the same exchanges as the indices, since a second sort of
  // indices already in order would move nothing.
  if (values != nullptr && conjugates != nullptr) {
    sort(sortable_entries<T, 2, Size>{a.col_indx, {values, conjugates}, size, size});
  } else if (T* const only = values != nullptr ? values : conjugates) {
    sort(sortable_entries<T, 1, Size>{a.col_indx, {only}, size, size});
  } else {
    sort(sortable_indices{a.col_indx});
  }
}

template <class T>
void csr_sort_rows(const sparse_storage_record& a, int rows) {
  sort_rows_by<T>(a, rows, one_element{});
}

template <class T>
void bsr_sort_rows(const sparse_storage_record& a, int rows) {
  sort_rows_by<T>(a, rows, a.block_area());
}

/// Sorts the arrays that the own record points at, whoever owns them.
int order(sparse_matrix_handle& a) {
  sparse_storage_record& record = *a.own_record;
  const int rows = compressed_rows(record, a.format);
  const auto sort = [&]<class T>(T) {
    (a.format == sparse_format::bsr ? bsr_sort_rows<T> : csr_sort_rows<T>)(record, rows);
    // The sort has moved entries, so positions of diagonal entries found before it no longer hold.
    refresh_diagonal_positions(record);
    return status::ok;
  };
  return dispatch(a.value_type, sort, status::failed);
}

}  // namespace

bool rows_are_sorted(const sparse_storage_record& a, int rows) noexcept {
  // The flag only ever turns from true to false and guards no other data, so relaxed access is
  // enough; a late view of it costs some more checking, not a wrong answer.
  std::atomic<bool> sorted = true;
  run_loop(rows, row_grain, [&, pattern = a.pattern()](int begin, int end) {
    if (!sorted.load(std::memory_order_relaxed)) return;
    for (int row = begin; row < end; ++row) {
      // Equal neighbours pass: a row 1, 3, 3 counts as sorted, while 1, 3, 2 does not.
      if (std::is_sorted(pattern.indices + pattern.begin(row), pattern.indices + pattern.end(row)))
        continue;
      return sorted.store(false, std::memory_order_relaxed);
    }
  });
  return sorted;
}

int ensure_sorted(sparse_matrix_handle& a) noexcept {
  if (!has_record(a)) return status::failed;
  if (!is_compressed(a.format)) return status::ok;
  sparse_storage_record& record = *a.own_record;
  if (!record.sorted && !rows_are_sorted(record, compressed_rows(record, a.format))) {
    if (const int error = copy_storage_arrays(a)) return error;
    if (const int error = order(a)) return error;
  }
  // This is also set when the scan alone found the rows in order, which spares later calls the
  // scan.
  record.sorted = true;
  return status::ok;
}

}  // namespace zeb::sparse

int zeb_sparse_order_i4(sparse_matrix_handle* a) noexcept {
  using namespace zeb::sparse;
  if (a == nullptr) return status::null_argument;
  return is_compressed(a->format) && a->own_record ? order(*a) : status::failed;
}
