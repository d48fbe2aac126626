/// Creation with its checks, hints and optimize, and whole lives of a handle.

#include <sys/mman.h>

#include <climits>
#include <functional>

#include "tests/sparse/handles.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/problems.hpp"

namespace zeb::test {
namespace {

using namespace zeb::sparse;
using enum sparse_format;
using enum row_placement;
using complex = zeb_complex_double;

// Follows a handle from creation to its end. Creation checks the caller's arrays and borrows them;
// hints are then recorded in lists on the handle, and optimize works through the new ones and
// prepares what they ask for, so hints have to be set before it. Routines report by status, and
// the tests pin down which status wins when several things are wrong. The last tests run all of
// this on write-protected arrays and with memory requests refused, to show that neither the
// caller's data nor the handle suffers.
struct csr_arguments {
  // A valid matrix in base 1 whose rows are stored out of order: the first row is position 3, with
  // column 2, and the second is positions 1 and 2, with columns 3 and 1. Each case below changes a
  // part of it.
  int base = 1, rows = 2, cols = 3;
  std::vector<int> starts = {3, 1}, ends = {4, 3}, indices = {3, 1, 2};
};

// data() of an empty vector may or may not be null, so the null is made certain here.
int* or_null(std::vector<int>& array) { return array.empty() ? nullptr : array.data(); }

TEST(sparse_create, checks_every_size_pointer_and_index) {
  // An absent array gives 1, an entry count beyond int gives 2 and a bad number gives 3. Two rows
  // from 1 to INT_MAX hold INT_MAX - 1 entries each, which is too many together. Starts of 9 are
  // accepted where the ends are 9 too, because empty rows point at nothing, and then no index
  // array is needed.
  const std::pair<csr_arguments, int> cases[] = {
      {{}, 0},
      {{.rows = 0, .starts = {}, .ends = {}, .indices = {}}, 0},
      {{.starts = {9, 1}, .ends = {9, 1}, .indices = {}}, 0},
      {{.starts = {}}, 1},
      {{.ends = {}}, 1},
      {{.indices = {}}, 1},
      {{.starts = {1, 1}, .ends = {INT_MAX, INT_MAX}}, 2},
      {{.base = 2}, 3},
      {{.rows = -1}, 3},
      {{.cols = -1}, 3},
      {{.starts = {3, 0}}, 3},
      {{.ends = {2, 3}}, 3},
      {{.indices = {4, 1, 2}}, 3},
      {{.indices = {3, 1, 0}}, 3},
      {{.indices = {3, INT_MIN, 2}}, 3}};
  const core_watch no_leaks;
  // Values are not required at creation, even when there are entries.
  double* const pattern = nullptr;
  // The case is taken by copy because or_null needs vectors that it can hand out as writable.
  for (int i = 0; auto [given, expected] : cases) {
    SCOPED_TRACE(i++);
    int *starts = or_null(given.starts), *ends = or_null(given.ends);
    int* indices = or_null(given.indices);
    handle a[3];
    EXPECT_EQ(zeb_sparse_d_create_csr_i4(a[0].out(), given.base, given.rows, given.cols, starts,
                                         ends, indices, pattern),
              expected);
    // Rows and columns trade places: read as CSC, the same arrays describe the transpose, so every
    // verdict must stay the same.
    EXPECT_EQ(zeb_sparse_d_create_csc_i4(a[1].out(), given.base, given.cols, given.rows, starts,
                                         ends, indices, pattern),
              expected);
    EXPECT_EQ(zeb_sparse_d_create_bsr_i4(a[2].out(), given.base, 102, given.rows, given.cols, 2,
                                         starts, ends, indices, pattern),
              expected);
    for (const handle& made : a) {
      EXPECT_EQ(made != nullptr, expected == 0);
      if (made != nullptr) {
        // Both routines go through the stored entries, so a matrix that passed the checks must
        // also be usable, with rows out of order or none at all.
        EXPECT_EQ(zeb_sparse_transposeMatrix_i4(made, 11), 0);
        EXPECT_EQ(zeb_sparse_copy_sparse_matrix_i4(made), 0);
      }
    }
  }
}

TEST(sparse_create, checks_blocks_and_coordinates) {
  int pointers[] = {0, 1}, zero = 0, one = 1;
  handle a;
  const auto blocks = [&](int layout, int cols, int size) {
    return zeb_sparse_s_create_bsr_i4(a.out(), 0, layout, 1, cols, size, pointers, pointers + 1,
                                      &zero, nullptr);
  };
  EXPECT_EQ(blocks(0, 1, 2), 3);
  EXPECT_EQ(blocks(101, 1, 0), 3);
  // 2^30 block columns of size 2 make 2^31 columns, one more than int can hold.
  EXPECT_EQ(blocks(101, 1 << 30, 2), 2);
  // With base 0 a row index of 1 lies outside the single row. In the next call the base is 1, so
  // the row is right and the column index 0 lies below the base.
  EXPECT_EQ(zeb_sparse_s_create_coo_i4(a.out(), 0, 1, 2, 1, &one, &zero, nullptr), 3);
  EXPECT_EQ(zeb_sparse_s_create_coo_i4(a.out(), 1, 1, 2, 1, &one, &zero, nullptr), 3);
  EXPECT_EQ(zeb_sparse_s_create_coo_i4(a.out(), 0, 1, 2, -1, &zero, &one, nullptr), 3);
  EXPECT_EQ(zeb_sparse_s_create_coo_i4(a.out(), 0, 1, 2, 1, nullptr, &one, nullptr), 1);
  EXPECT_EQ(zeb_sparse_s_create_coo_i4(nullptr, 0, 1, 2, 1, &zero, &one, nullptr), 1);
  EXPECT_EQ(a, nullptr);
}

/// Read as ints, the second matrix has no entries. With two rows the same arrays are honest.
TEST(sparse_create, refuses_pointers_of_64_bits) {
  // On a little-endian machine spread reads as the 64-bit pointers 0, 2, 4, 6. As ints, its three
  // rows start at 0, 0, 2 and end at 2, 0, 4, which breaks no rule for a single row, so only the
  // pattern as a whole gives it away. With two rows the starts 0, 0 and ends 2, 0 must pass.
  int spread[] = {0, 0, 2, 0, 4, 0, 6, 0}, late[] = {0, 0, 0, 0, 0, 0, 6, 0};
  int indices[] = {0, 1, 0, 1, 0, 1};
  for (int* const pointers : {spread, late}) {
    for (const auto& [rows, expected] : {std::pair{3, 3}, {2, 0}}) {
      handle a;
      EXPECT_EQ(
          zeb_sparse_d_create_csr_i4(a.out(), 0, rows, 2, pointers, pointers + 2, indices, nullptr),
          expected);
    }
  }
}

TEST(sparse_create, finds_one_wrong_index_among_many) {
  auto s = stencil(20);
  std::vector<int> ends(s.ia.begin() + 1, s.ia.end());
  on_each_thread_count([&] {
    // The ends lie either inside the pointer array, one place on, or in an array of their own, so
    // both the three-array and the four-array form are checked.
    for (int* const row_ends : {s.ia.data() + 1, ends.data()}) {
      // The first, middle and last entries fall to different threads when the work is split, and
      // none of them may lose its finding.
      for (const int wrong : {0, s.entries() / 2, s.entries() - 1}) {
        handle a;
        const auto create = [&] {
          return layer::sparse_create_csr(a.out(), 0, s.rows, s.columns, s.ia.data(), row_ends,
                                          s.ja.data(), s.a.data());
        };
        // In base 0 the column count is the smallest index that is too large. The right index is
        // put back before the second call, which must then succeed.
        const int right = std::exchange(s.ja[wrong], s.columns);
        EXPECT_EQ(create(), 3);
        s.ja[wrong] = right;
        EXPECT_EQ(create(), 0);
      }
    }
  });
}

TEST(sparse_create, borrows_the_arrays_and_knows_their_form) {
  for (const storage_form form : all_storage_forms()) {
    const stored_matrix<float> a(integer_sparse<float>(6, 12), form);
    const bool column_major = form.layout == ZEB_SPARSE_COLUMN_MAJOR;
    // Set for the two unusual pairings of BSR: column-major blocks in base 0 and row-major blocks
    // in base 1.
    EXPECT_EQ(a->bsr_mode, form.format == bsr && column_major != form.base) << form;
    if (form.format == coo) continue;
    // The same address, not just equal contents, shows that nothing was copied.
    EXPECT_EQ(a->own_record->col_indx, a.indices.data());
    EXPECT_EQ(a->own_record->three_array, form.placement == three_arrays) << form;
  }

  // A stretch of rows out of a larger matrix does not start at the base.
  int pointers[] = {0, 1, 3}, indices[] = {9, 1, 0};
  // The first value and the column index 9 belong to the row before the stretch. Creation would
  // fail on the 9, and the result would show the NAN, if reading began at the base instead of at
  // position 1.
  double values[] = {NAN, 2, 3};
  handle stretch;
  ASSERT_EQ(zeb_sparse_d_create_csr_i4(stretch.out(), 0, 1, 2, pointers + 1, pointers + 2, indices,
                                       values),
            0);
  // The ends are the starts moved by one, yet this is no three-array matrix, because its first
  // start is 1 while the base is 0.
  EXPECT_FALSE(stretch->own_record->three_array);
  EXPECT_TRUE(holds(stretch, dense_of(sparse<double>{1, 2, {{0, 1, 2}, {0, 0, 3}}})));
}

/// An empty vector's data() may be null, as the blocks of a partitioned matrix often have it.
TEST(sparse_create, a_matrix_without_entries_needs_no_values) {
  const matrix<double> x = integer_matrix<double>(6, 1), nothing(6, 6);
  for (const storage_form& form : all_storage_forms()) {
    SCOPED_TRACE(describe(form));
    const stored_matrix<double> a(sparse<double>{6, 6}, form, false);
    // With a beta of 0 the old y must be overwritten and not multiplied, since 0 times NAN is
    // still NAN.
    matrix<double> y(6, 1, not_a_number<double>);
    EXPECT_EQ(zeb_sparse_d_mv_i4(10, 1, a, general, x.data(), 0, y.data()), 0);
    EXPECT_TRUE(same(y, matrix<double>(6, 1)));
    // The unit diagonal is implied, so even an empty matrix can be solved with. Where bsr_mode is
    // set, the solver declines.
    EXPECT_EQ(zeb_sparse_d_trsv_i4(10, 1, a, unit_lower, x.data(), y.data()),
              a->bsr_mode == 0 ? 0 : ZEB_SPARSE_UNSUPPORTED);
    EXPECT_TRUE(holds(a, nothing));
    // The sum and the product are asked only of CSR and BSR.
    if (form.format == coo || form.format == csc) continue;
    handle sum, product;
    EXPECT_EQ(zeb_sparse_d_add_i4(10, a, 1, a, sum.out()), 0);
    EXPECT_EQ(zeb_sparse_spmm_i4(a, a, ZEB_SPARSE_STAGE_FULL, product.out()), 0);
    EXPECT_TRUE(holds(sum, nothing) && holds(product, nothing));
  }
}

TEST(sparse_hints, are_checked) {
  const stored_matrix<double> a(integer_sparse<double>(6, 6));
  // A fill mode of 0 passes for the diagonal and block diagonal types, which have no triangle to
  // choose, but a diag of 0 is refused even there. The other refusals lie one step outside a range
  // of valid numbers.
  const std::pair<sparse_matrix_descr, int> descriptors[] = {
      {general, 0},
      {{matrix_type::diagonal, 0, diag_type::unit}, 0},
      {{matrix_type::block_diagonal, 0, diag_type::non_unit}, 0},
      {{matrix_type::symmetric, fill_mode::full, diag_type::unit}, 0},
      {lower_half(matrix_type::general - 1), 3},
      {lower_half(matrix_type::block_diagonal + 1), 3},
      {{matrix_type::hermitian, fill_mode::full + 1, diag_type::non_unit}, 3},
      {{matrix_type::block_triangular, fill_mode::lower - 1, diag_type::non_unit}, 3},
      {lower_half(matrix_type::triangular, diag_type::unit + 1), 3},
      {{matrix_type::block_diagonal, fill_mode::lower, 0}, 3}};
  for (const auto set : {zeb_sparse_set_mv_hint_i4, zeb_sparse_set_dotmv_hint_i4,
                         zeb_sparse_set_sv_hint_i4, zeb_sparse_set_symgs_hint_i4}) {
    for (const auto& [descr, expected] : descriptors) EXPECT_EQ(set(a, 12, descr, 1), expected);
    // The operation 13 is wrong as well, but the missing handle is reported first.
    EXPECT_EQ(set(nullptr, 13, unit_lower, 1), 1);
    EXPECT_EQ(set(a, 13, unit_lower, 1), 3);
    EXPECT_EQ(set(a, 10, unit_lower, -1), 3);
  }
  for (const auto set : {zeb_sparse_set_mm_hint_i4, zeb_sparse_set_sm_hint_i4}) {
    // These two setters also take a layout and a number of dense columns. The null handle again
    // wins over the bad layout 0, and zero columns are refused.
    EXPECT_EQ(set(nullptr, 10, unit_lower, 0, 1, 1), 1);
    EXPECT_EQ(set(a, 10, unit_lower, 100, 1, 1), 3);
    EXPECT_EQ(set(a, 10, unit_lower, 101, 0, 1), 3);
  }
  EXPECT_EQ(zeb_sparse_set_memory_hint_i4(a, 82), 3);
  EXPECT_EQ(zeb_sparse_set_memory_hint_i4(a, 80), 0);
  // The refused 82 came first, so this shows the value of the later, accepted call.
  EXPECT_EQ(a->memory_hint, 80);
}

TEST(sparse_hints, are_renewed_rather_than_repeated) {
  const stored_matrix<double> a(integer_sparse<double>(6, 6));
  zeb_sparse_set_mm_hint_i4(a, 10, {matrix_type::general, 1, 2}, 101, 4, 7);
  zeb_sparse_set_mm_hint_i4(a, 10, {matrix_type::general, 1, 2}, 102, 4, 8);
  // Fill and diag do not count for a general matrix, so this is the first hint again, and its 7
  // calls become 9 in place. The second hint differs in layout and keeps a record of its own.
  zeb_sparse_set_mm_hint_i4(a, 10, {matrix_type::general, 3, 4}, 101, 4, 9);
  EXPECT_EQ(a->mm_hints->expected_calls, 9);
  EXPECT_EQ(a->mm_hints->next->expected_calls, 8);
  EXPECT_EQ(a->mm_hints->next->next, nullptr);
}

TEST(sparse_hints, serve_the_calls_that_their_type_cannot_tell_apart) {
  // The flags tell whether a call that differs from the hint in just that one respect must miss
  // it.
  struct lookup {
    hint_list list;
    int type;
    bool by_fill, by_diag, by_layout = false;
  };
  using enum hint_list;
  // The same type can be read differently by different lists: for type 25 the diag matters to trsv
  // but not to mv. The layout matters only to mm and trsm, which work on several columns.
  const lookup cases[] = {
      {mv, 20, false, false},     {mv, 21, true, true},   {dotmv, 22, true, true},
      {mm, 23, true, true, true}, {mv, 24, false, true},  {mv, 25, true, false},
      {symgs, 26, false, false},  {trsv, 25, true, true}, {trsm, 26, false, true, true}};
  for (const lookup& c : cases) {
    SCOPED_TRACE(describe(int(c.list), c.type));
    const stored_matrix<double> a(sparse<double>{1, 1});
    // The record is filled by hand, past the checks of the setters, so that each field can be
    // varied alone.
    sparse_hint_record& hint = *ensure_record(hints_of(*a.a, c.list));
    hint.operation = 10;
    hint.descr = {c.type, 40, 50};
    hint.layout = 101;
    const auto misses = [&](int operation, int fill, int diag, int layout) {
      return find_hint(*a.a, c.list, operation, {c.type, fill, diag}, layout) == nullptr;
    };
    EXPECT_TRUE(misses(10, 40, 50, 101)) << "it has no executor yet";
    // Some executor has to be set before a hint can be found, and any function of the right type
    // will do for that.
    hint.executor = &zeb_sparse_order_i4;
    EXPECT_FALSE(misses(10, 40, 50, 101));
    // A different operation misses in every list, whatever the type.
    EXPECT_TRUE(misses(11, 40, 50, 101));
    EXPECT_EQ(misses(10, 41, 50, 101), c.by_fill);
    EXPECT_EQ(misses(10, 40, 51, 101), c.by_diag);
    EXPECT_EQ(misses(10, 40, 50, 102), c.by_layout);
  }
}

TEST(sparse_optimize, packs_four_arrays_only_for_a_new_hint_on_csr_or_bsr) {
  for (const sparse_format format : {csr, csc, bsr}) {
    // Gaps between the rows force the four-array form.
    const stored_matrix<double> a(integer_sparse<double>(6, 6), {format, 0, with_gaps});
    // Without a hint optimize leaves the arrays as they are.
    EXPECT_EQ(zeb_sparse_optimize_i4(a), 0);
    EXPECT_FALSE(a->own_record->three_array);
    zeb_sparse_set_sm_hint_i4(a, 10, general, 102, 1, 1);
    EXPECT_EQ(zeb_sparse_optimize_i4(a), 0) << "a hint that is declined is no error";
    // CSR and BSR are packed although the hint itself is declined, while CSC stays in four arrays.
    EXPECT_EQ(a->own_record->three_array, format != csc);
  }
}

TEST(sparse_optimize, takes_every_hint_once) {
  const core_watch no_leaks;
  // The only block is 1, 0, 0, 0, which has no inverse, so the block diagonal hint must fail. The
  // unit lower hint takes its diagonal as given and can still be served.
  const stored_matrix<double> singular(sparse<double>{2, 2, {{0, 0, 1}}},
                                       {bsr, 0, three_arrays, 2});
  zeb_sparse_set_sm_hint_i4(singular, 10, block_diagonal, 102, 1, 1);
  zeb_sparse_set_sm_hint_i4(singular, 10, unit_lower, 102, 1, 1);
  EXPECT_EQ(zeb_sparse_optimize_i4(singular), 3);
  EXPECT_TRUE(singular->own_record->exec_record->lower_end) << "the second hint was still taken";
  // The failed hint counts as taken, so it is not tried again and its error is not repeated. Only
  // setting it once more brings back the 3.
  EXPECT_EQ(zeb_sparse_optimize_i4(singular), 0);
  zeb_sparse_set_sm_hint_i4(singular, 10, block_diagonal, 102, 1, 1);
  EXPECT_EQ(zeb_sparse_optimize_i4(singular), 3);
}

TEST(sparse_optimize, tries_again_after_a_refusal) {
  // Built outside the loop, so that the refusals fall on the library's requests and not on these
  // arrays.
  sparse_arrays<double> arrays(integer_sparse<double>(6, 6), {bsr, 0, with_gaps, 2});
  refusing_each_request([&](const core_watch& watch) {
    handle a;
    // If the refusal hits creation or the hint, there is nothing left to optimize in this round.
    if (arrays.create(a.out()) || zeb_sparse_set_sm_hint_i4(a, 11, unit_lower, 102, 1, 1)) return;
    const int first = zeb_sparse_optimize_i4(a);
    EXPECT_EQ(first, watch.has_refused() ? 2 : 0);
    // Unlike a singular block, a lack of memory leaves the hint waiting, and the second call
    // completes it.
    EXPECT_EQ(zeb_sparse_optimize_i4(a), 0);
    // Operation 11 is prepared on the transposed copy, so the result hangs on that record and not
    // on the handle's own.
    EXPECT_TRUE(a->transposed_record->exec_record->lower_end);
  });
}

TEST(sparse_entries, refuse_what_they_cannot_take) {
  const stored_matrix<double> coordinates(integer_sparse<double>(6, 6), {coo});
  const stored_matrix<double> counted(integer_sparse<double>(6, 6), {bsr, 0, three_arrays, 2});
  // Leaves a handle that has a format and sizes but no record of arrays, which the routines below
  // answer with 5.
  counted->own_record.reset();
  handle c;
  struct row {
    std::function<int(sparse_matrix_handle*)> entry;
    int for_null, for_coo;
  };
  // Two entries stand out: the copy routine answers a null handle with 5 instead of 1, and
  // optimize accepts COO because it simply has nothing to do there.
  const row rows[] = {
      {[](auto* a) { return zeb_sparse_transposeMatrix_i4(a, 11); }, 1, 6},
      {zeb_sparse_copy_sparse_matrix_i4, 5, 6},
      {zeb_sparse_d_convert_4arrays_format_i4, 1, 6},
      {zeb_sparse_order_i4, 1, 5},
      {zeb_sparse_optimize_i4, 1, 0},
      {[&](auto* a) { return zeb_sparse_d_bsrbsr_i4(a, 1, 101, 10, c.out()); }, 1, 6},
      {[&](auto* a) { return zeb_sparse_d_convert_bsr_transpose_i4(a, 0, 0, 11, c.out()); }, 1, 6}};
  for (int i = 0; const row& r : rows) {
    SCOPED_TRACE(i++);
    EXPECT_EQ(r.entry(nullptr), r.for_null);
    EXPECT_EQ(r.entry(coordinates), r.for_coo);
    EXPECT_EQ(r.entry(counted), 5);
  }
  EXPECT_EQ(zeb_sparse_convert_csr_i4(counted, 10, c.out()), 5);
  EXPECT_EQ(zeb_sparse_convert_csr_i4(coordinates, 13, c.out()), 3);
  EXPECT_EQ(zeb_sparse_convert_csr_i4(coordinates, 10, nullptr), 1);
  // This handle holds doubles and has lost its record too, so the 6 shows that the value type is
  // checked before the record.
  EXPECT_EQ(zeb_sparse_s_convert_4arrays_format_i4(counted), 6);
  EXPECT_EQ(zeb_sparse_z_bsrbsr_i4(counted, 1, 101, 10, c.out()), 6);
  EXPECT_EQ(zeb_sparse_destroy_i4(nullptr), 1);
}

/// A copy of an array in pages that cannot be written.
template <class T>
std::shared_ptr<T> in_read_only_pages(const std::vector<T>& array) {
  // One element more than needed, because mmap refuses a length of zero and an array may be empty.
  const std::size_t bytes = (array.size() + 1) * sizeof(T);
  void* pages = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  std::copy(array.begin(), array.end(), static_cast<T*>(pages));
  // The pages are protected only after they are filled. From here on a write ends the test program
  // with a fault.
  EXPECT_EQ(mprotect(pages, bytes, PROT_READ), 0);
  // The deleter keeps the length, which munmap needs and the pointer alone does not tell.
  return {static_cast<T*>(pages), [bytes](T* first) { munmap(first, bytes); }};
}

/// Calls every routine but order that serves the format, and passes each status to `check`.
void use_every_routine(sparse_matrix_handle* a, const std::function<void(int)>& check) {
  // For routines that return a new handle as their last argument. A handle must appear exactly
  // when the status is 0, and it is destroyed before the next call.
  const auto make = [&](auto entry, auto... arguments) {
    handle c;
    const int status = entry(a, arguments..., c.out());
    EXPECT_EQ(c != nullptr, status == 0);
    check(status);
  };
  if (a->format == bsr) {
    make(zeb_sparse_z_convert_bsr_transpose_i4, 0, 0, 12);
    make(zeb_sparse_z_bsrbsr_i4, 1, 102, 10);
    make(zeb_sparse_z_bsrbsr_i4, 6, 101, 10);
  }
  for (const int operation : operations) {
    // All hints are set before the single call of optimize, which then has to deal with six of
    // them at once if there are three operations, one triangular and one block diagonal for each.
    check(zeb_sparse_set_sm_hint_i4(a, operation, unit_lower, 102, 1, 1));
    check(zeb_sparse_set_sm_hint_i4(a, operation, block_diagonal, 102, 1, 1));
  }
  check(zeb_sparse_optimize_i4(a));
  for (const int operation : operations) make(zeb_sparse_convert_csr_i4, operation);
  // Comes last, because after it the handle works on its own copy and the caller's arrays would no
  // longer be put to the test.
  if (a->format != coo) check(zeb_sparse_copy_sparse_matrix_i4(a));
}

/// Unsorted, with regular diagonal blocks and no block stored twice.
sparse<complex> solvable_matrix() {
  // The size 12 can be divided by all block sizes in use here: 1 and 6 in the conversions, 2 and 3
  // in the forms.
  sparse<complex> a = tidied(integer_sparse<complex>(12, 12, 5, 2));
  // A heavier diagonal keeps the diagonal blocks invertible, since the block diagonal hints would
  // otherwise fail with 3.
  for (entry<complex>& e : a.entries) e.value += e.row == e.column ? 50 : 0;
  // Tidying sorted the entries, and reversing them puts them out of order again without bringing
  // back duplicates.
  std::reverse(a.entries.begin(), a.entries.end());
  return a;
}

TEST(sparse_life, never_writes_the_callers_arrays) {
  for (const storage_form form : all_storage_forms()) {
    SCOPED_TRACE(form);
    const sparse_arrays<complex> arrays(solvable_matrix(), form);
    const auto starts = in_read_only_pages(arrays.starts), ends = in_read_only_pages(arrays.ends);
    const auto indices = in_read_only_pages(arrays.indices);
    const auto values = in_read_only_pages(arrays.values);
    handle a;
    // The form and sizes come from arrays, but the handle is given the protected copies.
    ASSERT_EQ(arrays.create(a.out(), starts.get(), ends.get(), indices.get(), values.get()), 0);
    use_every_routine(a, [](int status) { EXPECT_EQ(status, 0); });
    EXPECT_TRUE(holds(a, dense_of(solvable_matrix())));
  }
}

TEST(sparse_life, survives_every_refusal) {
  const storage_form forms[] = {{coo, 1},
                                {csr, 0, with_gaps},
                                {csc, 1},
                                {bsr, 0, three_arrays, 2},
                                {bsr, 1, out_of_order, 3, ZEB_SPARSE_COLUMN_MAJOR}};
  for (const storage_form form : forms) {
    SCOPED_TRACE(form);
    sparse_arrays<complex> arrays(solvable_matrix(), form);
    refusing_each_request([&](const core_watch& watch) {
      int failures = 0;
      const auto check = [&](int status) {
        failures += status != 0;
        // A refusal may surface as any of these statuses, but not as a complaint about the
        // arguments.
        EXPECT_TRUE(status == 0 || status == 2 || status == -2 || status == -20) << status;
      };
      handle a;
      check(arrays.create(a.out()));
      if (a != nullptr) use_every_routine(a, check);
      // At most one request is refused in a round, so at most one routine may fail, and none if
      // nothing was refused. A refusal may also pass without a failure when the routine can do
      // without the memory.
      EXPECT_LE(failures, watch.has_refused());
      if (a != nullptr && watch.has_refused()) {
        // Operation 12 would bring out a transposed copy left half built by the refused call,
        // which a plain export might not touch.
        EXPECT_TRUE(holds(a, dense_of(solvable_matrix(), 12), 12));
      }
    });
  }
}

}  // namespace
}  // namespace zeb::test
