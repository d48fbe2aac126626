/// Whether a product is cut into pieces for the threads. The kernels count how often they are
/// called, and pass the call on.

#include <atomic>

#include "tests/sparse/multiply.hpp"
#include "tests/support/application.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb_core/sparse/multiply_kernels.hpp"

namespace {
// Atomic because the kernels add to it from several threads of the arena at once. It is set back
// to 0 before each product, so a reading covers a single product.
std::atomic<int> calls;
}

// Defines a function with the name of the core's kernel, which counts the call and then runs
// ZEB_CORES_OWN(name), so the results stay right. The trailing arguments must be the parameter
// names that SIGNATURE declares, in the order in which the kernel takes them.
#define ZEB_COUNTED(SIGNATURE, name, ...)    \
  SIGNATURE(name, double, double) noexcept { \
    ++calls;                                 \
    ZEB_CORES_OWN(name)(__VA_ARGS__);        \
  }
ZEB_COUNTED(ZEB_CSR_MV_KER, zeb_sparse_d_csr_ng_n_mv_ker_i4, begin, end, base, beta, alpha, y, x,
            values, rows_start, col_indx)
ZEB_COUNTED(ZEB_BSR_MV_KER, zeb_sparse_d_bsr0ng_n_mv_ker_i4, begin, end, block_size, base, beta,
            alpha, y, x, values, rows_start, col_indx)
ZEB_COUNTED(ZEB_ESB_MV, zeb_sparse_d_xESB_SpMV_4_i4, begin, end, last_rows, slice_count, values,
            slice_cols, starts, ends, x, y, reserved, alpha, beta)
ZEB_COUNTED(ZEB_ESB_MV, zeb_sparse_d_xESB_SpMV_8_i4, begin, end, last_rows, slice_count, values,
            slice_cols, starts, ends, x, y, reserved, alpha, beta)
ZEB_COUNTED(ZEB_DIA_MV_KER, zeb_sparse_d_dia_mv_ker_i4, count, tail_rows, cols, block_diag_start,
            diag_offset, diag_values, alpha, beta, x, y)
ZEB_COUNTED(ZEB_CSR_MM_KER, zeb_sparse_d_csr_ng_n_mm_c_ker_i4, begin, end, columns, alpha, values,
            col_indx, rows_start, rows_end, x, ldx, y, ldy, beta, base)
ZEB_COUNTED(ZEB_CSR_MM_KER, zeb_sparse_d_csr_ng_n_mm_f_ker_i4, begin, end, columns, alpha, values,
            col_indx, rows_start, rows_end, x, ldx, y, ldy, beta, base)
ZEB_COUNTED(ZEB_BSR_MM_KER, zeb_sparse_d_bsr_ng_n_mm_rows_i4, begin, end, cols, columns, block_size,
            block_layout, rows_start, col_indx, values, alpha, layout, x, ldx, beta, y, ldy, base)

namespace zeb::test {
namespace {

/// How many pieces a product has; `layout` is 0 for a single vector.
int pieces(int order, storage_form form, int expected_calls, int layout) {
  const sparse<double> model = integer_band<double>(order, 9, 40);
  const stored_matrix<double> a(model, form);
  // With 0 expected calls the handle is left without optimize, and the product runs on the default
  // kernels of its format.
  if (expected_calls > 0) optimize_products(a, op::plain, general, expected_calls);
  const product_case<double> product(model, false, layout == 0 ? 1 : 3);
  // Reset only after the handle is built and optimized, so that nothing called up to here is
  // counted.
  calls = 0;
  in_arena(8, [&] {
    EXPECT_TRUE(layout == 0 ? product.mv(a, op::plain, general)
                            : product.mm(a, op::plain, general, layout));
  });
  return calls;
}

TEST(multiply, a_large_product_is_cut_into_pieces_and_a_small_one_is_not) {
  constexpr storage_form csr{}, bsr{sparse_format::bsr, 0, {}, 2};
  // Each row leads to a different counted kernel. The two CSR rows with expected calls reach ESB
  // and DIA through optimize, the others go by format and layout.
  const struct {
    storage_form form;
    int expected_calls, layout;
  } rows[] = {{csr, 0, 0},
              {bsr, 0, 0},
              {csr, ZEB_SPARSE_CALLS_FOR_ESB, 0},
              {csr, ZEB_SPARSE_CALLS_FOR_DIA, 0},
              {csr, 0, dense_layout::row_major},
              {csr, 0, dense_layout::column_major},
              {bsr, 0, dense_layout::row_major}};
  for (const auto& row : rows) {
    SCOPED_TRACE(describe(row.form, row.expected_calls, row.layout));
    // On the same 8 threads, 300 rows must stay in one kernel call, while 6000 rows must give at
    // least one piece for each thread.
    EXPECT_EQ(pieces(300, row.form, row.expected_calls, row.layout), 1);
    EXPECT_GE(pieces(6000, row.form, row.expected_calls, row.layout), 8);
  }
}

}  // namespace
}  // namespace zeb::test
