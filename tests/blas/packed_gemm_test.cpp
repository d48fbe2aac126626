/*
 * Packs one or both operands of a general matrix product and compares the compute that reads them
 * with a plain OpenBLAS product of the same matrices. An operand keeps its source matrix beside
 * the arguments for the compute, so the expected result comes from the source and the tested one
 * from the buffer. The elements are small integers, which lets the results be compared exactly.
 * Several tests change the core's answers through a pretending object, which has to live while
 * buffers are sized and packed. The last tests read the header of a buffer instead of computing
 * with it.
 */
#include <thread>

#include "core/openblas.hpp"
#include "tests/blas/packed_support.hpp"
#include "tests/support/test.hpp"
#include "tests/support/wide_spaced.hpp"
#include "zeb/blas.hpp"

// These define functions of the core, so they stand outside the namespaces. The typed tests run in
// both precisions and need both.
ZEB_PROPOSE_PRETENDED_BLOCKS(zeb_blas_sgemm_initialize_buffers, zeb::gemm_operand_desc)
ZEB_PROPOSE_PRETENDED_BLOCKS(zeb_blas_dgemm_initialize_buffers, zeb::gemm_operand_desc)

namespace zeb::test {
namespace {

/// The farthest that a buffer can begin from its data.
template <class T>
constexpr std::size_t worst_skew = sizeof(T);

// The size comes from the routine's own query and is taken as it is, so a pack that writes beyond
// it fails in the destructor of pack_buffer.
template <class T>
pack_buffer buffer_for(char identifier, gemm_extents sizes, std::size_t skew = worst_skew<T>) {
  constexpr auto get_size = member_for<T, ZEB_REAL(zeb_blas_, gemm_pack_get_size)>;
  return {get_size(&identifier, &sizes.rows, &sizes.columns, &sizes.depth), skew};
}

// The sizes are those of the product, as the routine wants them, not those of x.
template <class T>
void pack(char identifier, char trans, gemm_extents sizes, T alpha, const matrix<T>& x,
          const pack_buffer& buffer) {
  layer::gemm_pack(identifier, trans, sizes.rows, sizes.columns, sizes.depth, alpha, x.data(),
                   x.ld(), buffer.as<T>());
}

/// An operand of small integers, and the arguments by which a compute gets it.
template <class T>
struct operand {
  // The comparison is with a lower-case 'a': any other identifier gives the operand the shape of
  // b, depth by columns. The buffer is made for a plain matrix too, but then nothing is packed
  // into it.
  operand(char identifier, char op, given form, gemm_extents sizes, T factor)
      : trans(op),
        values(identifier == 'a' ? integer_operand<T>(op, sizes.rows, sizes.depth, 1)
                                 : integer_operand<T>(op, sizes.depth, sizes.columns, 2)),
        buffer(buffer_for<T>(identifier, sizes)) {
    // The defaults of the members already describe a plain matrix. Its factor is dropped, because
    // a compute takes no alpha; alpha stays 1.
    if (form == given::as_matrix) return;
    pack_in_form(form, buffer, [&] { pack(identifier, op, sizes, factor, values, buffer); });
    // The factor is now inside the buffer, and alpha records it for the expected product only.
    option = 'p', data = buffer.as<T>(), ld = 0, alpha = factor;
  }

  char trans;
  matrix<T> values;
  pack_buffer buffer;
  // The defaults from here on read trans and values, which must therefore be declared before them.
  char option = trans;
  const T* data = values.data();
  int ld = values.ld();
  T alpha = 1;
};

template <class T>
void expect_exact_compute(const operand<T>& a, const operand<T>& b, gemm_extents sizes, T beta) {
  const auto [m, n, k] = sizes;
  SCOPED_TRACE(describe(a.trans, b.trans, m, n, k, "beta", beta));
  // With a beta of zero C must be overwritten without being read; a NaN left in it would show that
  // it was.
  auto c = beta == 0 ? matrix<T>(m, n, not_a_number<T>) : integer_matrix<T>(m, n, 3);
  auto expected = c;
  // Only packed operands bring a factor. With 2 for a and -3 for b the product is scaled by -6 if
  // both are packed, by 2 or -3 if one is, and by 1 if neither is.
  openblas::gemm(a.trans, b.trans, m, n, k, a.alpha * b.alpha, a.values.data(), a.values.ld(),
                 b.values.data(), b.values.ld(), beta, expected.data(), expected.ld());
  layer::gemm_compute(a.option, b.option, m, n, k, a.data, a.ld, b.data, b.ld, beta, c.data(),
                      c.ld());
  EXPECT_TRUE(same(c, expected));
}

// Three forms for either operand, two pairs of transpositions and three betas make 3 * 3 * 2 * 3 =
// 54 computes for one set of sizes.
template <class T>
void expect_exact_in_every_form(gemm_extents sizes) {
  for (const given a_form : every_form) {
    for (const given b_form : every_form) {
      SCOPED_TRACE(describe("forms", static_cast<int>(a_form), static_cast<int>(b_form)));
      for (const char* trans : {"Nt", "cn"}) {
        const operand<T> a('a', trans[0], a_form, sizes, 2), b('b', trans[1], b_form, sizes, -3);
        for (const T beta : {0, 1, -2}) expect_exact_compute(a, b, sizes, beta);
      }
    }
  }
}

ZEB_TYPED_SUITE(packed_gemm, real_types);

TYPED_TEST(packed_gemm, equals_a_plain_product_in_every_mix_of_layouts) {
  on_each_thread_count([] {
    for (const gemm_extents sizes : {gemm_extents{1, 1, 1}, {203, 197, 35}, {5, 3, 513}}) {
      expect_exact_in_every_form<TypeParam>(sizes);
    }
  });
}

TYPED_TEST(packed_gemm, finds_its_blocks_in_panels_with_a_short_last_one) {
  expect_exact_in_every_form<TypeParam>({3, 5, 16384 + 77});
  // No extent fits into one of these blocks: 201 rows need more than three of 56, 395 columns more
  // than one of 250, and a depth of 71 more than two of 32.
  const pretending core({.blocks = {{56, 250, 32}}, .tqw_processor = true});
  expect_exact_in_every_form<TypeParam>({201, 395, 71});
}

// Without depth the product adds nothing and C becomes beta * C, which for a beta of zero means
// replacing NaNs by zeros. Even an empty operand needs a valid header, since pack_in_form() reads
// the layout from it.
TYPED_TEST(packed_gemm, takes_empty_dimensions_and_still_scales_c_without_depth) {
  for (const gemm_extents sizes : {gemm_extents{0, 9, 9}, {9, 0, 9}, {9, 7, 0}, {0, 0, 0}}) {
    expect_exact_in_every_form<TypeParam>(sizes);
  }
}

TYPED_TEST(packed_gemm, computes_with_plain_buffers_under_a_core_of_another_version) {
  using T = TypeParam;
  // This version holds during the compute as well, whereas pack_in_form() sets it for the packing
  // alone. The kernel layout is left out below because a pack under this version writes the plain
  // one.
  const pretending core({.version = 1});
  const gemm_extents sizes{257, 20, 100};
  const operand<T> a('a', 'T', given::in_plain_layout, sizes, 2);
  for (const given form : {given::as_matrix, given::in_plain_layout}) {
    expect_exact_compute(a, operand<T>('b', 'T', form, sizes, -1), sizes, T{2});
  }
}

TYPED_TEST(packed_gemm, does_not_read_a_source_whose_factor_is_zero) {
  using T = TypeParam;
  const gemm_extents sizes{9, 4, 5};
  // A single read of this source would carry a NaN into C. With a factor of zero only beta counts,
  // and 2 * 3 gives the 6 expected below.
  const matrix<T> a(9, 5, not_a_number<T>), b(5, 4, 1);
  for (const given form : {given::in_kernel_layout, given::in_plain_layout}) {
    const pack_buffer buffer = buffer_for<T>('A', sizes);
    pack_in_form(form, buffer, [&] { pack('A', 'N', sizes, T{0}, a, buffer); });
    matrix<T> c(9, 4, 3);
    layer::gemm_compute('P', 'N', 9, 4, 5, buffer.as<T>(), 0, b.data(), b.ld(), T{2}, c.data(),
                        c.ld());
    EXPECT_TRUE(same(c, matrix<T>(9, 4, 6)));
  }
}

TEST(packed_gemm_blocks, reach_elements_beyond_32_bits) {
  const pretending core({.blocks = {{8, 4, 16}}});
  const int m = 20, n = 30, k = 50;
  const auto a = integer_matrix<float>(m, k, 1), b = integer_matrix<float>(k, n, 2);
  auto expected = integer_matrix<float>(m, n, 3);
  // The wide C is made from expected while that still holds the starting values, so this line has
  // to precede the OpenBLAS call.
  wide_spaced wide_a(a), wide_b(b), c(expected);
  openblas::gemm('N', 'N', m, n, k, 2.0F, a.data(), a.ld(), b.data(), b.ld(), 3.0F, expected.data(),
                 expected.ld());

  const pack_buffer buffer = buffer_for<float>('A', {m, n, k});
  layer::gemm_pack('A', 'N', m, n, k, 2.0F, wide_a.data(), wide_a.ld(), buffer.as<float>());
  layer::gemm_compute('P', 'N', m, n, k, buffer.as<float>(), 0, wide_b.data(), wide_b.ld(), 3.0F,
                      c.data(), c.ld());
  EXPECT_TRUE(same(c.gathered(), expected));
}

TEST(packed_gemm_buffer, serves_several_threads_at_once) {
  const gemm_extents sizes{150, 140, 130};
  const operand<double> a('a', 'N', given::in_kernel_layout, sizes, 2);
  const operand<double> b('b', 'N', given::as_matrix, sizes, 1);
  // The threads share both operands but have a C of their own. They are declared after the
  // operands and so are joined before the buffer goes away.
  std::jthread users[3];
  for (auto& user : users) user = std::jthread([&] { expect_exact_compute(a, b, sizes, 1.0); });
}

TEST(packed_gemm_buffer, carries_the_plan_in_its_header) {
  const pretending core({.blocks = {{384, 100, 32}}});
  const gemm_extents sizes{1000, 10, 70};
  const operand<double> b('b', 'N', given::in_kernel_layout, sizes, 1);
  EXPECT_EQ(b.buffer.header().side, gemm_side::b);
  // 1000 rows in blocks of at most 384 take three, and 3 * 336 = 1008 covers them. A depth of 70
  // in blocks of at most 32 takes three of 24, together 72. The 10 columns fit into one block of
  // 12.
  EXPECT_EQ(b.buffer.header().block, (gemm_extents{336, 12, 24}));
  EXPECT_EQ(b.buffer.header().part_extents, (gemm_extents{1008, 12, 72}));
}

TEST(packed_gemm_buffer, is_left_alone_for_an_unknown_identifier) {
  const pack_buffer buffer = buffer_for<double>('A', {4, 4, 4});
  pack('C', 'N', {4, 4, 4}, 1.0, matrix<double>(4, 4), buffer);
  // This looks at the bytes of the buffer itself, header included; those around it are checked
  // when it is destroyed.
  EXPECT_TRUE(buffer.untouched());
}

TEST(packed_gemm_buffer, holds_a_padded_matrix_in_the_plain_layout) {
  const pretending core({.version = 1});
  const struct {
    int m, skew, ld, data_offset;
  } cases[] = {{1, 0, 320, 512}, {256, 8, 320, 1023}, {257, 4000, 576, 524}};
  for (const auto [m, skew, ld, data_offset] : cases) {
    const auto a = random_matrix<double>(m, 2);
    const pack_buffer buffer = buffer_for<double>('A', {m, 1, 2}, skew);
    pack('A', 'N', {m, 1, 2}, 2.0, a, buffer);
    EXPECT_EQ(buffer.header().data_offset, data_offset);
    EXPECT_EQ(*at(buffer.as<double>() + data_offset, ld, m - 1, 1), 2 * a(m - 1, 1));
  }
}

TEST(packed_gemm_buffer, gets_the_plain_layout_for_thin_products_on_two_processors) {
  using enum packed_layout;
  const struct {
    int processor;
    gemm_extents sizes;
    packed_layout layout;
  } cases[] = {
      {7, {1, 200, 400}, plain},     {9, {200, 1, 400}, plain},  {8, {1, 200, 400}, kernel},
      {7, {100, 100, 1000}, kernel}, {7, {95, 128, 377}, plain}, {7, {95, 128, 378}, kernel},
      {7, {96, 128, 96}, kernel},    {9, {128, 128, 95}, plain}, {9, {129, 128, 95}, kernel},
      {9, {95, 129, 95}, kernel},    {7, {400, 400, 1}, plain},  {7, {400, 400, 2}, kernel}};
  for (const auto& [processor, sizes, layout] : cases) {
    const pretending core({.processor = processor});
    const pack_buffer buffer = buffer_for<float>('A', sizes);
    pack('A', 'N', sizes, 1.0F, matrix<float>(sizes.rows, sizes.depth), buffer);
    EXPECT_EQ(buffer.header().layout, layout) << describe(sizes.rows, sizes.columns, sizes.depth);
  }
}

}  // namespace
}  // namespace zeb::test
