/// The staged drivers on arrays: how they divide the rows, and what becomes of their slots.

#include <climits>

#include "tests/sparse/products.hpp"
#include "tests/support/call_log.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/products/spmm.hpp"
#include "zeb_core/sparse/products/sypr.hpp"
#include "zeb_core/sparse/products/syrk.hpp"

namespace {

using row_range = std::pair<int, int>;

zeb::test::call_log<row_range> fill_calls;

/// What the counting stand-ins report for each row: its length for spmm, else its cost.
std::vector<int> row_weights;
// Atomic because the parts of one product may store it at the same time. The last store wins, so a
// test can rely on it only where the parts agree.
std::atomic<int> last_heavy_rows;

// Writes the slot after each row, as a row pointer array has it, and leaves slot 0 alone. The
// parts cover separate rows, so they can report at the same time without a lock.
void report_costs(int first, int end, int* c_rows_ptr, int64_t* row_cost) {
  for (int i = first; i < end; ++i) {
    // A length of zero keeps the result empty whatever the costs are. Costs such as four times
    // INT_MAX could not serve as lengths, since their sum does not fit the int row pointers.
    c_rows_ptr[i + 1] = 0;
    row_cost[i + 1] = row_weights[i];
  }
}

}  // namespace

// The single-precision kernels only report and record.
ZEB_DEFINE_LONG(ZEB_SPARSE_SPMM_COUNT(zeb_sparse_s_csr__g_n_spmm_notr_row_struct_i4, float, float),
                void(std::copy_n(&row_weights[first], end - first, c_rows_ptr + first + 1)))
ZEB_DEFINE_LONG(ZEB_SPARSE_SPMM_FILL(zeb_sparse_s_csr__g_n_spmm_notr_row_i4, float, float),
                last_heavy_rows = heavy_rows, fill_calls.add({first, end}))
ZEB_DEFINE_LONG(ZEB_SPARSE_SYPR_COUNT(zeb_sparse_s_csr__g_n_sypr_notr_row_struct_i4, float, float),
                report_costs(first, end, c_rows_ptr, row_cost))
ZEB_DEFINE_LONG(ZEB_SPARSE_SYPR_FILL(zeb_sparse_s_csr__g_n_sypr_notr_row_i4, float, float),
                fill_calls.add({first, end}))
ZEB_DEFINE_LONG(ZEB_SPARSE_SYRK_COUNT(zeb_sparse_s_csr__g_n_syrk_notr_struct_i4, float, float),
                report_costs(first, end, c_rows_ptr, row_cost))
ZEB_DEFINE_LONG(ZEB_SPARSE_SYRK_FILL(zeb_sparse_s_csr__g_n_syrk_notr_row_i4, float, float),
                fill_calls.add({first, end}))

namespace zeb::test {
namespace {

// Unscoped, so that SCOPED_TRACE can print a kind as its number.
enum product { spmm, sypr, syrk };

/// The bounds of the parts that fill a product whose rows have these weights.
std::vector<int> bounds_of(product kind, int threads, const std::vector<int>& weights,
                           const std::vector<int>& requests = {ZEB_SPARSE_STAGE_FULL}) {
  // Lives until the function returns, so the same thread count holds for each of the requests.
  const thread_override count(threads);
  row_weights = weights;
  csr_matrix<float> line = grid_matrix<float>({static_cast<int>(weights.size())});
  const handle a = handle_of(line);
  handle c;
  const auto calls = fill_calls.sorted_during([&] {
    for (const int request : requests) {
      EXPECT_EQ(kind == spmm   ? zeb_sparse_spmm_i4(a, a, request, c.out())
                : kind == sypr ? zeb_sparse_sypr_i4(plain, a, a, upper_symmetric, request, c.out())
                               : zeb_sparse_syrk_i4(plain, a, request, c.out()),
                ZEB_SPARSE_OK);
    }
  });
  std::vector<int> bounds{0};
  for (const row_range& rows : calls) {
    // Sorted parts must join without gap or overlap. An empty part repeats a bound: the calls (0,
    // 3), (3, 3) give 0, 3, 3.
    EXPECT_EQ(rows.first, bounds.back());
    bounds.push_back(rows.second);
  }
  return bounds;
}

/// The first row holds all the weight.
std::vector<int> top_heavy(int rows, int total) {
  std::vector<int> weights(rows);
  weights[0] = total;
  return weights;
}

using bounds = std::vector<int>;

// The split goes by entries from 101 rows with 151 entries each on average, which is 15251 in
// total. With one entry less, or with 100 rows, the rows are divided evenly: 101 * 1 / 3 = 33 and
// 101 * 2 / 3 = 67.
TEST(spmm_split, is_by_entries_only_for_many_long_rows) {
  EXPECT_EQ(bounds_of(spmm, 3, top_heavy(101, 151 * 101)), (bounds{0, 1, 2, 101}));
  EXPECT_EQ(bounds_of(spmm, 3, top_heavy(101, 151 * 101 - 1)), (bounds{0, 33, 67, 101}));
  EXPECT_EQ(bounds_of(spmm, 3, top_heavy(100, 151 * 100)), (bounds{0, 33, 66, 100}));
  // Eight threads get no more parts than there are rows.
  EXPECT_EQ(bounds_of(spmm, 8, {1, 1, 1}), (bounds{0, 1, 2, 3}));
  // The split by entries also works when the rows were counted by an earlier call, unlike the
  // split by cost in the symmetric drivers.
  EXPECT_EQ(bounds_of(spmm, 2, top_heavy(101, 151 * 101),
                      {ZEB_SPARSE_STAGE_COUNT, ZEB_SPARSE_STAGE_FINISH}),
            (bounds{0, 1, 101}));
}

// A row of 10000 entries is not yet heavy, one of 10001 is. Either part may store last, so the
// expected number must not depend on the part.
TEST(spmm_split, tells_the_kernels_of_heavy_rows) {
  for (const int excess : {0, 1}) {
    bounds_of(spmm, 2, {10000, 10000 + excess});
    EXPECT_EQ(last_heavy_rows, excess);
  }
}

// The split goes by cost once the average passes 1000: 4004 over four rows does, 4003 does not.
// The bounds fit a rule by which each part takes rows until its own sum exceeds total / threads.
// For 3000, 0, 6000, 3000 on three threads the share is 4000, so the first part ends after row 2
// with 9000, the second takes the last row, and the third stays empty.
TEST(symmetric_split, is_by_cost_only_for_expensive_rows_counted_in_the_same_call) {
  for (const product kind : {sypr, syrk}) {
    SCOPED_TRACE(kind);
    EXPECT_EQ(bounds_of(kind, 2, top_heavy(4, 4004)), (bounds{0, 1, 4}));
    EXPECT_EQ(bounds_of(kind, 2, top_heavy(4, 4003)), (bounds{0, 2, 4}));
    EXPECT_EQ(bounds_of(kind, 2, {5000, 5000, 5000, 5000}), (bounds{0, 3, 4}));
    EXPECT_EQ(bounds_of(kind, 3, {3000, 0, 6000, 3000}), (bounds{0, 3, 4, 4}));
    EXPECT_EQ(bounds_of(kind, 4, {0, 0, 100000}), (bounds{0, 3, 3, 3, 3}));
    // The total is about 8.6e9, so this passes only if the costs are summed in 64 bits.
    EXPECT_EQ(bounds_of(kind, 2, {INT_MAX, INT_MAX, INT_MAX, INT_MAX}), (bounds{0, 3, 4}));
    EXPECT_EQ(bounds_of(kind, 4, {1, 1}), (bounds{0, 0, 1, 1, 2}));
    EXPECT_EQ(
        bounds_of(kind, 2, top_heavy(4, 4004), {ZEB_SPARSE_STAGE_COUNT, ZEB_SPARSE_STAGE_FINISH}),
        (bounds{0, 2, 4}));
  }
}

/// The three drivers on a symmetric matrix, which is its own transposed copy.
struct driver_calls {
  ~driver_calls() {
    for (void* block : std::initializer_list<void*>{values, col_indx, rows_ptr})
      zeb_serv_free(block);
  }

  int run(product kind, int request, sparse_matrix_descr descr = upper_symmetric) {
    // The operand is one-based, and its row ends are the row starts shifted by one. These are
    // pointers into `a`, not copies.
    const zeb::sparse::products::sparse_rows<double> x{
        {1, a.ia.data(), a.ia.data() + 1, a.ja.data()}, a.a.data()};
    if (kind == spmm) {
      return layer::sparse_csr_spmm(n, n, ZEB_ARRAYS_OF(x), ZEB_ARRAYS_OF(x), c_base, &values,
                                    &col_indx, &rows_ptr, request);
    }
    if (kind == sypr) {
      return layer::sparse_csr_sypr(request, plain, n, n, ZEB_ARRAYS_OF(x), ZEB_ARRAYS_OF(x), descr,
                                    b, c_base, &values, &col_indx, &rows_ptr);
    }
    // With blocks of size 1 the CSR arrays serve as BSR arrays too.
    return layer::sparse_bsr_syrk(request, plain, n, n, ZEB_ARRAYS_OF(x), ZEB_ARRAYS_OF(x), c_base,
                                  &values, &col_indx, &rows_ptr, block_layout, 1);
  }

  bool has_no_arrays() const { return !values && !col_indx && !rows_ptr; }

  static constexpr int n = 5;
  csr_matrix<> a = grid_matrix({n}, 1);
  // Must stay below `a`, because members are initialized in the order of their declaration.
  handle b = handle_of(a);
  int c_base = 0, block_layout = 0;
  double* values = nullptr;
  int *col_indx = nullptr, *rows_ptr = nullptr;
};

// The square begins with the row 5, -4, 1, as 2 * 2 + 1 = 5, and the cube with 5 * 2 + 4 * 1 = 14.
// The operands stay one-based in both rounds, so the base of the result can come only from c_base.
TEST(driver_slots, the_result_has_the_base_that_is_asked_for) {
  // The first element of the square and of the cube of tridiag(-1, 2, -1).
  for (const auto& [kind, corner] : {std::pair{spmm, 5}, {sypr, 14}, {syrk, 5}}) {
    for (const int base : {0, 1}) {
      driver_calls x{.c_base = base};
      ASSERT_EQ(x.run(kind, ZEB_SPARSE_STAGE_FULL), ZEB_SPARSE_OK);
      EXPECT_EQ(x.rows_ptr[0], base);
      EXPECT_EQ(x.col_indx[0], base);
      EXPECT_EQ(x.values[0], corner);
    }
  }
}

TEST(driver_slots, given_arrays_are_filled_in_place_or_freed_by_a_failure) {
  for (const product kind : {spmm, sypr}) {
    refusing_each_request([&](const core_watch& watch) {
      driver_calls x;
      // If the refusal fell into the setup or the first run, there are no arrays to hand in, and
      // the round ends here.
      if (watch.has_refused() || x.run(kind, ZEB_SPARSE_STAGE_FULL) != ZEB_SPARSE_OK) return;
      const std::tuple before(x.values, x.col_indx, x.rows_ptr);
      const int result = x.run(kind, ZEB_SPARSE_STAGE_FINISH);
      EXPECT_EQ(result, watch.has_refused() ? ZEB_SPARSE_NO_MEMORY : ZEB_SPARSE_OK);
      // On success the three pointers are the very same as before. After a failure they must be
      // null, or the destructor would free the arrays a second time.
      EXPECT_TRUE(result == ZEB_SPARSE_OK ? std::tuple(x.values, x.col_indx, x.rows_ptr) == before
                                          : x.has_no_arrays());
    });
  }
}

// Empty slots are reported before the bad block layout, since syrk has both mistakes in the loop.
// Only the full stage, which needs no given arrays, gets as far as the layout.
TEST(driver_slots, wrong_arguments_leave_them_alone) {
  driver_calls x{.block_layout = 2};
  for (const product kind : {spmm, sypr, syrk}) {
    EXPECT_EQ(x.run(kind, ZEB_SPARSE_STAGE_FINISH), ZEB_SPARSE_NULL_ARGUMENT);
  }
  EXPECT_EQ(x.run(syrk, ZEB_SPARSE_STAGE_FULL), ZEB_SPARSE_INVALID);
  EXPECT_TRUE(x.has_no_arrays());
}

// Each unfit descriptor differs from `lower` in a single field. The count stage refuses it, yet
// the finish stage accepts it once a count with a good descriptor has gone before.
TEST(sypr_driver, looks_at_the_descriptor_only_to_expand_b) {
  const sparse_matrix_descr lower{ZEB_SPARSE_SYMMETRIC, ZEB_SPARSE_LOWER, ZEB_SPARSE_NON_UNIT};
  const std::pair<sparse_matrix_descr, int> unfit[] = {
      {{ZEB_SPARSE_GENERAL, lower.fill, lower.diag}, ZEB_SPARSE_UNSUPPORTED},
      {{lower.type, ZEB_SPARSE_FULL, lower.diag}, ZEB_SPARSE_FAILED}};
  for (const auto& [descr, failure] : unfit) {
    driver_calls x;
    EXPECT_EQ(x.run(sypr, ZEB_SPARSE_STAGE_COUNT, descr), failure);
    EXPECT_TRUE(x.has_no_arrays());
    EXPECT_EQ(x.run(sypr, ZEB_SPARSE_STAGE_COUNT, lower), ZEB_SPARSE_OK);
    EXPECT_EQ(x.run(sypr, ZEB_SPARSE_STAGE_FINISH, descr), ZEB_SPARSE_OK);
  }
}

}  // namespace
}  // namespace zeb::test
