/// mv, dotmv and mm through their entries: every handle, descriptor and operation against the
/// model, before and after optimize.

#include "tests/sparse/multiply.hpp"

#include "tests/support/application.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/fenced.hpp"
#include "zeb_core/spblas/small_work.hpp"

namespace zeb::test {
namespace {

using zeb::sparse::hint_list;

ZEB_TYPED_SUITE(multiply, all_types);

// With any_calls the form of an executor is left open: prepare() then skips
// expect_requested_form().
constexpr int any_calls = 1000, layouts[] = {dense_layout::row_major, dense_layout::column_major};

/// One call on one handle, and what the header promises for it.
struct promise {
  // The members below work out, from the handle and the descriptor alone, which status each entry
  // must answer and whether optimize must have left an executor. They are tied together:
  // mm_status() relies on has_executor(), and that in turn on mm_passes_an_end().
  bool is(sparse_format format) const { return form.format == format; }
  bool has_type(auto... types) const { return ((descr.type == types) || ...); }
  bool mirrored() const { return has_type(matrix_type::symmetric, matrix_type::hermitian); }
  bool unit() const { return descr.diag == diag_type::unit; }
  // CSC stores columns as its rows, so the answer turns round for it: a plain product of CSR
  // writes y along the stored rows, and a plain product of CSC does not, while its transposed one
  // does.
  bool y_goes_with_stored_rows() const {
    return (operation == op::plain) != is(sparse_format::csc);
  }

  // Blocks by rows belong with base 0 and blocks by columns with base 1. The other two pairs, such
  // as blocks by rows with base 1, are the odd ones.
  bool has_odd_blocks() const {
    return is(sparse_format::bsr) && (form.layout == dense_layout::row_major) != (form.base == 0);
  }

  /// The descriptor as formats without blocks read it.
  sparse_matrix_descr meaning(hint_list list) const {
    // For mm, COO and CSC take every type numbered above diagonal as general. For mv and dotmv
    // only COO does so, and only for block diagonal. The expected product must be built from this
    // descriptor, while the call itself still gets the caller's.
    const bool as_general = list == hint_list::mm
                                ? (is(sparse_format::coo) || is(sparse_format::csc)) &&
                                      descr.type > matrix_type::diagonal
                                : is(sparse_format::coo) && has_type(matrix_type::block_diagonal);
    return as_general ? general : descr;
  }

  int mv_status() const {
    // Only a matrix that is not square can be refused here, as the diagonal then ends before the
    // longer side does.
    if (square || has_type(matrix_type::general)) return status::ok;
    const bool diagonal = has_type(matrix_type::diagonal, matrix_type::block_diagonal);
    // For example, a 12 by 6 CSR matrix taken as diagonal is fine in a plain product, but
    // transposed its y no longer goes with the stored rows, and the call is invalid. COO is let
    // through in both cases, yet a symmetric or Hermitian type is refused for it too.
    const bool passes_an_end = unit() || (diagonal && !y_goes_with_stored_rows());
    return mirrored() || (passes_an_end && !is(sparse_format::coo)) ? status::invalid : status::ok;
  }

  // Odd blocks are refused before the shape is looked at, so they win where both refusals would
  // apply.
  int dotmv_status() const { return has_odd_blocks() ? status::unsupported : mv_status(); }

  // The type comes from meaning(), so a COO or CSC matrix that mm reads as general is not refused
  // as a diagonal one. COO needs y along its stored rows for a triangular type as well.
  bool mm_passes_an_end() const {
    if (square || is(sparse_format::bsr)) return false;
    const int type = meaning(hint_list::mm).type;
    const bool needs_stored_rows = zeb::sparse::is_diagonal(type) ||
                                   (is(sparse_format::coo) && type == matrix_type::triangular);
    return mirrored() || (needs_stored_rows && !y_goes_with_stored_rows());
  }

  // The order of the tests is the order of the refusals: odd blocks, then a shape that does not
  // fit, and only then what the kernels lack. An executor lifts the limits further down, so it is
  // asked for before them.
  int mm_status(int layout) const {
    if (has_odd_blocks()) return status::unsupported;
    if (mm_passes_an_end()) return status::invalid;
    if (is(sparse_format::csr) || has_executor(hint_list::mm)) return status::ok;
    if (is(sparse_format::bsr)) {
      // A general plain product of BSR takes both layouts of X if the rows lie without gaps,
      // either from the start or because optimize was run.
      const bool packed = optimized || form.placement == row_placement::three_arrays;
      if (packed && has_type(matrix_type::general) && operation == op::plain) return status::ok;
      if (complex && has_type(matrix_type::triangular) && operation == op::conjugate_transposed)
        return status::unsupported;
    }
    // Without an executor the layout of X must fit the base: rows with base 0, columns with base
    // 1. A CSC handle of base 1 thus takes column major and answers unsupported for row major.
    return (layout == dense_layout::row_major) == (form.base == 0) ? status::ok
                                                                   : status::unsupported;
  }

  // Tells whether an optimized handle must hold an executor for this call. The cases are tried
  // from the widest to the narrowest, so a later line speaks only of what the earlier ones let
  // pass.
  bool has_executor(hint_list list) const {
    if (!optimized || (is(sparse_format::bsr) && list == hint_list::dotmv)) return false;
    if (has_type(matrix_type::general)) return true;
    // A unit diagonal or a conjugation changes the stored values. The operation alone decides, so
    // real types count as conjugated as well.
    const bool plain_values = !unit() && operation != op::conjugate_transposed;
    // A symmetric type that fails this test is not done with: with a unit diagonal it goes on to
    // the CSR case below, where mm may still have an executor.
    if (has_type(matrix_type::symmetric) && plain_values)
      return square && !(list == hint_list::mv && has_odd_blocks());
    if (is(sparse_format::csr))
      return list == hint_list::mm && descr.type <= matrix_type::diagonal && !mm_passes_an_end();
    // Only BSR gets here with optimized set, since preparations_for() optimizes no format but CSR
    // and BSR.
    return list == hint_list::mv && (has_type(matrix_type::block_triangular) ||
                                     (has_type(matrix_type::triangular) && plain_values));
  }

  // The fields are filled by position in check_every_call(), where three neighbouring flags are
  // all bool, so a change of their order would compile and go unnoticed.
  storage_form form;
  bool square, complex, optimized;
  int operation;
  sparse_matrix_descr descr;
};

/// What is done to a handle before it multiplies.
struct preparation {
  // optimized has an effect only together with hinted, because prepare() returns at once for a
  // handle without hints.
  bool hinted = false, optimized = false;
  int calls = any_calls, memory = ZEB_SPARSE_MEMORY_AGGRESSIVE;
};

// Every format is tried as created and with hints alone. CSR and BSR are also optimized, and CSR
// once more for each special form. The last preparation asks for ESB but allows no memory, so that
// the conversion must be left out.
std::vector<preparation> preparations_for(sparse_format format) {
  std::vector<preparation> all{{}, {.hinted = true}};
  if (format == sparse_format::csr || format == sparse_format::bsr) all.push_back({true, true});
  if (format == sparse_format::csr) {
    all.push_back({true, true, ZEB_SPARSE_CALLS_FOR_ESB});
    all.push_back({true, true, ZEB_SPARSE_CALLS_FOR_DIA});
    all.push_back({true, true, ZEB_SPARSE_CALLS_FOR_ESB, ZEB_SPARSE_MEMORY_NONE});
  }
  return all;
}

void expect_requested_form(const zeb::sparse::sparse_storage_record& a, preparation how) {
  const bool may_convert = how.memory == ZEB_SPARSE_MEMORY_AGGRESSIVE;
  // The checks go both ways: a form that was not asked for is as wrong as a missing one. ESB
  // depends on the memory hint, whereas DIA is expected even without the allowance, provided the
  // shorter side has at least 8 rows or columns.
  EXPECT_EQ(bool(a.opt_data->esb), may_convert && how.calls == ZEB_SPARSE_CALLS_FOR_ESB);
  EXPECT_EQ(bool(a.opt_data->dia),
            how.calls == ZEB_SPARSE_CALLS_FOR_DIA && std::min(a.rows, a.cols) >= 8);
}

/// One handle takes all hints, so each call must find its own among them.
void prepare(sparse_matrix_handle* a, preparation how) {
  if (!how.hinted) return;
  // The memory hint has to be in place before optimize, which decides by it whether to convert.
  zeb_sparse_set_memory_hint_i4(a, how.memory);
  for (const int operation : operations) {
    for (const auto descr : all_descriptors()) set_product_hints(a, operation, descr, how.calls);
  }
  if (!how.optimized) return;
  ASSERT_EQ(zeb_sparse_optimize_i4(a), status::ok);
  // A particular call count must show in both records, because the hints cover the plain and the
  // transposed operations alike.
  if (how.calls == any_calls) return;
  expect_requested_form(*a->own_record, how);
  expect_requested_form(*a->transposed_record, how);
}

testing::AssertionResult has_promised_executors(const sparse_matrix_handle& a,
                                                const promise& call) {
  // The three lists are looked up separately, since one call may have an executor for mm and none
  // for mv. Finding one where has_executor() says no fails as well, so an executor cannot creep in
  // for a call it does not suit.
  for (const hint_list list : {hint_list::mv, hint_list::dotmv, hint_list::mm}) {
    // DIA declines a tiny matrix, and CSR steps in only for the first hint on a record.
    const bool may_lack = list == hint_list::mv && std::min(a.rows, a.cols) < 8 &&
                          call.is(sparse_format::csr) && call.has_type(matrix_type::general) &&
                          call.operation == op::conjugate_transposed;
    const auto* hint = find_hint(a, list, call.operation, call.descr, dense_layout::row_major);
    if ((hint != nullptr) != call.has_executor(list) && !may_lack)
      return testing::AssertionFailure() << describe("the executor of list", int(list));
  }
  return testing::AssertionSuccess();
}

template <class T>
void check_every_call(const sparse<T>& model, storage_form form, preparation how) {
  // A single handle serves all operations, descriptors and entries of this run, so a call that
  // leaves something behind in it can be caught by the next one.
  const stored_matrix<T> a(model, form);
  prepare(a, how);
  // The start differs between preparations that would otherwise repeat each other: handles without
  // hints begin without beta and hinted ones with it, ESB begins without and DIA with. As the flag
  // flips for every descriptor, each call is seen both ways over such a pair.
  bool with_beta = how.hinted != how.optimized || how.calls == ZEB_SPARSE_CALLS_FOR_DIA;
  for (const int operation : operations) {
    for (const auto descr : all_descriptors()) {
      const promise call{form, model.rows == model.columns, is_complex<T>, how.optimized, operation,
                         descr};
      // The expected result is computed from op(A) as the format reads the descriptor. mm may read
      // it differently from mv, so it needs a case of its own, while dotmv shares the one of mv
      // because meaning() treats the two alike.
      const auto case_for = [&](hint_list list, int columns) {
        return product_case<T>(model_of(model, form.block_size, operation, call.meaning(list)),
                               with_beta, columns);
      };
      with_beta = !with_beta;
      const auto vector = case_for(hint_list::mv, 1), dense = case_for(hint_list::mm, 3);
      const auto trace = [&] { return describe_call(operation, descr); };
      // The executors are checked before the products, so that a right result from a default
      // kernel does not hide a missing one.
      ASSERT_TRUE(has_promised_executors(*a.a, call)) << trace();
      ASSERT_TRUE(vector.mv(a, operation, descr, call.mv_status())) << trace();
      ASSERT_TRUE(vector.dotmv(a, operation, descr, call.dotmv_status())) << trace();
      for (const int layout : layouts) {
        ASSERT_TRUE(dense.mm(a, operation, descr, layout, call.mm_status(layout)))
            << trace() << "layout " << layout;
      }
    }
  }
}

TYPED_TEST(multiply, every_call_gives_the_model_or_its_refusal) {
  for_each_sample<TypeParam>([](const auto& model, storage_form form) {
    for (const preparation how : preparations_for(form.format)) {
      // An assertion leaves only the function it stands in, so without this return the remaining
      // preparations and samples would go on after the first failure.
      if (testing::Test::HasFailure()) return;
      SCOPED_TRACE(
          describe("hinted", how.hinted, "optimized", how.optimized, how.calls, how.memory));
      check_every_call(model, form, how);
    }
  });
}

TEST(multiply, the_result_may_take_the_place_of_x) {
  using T = double;
  // Square, so that x and y have the same length under every operation and can share one array.
  const sparse<T> model = integer_sparse<T>(18, 18, 1, 3);
  for (const storage_form form : all_storage_forms()) {
    for (const bool optimized : {false, true}) {
      const stored_matrix<T> a(model, form);
      prepare(a, {.hinted = optimized, .optimized = optimized});
      for (const int operation : operations) {
        for (const auto descr : all_descriptors()) {
          SCOPED_TRACE(describe(form, "optimized", optimized, describe_call(operation, descr)));
          const matrix<T> x = integer_matrix<T>(18, 1);
          // The separate y starts as a copy of x, because beta is 3 and the old y enters the
          // result. Both calls thus begin from the same numbers.
          matrix<T> apart = x, both = x;
          // Both dots start at 1, so a refused call that leaves them alone still compares equal.
          T d = 1, d_of_both = 1;
          const auto mv = [&](const matrix<T>& from, matrix<T>& to) {
            return layer::sparse_mv(operation, 2.0, a.a.get(), descr, from.data(), 3.0, to.data());
          };
          const auto dotmv = [&](const matrix<T>& from, matrix<T>& to, T* dot) {
            return layer::sparse_dotmv(operation, 2.0, a.a.get(), descr, from.data(), 0.0,
                                       to.data(), dot);
          };
          // This compares the two answers, not the results. A call that is refused must be refused
          // in both forms, and then the arrays have to agree as well.
          EXPECT_EQ(mv(x, apart), mv(both, both));
          EXPECT_TRUE(same(both, apart));
          // The first product has overwritten both arrays, so they are set back before the next
          // one.
          apart = both = x;
          EXPECT_EQ(dotmv(x, apart, &d), dotmv(both, both, &d_of_both));
          EXPECT_TRUE(same(both, apart));
          EXPECT_EQ(d, d_of_both);
          for (const int layout : layouts) {
            // Three columns in the layout under test, with the leading dimension taken from the
            // matrix itself, so x and y are again of one shape.
            const matrix<T> wide_x = in_layout(integer_matrix<T>(18, 3), layout == 101);
            matrix<T> wide_apart = wide_x, wide_both = wide_x;
            const auto mm = [&](const matrix<T>& from, matrix<T>& to) {
              return layer::sparse_mm(operation, 2.0, a.a.get(), descr, layout, from.data(), 3,
                                      from.ld(), 3.0, to.data(), to.ld());
            };
            EXPECT_EQ(mm(wide_x, wide_apart), mm(wide_both, wide_both));
            EXPECT_TRUE(same(wide_both, wide_apart));
          }
        }
      }
    }
  }
}

/// A frame misses an element that is read and dropped, or written back as it was.
TEST(multiply, no_call_touches_an_element_beyond_x_or_y) {
  for_each_sample<double>([](const sparse<double>& model, storage_form form) {
    const stored_matrix<double> a(model, form);
    for (const int operation : operations) {
      const bool plain = operation == op::plain;
      // The lengths follow the operation: for a 12 by 6 matrix x has 6 elements in a plain product
      // and 12 in a transposed one, and y the reverse.
      const fenced_ones<double> x(plain ? model.columns : model.rows, 1);
      const fenced_ones<double> y(plain ? model.rows : model.columns, 1);
      for (const auto descr : all_descriptors()) {
        // The answers are not looked at, since some of these calls are refused; what counts is
        // that no access leaves the frames. With one column and leading dimensions of 1 the same
        // two vectors serve for mm.
        zeb_sparse_d_mv_i4(operation, 1, a, descr, x.data(), 0, y.data());
        for (const int layout : layouts)
          zeb_sparse_d_mm_i4(operation, 1, a, descr, layout, x.data(), 1, 1, 0, y.data(), 1);
      }
    }
  });
}

/// Narrow, so that private vectors pay; so scattered that they outgrow the matrix; or in between,
/// with vectors beyond the nearest caches.
template <class T>
std::vector<sparse<T>> large_matrices() {
  return {integer_band<T>(4200, 9, 40), integer_band<T>(63'000, 1, 63'000),
          integer_band<T>(70'000, 3, 70'000)};
}

TEST(multiply, default_kernels_agree_on_any_number_of_threads) {
  using T = zeb_complex_double;
  // The handles are never optimized, so the products run on the default kernels. All three sizes
  // are even, which lets the blocks of 2 fill the matrix exactly.
  const storage_form forms[] = {{sparse_format::csr},
                                {sparse_format::csc, 1, row_placement::with_gaps},
                                {sparse_format::bsr, 1, {}, 2, dense_layout::column_major}};
  const sparse_matrix_descr descriptors[] = {
      general,
      upper_half(matrix_type::symmetric),
      lower_half(matrix_type::hermitian, diag_type::unit),
      lower,
      upper_half(matrix_type::block_triangular, diag_type::unit),
      diagonal_only};
  for (const sparse<T>& model : large_matrices<T>()) {
    // Keeps every model above the threshold for threads, so that a later change of the sizes
    // cannot quietly turn this into a test of one thread.
    ASSERT_GT(std::ssize(model.entries), fewest_entries_for_threads);
    for (const storage_form form : forms) {
      const stored_matrix<T> a(model, form);
      for (const int operation : operations) {
        for (const auto descr : descriptors) {
          SCOPED_TRACE(describe(model.rows, form, describe_call(operation, descr)));
          const product_case<T> product(model_of(model, form.block_size, operation, descr), true);
          // The expected result is computed once, outside the loop over thread counts, so each
          // count is held against the same numbers.
          on_each_thread_count([&] { EXPECT_TRUE(product.mv(a, operation, descr)); });
        }
      }
    }
  }
}

TEST(multiply, executors_agree_on_any_number_of_threads) {
  using T = zeb_complex_double;
  // 4203 is 3 times 1401, so the BSR handles with blocks of 3 have 1401 full block rows.
  const sparse<T> model = integer_band<T>(4203, 9, 40);
  const storage_form csr{sparse_format::csr, 1}, bsr{sparse_format::bsr, 0, {}, 3};
  const struct {
    storage_form form;
    sparse_matrix_descr descr;
    int calls;
  } rows[] = {{csr, general, ZEB_SPARSE_CALLS_FOR_ESB},
              {csr, general, ZEB_SPARSE_CALLS_FOR_DIA},
              {csr, upper_half(matrix_type::symmetric), any_calls},
              {bsr, general, any_calls},
              {bsr, lower, any_calls},
              {bsr, upper_half(matrix_type::block_triangular), any_calls}};
  for (const auto& row : rows) {
    SCOPED_TRACE(describe(row.form, row.descr.type, row.calls));
    // The model is turned into op(A) beforehand, and both expected products come from it. The
    // calls below still pass the transposed operation and the descriptor to the handle.
    const sparse<T> op_a = model_of(model, row.form.block_size, op::transposed, row.descr);
    const product_case<T> vector(op_a, true), dense(op_a, false, 5);
    for (const int threads : {1, 3, 8, 200}) {
      // The override comes before the handle, so optimize builds its executor under the same
      // number of threads that later multiplies. 200 threads leave only about 21 rows for each.
      const thread_override count(threads);
      const stored_matrix<T> a(model, row.form);
      optimize_products(a, op::transposed, row.descr, row.calls);
      EXPECT_TRUE(vector.mv(a, op::transposed, row.descr));
      EXPECT_TRUE(vector.dotmv(a, op::transposed, row.descr));
      EXPECT_TRUE(dense.mm(a, op::transposed, row.descr, dense_layout::row_major));
      // The remaining types have no executor for mm here, and without one a BSR handle of base 0
      // takes only row major.
      if (row.descr.type <= matrix_type::symmetric) {
        EXPECT_TRUE(dense.mm(a, op::transposed, row.descr, dense_layout::column_major));
      }
    }
  }
}

TEST(multiply, every_row_is_done_once_where_the_long_rows_lie_together) {
  const sparse<double> band = integer_band<double>(20'004, 30, 40);
  // The long rows lie at the start, in the middle and at the end. The last group is cut short by
  // the matrix: it runs from 19,000 to 20,003 and has 1004 rows instead of 1200.
  for (const int first_long : {0, 9000, 19'000}) {
    sparse<double> model = band;
    std::erase_if(model.entries, [&](const entry<double>& e) {
      const bool is_long = e.row >= first_long && e.row < first_long + 1200;
      // Outside the long group only every third row keeps entries, and of those just the columns
      // divisible by 8. With first_long at 9000, row 1 becomes empty and row 3 keeps a few, so
      // equal counts of rows would be very unequal work.
      return !is_long && (e.row % 3 != 0 || e.column % 8 != 0);
    });
    ASSERT_GT(std::ssize(model.entries), fewest_entries_for_threads);
    // Beta is needed for the empty rows: they get nothing from A, so only the scaling of y can
    // show that such a row was left out or done twice.
    const product_case<double> product(model, true);
    const stored_matrix<double> csr(model, {sparse_format::csr, 1}), esb(model),
        bsr(model, {sparse_format::bsr, 0, {}, 2});
    optimize_products(esb, op::plain, general, ZEB_SPARSE_CALLS_FOR_ESB);
    for (const auto* a : {&csr, &esb, &bsr}) EXPECT_TRUE(product.mv(*a, op::plain, general));
  }
}

TEST(multiply, the_dot_product_has_the_same_bits_on_any_number_of_threads) {
  const sparse<double> model = integer_band<double>(20'003, 9, 40);
  // Random values make the sums round, so a different order of adding shows in the last bits.
  // Small integers would add up exactly in any order and prove nothing.
  const auto x = random_matrix<double>(model.rows, 1);
  for (const int calls : {ZEB_SPARSE_CALLS_FOR_ESB, ZEB_SPARSE_CALLS_FOR_DIA}) {
    const stored_matrix<double> a(model);
    optimize_products(a, op::plain, general, calls);
    std::vector<double> dots;
    on_each_thread_count([&] {
      // y starts afresh for every thread count, as the call overwrites it and beta is not 0.
      matrix<double> y = x;
      zeb_sparse_d_dotmv_i4(op::plain, 0.3, a, general, x.data(), 0.7, y.data(),
                            &dots.emplace_back());
    });
    // Each dot is compared with the first one exactly, without a tolerance.
    EXPECT_EQ(dots, std::vector(dots.size(), dots[0]));
    // The answers of the calls are not checked, and every dot starts at 0. If all calls were
    // refused, the comparison above would still hold, and this line catches it.
    EXPECT_NE(dots[0], 0);
  }
}

TEST(multiply, many_threads_share_one_handle) {
  const sparse<double> model = integer_band<double>(4200, 9, 40);
  const auto symmetric = upper_half(matrix_type::symmetric);
  const stored_matrix<double> a(model);
  // optimize changes the handle, so it is finished before the threads start. From then on they
  // only multiply.
  optimize_products(a, op::plain, general, ZEB_SPARSE_CALLS_FOR_ESB);
  const product_case<double> plain(model, true), dense(model, true, 4);
  // The symmetric product was given no hint, so it runs beside the products that have an executor,
  // on the same handle.
  const product_case<double> mirrored(model_of(model, 1, op::plain, symmetric), false);
  on_threads(6, [&](int) {
    EXPECT_TRUE(plain.mv(a, op::plain, general));
    EXPECT_TRUE(plain.dotmv(a, op::plain, general));
    EXPECT_TRUE(mirrored.mv(a, op::plain, symmetric));
    EXPECT_TRUE(dense.mm(a, op::plain, general, dense_layout::row_major));
  });
}

TEST(multiply, a_handle_that_was_refused_memory_in_optimize_still_multiplies) {
  using T = zeb_complex_float;
  const sparse<T> model = integer_sparse<T>(18, 18);
  const auto symmetric = lower_half(matrix_type::symmetric);
  const std::pair<storage_form, int> rows[] = {{{}, ZEB_SPARSE_CALLS_FOR_ESB},
                                               {{}, ZEB_SPARSE_CALLS_FOR_DIA},
                                               {{}, any_calls},
                                               {{sparse_format::bsr, 0, {}, 2}, any_calls}};
  const std::pair<int, sparse_matrix_descr> calls[] = {{op::conjugate_transposed, general},
                                                       {op::transposed, general},
                                                       {op::plain, symmetric},
                                                       {op::plain, upper}};
  for (const auto& row : rows) {
    // Made outside the rounds, because every round creates its handle from the same arrays and
    // they must outlive it.
    sparse_arrays<T> arrays(model, row.first);
    SCOPED_TRACE(describe(row.first, row.second));
    const int requests = refusing_each_request([&](const core_watch& watch) {
      handle a;
      // The refused request may already be one of create, and then there is no handle to go on
      // with.
      if (arrays.create(a.out()) != status::ok) return;
      for (const auto& [operation, descr] : calls)
        zeb_sparse_set_mv_hint_i4(a, operation, descr, row.second);
      const int answer = zeb_sparse_optimize_i4(a);
      // Both answers are right: a refusal may cost optimize only something it can do without.
      // Whichever it gives, the handle must still multiply.
      EXPECT_TRUE(answer == status::ok || answer == status::no_memory);
      // The products run only once the refusal is used up. Otherwise it could strike a request of
      // the product itself, which is not what is tested here.
      if (!watch.has_refused()) return;
      for (const auto& [operation, descr] : calls) {
        const product_case<T> product(model_of(model, row.first.block_size, operation, descr),
                                      true);
        EXPECT_TRUE(product.mv(a, operation, descr));
      }
    });
    // Shows that the refusals really reached far into optimize; a handful of requests would mean
    // that most of it was never tried.
    EXPECT_GT(requests, 20);
  }
}

TEST(multiply, only_the_first_request_of_a_merged_product_is_needed) {
  const sparse<double> model = integer_band<double>(4200, 9, 40);
  const auto descr = upper_half(matrix_type::symmetric);
  const stored_matrix<double> a(model);
  const product_case<double> product(model_of(model, 1, op::plain, descr), true);
  const thread_override count(3);
  int refused = 0;
  const int requests = refusing_each_request([&](const core_watch&) {
    // refused counts the rounds. In the first one the sums are refused, and without them there is
    // no dot product. In the later rounds a private vector is refused, and the result must still
    // be right.
    EXPECT_TRUE(
        product.dotmv(a, op::plain, descr, ++refused == 1 ? status::no_memory : status::ok));
  });
  EXPECT_EQ(requests, 4);  // The sums, and a private vector for each thread.
}

TEST(multiply, only_an_executor_needs_memory_for_the_dot_product) {
  // With 12 rows and columns the matrix is above the limit of 8 under which DIA is declined.
  const sparse<double> model = integer_sparse<double>(12, 12);
  const product_case<double> product(model, true);
  const stored_matrix<double> plain(model), csr(model), esb(model);
  optimize_products(csr, op::plain, general, ZEB_SPARSE_CALLS_FOR_DIA);
  optimize_products(esb, op::plain, general, ZEB_SPARSE_CALLS_FOR_ESB);
  // From here on every request is refused, so the handles and their executors have to be complete
  // before this line.
  const core_watch watch(core_watch::all);
  EXPECT_TRUE(product.dotmv(plain, op::plain, general));
  EXPECT_TRUE(product.dotmv(csr, op::plain, general, status::no_memory));
  EXPECT_TRUE(product.dotmv(esb, op::plain, general, status::no_memory));
}

TEST(multiply, wrong_arguments_are_answered_in_their_order) {
  const sparse<double> model = integer_sparse<double>(6, 6);
  const stored_matrix<double> a(model), pattern(model, {}, false);
  const stored_matrix<float> single(integer_sparse<float>(6, 6));
  const product_case<double> product(model, true);
  // Several rows are wrong in two ways, and the answer tells which test comes first. A null handle
  // wins over the bad operation 9, and the bad operation 13 wins over the missing values. Fill
  // mode 7 passes, because a general matrix does not use it.
  const struct {
    sparse_matrix_handle* a;
    int operation;
    sparse_matrix_descr descr;
    int answer;
  } rows[] = {
      {nullptr, 9, general, status::null_argument},
      {pattern, 13, general, status::invalid},
      {a, op::plain, lower_half(matrix_type::block_diagonal + 1), status::invalid},
      {a,
       op::plain,
       {matrix_type::symmetric, fill_mode::full + 1, diag_type::non_unit},
       status::invalid},
      {a, op::plain, lower_half(matrix_type::diagonal, diag_type::unit + 1), status::invalid},
      {a, op::plain, {matrix_type::general, 7, 0}, status::ok},
      {pattern, op::plain, general, status::unsupported},
      {single, op::plain, general, status::unsupported}};
  for (const auto& row : rows) {
    SCOPED_TRACE(describe_call(row.operation, row.descr));
    EXPECT_TRUE(product.mv(row.a, row.operation, row.descr, row.answer));
    EXPECT_TRUE(product.dotmv(row.a, row.operation, row.descr, row.answer));
    EXPECT_TRUE(product.mm(row.a, row.operation, row.descr, dense_layout::row_major, row.answer));
  }

  // y stays unset, since beta is 0 in every call below.
  double x[6] = {}, y[6];
  // Operation 9 is wrong too, but a null pointer is reported first, be it y or the place for the
  // dot.
  EXPECT_EQ(zeb_sparse_d_mv_i4(9, 1, a, general, x, 0, nullptr), status::null_argument);
  EXPECT_EQ(zeb_sparse_d_dotmv_i4(9, 1, a, general, x, 0, y, nullptr), status::null_argument);
  const auto mm = [&](int layout, int columns, int ldx, int ldy) {
    return zeb_sparse_d_mm_i4(op::plain, 1, a, general, layout, x, columns, ldx, 0, y, ldy);
  };
  EXPECT_EQ(mm(103, 1, 6, 6), status::invalid);
  EXPECT_EQ(mm(102, 0, 6, 6), status::invalid);
  EXPECT_EQ(mm(102, 1, -1, 6), status::invalid);
  EXPECT_EQ(mm(102, 1, 6, -1), status::invalid);
  // Only negative leading dimensions are refused. 0 is accepted here, where a single column leaves
  // no second one to step to.
  EXPECT_EQ(mm(102, 1, 0, 0), status::ok);
}

TEST(multiply, an_inspector_says_what_it_lacks) {
  using T = zeb_complex_double;
  const sparse<T> model = integer_sparse<T>(12, 12);
  const struct {
    sparse_format format;
    int (*inspect)(sparse_matrix_handle*, sparse_hint_record*, int);
  } rows[] = {{sparse_format::csr, zeb_sparse_optimize_csr_mv_i4},
              {sparse_format::csr, zeb_sparse_optimize_csr_dotmv_i4},
              {sparse_format::csr, zeb_sparse_optimize_csr_mm_i4},
              {sparse_format::bsr, zeb_sparse_optimize_bsr_mv_i4},
              {sparse_format::bsr, zeb_sparse_optimize_bsr_mm_i4}};
  for (const auto& row : rows) {
    // A new record for each inspector, so that the executor is known to be empty before the first
    // call.
    sparse_hint_record hint;
    hint.descr = general;
    hint.operation = op::plain;
    const auto answer_for = [&](sparse_matrix_handle* a) { return row.inspect(a, &hint, 0); };
    EXPECT_EQ(answer_for(nullptr), status::null_argument);
    // The handles in these calls are temporaries, which live until the inspector has returned.
    EXPECT_EQ(answer_for(stored_matrix<T>(model, {row.format}, false)), status::unsupported);
    EXPECT_EQ(answer_for(stored_matrix<T>(model, {sparse_format::csc})), status::unsupported);
    EXPECT_EQ(answer_for(stored_matrix<T>(model, {row.format, 0, row_placement::with_gaps})),
              status::unsupported);

    const stored_matrix<T> a(model, {row.format});
    hint.operation = op::conjugate_transposed;
    // The inspector does not build the conjugated transposed record itself. It fails until the
    // handle has one, and as T is complex, a merely transposed record does not do instead.
    EXPECT_EQ(answer_for(a), status::failed);
    zeb_sparse_transposeMatrix_i4(a, op::transposed);
    EXPECT_EQ(answer_for(a), status::failed);
    // A failed inspector must leave the hint without an executor, so that the same record can be
    // used again once the handle is ready.
    EXPECT_FALSE(hint.executor);
    zeb_sparse_transposeMatrix_i4(a, op::conjugate_transposed);
    EXPECT_EQ(answer_for(a), status::ok);
    EXPECT_TRUE(hint.executor);
  }
}

}  // namespace
}  // namespace zeb::test
