/// trsv on optimized handles. Many patterns give one level, so every test asserts its executor.

#include <array>

#include "sparse/solve/executors.hpp"
#include "tests/sparse/sweep_problems.hpp"
#include "tests/support/application.hpp"
#include "tests/support/instruction_sets.hpp"

namespace zeb::test {
namespace {

using zeb::sparse::solve_executors;

// This and is_serial are not opposites: a hint without an executor fails both, so tests of a
// refusal look at the executor itself.
template <class T>
bool is_parallel(const sparse_hint_record& hint) {
  return hint.executor == solve_executors<T>::trsv_dag_exec;
}

template <class T>
bool is_serial(const sparse_hint_record& hint) {
  return hint.executor == solve_executors<T>::trsv_seq_exec;
}

struct setting {
  int threads, chunk, cpu_code;
};

// Solves with both triangles, with and without a unit diagonal, for operations 10 and 11. Each
// triangle gets a new handle, so no analysis carries over from the one before.
template <class T>
void expect_all_solves(const csr_matrix<T>& stored, setting how) {
  for (const sparse_matrix_descr descr : {lower, unit_lower, upper, unit_upper}) {
    inspected a(spoiled_outside(stored, descr));
    // Both fields must be set before the inspection, because the layout is chosen there and
    // depends on cpu_code.
    a->chunk_length = how.chunk;
    a->cpu_code = how.cpu_code;
    for (const int operation : {10, 11}) {
      SCOPED_TRACE(describe("order", stored.rows, how.threads, "threads, chunk", how.chunk, "code",
                            how.cpu_code, operation, descr.fill, descr.diag));
      const auto& hint = a.inspect_trsv(operation, descr, how.threads);
      ASSERT_EQ(a.status, 0);
      // A correct solution does not show which executor ran, so a silent fall back to the serial
      // one has to be caught here.
      ASSERT_TRUE(how.threads == 1 ? is_serial<T>(hint) : is_parallel<T>(hint));
      if (how.threads > 1) {
        // Only double with code 3 is laid out by chunks; float or complex values with the same
        // code are not.
        const bool by_chunk = std::is_same_v<T, double> && how.cpu_code == 3;
        EXPECT_EQ(a.analysis(descr.fill)->has_chunk_layout(), by_chunk);
      }
      // Operation 10 runs with a factor of 1 and operation 11 with another one, so scaling the
      // right-hand side is covered as well.
      EXPECT_TRUE(a.solves(operation, descr, operation == 10 ? T{1} : number<T>(-2, 2)));
    }
  }
}

ZEB_TYPED_SUITE(trsv, all_types);

TYPED_TEST(trsv, every_executor_layout_and_chunk_length_solves_exactly) {
  using T = TypeParam;
  for (const auto& stored : {integer_cube<T>(9, 1), cube_with_longer_reach<T>(11)}) {
    expect_all_solves(stored, {1, 8, 0});
    for (const int cpu_code : {0, 3}) {
      for (const setting how : {setting{2, 8, cpu_code}, {8, 1, cpu_code}, {17, 4, cpu_code}}) {
        expect_all_solves(stored, how);
      }
    }
  }
  for (const setting how : {setting{2, 8, 0}, {8, 8, 3}, {8, 32, 3}, {8, 3, 0}}) {
    expect_all_solves(random_pattern<T>(700), how);
  }
}

TYPED_TEST(trsv, on_every_instruction_set) {
  const auto cube = integer_cube<TypeParam>(10), random = random_pattern<TypeParam>(400);
  // The matrices are built once outside, so each instruction set solves the same two problems. For
  // double, code 3 takes the cube through the chunk layout and code 0 takes the random pattern
  // through the other one.
  on_each_instruction_set([&] {
    expect_all_solves(cube, {8, 8, 3});
    expect_all_solves(random, {8, 8, 0});
  });
}

TYPED_TEST(trsv, a_diagonal_matrix_ignores_all_other_entries) {
  using T = TypeParam;
  // One handle serves all four descriptors, so later inspections run beside the hints of earlier
  // ones.
  inspected a(random_pattern<T>(50, 2, 1));
  for (const sparse_matrix_descr descr : {diagonal_only,
                                          {matrix_type::diagonal, 0, diag_type::unit},
                                          upper_half(matrix_type::block_diagonal),
                                          {matrix_type::block_diagonal, 0, diag_type::unit}}) {
    for (const int operation : {10, 11, 12}) {
      const auto& hint = a.inspect_trsv(operation, descr);
      // For real types operation 12 gets no executor, yet the solve below must still succeed
      // without one.
      EXPECT_EQ(bool(hint.executor), operation != 12 || is_complex<T>);
      EXPECT_TRUE(a.solves(operation, descr, T{2}));
    }
  }
}

TEST(trsv_inspector, chooses_the_serial_executor_unless_threads_can_gain) {
  const auto cube = integer_cube<double>(9);
  inspected few_calls(cube), no_memory(cube);
  // The last argument pins the threshold: with 8 threads, 3 is too few for the parallel executor,
  // while 4 is enough further down.
  EXPECT_TRUE(is_serial<double>(few_calls.inspect_trsv(10, lower, 8, 3)));
  // Choosing the serial executor must leave no analysis behind. The lower triangle's analysis is
  // looked up under 40, the upper one's under 41.
  EXPECT_EQ(zeb::sparse::swept_record(*few_calls, 40), nullptr);
  // This hint alone makes the difference: other tests get the parallel executor for the same cube
  // and default thread count.
  zeb_sparse_set_memory_hint_i4(no_memory, 80);
  EXPECT_TRUE(is_serial<double>(no_memory.inspect_trsv(10, lower)));

  // Once the triangle is analysed, every hint on it takes the analysis.
  EXPECT_TRUE(is_parallel<double>(few_calls.inspect_trsv(11, lower, 8, 4)));
  // One thread and one call would give the serial executor on a new handle. Here unit_lower finds
  // the analysis already made for lower, since both use the same triangle.
  EXPECT_TRUE(is_parallel<double>(few_calls.inspect_trsv(10, unit_lower, 1, 1)));
  EXPECT_TRUE(few_calls.solves(10, unit_lower));

  inspected one_level(with_integers<double>(400, places_of(grid_matrix({20, 20}))));
  inspected tiny_levels(random_pattern<double>(300, 4)), empty(with_integers<double>(0, {}));
  // Even 17 threads gain nothing on these three, and the matrix without rows must pass through
  // inspection and solve like the others.
  for (auto* a : {&one_level, &tiny_levels, &empty}) {
    EXPECT_TRUE(is_serial<double>(a->inspect_trsv(10, upper, 17)));
    EXPECT_EQ(a->analysis(41), nullptr);
    EXPECT_TRUE(a->solves(10, upper));
  }
}

TEST(trsv_inspector, refuses_what_it_cannot_serve_and_the_call_still_works) {
  const auto cube = integer_cube<double>(5);
  // Only the diagonal entry of row 7 is split in two. That is refused with 6, whereas split
  // entries off the diagonal are accepted in sorts_a_copy_and_adds_entries_in_one_place.
  const auto twice = unsorted_and_split(cube, [](int i, int j) { return i == 7 && j == 7; });
  const struct {
    const csr_matrix<double>& stored;
    int operation;
    sparse_matrix_descr descr;
    int status;
  } cases[] = {{cube, 10, {matrix_type::triangular, fill_mode::full, diag_type::non_unit}, 6},
               {cube, 10, {matrix_type::diagonal, fill_mode::full, diag_type::non_unit}, 6},
               {cube, 10, lower_half(matrix_type::general), 6},
               {cube, 12, lower, 0},
               {twice, 10, upper, 6},
               {twice, 11, diagonal_only, 6}};
  // An unserved operation may still report success: operation 12 on real values gives status 0 but
  // no executor. In each case the solve has to work without the hint.
  for (const auto& [stored, operation, descr, status] : cases) {
    inspected a(stored);
    EXPECT_FALSE(a.inspect_trsv(operation, descr).executor);
    EXPECT_EQ(a.status, status);
    EXPECT_TRUE(a.solves(operation, descr));
  }

  // Two rows but five columns: row 0 stores columns 0 and 4, row 1 columns 1 and 3. A triangle to
  // solve with must be square, hence status 3.
  inspected wide(csr_matrix<double>{2, 5, 0, {0, 2, 4}, {0, 4, 1, 3}, {1, 1, 1, 1}});
  auto& hint = wide.inspect_trsv(10, upper);
  EXPECT_EQ(wide.status, 3);
  // Each call has one null argument and one valid one, so each null is shown to be refused by
  // itself.
  EXPECT_EQ(zeb_sparse_optimize_csr_trsv_i4(nullptr, &hint, 0), 1);
  EXPECT_EQ(zeb_sparse_optimize_bsr_trsv_i4(wide, nullptr, 0), 1);
}

TEST(trsv_inspector, sorts_a_copy_and_adds_entries_in_one_place) {
  // The predicate picks every entry off the diagonal, which leaves the pivots whole; a split pivot
  // would be refused.
  const auto stored = unsorted_and_split(cube_with_longer_reach<double>(9), std::not_equal_to());
  for (const int cpu_code : {0, 3}) expect_all_solves(stored, {8, 8, cpu_code});
  inspected a(stored);
  a.inspect_trsv(10, lower);
  // The sweeps need sorted rows, but the order in which the handle received its entries must
  // survive the inspection.
  EXPECT_TRUE(a.has_kept_order());
}

TEST(trsv_inspector, reads_four_arrays_by_their_ends) {
  for (const int threads : {1, 8}) {
    // With rows out of order, the end of one row is not the start of the next, so reading a single
    // array of row pointers would give wrong rows.
    inspected a(integer_cube<double>(9), row_placement::out_of_order);
    for (const int operation : {10, 11}) {
      EXPECT_EQ(is_parallel<double>(a.inspect_trsv(operation, upper, threads)), threads > 1);
      EXPECT_TRUE(a.status == 0 && a.solves(operation, upper));
    }
  }
}

TEST(trsv_inspector, a_mirror_with_more_entries_than_an_int_counts_is_a_failure) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "two billion entries take too long here";
#endif
  // A full strict triangle whose rows all lie in one array. With its mirror image and diagonal it
  // has 2^32 entries, which an int would count as none.
  constexpr int n = 1 << 16;
  // Row i spans positions i + 1 to n of the one shared column array, and the last row is empty.
  // That makes 65536 * 65535 / 2 = 2147450880 entries, which still fit an int; mirroring doubles
  // them, and the diagonal brings the total to 65536 * 65536.
  std::vector<int> columns(n), starts(n), ends(n, n);
  std::iota(columns.begin(), columns.end(), 0);
  std::iota(starts.begin(), starts.end(), 1);
  std::vector<float> values(n);
  handle a;
  ASSERT_EQ(zeb_sparse_s_create_csr_i4(a.out(), 0, n, n, starts.data(), ends.data(), columns.data(),
                                       values.data()),
            0);
  // The hint has to be set first, because the next call takes it from the handle's list.
  zeb_sparse_set_sv_hint_i4(a, 11, unit_upper, 100);
  EXPECT_EQ(zeb_sparse_optimize_csr_trsv_i4(a, a->trsv_hints.get(), 0), 5);
  EXPECT_FALSE(a->trsv_hints->executor);
  EXPECT_EQ(zeb::sparse::swept_record(*a.get(), 41), nullptr);
}

TYPED_TEST(trsv, both_factors_in_one_handle_with_their_hints_in_any_order) {
  using T = TypeParam;
  const std::pair<int, sparse_matrix_descr> hints[] = {{10, unit_lower}, {10, upper}, {11, lower}};
  const auto cube = integer_cube<T>(9);
  for (const int threads : {1, 8}) {
    // Indices 0 to 2 pick a solve hint and 3 stands for the product hint with a full optimize
    // call. Starting in ascending order lets next_permutation go through all 24 orders.
    std::array order{0, 1, 2, 3};
    do {
      inspected a(cube);
      for (const int next : order) {
        if (next < 3) {
          EXPECT_TRUE(a.inspect_trsv(hints[next].first, hints[next].second, threads).executor);
        } else {
          zeb_sparse_set_mv_hint_i4(a, 10, from_lower, 100);
          EXPECT_EQ(zeb_sparse_optimize_i4(a), 0);
        }
      }
      for (const auto& [operation, descr] : hints) EXPECT_TRUE(a.solves(operation, descr));
    } while (std::ranges::next_permutation(order).found);
  }
}

TEST(trsv_inspector, a_zero_pivot_is_found_each_time_and_earlier_hints_keep_working) {
  // Row 99 loses its pivot. A unit triangle never reads it, so unit_lower is served, while the
  // other descriptors must report status 3.
  const auto zero_pivot = [](int i, int j, double value) { return i == 99 && j == 99 ? 0 : value; };
  inspected a(with_values(integer_cube<double>(9), zero_pivot));
  EXPECT_TRUE(is_parallel<double>(a.inspect_trsv(10, unit_lower)));
  // The repeated upper shows that a failed inspection leaves nothing that a second one would
  // mistake for a finished analysis.
  for (const sparse_matrix_descr descr : {upper, upper, lower, diagonal_only}) {
    EXPECT_FALSE(a.inspect_trsv(10, descr).executor);
    EXPECT_EQ(a.status, 3);
    EXPECT_TRUE(a.solves(10, unit_lower));
  }
}

/// Their reciprocals overflow, by themselves or with the entry beside them.
TYPED_TEST(trsv, a_pivot_that_only_a_division_can_take_is_left_to_it) {
  using T = TypeParam;
  using limits = std::numeric_limits<real_t<T>>;
  // For double, 1 / tiny is already infinite. 1 / small is about 4.5e307 and still finite, but its
  // product with large, about 9e307, overflows.
  const T tiny{limits::denorm_min()}, small{limits::min()}, large{limits::max() / 2};
  const auto expected = zero_in_extreme_row<T>();
  for (const auto& [pivot, beside, least_threads] :
       {std::tuple{tiny, T{1}, 1}, {small, large, 8}}) {
    const auto stored = with_extreme_row(integer_cube<T>(9), pivot, beside);
    const auto b = triangle_times(stored, 10, lower, expected);
    for (const int threads : {1, 8}) {
      inspected a(stored);
      const auto& hint = a.inspect_trsv(10, lower, threads);
      // The tiny pivot has least_threads 1 and is refused with 6 at both thread counts. The small
      // one has 8, so one thread gives 0 and eight give 6.
      EXPECT_EQ(a.status, threads < least_threads ? 0 : 6);
      EXPECT_EQ(bool(hint.executor), a.status == 0);
      matrix<T> y(729, 1);
      // Whether the hint was served or refused, the solve must succeed and return the exact
      // solution.
      EXPECT_EQ(layer::sparse_trsv(10, T{1}, a, lower, b.data(), y.data()), 0);
      EXPECT_TRUE(same(y, expected));
    }
  }
}

TEST(trsv_inspector, a_unit_triangle_needs_no_stored_diagonal_and_serves_no_other) {
  const auto cube = integer_cube<double>(9);
  for (const int threads : {1, 8}) {
    // The predicate drops the whole diagonal, so any read of a stored pivot would go wrong here.
    inspected a(part_of(cube, std::not_equal_to()));
    for (const sparse_matrix_descr descr : {unit_lower, unit_upper}) {
      for (const int operation : {10, 11}) {
        EXPECT_TRUE(a.inspect_trsv(operation, descr, threads).executor);
        EXPECT_TRUE(a.solves(operation, descr));
      }
    }
  }
  inspected a(cube);
  // The hint is for the unit triangle only. The solve that follows needs the stored pivots and
  // must not take its executor.
  a.inspect_trsv(10, unit_block_lower);
  EXPECT_TRUE(a.solves(10, block_lower));
}

TEST(trsv_sweeps, long_preparation_loops_and_many_levels_in_any_arena) {
  const auto long_grid = grid_matrix({8, 4, 2600});
  inspected a(with_integers<double>(long_grid.rows, places_of(long_grid)));
  for (const int operation : {10, 11}) {
    ASSERT_TRUE(is_parallel<double>(a.inspect_trsv(operation, lower)));
    ASSERT_GE(a.analysis(40)->nblocks, 10000);
    // The analysis is made once per operation, so its solves must also be right in arenas of other
    // sizes than the one it was planned for.
    for (const int threads : {1, 3, 8}) {
      in_arena(threads, [&] { EXPECT_TRUE(a.solves(operation, lower, 2.0)); });
    }
  }
}

TEST(trsv_sweeps, from_the_tasks_of_an_application) {
  const auto cube = integer_cube<double>(9);
  // Each index inspects and solves with its own handle; only the cube is shared, and it is only
  // read.
  in_application_loop(12, [&](int index) {
    const sparse_matrix_descr descr = index % 2 == 0 ? lower : upper;
    inspected a(cube);
    EXPECT_TRUE(is_parallel<double>(a.inspect_trsv(10, descr)));
    for (int repeat = 0; repeat < 5; ++repeat) EXPECT_TRUE(a.solves(10, descr));
  });
}

TEST(optimize_for_trsv, keeps_an_analysis_only_where_it_pays) {
  const thread_override threads(8);
  // This goes through zeb_sparse_optimize_i4, which also weighs the gain: the cube of 12 ends up
  // serial here, though calling the inspector directly makes even the cube of 9 parallel.
  const auto optimized = [](inspected<double>& a, int operation) {
    zeb_sparse_set_sv_hint_i4(a, operation, lower, 100);
    EXPECT_EQ(zeb_sparse_optimize_i4(a), 0);
    return zeb::sparse::find_hint(*a, zeb::sparse::hint_list::trsv, operation, lower);
  };
  inspected large(stencil(36)), small(integer_cube<double>(12));
  EXPECT_TRUE(is_parallel<double>(*optimized(large, 10)));
  EXPECT_TRUE(large.analysis(40)->has_chunk_layout());
  EXPECT_TRUE(is_serial<double>(*optimized(small, 10)));

  inspected random(random_pattern<double>(21000));
  EXPECT_TRUE(is_serial<double>(*optimized(random, 11)));
  // The analysis must be given up along with the parallel executor, or the handle would keep
  // memory that no hint uses.
  EXPECT_EQ(random.analysis(40), nullptr);
  EXPECT_TRUE(random.solves(11, lower));

  // An analysis that an earlier hint relies on stays.
  ASSERT_TRUE(is_parallel<double>(random.inspect_trsv(10, unit_lower)));
  // The same matrix was left serial for operation 11 above. Now unit_lower has an analysis of this
  // triangle, and lower joins it.
  EXPECT_TRUE(is_parallel<double>(*optimized(random, 10)));
  EXPECT_TRUE(random.solves(10, unit_lower));
}

TEST(optimize_for_symgs, lays_out_by_rows_what_has_several_neighbours_in_a_chunk) {
  const auto has_chunk_layout = [](const csr_matrix<double>& stored) {
    inspected a(stored);
    zeb_sparse_set_symgs_hint_i4(a, 10, as_stored, 100);
    EXPECT_EQ(zeb_sparse_optimize_i4(a), 0);
    // The symgs analysis is filed under the full fill mode, not under one of the triangles.
    return a.analysis(fill_mode::full)->has_chunk_layout();
  };
  // Entries at a distance of 7 lie in other chunks.
  EXPECT_TRUE(has_chunk_layout(integer_cube<double>(8, 1)));
  EXPECT_FALSE(has_chunk_layout(cube_with_longer_reach<double>(9)));
}

TEST(trsv_inspector, survives_each_refusal_and_a_solve_asks_for_nothing) {
  // The predicate picks nothing, so no entry is split and only the order needs repair.
  const auto stored = unsorted_and_split(integer_cube<double>(9), [](int, int) { return false; });
  for (const int cpu_code : {0, 3}) {
    refusing_each_request([&](const core_watch& watch) {
      inspected a(stored);
      // The refusal may already hit the creation of the handle, which leaves nothing to inspect.
      if (a.status != 0) return;
      a->cpu_code = cpu_code;
      for (const sparse_matrix_descr descr : {unit_lower, lower, upper}) {
        if (zeb_sparse_set_sv_hint_i4(a, 11, descr, 100) != 0) return;
        const bool served = bool(a.inspect_trsv(11, descr).executor);
        // A hint without an executor must come with status 2 or 5, and one with an executor must
        // not report an error.
        EXPECT_TRUE(served ? a.status == 0 : a.status == 2 || a.status == 5);
        EXPECT_TRUE(a.solves(11, descr) && a.solves(11, unit_lower));
        // A repeated inspection must succeed after the refusal, so a failed attempt may not block
        // a later one.
        EXPECT_TRUE(is_parallel<double>(a.inspect_trsv(11, descr)));
        // The count is taken after the inspection, so any request made by the solve itself would
        // show.
        const int requests = watch.requests;
        EXPECT_TRUE(a.solves(11, descr, 2.0));
        EXPECT_EQ(watch.requests, requests);
      }
      EXPECT_TRUE(a.has_kept_order());
    });
  }
}

}  // namespace
}  // namespace zeb::test
