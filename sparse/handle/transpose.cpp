/// The transpose is a counting sort by columns. The source rows are cut into one slice for each
/// thread; a serial count tells every slice where its stretch of each new row ends, so that the
/// slices scatter their entries without ever meeting.

#include "sparse/handle/transpose.hpp"

#include <algorithm>
#include <cstdint>
#include <numeric>

#include "common/region.hpp"
#include "zeb/serv.h"
#include "zeb/sparse/convert.h"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse {
namespace {

/// Where the entries of each slice go.
class transpose_plan {
 public:
  // There is one more first row than there are slices, so the end of the last slice is read like
  // that of the others.
  transpose_plan(int slices, int cols)
      : slices_(slices),
        cols_(cols),
        counts_(record_array<int>(elements(slices, cols))),
        first_rows_(record_array<int>(slices + 1)) {}

  /// Cuts the rows into slices of about equally many entries.
  void cut(const int* starts, int rows, int nnz) {
    const std::int64_t chunk = blocks_for(nnz, slices_);
    // Slices that the loop never reaches keep `rows` as their first row and so are empty.
    first_rows_.fill(rows);
    first_rows_[0] = 0;
    for (int row = 0, slice = 1; row < rows && slice < slices_; ++row) {
      // Rows are not split, so a slice may exceed its share. With starts 0, 3, 6, 9, 12 and a
      // chunk of 6, the second slice begins at row 3, the first start above 6, and the slices get
      // 9 and 3 entries.
      if (starts[row] > slice * chunk) first_rows_[slice++] = row;
    }
  }

  /// Fills the counts and the pointers of the new rows.
  void count(row_pattern a, int* pointers) {
    // The lengths are counted one place to the right, so that the sum below turns them into the
    // starts of the new rows in place.
    int* const lengths = pointers + 1;
    std::fill_n(lengths, cols_, 0);
    for (int slice = 0; slice < slices_; ++slice) {
      const share rows = rows_of(slice);
      int* const counts = counts_of(slice);
      for (int row = rows.first; row < rows.end(); ++row) {
        for (int k = a.begin(row), end = a.end(row); k < end; ++k) {
          const int column = a.column(k);
          // The length runs on across the slices, and the last write leaves the total up to and
          // including this slice. If a column has 2 entries in slice 0 and 3 in slice 1, their
          // counts are 2 and 5. Columns without an entry in the slice are not written, and scatter
          // does not read them.
          counts[column] = ++lengths[column];
        }
      }
    }
    // The base is the first term of the sum and so reaches every pointer: base 1 with lengths 2,
    // 0, 3 gives 1, 3, 3, 6.
    pointers[0] = a.base;
    std::partial_sum(pointers, lengths + cols_, pointers);
  }

  int slices() const { return slices_; }

  share rows_of(int slice) const {
    return {first_rows_[slice], first_rows_[slice + 1] - first_rows_[slice]};
  }

  /// For every column that a slice holds, its entries in the slices up to this one.
  int* counts_of(int slice) const { return counts_.data() + elements(slice, cols_); }

 private:
  int slices_, cols_;
  array<int> counts_, first_rows_;
};

/// Every slice fills its stretches from their ends, so it walks its rows backwards. It calls
/// move_entry(old position, new position) for the values.
template <class Move>
void scatter(const transpose_plan& plan, row_pattern source, const int* pointers, int* indices,
             Move move_entry) {
  run_region(plan.slices(), [&](int slice, int) {
    const row_pattern a = source;
    const share rows = plan.rows_of(slice);
    int* const counts = plan.counts_of(slice);
    // Positions in a new row are handed out downwards, so the rows must come in descending order
    // for the new indices to ascend.
    for (int row = rows.end() - 1; row >= rows.first; --row) {
      for (int k = a.begin(row), end = a.end(row); k < end; ++k) {
        const int column = a.column(k);
        // The count is one past the last free place of this slice, hence the decrement before use.
        // With counts of 2 and 5 for a column, slice 0 fills places 1 and 0 of the new row, slice
        // 1 places 4 to 2. The base is taken off the pointer here and put back on the index below.
        const int position = pointers[column] - a.base + --counts[column];
        indices[position] = row + a.base;
        move_entry(k, position);
      }
    }
  });
}

// The kind of move is chosen once, outside the loops over the entries. Without values only the
// pattern is transposed.
template <bool conjugates, class T>
void scatter_values(const transpose_plan& plan, const compressed_view<T>& a,
                    const compressed_arrays<T>& result) {
  const auto scatter_by = [&](auto move_entry) {
    scatter(plan, a.pattern, result.pointers.data(), result.indices.data(), move_entry);
  };
  const T* const from = a.values;
  T* const to = result.values.data();
  if (from == nullptr) {
    scatter_by([](int, int) {});
  } else if (a.block_size == 1) {
    scatter_by(
        [=](int k, int position) { transpose_block<conjugates>(1, from + k, to + position); });
  } else {
    // An entry is a whole block here, so positions are scaled by its area, and the block is
    // transposed within itself as well.
    scatter_by([=, size = a.block_size, area = a.block_area()](int k, int position) {
      transpose_block<conjugates>(size, from + k * area, to + position * area);
    });
  }
}

template <class T>
owned<sparse_storage_record> transposed_copy(const sparse_storage_record& a, sparse_format format,
                                             int operation) {
  matrix_shape shape = shape_of(a, format);
  std::swap(shape.rows, shape.cols);
  auto copy = storage_record_create(shape);
  transpose_par(view_of<T>(a, format), operation).move_into(*copy);
  // scatter leaves the indices of every new row ascending, even if the rows of the source were
  // unsorted.
  copy->sorted = true;
  if (a.block_size > 1) copy->layout_marker = bsr_mode_of(a.block_layout, a.index_base);
  // The transposition conjugated the values as it moved them, so they belong in the array for
  // conjugates.
  if (conjugates_values<T>(operation)) std::swap(copy->values, copy->values_conj);
  return copy;
}

template <class T>
int transpose_matrix(sparse_matrix_handle& a, int operation) {
  // For real types the conjugates equal the values, so one transposed record serves every
  // operation.
  if (a.transposed_record && !is_complex<T>) return status::ok;
  if (operation != op::transposed && operation != op::conjugate_transposed) return status::invalid;
  if (!a.transposed_record) {
    a.transposed_record = transposed_copy<T>(*a.own_record, a.format, operation);
  } else if (a.transposed_record->values_for<T>(operation) == nullptr) {
    // The pattern is the same for both transposing operations, so the missing values are derived
    // from those at hand without a second transposition.
    complete_conjugates<T>(*a.transposed_record);
  }
  return status::ok;
}

}  // namespace

template <class T>
compressed_arrays<T> transpose_par(const compressed_view<T>& a, int operation) {
  // The order is fixed: count needs the cut, and scatter needs the counts and the pointers.
  // Scattering uses the counts up, so a plan serves for one transposition only.
  transpose_plan plan(zeb_serv_get_max_threads(), a.cols);
  auto result =
      compressed_arrays<T>::with_room_for(a.cols, a.nnz, a.block_size, a.values != nullptr);
  plan.cut(a.pattern.starts, a.rows, a.nnz);
  plan.count(a.pattern, result.pointers.data());
  if (operation == op::conjugate_transposed) {
    scatter_values<is_complex<T>>(plan, a, result);
  } else {
    scatter_values<false>(plan, a, result);
  }
  return result;
}

template <class T>
void complete_conjugates(sparse_storage_record& a) {
  // Either both arrays are there and nothing is missing, or neither is and there is nothing to
  // derive from.
  if (bool(a.values) == bool(a.values_conj)) return;
  const T* const from = (a.values ? a.values : a.values_conj).as<T>();
  auto conjugates = record_array<T>(a.nnz * a.block_area());
  // Conjugating twice gives back the original, so the same step fills either array from the other.
  std::transform(from, from + conjugates.size(), conjugates.data(), conjugate<T>);
  (a.values ? a.values_conj : a.values) = conjugates.release();
}

int transpose_matrix(sparse_matrix_handle& a, int operation) noexcept {
  if (!is_compressed(a.format)) return status::unsupported;
  if (!a.own_record) return status::failed;
  // A new record or array is attached only once it is complete, so refused memory leaves the
  // handle as it was.
  return unless_refused(status::no_memory, [&] {
    return dispatch(a.value_type, [&]<class T>(T) { return transpose_matrix<T>(a, operation); });
  });
}

#define ZEB_INSTANTIATE_TRANSPOSE(p, T, R)                                     \
  template compressed_arrays<T> transpose_par(const compressed_view<T>&, int); \
  template void complete_conjugates<T>(sparse_storage_record&);
// The templates are defined in this source file, so callers elsewhere link against these
// instances.
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE_TRANSPOSE)

}  // namespace zeb::sparse

int zeb_sparse_transposeMatrix_i4(sparse_matrix_handle* a, int operation) noexcept {
  using namespace zeb::sparse;
  return a == nullptr ? status::null_argument : transpose_matrix(*a, operation);
}
