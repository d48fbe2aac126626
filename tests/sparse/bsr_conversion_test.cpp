/// The transpose of a BSR handle, its change of block size, and the arrays between CSR and BSR.

#include "tests/sparse/handles.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb_core/blas/kernel_interface.hpp"

namespace zeb::test {
namespace {

using enum sparse_format;
using enum row_placement;

ZEB_TYPED_SUITE(bsr_conversion, all_types);

// Operation 10 is expected to transpose as 11 does, because std::max(operation, 11) turns 10 into
// 11 and leaves 12 as it is. So the expected matrix is never the unchanged model.
TYPED_TEST(bsr_conversion, transposes_every_block) {
  using T = TypeParam;
  const auto transpose = member_for<T, ZEB_ALL(zeb_sparse_, _convert_bsr_transpose_i4)>;
  // Declared ahead of the samples, so it outlives each handle made inside the loop.
  const core_watch no_leaks;
  for_each_sample<T>([&](const sparse<T>& model, storage_form form) {
    if (form.format != bsr) return;
    for (const int operation : operations) {
      handle c, pattern;
      ASSERT_EQ(transpose(stored_matrix(model, form), 0, 0, operation, c.out()), 0);
      EXPECT_TRUE(has_sorted_rows(c));
      EXPECT_EQ(layout_code_of(c->own_record->block_layout), form.layout);
      EXPECT_TRUE(holds(c, dense_of(model, std::max(operation, 11))));
      ASSERT_EQ(transpose(stored_matrix(model, form, false), 0, 0, operation, pattern.out()), 0);
      // A handle without values must give a result without values. The exception is a model with
      // no entries, whose result has its values pointer set.
      EXPECT_EQ(bool(pattern->own_record->values), model.entries.empty());
    }
  });
}

TYPED_TEST(bsr_conversion, merges_and_splits_blocks_into_either_layout) {
  using T = TypeParam;
  const auto bsrbsr = member_for<T, ZEB_ALL(zeb_sparse_, _bsrbsr_i4)>;
  const core_watch no_leaks;
  for_each_sample<T>([&](const sparse<T>& sample, storage_form form) {
    if (form.format != bsr) return;
    sparse<T> model = tidied(sample);
    // With the entries last first, sorted rows in the result must come from the conversion and not
    // from its input.
    std::reverse(model.entries.begin(), model.entries.end());
    for (const int layout : {101, 102}) {
      // Size 1 splits the blocks, and the form's own size leaves at most the layout to change.
      // Each size must be a multiple or a divisor of the form's block size, and must divide both
      // dimensions of the sample, or the call returns -9 or -10.
      for (const int size : {1, form.block_size, 6}) {
        SCOPED_TRACE(describe("to", size, layout));
        handle c, back, pattern;
        ASSERT_EQ(bsrbsr(stored_matrix(model, form), size, layout, 0, c.out()), 0);
        EXPECT_TRUE(has_sorted_rows(c));
        EXPECT_EQ(c->own_record->block_size, size);
        EXPECT_EQ(layout_code_of(c->own_record->block_layout), layout);
        EXPECT_TRUE(holds(c, dense_of(model)));
        // Only the dense values are compared after the way back. Merging fills gaps with zeros and
        // splitting keeps zeros, so the number of blocks may have grown.
        ASSERT_EQ(bsrbsr(c, form.block_size, form.layout, 0, back.out()), 0);
        EXPECT_TRUE(holds(back, dense_of(model)));
        ASSERT_EQ(bsrbsr(stored_matrix(model, form, false), size, layout, 0, pattern.out()), 0);
        EXPECT_EQ(bool(pattern->own_record->values), model.entries.empty());
        EXPECT_EQ(pattern->own_record->nnz, c->own_record->nnz);
      }
    }
  });
}

TEST(bsrbsr, has_statuses_of_its_own) {
  // Gives the number of blocks after the conversion, or the status if it fails. The two can't be
  // confused, as the failures expected below are negative.
  const auto blocks_after = [](const sparse<double>& model, int size, int layout = 101) {
    handle c;
    const stored_matrix a(model, {bsr, 0, three_arrays, 2});
    const int status = zeb_sparse_d_bsrbsr_i4(a, size, layout, 0, c.out());
    return status == 0 ? c->own_record->nnz : status;
  };
  // In blocks of 2, the entries (0,0) and (3,3) lie in blocks (0,0) and (1,1). Size 4 puts both
  // into one block, while size 1 makes 2 * 4 = 8 blocks, zeros included.
  const sparse<double> two_blocks{4, 8, {{0, 0, 1}, {3, 3, 1}}},
      twice{4, 4, {{0, 0, 1}, {0, 0, 1}}};
  EXPECT_EQ(blocks_after(two_blocks, 4), 1);
  EXPECT_EQ(blocks_after(two_blocks, 1), 8);
  // The repeated entry is stored as two blocks at one place. Splitting keeps both and gives 8, but
  // the same matrix is refused below when the size stays 2.
  EXPECT_EQ(blocks_after(twice, 1), 8);
  for (const int size : {3, 0, -2}) EXPECT_EQ(blocks_after(two_blocks, size), -9);
  // Size 8 is a multiple of 2 but does not divide the 4 rows. The transposed model fails in the
  // same way on its 4 columns.
  EXPECT_EQ(blocks_after(two_blocks, 8), -10);
  EXPECT_EQ(blocks_after(transposed(two_blocks), 8), -10);
  EXPECT_EQ(blocks_after(twice, 2), -20);
  EXPECT_EQ(blocks_after(two_blocks, 4, 0), -20);

  const stored_matrix a(two_blocks, {bsr, 0, three_arrays, 2});
  // The status depends on which request is refused, so a new allocation in the conversion, or
  // another order of them, shifts these two figures.
  for (const auto& [refused, expected] : {std::pair(3, -2), std::pair(4, -20)}) {
    const core_watch watch(refused);
    handle c;
    EXPECT_EQ(zeb_sparse_d_bsrbsr_i4(a, 4, 101, 0, c.out()), expected);
  }
}

TEST(bsrbsr, refuses_more_blocks_than_an_int_counts) {
  // A single block of 65536 x 65536 holds 2^32 elements, more than an int can count. It has no
  // values, so the test needs hardly any memory.
  int pointers[] = {0, 1}, column = 0;
  handle a, c;
  ASSERT_EQ(zeb_sparse_d_create_bsr_i4(a.out(), 0, 101, 1, 1, 1 << 16, pointers, pointers + 1,
                                       &column, nullptr),
            0);
  EXPECT_EQ(zeb_sparse_d_bsrbsr_i4(a, 1, 101, 0, c.out()), -20);
  EXPECT_EQ(zeb_sparse_convert_csr_i4(a, 10, c.out()), 2);
}

/// The three arrays of one side.
template <class T>
struct side {
  std::vector<int> pointers, indices = {};
  std::vector<T> values = {};

  // Compares the arrays in full, including padding between blocks, so stray writes show up too.
  bool operator==(const side&) const = default;
};

// The settings of one call. The stride is the distance between the values of two blocks and must
// be at least size * size; anything beyond that is padding.
struct csrbsr_job {
  int to_csr = 0, base = 0, column_major = 0, drops_zeros = 0, request = 1;
  int m, size = 2, stride = 4;

  template <class T>
  int run(side<T>& rows, side<T>& blocks) const {
    // The order of these six numbers is what the routine reads, so it must not follow a reordering
    // of the fields. The fifth is -99 in all calls made here.
    const int job[] = {to_csr, base, column_major, drops_zeros, -99, request};
    return layer::sparse_csrbsr(job, m, size, stride, rows.values.data(), rows.indices.data(),
                                rows.pointers.data(), blocks.values.data(), blocks.indices.data(),
                                blocks.pointers.data());
  }
};

/// Counts, then fills arrays whose elements were 77.
template <class T>
side<T> to_blocks(side<T> rows, csrbsr_job job) {
  // One pointer more than the rounded-up number of block rows: 3 rows in blocks of 2 need 3
  // pointers, and 0 rows need 1.
  side<T> blocks{std::vector<int>((job.m + job.size - 1) / job.size + 1)};
  // Request -1 only counts and leaves the number of blocks in the first pointer, which sizes the
  // other two arrays. The caller's request is put back for the second call.
  const int request = std::exchange(job.request, -1);
  EXPECT_EQ(job.run(rows, blocks), 0);
  blocks.indices.resize(blocks.pointers[0]);
  blocks.values.resize(blocks.pointers[0] * job.stride, T{77});
  job.request = request;
  EXPECT_EQ(job.run(rows, blocks), 0);
  return blocks;
}

TEST(csrbsr, sorts_padded_blocks_and_lets_the_later_duplicate_win) {
  // Row 1 holds columns 3, 2, 3 with values 9, 1, 2, so 2 replaces 9 in column 3. Its first block
  // becomes 0 1 / 3 0 with the 3 of row 2. The fifth value of each block is padding and stays 77.
  const side<double> rows{{1, 4, 5, 6}, {3, 2, 3, 1, 3}, {9, 1, 2, 3, 4}};
  csrbsr_job job{.base = 1, .m = 3, .stride = 5};
  side<double> expected{{1, 3, 4}, {1, 2, 2}, {0, 1, 3, 0, 77, 2, 0, 0, 0, 77, 4, 0, 0, 0, 77}};
  EXPECT_EQ(to_blocks(rows, job), expected);
  job.column_major = 5;
  // Only the first block is unsymmetric, so by columns just its two middle values change places.
  // The 5 shows that the flag need not be 1.
  std::swap(expected.values[1], expected.values[2]);
  EXPECT_EQ(to_blocks(rows, job), expected);
  // Request -2 writes pointers and indices but leaves the values at 77.
  job.request = -2;
  std::ranges::fill(expected.values, 77);
  EXPECT_EQ(to_blocks(rows, job), expected);
  EXPECT_EQ(to_blocks(side<double>{{1}}, {.base = 1, .m = 0}), side<double>{{1}});
}

TYPED_TEST(bsr_conversion, arrays_come_back_from_their_blocks) {
  using T = TypeParam;
  sparse<T> model = tidied(integer_sparse<T>(300, 300, 1, 60));
  // The way back drops zeros, so zeros stored in the model could not be found again.
  std::erase_if(model.entries, [](const entry<T>& e) { return e.value == T{0}; });
  for (const int base : {0, 1}) {
    const sparse_arrays<T> sorted(model, {csr, base});
    const sparse_arrays<T> reversed({300, 300, {model.entries.rbegin(), model.entries.rend()}},
                                    {csr, base});
    side<T> blocks =
        to_blocks<T>({reversed.starts, reversed.indices, reversed.values},
                     {.base = base, .column_major = base, .m = 300, .size = 3, .stride = 11});
    // Here m counts block rows: 100 blocks of 3 give the 300 rows. The stride of 11 leaves two
    // unused values after the nine of each block.
    csrbsr_job back{1, base, base, 1, 1, 100, 3, 11};
    side<T> rows{std::vector<int>(301), std::vector<int>(sorted.indices.size()),
                 std::vector<T>(sorted.values.size())};
    ASSERT_EQ(back.run(rows, blocks), 0);
    EXPECT_TRUE(rows == (side<T>{sorted.starts, sorted.indices, sorted.values}));

    // Request 0 writes no values, and with zeros kept each block must yield all nine of its
    // positions.
    back.drops_zeros = back.request = 0;
    side<T> pattern{std::vector<int>(301), std::vector<int>(9 * blocks.indices.size())};
    ASSERT_EQ(back.run(pattern, blocks), 0);
    EXPECT_EQ(pattern.pointers.back() - base, std::ssize(pattern.indices));
  }
}

TEST(csrbsr, refuses_bad_sizes_and_columns_beyond_the_last_block) {
  const auto count = [](int column, csrbsr_job job) {
    side<float> rows{{0, 1, 1, 1}, {column}}, blocks{{-5, -5, -5}};
    job.request = -1;
    const int status = job.run(rows, blocks);
    // Status 3 must come before anything is written. Status 2, for refused memory, is expected
    // with the first pointer already changed.
    EXPECT_EQ(blocks.pointers[0] == -5, status == 3);
    return status;
  };
  // Three columns are padded to two blocks of 2, so column 3 still falls into the last block and
  // column 4 is the first one outside.
  EXPECT_EQ(count(3, {.m = 3}), 0);
  EXPECT_EQ(count(4, {.m = 3}), 3);
  EXPECT_EQ(count(-1, {.m = 3}), 3);
  EXPECT_EQ(count(0, {.m = 3, .size = 0}), 3);
  EXPECT_EQ(count(0, {.m = 3, .stride = 3}), 3);
  const core_watch refusing(core_watch::all);
  EXPECT_EQ(count(0, {.m = 3}), 2);
}

}  // namespace
}  // namespace zeb::test
