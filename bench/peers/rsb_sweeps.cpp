#include <rsb.h>

#include <memory>

#include "bench/peers/sweeps.hpp"

namespace zeb::bench {
namespace {

constexpr double one = 1, zero = 0;

std::shared_ptr<rsb_mtx_t> assembled(const test::csr_matrix<>& a, rsb_flags_t flags) {
  [[maybe_unused]] static const rsb_err_t started = rsb_lib_init(RSB_NULL_INIT_OPTIONS);
  return {rsb_mtx_alloc_from_csr_const(a.a.data(), a.ia.data(), a.ja.data(), a.entries(),
                                       RSB_NUMERICAL_TYPE_DOUBLE, a.rows, a.columns, 1, 1,
                                       RSB_FLAG_DEFAULT_RSB_MATRIX_FLAGS | flags, nullptr),
          rsb_mtx_free};
}

}  // namespace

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
