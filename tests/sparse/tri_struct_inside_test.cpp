/*
 * Checks that one stored triangle is expanded into a full matrix whose other half mirrors it,
 * conjugated on request. Most tests go through expansion_of, which gives tri_struct the record of
 * a new handle; the result is then compared with a dense mirror image and its rows are checked by
 * expect_ordered_rows. The last test hands over bare records instead, to see what a failed call
 * leaves in them.
 */
#include "sparse/products/tri_struct.hpp"

#include "tests/sparse/products.hpp"

namespace zeb::test {
namespace {

using complex = zeb_complex_double;
using zeb::sparse::tri_struct;

/// Lower entries, the diagonal entry at `diag_pos`, upper entries; and sorted if it says so.
void expect_ordered_rows(const zeb::sparse::sparse_storage_record& full) {
  const auto rows = full.pattern();
  for (int i = 0; i < full.rows; ++i) {
    const int diagonal = full.exec_record->diag_pos[i];
    ASSERT_TRUE(diagonal >= rows.begin(i) && diagonal < rows.end(i));
    for (int p = rows.begin(i); p < rows.end(i); ++p) {
      // Both comparisons must have the same outcome. In row 5 with its diagonal at position 12,
      // position 10 must hold a column below 5 and position 13 one above 5, so a second entry in
      // column 5 fails too.
      EXPECT_TRUE((rows.column(p) <=> i) == (p <=> diagonal)) << "row " << i;
    }
    EXPECT_TRUE(!full.sorted ||
                std::is_sorted(&rows.indices[rows.begin(i)], &rows.indices[rows.end(i)]));
  }
}

/// The expansion in a handle of its own.
handle expansion_of(sparse_matrix_handle* a, sparse_matrix_descr descr, bool conjugated) {
  handle full;
  *full.out() = zeb::sparse::handle_create(a->value_type, {}).release();
  EXPECT_EQ(tri_struct<complex>(&record_of(a), full->own_record.get(), descr, conjugated), 0);
  return full;
}

TEST(tri_struct, mirrors_one_triangle_of_every_form_on_any_number_of_threads) {
  for (const storage_form& stored : product_forms()) {
    const operand<complex> a(stored, 19, 19, 1);
    // The three bits of variant choose triangle, diagonal and conjugation: 6 means lower, the
    // value after ZEB_SPARSE_NON_UNIT, and conjugated.
    for (int variant = 0; variant < 8; ++variant) {
      SCOPED_TRACE(describe(stored, "variant", variant));
      const sparse_matrix_descr descr{0, ZEB_SPARSE_LOWER + variant % 2,
                                      ZEB_SPARSE_NON_UNIT + variant / 2 % 2};
      const bool conjugated = variant >= 4;
      const handle full = expansion_of(a, descr, conjugated);
      EXPECT_TRUE(same(image_of<complex>(full), mirrored(a.dense, descr, conjugated)));
      expect_ordered_rows(record_of(full));
      // With 20 threads there are more threads than the 19 rows. The arrays must match exactly,
      // not just the matrix they describe.
      for (const int threads : {1, 3, 20}) {
        const thread_override count(threads);
        EXPECT_TRUE(arrays_of<complex>(expansion_of(a, descr, conjugated)) ==
                    arrays_of<complex>(full));
      }
    }
  }
}

TEST(tri_struct, a_sorted_triangle_without_diagonal_gives_sorted_rows_with_one) {
  // Leaving out i == j forces the expansion to insert each diagonal entry itself.
  csr_matrix<complex> strictly_upper =
      part_of(grid_matrix<complex>({4, 3}), [](int i, int j) { return j > i; });
  const handle a = handle_of(strictly_upper);
  const sparse_matrix_descr descr{0, ZEB_SPARSE_UPPER, ZEB_SPARSE_UNIT};
  const handle full = expansion_of(a, descr, false);
  EXPECT_TRUE(record_of(full).sorted);
  expect_ordered_rows(record_of(full));
  EXPECT_TRUE(same(image_of<complex>(full), mirrored(image_of<complex>(a), descr, false)));
}

TEST(tri_struct, every_failure_is_1_and_leaves_no_arrays) {
  const operand<complex> a(csr_form, 5, 5, 1);
  const sparse_matrix_descr lower{0, ZEB_SPARSE_LOWER, ZEB_SPARSE_NON_UNIT};
  zeb::sparse::sparse_storage_record unprepared, untouched;
  EXPECT_EQ(tri_struct<complex>(nullptr, &untouched, lower, false), 1);
  EXPECT_EQ(tri_struct<complex>(&unprepared, &untouched, lower, false), 1);
  EXPECT_EQ(tri_struct<complex>(&record_of(a), &untouched, {0, ZEB_SPARSE_FULL, lower.diag}, false),
            1);
  EXPECT_EQ(untouched.exec_record, nullptr);

  refusing_each_request([&](const core_watch& watch) {
    zeb::sparse::sparse_storage_record full;
    const int result = tri_struct<complex>(&record_of(a), &full, lower, false);
    // The record is new in each run, so null arrays and a result of 1 must come together with a
    // refusal.
    EXPECT_EQ(result, watch.has_refused());
    EXPECT_EQ(full.rows_start == nullptr, watch.has_refused());
  });
}

}  // namespace
}  // namespace zeb::test
