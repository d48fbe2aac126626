#include "bench/peers/rsb.hpp"
#include "bench/peers/sweeps.hpp"

namespace zeb::bench {

linear_map rsb_solve(const test::csr_matrix<>& triangle, bool lower, int columns, bool row_major) {
  const auto a = assembled(triangle, lower ? RSB_FLAG_LOWER_TRIANGULAR : RSB_FLAG_UPPER_TRIANGULAR);
  const int ld = row_major ? columns : triangle.rows;
  const rsb_flags_t order =
      row_major ? RSB_FLAG_WANT_ROW_MAJOR_ORDER : RSB_FLAG_WANT_COLUMN_MAJOR_ORDER;
  return [=](const double* x, double* y) {
    columns == 1
        ? rsb_spsv(RSB_TRANSPOSITION_N, &one, a.get(), x, 1, y, 1)
        : rsb_spsm(RSB_TRANSPOSITION_N, &one, a.get(), columns, order, &zero, x, ld, y, ld);
  };
}

linear_map rsb_times(const test::csr_matrix<>& stored) {
  return [a = assembled(stored, RSB_FLAG_NOFLAGS)](const double* x, double* y) {
    rsb_spmv(RSB_TRANSPOSITION_N, &one, a.get(), x, 1, &zero, y, 1);
  };
}

}  // namespace zeb::bench
