/// trsv and trsm on every format without an analysis, and the executor of block-diagonal matrices.

#include <atomic>
#include <chrono>
#include <thread>

#include "tests/sparse/sweep_problems.hpp"
#include "tests/support/application.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb/threader.h"
#include "zeb_core/spblas/coo.hpp"

namespace {
// These are shared by the two wrappers below and the parallel test. Patience starts at 0, so the
// wrapped kernel never waits until that test grants some.
std::atomic<int> parallel_loops, columns_elsewhere, patience;
// Initialised before main() runs, hence on the thread that goes on to run the tests.
const std::thread::id main_thread = std::this_thread::get_id();
}  // namespace

// Counts the call, then hands the unchanged arguments to what ZEB_CORES_OWN gives, so the loop
// still runs.
void zeb_vsl_serv_threader_sections(int requested, void* arg, zeb_threader_fn fn) noexcept {
  ++parallel_loops;
  ZEB_CORES_OWN(zeb_vsl_serv_threader_sections)(requested, arg, fn);
}

/// The main thread waits for another one to join in, as long as there is patience.
void zeb_spblas_dcoo0ntlnc__svout_seq(ZEB_COO_VECTOR_OPERANDS(double)) noexcept {
  // Adds 1 on any thread but the main one. A helper thus counts itself before the loop and does
  // not wait, and its count also releases the main thread.
  columns_elsewhere += std::this_thread::get_id() != main_thread;
  // Patience is spent only while no helper has come. With 10000 that is at least ten seconds of
  // waiting in all before the main thread carries on alone.
  while (columns_elsewhere == 0 && patience-- > 0) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  ZEB_CORES_OWN(zeb_spblas_dcoo0ntlnc__svout_seq)(m, k, alpha, val, rowind, colind, nnz, x, y);
}

namespace zeb::test {
namespace {

// A multiple of 12, so blocks of 2, 3 or 4 fit evenly and the pattern i % 12 == 1 of
// unsymmetric_matrix occurs twice, in rows 1 and 13.
constexpr int order = 24;

/// The solves refuse the other two pairs of index base and block layout.
bool has_matching_blocks(const storage_form& form) {
  // Layout 101 needs base 0 and the other layout needs base 1: 101 with base 1 is out, 102 with
  // base 1 is in. Formats without blocks pass in any case.
  return form.format != sparse_format::bsr || (form.layout == 101) == (form.base == 0);
}

std::vector<storage_form> solvable_forms() {
  auto forms = all_storage_forms();
  std::erase_if(forms, std::not_fn(has_matching_blocks));
  // Blocks of a single entry, added after the filter in a pair of base and layout that the filter
  // would keep.
  forms.push_back({sparse_format::bsr, 1, row_placement::three_arrays, 1, 102});
  return forms;
}

/// Well conditioned in every part, though its diagonal blocks need row exchanges.
template <class T>
matrix<T> unsymmetric_matrix() {
  auto a = random_matrix<T>(order, order);
  // The callback reads the random entry at (i, j) before fill replaces that same entry, so no copy
  // of the matrix is needed.
  return a.fill([&](int i, int j) {
    if (i == j) return number<T>(2, 1);
    // In the block of rows 0 and 1 the entry 3 - 2i lies below the pivot 2 + i and is the larger
    // one, which forces the exchange.
    if (i % 12 == 1 && j == i - 1) return number<T>(3, -2);
    // i * (j + 1) must be a multiple of 3: rows 0, 3, 6 and so on are full, while the others keep
    // columns 2, 5, 8 and so on.
    return (i * j + i) % 3 == 0 ? a(i, j) / T{4} : T{0};
  });
}

template <class T>
stored_matrix<T> stored_as(const storage_form& form, const matrix<T>& a) {
  sparse<T> model{order, order};
  for (int i = 0; i < order; ++i) {
    // Columns run downwards, so the model lists the entries of a row from right to left and does
    // not offer them sorted. Zeros are left out.
    for (int j = order - 1; j >= 0; --j) {
      if (a(i, j) != T{0}) model.entries.push_back({i, j, a(i, j)});
    }
  }
  return stored_matrix(model, form);
}

/// op() of the matrix that a solve makes of the stored one.
template <class T>
matrix<T> solved_matrix(matrix<T> a, int block_size, int operation, sparse_matrix_descr descr) {
  // From type 24 on the diagonal consists of whole blocks. Below that it is made of single
  // entries, even when the storage has blocks.
  const int size = descr.type >= 24 ? block_size : 1;
  a.fill([&](int i, int j) {
    // With diag 50 the diagonal block stays as stored, otherwise it becomes the identity. For size
    // 2, entry (7, 6) belongs to block 3 and is replaced by 0 under diag 51.
    if (i / size == j / size) return descr.diag == 50 ? a(i, j) : i == j ? T{1} : T{0};
    const bool is_triangle = descr.type != 24 && descr.type != 26;
    // The diagonal block is already dealt with, so j < i means below it. Fill 40 keeps that side,
    // and 41 and 42 both keep the side above.
    return is_triangle && (descr.fill == 40) == (j < i) ? a(i, j) : T{0};
  });
  // The triangle is chosen in the stored matrix and transposed afterwards, so fill 40 with
  // operation 11 gives an upper triangle. Operation 12 also conjugates.
  return operation == 10 ? a : transposed(a, operation == 12);
}

/// Calls body(operation, descr) for all that a storage knows.
void for_each_call(const storage_form& how, auto body) {
  // Seven types, three fills, two diags and three operations make 126 calls, or 120 for bsr, where
  // type 25 with fill 42 is left out.
  for (int type = 20; type <= 26; ++type) {
    for (const int fill : {40, 41, 42}) {
      if (fill == 42 && type == 25 && how.format == sparse_format::bsr) continue;
      for (const int diag : {50, 51}) {
        for (const int operation : {10, 11, 12}) {
          SCOPED_TRACE(describe(how, operation, type, fill, diag));
          body(operation, sparse_matrix_descr{type, fill, diag});
        }
      }
    }
  }
}

/// Expects `status` and with 0 the solution of M Y = alpha X, also in place. Returns Y and alpha X.
template <class T>
auto expect_trsm(int status, sparse_matrix_handle* a, const matrix<T>& m, int operation,
                 sparse_matrix_descr descr, int layout) {
  const T alpha = number<T>(2, -1);
  const auto wanted = random_matrix<T>(order, 5), x = in_layout(wanted, layout == 101);
  // Y starts as not_a_number, so entries that the solve has not written stand out. Callers also
  // use this to see that a refused solve left Y alone.
  matrix<T> y(x.rows(), x.columns(), not_a_number<T>, 1);
  EXPECT_EQ(
      layer::sparse_trsm(operation, alpha, a, descr, layout, x.data(), 5, x.ld(), y.data(), y.ld()),
      status);
  EXPECT_TRUE(y.frame_intact());
  if (status == 0) {
    // Multiplying back checks the solution without a second solver. It is done in the layout of
    // `wanted`, so both layouts share one model M.
    EXPECT_TRUE(close(times(m, in_layout(y, layout == 101)), times(alpha, wanted), 30));
    auto in_place = x;
    layer::sparse_trsm(operation, alpha, a, descr, layout, in_place.data(), 5, x.ld(),
                       in_place.data(), x.ld());
    EXPECT_TRUE(close(in_place, y, 30));
  }
  return std::pair{y, times(alpha, x)};
}

ZEB_TYPED_SUITE(solve_formats, all_types);

TYPED_TEST(solve_formats, trsv) {
  using T = TypeParam;
  const auto dense = unsymmetric_matrix<T>(), x = random_matrix<T>(order, 1);
  const T alpha = number<T>(2, -1);
  for (const storage_form& how : solvable_forms()) {
    const auto a = stored_as(how, dense);
    for_each_call(how, [&](int operation, sparse_matrix_descr descr) {
      matrix<T> y(order, 1, not_a_number<T>), in_place = x;
      EXPECT_EQ(layer::sparse_trsv(operation, alpha, a, descr, x.data(), y.data()), 0);
      // The same buffer is input and output here, so an entry of x must be read before its
      // solution overwrites it.
      layer::sparse_trsv(operation, alpha, a, descr, in_place.data(), in_place.data());
      const auto m = solved_matrix(dense, how.block_size, operation, descr);
      EXPECT_TRUE(close(times(m, y), times(alpha, x), 30));
      EXPECT_TRUE(same(y, in_place));
    });
  }
}

TYPED_TEST(solve_formats, trsm) {
  using T = TypeParam;
  const auto dense = unsymmetric_matrix<T>();
  for (const storage_form& how : solvable_forms()) {
    const auto a = stored_as(how, dense);
    const bool bsr = how.format == sparse_format::bsr;
    for_each_call(how, [&](int operation, sparse_matrix_descr descr) {
      const auto m = solved_matrix(dense, how.block_size, operation, descr);
      for (const int layout : {101, 102}) {
        // Layout 101 pairs with base 0 and 102 with base 1. For csr any pair will do.
        const bool crossed = how.format != sparse_format::csr && (layout == 101) != (how.base == 0);
        // A crossed pair stops bsr both ways but coo and csc only with layout 101, so layout 102
        // on a zero-based matrix is solved. Type 26 on bsr is refused in either layout here.
        const bool refused = (crossed && (bsr || layout == 101)) || (bsr && descr.type == 26);
        // These calls also return 6, but only after alpha X has been written to Y, so Y is
        // compared with `scaled` instead of being expected untouched.
        const bool only_scaled = !refused && bsr && operation == 12 && descr.type != 24;
        const auto [y, scaled] =
            expect_trsm(refused || only_scaled ? 6 : 0, a, m, operation, descr, layout);
        EXPECT_TRUE(!refused || same(y, matrix<T>(y.rows(), y.columns(), not_a_number<T>)));
        EXPECT_TRUE(!only_scaled || close(y, scaled, 2));
      }
    });
  }
}

/// The usual pair for a caller from C++ or Python.
TEST(solve_formats_in_parallel, share_the_columns_of_zero_based_matrices) {
  constexpr int columns = 8;
  const sparse<double> model = entries_in(stencil(16));
  const auto x = random_matrix<double>(model.rows, columns);
  const auto solve = [&](sparse_format format) {
    matrix<double> y = x;
    EXPECT_EQ(zeb_sparse_d_trsm_i4(10, 2, stored_matrix(model, {format}), lower, 102, x.data(),
                                   columns, x.ld(), y.data(), y.ld()),
              0);
    return y;
  };
  in_arena(2, [&] {
    const thread_override threads(2);
    // Earlier tests have passed through the same wrappers, so the counts must start afresh.
    parallel_loops = columns_elsewhere = 0;
    const auto by_csr = solve(sparse_format::csr);
    // One parallel loop for all eight columns, not one for each. The csc solve then adds exactly
    // one more.
    EXPECT_EQ(parallel_loops, 1);
    EXPECT_TRUE(same(solve(sparse_format::csc), by_csr));
    EXPECT_EQ(parallel_loops, 2);
    // Without this wait the main thread might finish all columns before the second one wakes, and
    // the check of columns_elsewhere would depend on timing.
    patience = 10000;
    EXPECT_TRUE(same(solve(sparse_format::coo), by_csr));
    EXPECT_GT(columns_elsewhere, 0);
  });
}

TYPED_TEST(solve_formats, a_block_diagonal_hint_serves_its_own_calls) {
  const auto dense = unsymmetric_matrix<TypeParam>();
  for (const storage_form& how : solvable_forms()) {
    if (how.format != sparse_format::bsr) continue;
    const auto a = stored_as(how, dense);
    for (const int diag : {51, 50}) {
      for (const int operation : {10, 11, 12}) {
        SCOPED_TRACE(describe(how, diag, operation));
        const sparse_matrix_descr descr{matrix_type::block_diagonal, 0, diag};
        const auto m = solved_matrix(dense, how.block_size, operation, descr);
        // The handle keeps what was optimized in earlier rounds, so this refusal shows that the
        // analysis of another diag or operation does not serve this call.
        expect_trsm(6, a, m, operation, descr, 102);
        // Layout 101 gets its hint as well, yet its solve is still expected to return 6 below.
        for (const int layout : {101, 102})
          zeb_sparse_set_sm_hint_i4(a, operation, descr, layout, 5, 9);
        zeb_sparse_set_sv_hint_i4(a, operation, descr, 9);
        EXPECT_EQ(zeb_sparse_optimize_i4(a), 0);
        expect_trsm(operation == 12 ? 6 : 0, a, m, operation, descr, 102);
        expect_trsm(6, a, m, operation, descr, 101);
      }
    }
  }
}

TEST(solve_entries, whole_blocks_report_a_singular_one_and_refused_memory) {
  const auto x = random_matrix<double>(order, 1);
  auto y = x;
  for (const double filler : {0.0, 1.0}) {
    auto dense = unsymmetric_matrix<double>();
    // Rows 6 and 7 are block 3 of size 2. With 0 the model has no entry for the block at all, with
    // 1 the block is stored and its determinant is 1 - 1 = 0.
    dense(6, 6) = dense(6, 7) = dense(7, 6) = dense(7, 7) = filler;
    const auto a = stored_as({sparse_format::bsr, 0, row_placement::three_arrays, 2}, dense);
    for (const int operation : {10, 11}) {
      EXPECT_EQ(zeb_sparse_d_trsv_i4(operation, 1, a, block_lower, x.data(), y.data()), 3);
      // A unit diagonal replaces the blocks by the identity, so the singular one does no harm.
      EXPECT_EQ(zeb_sparse_d_trsv_i4(operation, 1, a, unit_block_lower, x.data(), y.data()), 0);
    }
    // Made after the matrix is stored and dropped at the end of the round, so the watch covers
    // this solve alone. Status 2 must come ahead of the 3 for the singular block.
    const core_watch refusing(core_watch::all);
    EXPECT_EQ(zeb_sparse_d_trsv_i4(10, 1, a, block_diagonal, x.data(), y.data()), 2);
  }
}

TEST(solve_entries, the_first_failing_check_decides_and_y_stays) {
  const auto a = stored_as({}, unsymmetric_matrix<double>());
  const auto crossed = stored_as({sparse_format::bsr, 1, row_placement::three_arrays, 2, 101},
                                 unsymmetric_matrix<double>());
  const auto other_type = stored_as({sparse_format::coo}, unsymmetric_matrix<float>());
  inspected wide(csr_matrix<double>{1, 2, 0, {0, 1}, {0}, {1}}),
      empty(with_integers<double>(0, {}));
  inspected no_values(integer_cube<double>(2)), no_record(integer_cube<double>(2));
  no_values->own_record->values = nullptr;
  no_record->own_record.reset();

  const auto x = random_matrix<double>(order, 1);
  auto y = x;
  // Several cases are wrong in two ways to fix the order of the checks: a null handle with
  // operation 13 gives 1, so the handle is looked at before the operation.
  const std::tuple<int, sparse_matrix_handle*, int, sparse_matrix_descr> cases[] = {
      {1, nullptr, 13, lower},
      {3, a, 13, lower},
      {3, a, 10, lower_half(matrix_type::block_diagonal + 1)},
      {3, a, 10, {matrix_type::triangular, 0, diag_type::non_unit}},
      {3, a, 10, {matrix_type::diagonal, 0, 0}},
      {5, no_record, 10, lower},
      {3, wide, 10, lower},
      {6, crossed, 10, lower},
      {6, other_type, 10, lower},
      {0, empty, 10, lower},
      {6, no_values, 10, lower}};
  for (const auto& [status, handle, operation, descr] : cases) {
    EXPECT_EQ(zeb_sparse_d_trsv_i4(operation, 2, handle, descr, x.data(), y.data()), status);
    // Both leading dimensions are 0 here, which must not change the status that the handle,
    // operation or descriptor calls for.
    EXPECT_EQ(zeb_sparse_d_trsm_i4(operation, 2, handle, descr, 102, x.data(), 1, 0, y.data(), 0),
              status);
  }
  EXPECT_EQ(zeb_sparse_d_trsv_i4(10, 2, a, lower, nullptr, y.data()), 1);
  // Each tuple spoils one argument: the layout, the number of columns, or the leading dimension of
  // Y.
  for (const auto& [layout, columns, ld] : {std::tuple{100, 1, 1}, {101, 0, 1}, {101, 1, -1}}) {
    EXPECT_EQ(zeb_sparse_d_trsm_i4(10, 2, a, lower, layout, x.data(), columns, 1, y.data(), ld), 3);
  }
  // Y began as a copy of x and alpha is 2, so even a mere scaling by one of these calls would
  // show.
  EXPECT_TRUE(same(y, x));
}

}  // namespace
}  // namespace zeb::test
