/// The solves that need no analysis. All run on the calling thread, and x may be y.
#pragma once

#include "zeb_core/sparse/analysis.hpp"
#include "zeb_core/sparse/solve.hpp"

namespace zeb::sparse {

/// y := alpha inv(T) x for the lower (forward) or upper triangle T of a prepared record with sorted
/// rows. Each row is summed towards the diagonal, so that the newest unknown is needed last.
template <class T, direction way, bool unit>
void trsv_seq(T alpha, const sparse_storage_record& a, const T* x, T* y) {
  const int n = a.rows;
  const row_pattern pattern = a.pattern();
  const T* const values = a.values.as<T>();
  const sparse_exec_record& exec = *a.exec_record;
  const T* const inverse = exec.diag_inverse.as<T>();

  // With wide indices the base is taken off once, and not for every entry.
  const auto term = [=](std::ptrdiff_t e) {
    return values[e] * y[std::ptrdiff_t{pattern.indices[e]} - pattern.base];
  };
  const auto finish = [=](int i, T sum) {
    // A complex 1 would turn an infinity into a NaN.
    const T rest = (is_complex<T> && alpha == T{1} ? x[i] : alpha * x[i]) - sum;
    y[i] = unit ? rest : rest * inverse[i];
  };
  if constexpr (way == direction::forward) {
    const int* const ends = (exec.lower_end ? exec.lower_end : exec.diag_pos).data();
    for (int i = 0; i < n; ++i) {
      T sum{0};
      for (int e = pattern.begin(i); e < ends[i]; ++e) sum += term(e);
      finish(i, sum);
    }
  } else {
    const bool has_starts = unit && exec.upper_start;
    const int* const starts = (has_starts ? exec.upper_start : exec.diag_pos).data();
    for (int i = n - 1; i >= 0; --i) {
      const int first = starts[i] + (has_starts ? 0 : 1);
      T sum{0};
      for (int e = pattern.end(i) - 1; e >= first; --e) sum += term(e);
      finish(i, sum);
    }
  }
}

/// y := alpha inv(D) x for the diagonal D of a prepared record, by one of the core's two kernels.
template <class T, class Kernel>
void csr_ntd_sv(Kernel kernel, T alpha, const sparse_storage_record& a, bool unit, const T* x,
                T* y) {
  const int* const positions = (unit ? a.exec_record->lower_end : a.exec_record->diag_pos).data();
  for (int i = 0; i < a.rows; ++i) {
    kernel(int{unit}, i, alpha, a.values.as<T>(), a.col_indx, a.rows_start, positions, x, y,
           a.index_base);
  }
}

/// Y := alpha inv(D) X for the factored diagonal blocks D of a record.
template <class T>
void bsr_ntd_trsm_run(T alpha, const sparse_storage_record& a, int layout, const T* x, int columns,
                      int ldx, T* y, int ldy) {
  for (int i = 0; i < a.rows; ++i) {
    core::bsr_ntd_sm_ker(i, a.rows, a.block_size, layout, columns, alpha, x, y, a.exec_record.get(),
                         ldx, ldy);
  }
}

}  // namespace zeb::sparse
