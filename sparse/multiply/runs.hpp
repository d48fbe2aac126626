/// The loops of the products over rows, block rows, slices and blocks, and the routines that make
/// one call of a kernel. Each multiplies the matrix that it is given as it is stored: of the call
/// it takes the factors and the dense operands, never the handle, the operation or the descriptor.
///
/// A routine whose name ends in `run` leaves its pieces to the scheduler. The others stay on the
/// calling thread, though their kernels may go parallel.
#pragma once

#include <algorithm>

#include "sparse/calls.hpp"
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

/// `rows` counts what the pointers run over: in CSC, the columns of the matrix.
template <class T>
int csr_mv_run(int rows, const sparse_storage_record& a, const T* values, const mv_call<T>& call) {
  if (rows <= 0) return status::ok;
  const int base = a.index_base;
  return run_rows(rows, a.rows_start, 1, [&](int begin, int end) {
    const int first = a.rows_start[begin] - base;
    call_either(call.beta == T{0}, core::csr_ng_n_mv_ker, core::csr_ng_n_mv_ker_beta, begin, end,
                base, call.beta, call.alpha, call.y + begin, call.x - base, values + first,
                a.rows_start + begin, a.col_indx + first);
  });
}

/// Calls the kernel for the layout of the blocks on some block rows; `rest` describe a triangle.
template <class T, class First, class Second, class... Rest>
void multiply_block_rows(First row_major, Second column_major, share rows,
                         const sparse_storage_record& a, const T* values, const mv_call<T>& call,
                         Rest... rest) {
  call_either(a.block_layout == sparse_block_layout::row_major, row_major, column_major, rows.first,
              rows.end(), a.block_size, a.index_base, call.beta, call.alpha, call.y, call.x, values,
              a.rows_start, a.col_indx, rest...);
}

template <class T>
int bsr_mv_run(const sparse_storage_record& a, const T* values, const mv_call<T>& call) {
  if (a.rows <= 0) return status::ok;
  return run_rows(a.rows, a.rows_start, a.block_area(), [&](int begin, int end) {
    multiply_block_rows(core::bsr0ng_n_mv_ker, core::bsr1ng_n_mv_ker, {begin, end - begin}, a,
                        values, call);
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
int bsr_nt_mv_serial(const sparse_storage_record& a, const T* values, const mv_call<T>& call,
                     const sparse_partition_block* partition, sparse_matrix_descr descr) {
  multiply_block_rows(core::bsr0nt_n_mv_ker, core::bsr1nt_n_mv_ker,
                      first_part_of(partition, a.rows), a, values, call, descr.type, descr.fill,
                      descr.diag);
  return status::ok;
}

/// A block-triangular matrix, part after part; without a partition, one part for each thread.
template <class T>
int bsr_nblt_mv_serial(const sparse_storage_record& a, const T* values, const mv_call<T>& call,
                       const sparse_partition_block* partition, sparse_matrix_descr descr) {
  const int parts = partition != nullptr ? partition->count : zeb_serv_get_max_threads();
  for (int part = 0; part < parts; ++part) {
    const share own =
        partition != nullptr ? part_of(*partition, part) : even_share(part, parts, a.rows);
    multiply_block_rows(core::bsr0nblt_n_mv_ker, core::bsr1nblt_n_mv_ker, own, a, values, call,
                        descr.type, descr.fill, descr.diag);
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
int esb_mv_run(const esb_arrays<T>& a, const mv_call<T>& call) {
  if (a.slice_count <= 0) return status::ok;
  return run_rows(a.slice_count, a.slice_start, 1, [&](int begin, int end) {
    a.call(core::xESB_SpMV_4, core::xESB_SpMV_8, core::xESB_SpMV, begin, end, call.x, call.y, 0,
           call.alpha, call.beta);
  });
}

template <class T>
int dia_mv_run(int cols, const sparse_dia_data& a, const T* values, const mv_call<T>& call) {
  constexpr std::ptrdiff_t height = core::dia_block_rows;
  if (a.num_blocks <= 0) return status::ok;
  const int* const starts = a.block_diag_start.data();
  // Without indices an element is cheaper: 45,000 of them were done sooner on one thread.
  return run_rows(a.num_blocks, starts, height / 2, [&](int begin, int end) {
    const int tail_rows = end == a.num_blocks ? a.tail_rows : 0;
    core::dia_mv_ker(end - begin - (tail_rows > 0), tail_rows, cols, starts + begin,
                     a.diag_offset.data() + starts[begin], values + starts[begin] * height,
                     call.alpha, call.beta, call.x, call.y + begin * height);
  });
}

constexpr int accumulator_alignment = 512;

/// mv and the dot product, over the first part of the partition.
template <class T>
int csr_dotmv_serial(const sparse_storage_record& a, const T* values, const dotmv_call<T>& call,
                     const sparse_partition_block* partition) {
  const malloc_scratch<T> accumulator(1, accumulator_alignment);
  if (!accumulator) return status::no_memory;
  accumulator[0] = T{0};
  if (const share part = first_part_of(partition, a.rows); !part.empty()) {
    const int base = a.index_base, first = a.rows_start[part.first] - base;
    call_either(call.beta == T{0}, core::csr_ng_n_dotmv_ker, core::csr_ng_n_dotmv_ker_beta,
                part.first, part.end(), base, call.beta, call.alpha, call.y + part.first,
                accumulator.data(), call.x - base, values + first, a.rows_start + part.first,
                a.col_indx + first);
  }
  *call.d = accumulator[0];
  return status::ok;
}

/// mv and the dot product, part after part.
template <class T>
int esb_dotmv_serial(const esb_arrays<T>& a, const dotmv_call<T>& call,
                     const sparse_slice_partition* partition) {
  const int parts = partition != nullptr ? std::max(partition->count, 0) : 1;
  const malloc_scratch<T> accumulators(parts, accumulator_alignment);
  if (!accumulators) return status::no_memory;

  for (int part = 0; part < parts; ++part) {
    const int begin = partition != nullptr ? partition->bounds[part] : 0;
    const int end = partition != nullptr ? partition->bounds[part + 1] : a.slice_count;
    accumulators[part] = T{0};
    a.call(core::ESB_SpDOTMV_4, core::ESB_SpDOTMV_8, core::ESB_SpDOTMV, begin, end, call.x, call.y,
           &accumulators[part], 0, call.alpha, call.beta);
  }
  *call.d = T{0};
  for (int part = 0; part < parts; ++part) *call.d += accumulators[part];
  return status::ok;
}

/// Row-major X and Y.
template <class T>
int csr_mm_c_run(const sparse_storage_record& a, const T* values, const mm_call<T>& call) {
  if (a.rows <= 0) return status::ok;
  return run_rows(a.rows, a.rows_start, call.columns, [&](int begin, int end) {
    core::csr_ng_n_mm_c_ker(begin, end, call.columns, call.alpha, values, a.col_indx, a.rows_start,
                            a.rows_end, call.x, call.ldx, call.y, call.ldy, call.beta,
                            a.index_base);
  });
}

/// Column-major X and Y.
template <class T>
int csr_mm_f_run(const sparse_storage_record& a, const T* values, const mm_call<T>& call) {
  if (a.rows <= 0) return status::ok;
  return run_rows(a.rows, a.rows_start, call.columns, [&](int begin, int end) {
    core::csr_ng_n_mm_f_ker(begin, end, call.columns, call.alpha, values, a.col_indx, a.rows_start,
                            a.rows_end, call.x - a.index_base, call.ldx, call.y, call.ldy,
                            call.beta, a.index_base);
  });
}

template <class T>
int csr_mm_run(const sparse_storage_record& a, const T* values, const mm_call<T>& call) {
  return call.row_major() ? csr_mm_c_run(a, values, call) : csr_mm_f_run(a, values, call);
}

template <class T>
int bsr_mm_run(const sparse_storage_record& a, const T* values, const mm_call<T>& call) {
  if (a.rows <= 0) return status::ok;
  return run_rows(
      a.rows, a.rows_start, 1.0 * call.columns * a.block_area(), [&](int begin, int end) {
        core::bsr_ng_n_mm_rows(begin, end, a.cols, call.columns, a.block_size,
                               static_cast<int>(a.block_layout), a.rows_start, a.col_indx, values,
                               call.alpha, int{!call.row_major()}, call.x, call.ldx, call.beta,
                               call.y, call.ldy, a.index_base);
      });
}

}  // namespace zeb::sparse
