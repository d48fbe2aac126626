/// Two parallel passes over the slices: one finds their widths, the other fills them.

#include "sparse/multiply/esb.hpp"

#include <algorithm>
#include <cstdint>

#include "sparse/multiply/value_slots.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse {
namespace {

/// Beyond the last slice, so that a kernel may fetch ahead.
constexpr std::size_t spare_entries = 64;

// The last slice may be short: with 10 rows, slice 1 has only rows 8 and 9, so its count is 2.
share rows_of_slice(int slice, int rows) { return nth_block(slice, esb_slice_height, rows); }

/// Turns the widths into the starts of the slices; false if they leave an int.
bool widths_to_starts(array<int>& widths) {
  std::int64_t total = 0;
  for (int& width : widths) {
    // The sum is kept in 64 bits so that it can be tested before it is narrowed. Index 0 holds 0
    // and stays 0: widths 0, 3, 5 become starts 0, 24, 64.
    total += std::int64_t{width} * esb_slice_height;
    if (!fits_int(total)) return false;
    width = static_cast<int>(total);
  }
  return true;
}

template <class T>
void fill_slice(const sparse_storage_record& a, const T* source, const sparse_esb_data& esb,
                int slice, T* slice_values) {
  const int first = esb.slice_start[slice], entries = esb.slice_start[slice + 1] - first;
  int* const columns = esb.slice_cols.data() + first;
  T* const values = slice_values + first;
  // Short rows and a short last slice leave places that the loop below does not reach. Column 0
  // with a zero value lets a kernel run over the full width and still read a valid element of x.
  std::fill_n(columns, entries, 0);
  std::fill_n(values, entries, T{0});

  const row_pattern pattern = a.pattern();
  const share rows = rows_of_slice(slice, a.rows);
  for (int i = 0; i < rows.count; ++i) {
    const int begin = pattern.begin(rows.first + i), length = pattern.length(rows.first + i);
    for (int k = 0; k < length; ++k) {
      // Entry k of all eight rows lies together: the third entry (k = 2) of row 1 goes to place 2
      // * 8 + 1 = 17.
      columns[k * esb_slice_height + i] = pattern.column(begin + k);
      values[k * esb_slice_height + i] = source[begin + k];
    }
  }
}

template <class T>
int build_esb(sparse_storage_record& a, int operation) {
  // The form is built apart from the record and attached at the end, so an early return or a
  // refused allocation leaves the record as it was.
  auto esb = make_record<sparse_esb_data>();
  esb->slice_height = esb_slice_height;
  esb->slice_count = blocks_for(a.rows, esb_slice_height);

  // One object serves both loops, which cover the same slices with the same grain, so that the
  // second can repeat the split of the first.
  const region_affinity both_passes;
  esb->slice_start = slice_widths(a, both_passes);
  if (!widths_to_starts(esb->slice_start)) return status::no_memory;
  // The last start is the number of entries with their padding. The spare ones after it belong to
  // no slice, and fill_slice does not write them.
  esb->slice_cols = record_array<int>(esb->slice_start.back() + spare_entries);
  auto values = record_array<T>(esb->slice_cols.size());

  const T* const source = a.values_for<T>(operation);
  const auto fill = [&](int begin, int end) {
    for (int slice = begin; slice < end; ++slice) fill_slice(a, source, *esb, slice, values.data());
  };
  run_loop(esb->slice_count, 1, fill, both_passes);

  slots_for<T>(operation, esb->slice_values, esb->slice_values_conj).wanted = values.release();
  a.opt_data->esb = std::move(esb);
  return status::ok;
}

}  // namespace

array<int> slice_widths(const sparse_storage_record& a, region_affinity_partitioner* partitioner) {
  const int slices = blocks_for(a.rows, esb_slice_height);
  auto widths = record_array<int>(slices + 1);
  widths[0] = 0;
  const auto measure = [&, pattern = a.pattern()](int begin, int end) {
    for (int slice = begin; slice < end; ++slice) {
      const share rows = rows_of_slice(slice, a.rows);
      int width = 0;
      for (int row = rows.first; row < rows.end(); ++row)
        width = std::max(width, pattern.length(row));
      // Each slice writes just its own element, so the parts of the loop need no lock. A slice of
      // empty rows gets width 0 and takes no entries.
      widths[slice + 1] = width;
    }
  };
  run_loop(slices, 1, measure, partitioner);
  return widths;
}

template <class T>
int esb_convert_run(sparse_matrix_handle& a, int operation) noexcept {
  sparse_storage_record* const record = record_for(a, operation);
  if (record == nullptr) return status::failed;
  return unless_refused(status::no_memory, [&] {
    // An existing form already has its starts and columns, which do not depend on the operation's
    // values; only the values can still be lacking, as many as the last start says.
    sparse_esb_data* const esb = record->opt_data->esb.get();
    if (esb == nullptr) return build_esb<T>(*record, operation);
    complete_values<T>(slots_for<T>(operation, esb->slice_values, esb->slice_values_conj),
                       esb->slice_start.back());
    return status::ok;
  });
}

#define ZEB_INSTANTIATE_ESB(p, T, R) \
  template int esb_convert_run<T>(sparse_matrix_handle&, int) noexcept;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE_ESB)

}  // namespace zeb::sparse
