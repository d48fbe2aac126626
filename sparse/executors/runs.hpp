/// The loops of the products over rows, block rows, slices and blocks, and the routines that make
/// one call of a kernel. They read no handle: every size and array is an argument.
///
/// A routine whose name ends in `run` leaves its pieces to the scheduler, whatever partition it is
/// given. The others stay on the calling thread, though their kernels may go parallel.
#pragma once

#include <algorithm>

#include "sparse/row_loop.hpp"
#include "zeb/serv.h"
#include "zeb_core/scratch.hpp"
#include "zeb_core/sparse/multiply_kernels.hpp"
#include "zeb_core/sparse/product_forms.hpp"
#include "zeb_core/spblas/small_work.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse {

/// Calls body(begin, end) for pieces of the rows behind one array of pointers. Each entry takes so
/// many multiplications; few of them are one piece on the calling thread.
template <class Body>
int run_rows(int rows, const int* starts, double per_entry, const Body& body) {
  if ((starts[rows] - starts[0]) * per_entry < fewest_entries_for_threads) {
    body(0, rows);
  } else {
    run_row_loop(rows, starts, body);
  }
  return status::ok;
}

/// Calls the first kernel or the second.
template <class First, class Second, class... Arguments>
void call_either(bool takes_first, First first, Second second, Arguments... arguments) {
  takes_first ? first(arguments...) : second(arguments...);
}

template <class T>
int csr_mv_run(int rows, int /*cols*/, const int* rows_start, const int* col_indx, const T* values,
               T alpha, const T* x, T beta, T* y, const sparse_partition_block*, int base) {
  if (rows <= 0) return status::ok;
  return run_rows(rows, rows_start, 1, [&](int begin, int end) {
    const int first = rows_start[begin] - base;
    call_either(beta == T{0}, core::csr_ng_n_mv_ker, core::csr_ng_n_mv_ker_beta, begin, end, base,
                beta, alpha, y + begin, x - base, values + first, rows_start + begin,
                col_indx + first);
  });
}

template <class T>
int bsr_mv_run(int rows, int /*cols*/, int block_size, const int* rows_start, const int* col_indx,
               const T* values, T alpha, const T* x, T beta, T* y, const sparse_partition_block*,
               int base, sparse_block_layout layout) {
  if (rows <= 0) return status::ok;
  return run_rows(rows, rows_start, elements(block_size, block_size), [&](int begin, int end) {
    call_either(layout == sparse_block_layout::row_major, core::bsr0ng_n_mv_ker,
                core::bsr1ng_n_mv_ker, begin, end, block_size, base, beta, alpha, y, x, values,
                rows_start, col_indx);
  });
}

inline share part_of(const sparse_partition_block& partition, int part) {
  return {partition.bounds[part], partition.bounds[part + 1] - partition.bounds[part]};
}

/// The rows of the first part, or all rows without a partition.
inline share first_part_of(const sparse_partition_block* partition, int rows) {
  return partition != nullptr ? part_of(*partition, 0) : share{0, rows};
}

/// A triangular matrix, over the first part of the partition.
template <class T>
int bsr_nt_mv_serial(int rows, int /*cols*/, int block_size, const int* rows_start,
                     const int* col_indx, const T* values, T alpha, const T* x, T beta, T* y,
                     const sparse_partition_block* partition, int base, sparse_block_layout layout,
                     sparse_matrix_descr descr) {
  const share part = first_part_of(partition, rows);
  call_either(layout == sparse_block_layout::row_major, core::bsr0nt_n_mv_ker,
              core::bsr1nt_n_mv_ker, part.first, part.end(), block_size, base, beta, alpha, y, x,
              values, rows_start, col_indx, descr.type, descr.fill, descr.diag);
  return status::ok;
}

/// A block-triangular matrix, part after part; without a partition, one part for each thread.
template <class T>
int bsr_nblt_mv_serial(int rows, int /*cols*/, int block_size, const int* rows_start,
                       const int* col_indx, const T* values, T alpha, const T* x, T beta, T* y,
                       const sparse_partition_block* partition, int base,
                       sparse_block_layout layout, sparse_matrix_descr descr) {
  const int parts = partition != nullptr ? partition->count : zeb_serv_get_max_threads();
  for (int part = 0; part < parts; ++part) {
    const share own =
        partition != nullptr ? part_of(*partition, part) : even_share(part, parts, rows);
    call_either(layout == sparse_block_layout::row_major, core::bsr0nblt_n_mv_ker,
                core::bsr1nblt_n_mv_ker, own.first, own.end(), block_size, base, beta, alpha, y, x,
                values, rows_start, col_indx, descr.type, descr.fill, descr.diag);
  }
  return status::ok;
}

/// The ESB form as its kernels take it.
template <class T>
struct esb_arrays {
  /// Calls the kernel of the slice height on [begin, end); `rest` are the arguments after y.
  template <class Four, class Eight, class Any, class... Rest>
  void call(Four four, Eight eight, Any any, int begin, int end, const T* x, T* y,
            Rest... rest) const {
    const int last_rows = end >= slice_count ? rows - (slice_count - 1) * slice_height : 0;
    const auto on_slices = [&](auto kernel, auto... height) {
      kernel(height..., begin, end, last_rows, slice_count, values + slice_start[begin],
             slice_cols + slice_start[begin], slice_start + begin, slice_start + begin + 1, x,
             y + begin * slice_height, rest...);
    };
    if (slice_height == 4) return on_slices(four);
    if (slice_height == 8) return on_slices(eight);
    on_slices(any, slice_height);
  }

  int rows, slice_height, slice_count;
  const int *slice_start, *slice_cols;
  const T* values;
};

template <class T>
int esb_mv_run(int rows, int /*cols*/, int slice_height, int slice_count, const int* slice_start,
               const int* slice_cols, const T* values, T alpha, const T* x, T beta, T* y,
               const sparse_slice_partition*) {
  if (slice_count <= 0) return status::ok;
  const esb_arrays<T> a{rows, slice_height, slice_count, slice_start, slice_cols, values};
  return run_rows(slice_count, slice_start, 1, [&](int begin, int end) {
    a.call(core::xESB_SpMV_4, core::xESB_SpMV_8, core::xESB_SpMV, begin, end, x, y, 0, alpha, beta);
  });
}

template <class T>
int dia_mv_run(int cols, const sparse_dia_data& a, const T* values, T alpha, const T* x, T beta,
               T* y) {
  constexpr std::ptrdiff_t height = core::dia_block_rows;
  if (a.num_blocks <= 0) return status::ok;
  const int* const starts = a.block_diag_start.data();
  // Without indices an element is cheaper: 45,000 of them were done sooner on one thread.
  return run_rows(a.num_blocks, starts, height / 2, [&](int begin, int end) {
    const int tail_rows = end == a.num_blocks ? a.tail_rows : 0;
    core::dia_mv_ker(end - begin - (tail_rows > 0), tail_rows, cols, starts + begin,
                     a.diag_offset.data() + starts[begin], values + starts[begin] * height, alpha,
                     beta, x, y + begin * height);
  });
}

constexpr int accumulator_alignment = 512;

/// mv and the dot product, over the first part of the partition.
template <class T>
int csr_dotmv_serial(int rows, int /*cols*/, const int* rows_start, const int* col_indx,
                     const T* values, T alpha, const T* x, T beta, T* y, T* d,
                     const sparse_partition_block* partition, int base) {
  const malloc_scratch<T> accumulator(1, accumulator_alignment);
  if (!accumulator) return status::no_memory;
  accumulator[0] = T{0};
  if (const share part = first_part_of(partition, rows); !part.empty()) {
    const int first = rows_start[part.first] - base;
    call_either(beta == T{0}, core::csr_ng_n_dotmv_ker, core::csr_ng_n_dotmv_ker_beta, part.first,
                part.end(), base, beta, alpha, y + part.first, accumulator.data(), x - base,
                values + first, rows_start + part.first, col_indx + first);
  }
  *d = accumulator[0];
  return status::ok;
}

/// mv and the dot product, part after part.
template <class T>
int esb_dotmv_serial(int rows, int /*cols*/, int slice_height, int slice_count,
                     const int* slice_start, const int* slice_cols, const T* values, T alpha,
                     const T* x, T beta, T* y, T* d, const sparse_slice_partition* partition) {
  const int parts = partition != nullptr ? std::max(partition->count, 0) : 1;
  const malloc_scratch<T> accumulators(parts, accumulator_alignment);
  if (!accumulators) return status::no_memory;

  const esb_arrays<T> a{rows, slice_height, slice_count, slice_start, slice_cols, values};
  for (int part = 0; part < parts; ++part) {
    const int begin = partition != nullptr ? partition->bounds[part] : 0;
    const int end = partition != nullptr ? partition->bounds[part + 1] : slice_count;
    accumulators[part] = T{0};
    a.call(core::ESB_SpDOTMV_4, core::ESB_SpDOTMV_8, core::ESB_SpDOTMV, begin, end, x, y,
           &accumulators[part], 0, alpha, beta);
  }
  *d = T{0};
  for (int part = 0; part < parts; ++part) *d += accumulators[part];
  return status::ok;
}

/// Row-major X and Y.
template <class T>
int csr_mm_c_run(int rows, int /*cols*/, int columns, T alpha, const T* values, const int* col_indx,
                 const int* rows_start, const int* rows_end, const T* x, int ldx, T* y, int ldy,
                 T beta, int base, const sparse_partition_block*) {
  if (rows <= 0) return status::ok;
  return run_rows(rows, rows_start, columns, [&](int begin, int end) {
    core::csr_ng_n_mm_c_ker(begin, end, columns, alpha, values, col_indx, rows_start, rows_end, x,
                            ldx, y, ldy, beta, base);
  });
}

/// Column-major X and Y.
template <class T>
int csr_mm_f_run(int rows, int /*cols*/, int columns, T alpha, const T* values, const int* col_indx,
                 const int* rows_start, const int* rows_end, const T* x, int ldx, T* y, int ldy,
                 T beta, int base, const sparse_partition_block*) {
  if (rows <= 0) return status::ok;
  return run_rows(rows, rows_start, columns, [&](int begin, int end) {
    core::csr_ng_n_mm_f_ker(begin, end, columns, alpha, values, col_indx, rows_start, rows_end,
                            x - base, ldx, y, ldy, beta, base);
  });
}

template <class T>
int bsr_mm_run(int rows, int cols, int columns, int block_size, sparse_block_layout block_layout,
               const int* rows_start, const int* col_indx, const T* values, T alpha,
               bool column_major, const T* x, int ldx, T beta, T* y, int ldy,
               const sparse_partition_block*, int base) {
  if (rows <= 0) return status::ok;
  return run_rows(
      rows, rows_start, 1.0 * columns * elements(block_size, block_size), [&](int begin, int end) {
        core::bsr_ng_n_mm_rows(begin, end, cols, columns, block_size,
                               static_cast<int>(block_layout), rows_start, col_indx, values, alpha,
                               int{column_major}, x, ldx, beta, y, ldy, base);
      });
}

}  // namespace zeb::sparse
