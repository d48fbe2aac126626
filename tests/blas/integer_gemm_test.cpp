/*
 * Checks the integer matrix products with a 32-bit C, for int16_t by int16_t and for int8_t by
 * uint8_t. A problem draws A, B and the old C from fixed seeds and works out the wanted C with a
 * plain triple loop. An operand holds one factor as it is or packed, and the problem hands its
 * letter, pointer and leading dimension to the entry under test. Results are compared exactly, so
 * the loop fixes the order of the arithmetic: wrapping sum, scaling, offset, rounding, clamping.
 * The tests vary sizes, blocks, threads and instruction sets around that check.
 */
#include "zeb_core/blas/integer_gemm.hpp"

#include <cmath>
#include <cstdint>
#include <vector>

#include "tests/blas/packed_support.hpp"
#include "tests/support/test.hpp"
#include "tests/support/wide_spaced.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/simd.hpp"

ZEB_PROPOSE_PRETENDED_BLOCKS(zeb_blas_gemm_s16s16s32_initialize_buffers, zeb::gemm_int_operand_desc)
ZEB_PROPOSE_PRETENDED_BLOCKS(zeb_blas_gemm_s8u8s32_initialize_buffers, zeb::gemm_int_operand_desc)

namespace zeb::test {
namespace {

using std::int16_t, std::int32_t, std::int64_t, std::int8_t, std::uint8_t;

// The type of B follows from that of A: int8_t pairs with uint8_t, and int16_t with itself.
template <class A>
using b_element = std::conditional_t<sizeof(A) == 1, uint8_t, int16_t>;

/// Values from all over the range of a byte, or up to 1000 so that long sums fit.
template <class E>
matrix<E> random_integers(int rows, int columns, int seed) {
  random_numbers numbers(seed);
  matrix<E> x(rows, columns);
  // The cast to a byte keeps the number modulo 256, so 300 becomes 44 in either byte type, while
  // the wider types keep 300.
  x.fill([&](int, int) { return static_cast<E>(std::lround(1000 * numbers())); });
  return x;
}

template <class A>
pack_buffer buffer_for(char identifier, gemm_extents sizes) {
  constexpr auto get_size =
      core::integer_member_for<A, ZEB_INTEGER(zeb_blas_gemm_, _pack_get_size)>;
  return {get_size(&identifier, &sizes.rows, &sizes.columns, &sizes.depth), sizeof(A)};
}

template <class A>
constexpr overloads<core::integer_member_for<A, ZEB_INTEGER(zeb_blas_gemm_, _pack)>> pack;

/// A matrix, and the arguments by which a compute gets it.
template <class E>
struct operand {
  // Given as a matrix, the operand merely points into x, which must outlive it; in the other forms
  // it ends up pointing into its own buffer.
  operand(char identifier, char trans, const matrix<E>& x, given form, gemm_extents sizes)
      : option(trans), data(x.data()), ld(x.ld()) {
    if (form == given::as_matrix) return;
    buffer.emplace(buffer_for<E>(identifier, sizes));
    pack_in_form(form, *buffer, [&] {
      pack<E>(identifier, trans, sizes.rows, sizes.columns, sizes.depth, data, ld, buffer->as<E>());
    });
    // These change only after packing, because the lambda above reads data and ld as the source
    // matrix. The leading dimension of 0 leaves a compute no usable stride for a packed operand.
    option = 'p', data = buffer->as<E>(), ld = 0;
  }

  char option;
  const E* data;
  int ld;
  std::optional<pack_buffer> buffer;
};

// ao and bo are added to the elements of A and B; first_co starts the list of offsets that offsetc
// spreads over C.
struct scalars {
  float alpha, beta;
  int ao, bo;
  char offsetc;
  int32_t first_co;
};

/// The first two need no scaling; each of the next ones leaves them in one respect.
const std::vector<scalars> scalar_cases = {
    {1, 0, 0, 0, 'F', 0},  {1, 1, 0, 0, 'f', 0},         {1, 0, 0, 0, 'F', 5},
    {1, 0, 0, 0, 'r', 0},  {1, 1, 0, 0, 'c', 0},         {1, 0, -7, 0, 'F', 0},
    {1, 1, 0, -1, 'F', 0}, {-1, 0, 0, 0, 'F', 0},        {1, 0.5, 0, 0, 'F', 0},
    {2, 1, 1, 1, 'x', 9},  {0.25, -1.5, 3, -128, 'C', 4}};

// One product of fixed sizes. Its methods are const and work on copies of old_c, so each scalar
// case starts from the same C.
template <class A>
struct problem {
  using B = b_element<A>;

  problem(const char* options, gemm_extents extents)
      : transa(options[0]),
        transb(options[1]),
        sizes(extents),
        a(stored<A>(transa, sizes.rows, sizes.depth, 1)),
        b(stored<B>(transb, sizes.depth, sizes.columns, 2)) {}

  // rows and columns are those of op(X), so for any letter but N the stored matrix has them
  // swapped.
  template <class E>
  static matrix<E> stored(char trans, int rows, int columns, int seed) {
    return upper_case(trans) == 'N' ? random_integers<E>(rows, columns, seed)
                                    : random_integers<E>(columns, rows, seed);
  }

  // The offsets fall by 3, as in 4, 1, -2, so that picking a wrong one shows in C. The extra
  // element makes co[0] exist even when count is 0.
  static std::vector<int32_t> offsets(const scalars& s, int count) {
    std::vector<int32_t> co(count + 1);
    for (int i = 0; i <= count; ++i) co[i] = s.first_co - 3 * i;
    return co;
  }

  /// By the definition.
  matrix<int32_t> expected(const scalars& s) const {
    // One list serves a column of offsets, indexed by i, as well as a row of them, indexed by j,
    // so it needs the larger size.
    const auto co = offsets(s, std::max(sizes.rows, sizes.columns));
    const char code = upper_case(s.offsetc);
    auto c = old_c;
    // The lambda reads c(i, j) for the beta term, so it relies on each element still being the old
    // one when its turn comes.
    return c.fill([&](int i, int j) {
      // The sum is exact in 64 bits and is cut to 32 before alpha applies, which wraps it modulo
      // 2^32: nine products of -32768 by itself make 9 * 2^30, and 2^30 remains.
      int64_t sum = 0;
      for (int p = 0; p < sizes.depth; ++p) {
        sum += int64_t{*at(upper_case(transa), a.data(), a.ld(), i, p) + s.ao} *
               (*at(upper_case(transb), b.data(), b.ld(), p, j) + s.bo);
      }
      // A letter other than F, C or R adds nothing, which the case with 'x' and a first offset of
      // 9 relies on.
      const double offset = code == 'F' ? co[0] : code == 'C' ? co[i] : code == 'R' ? co[j] : 0;
      const double value =
          double{s.alpha} * static_cast<int32_t>(sum) + double{s.beta} * c(i, j) + offset;
      // Halves round away from zero. Clamping comes before the cast, since converting a double
      // outside the range of int32_t is undefined.
      return static_cast<int32_t>(std::clamp<double>(std::round(value), INT32_MIN, INT32_MAX));
    });
  }

  matrix<int32_t> computed(const auto& entry, const operand<A>& left, const operand<B>& right,
                           const scalars& s) const {
    const auto co = offsets(s, std::max(sizes.rows, sizes.columns));
    auto c = old_c;
    // Both offsets are cast to A, even the one for B: -128 fits int8_t but would turn into 128 as
    // the uint8_t of B.
    entry(left.option, right.option, s.offsetc, sizes.rows, sizes.columns, sizes.depth, s.alpha,
          left.data, left.ld, static_cast<A>(s.ao), right.data, right.ld, static_cast<A>(s.bo),
          s.beta, c.data(), c.ld(), co.data());
    return c;
  }

  /// The plain entry, and the compute with each operand in each of the forms.
  void expect_exact(const std::vector<scalars>& cases, const auto& forms) const {
    SCOPED_TRACE(describe(transa, transb, sizes.rows, sizes.columns, sizes.depth));
    std::vector<operand<A>> lefts;
    std::vector<operand<B>> rights;
    // The forms must start with the unpacked matrix, because the plain entry below takes lefts[0]
    // and rights[0].
    for (const given form : forms) {
      lefts.emplace_back('a', transa, a, form, sizes);
      rights.emplace_back('b', transb, b, form, sizes);
    }
    for (const scalars& s : cases) {
      SCOPED_TRACE(describe(s.alpha, s.beta, s.ao, s.bo, s.offsetc, s.first_co));
      const auto wanted = expected(s);
      EXPECT_TRUE(same(computed(layer::integer_gemm, lefts[0], rights[0], s), wanted));
      for (const auto& left : lefts) {
        for (const auto& right : rights) {
          EXPECT_TRUE(same(computed(layer::integer_gemm_compute, left, right, s), wanted))
              << describe("forms", &left - &lefts[0], &right - &rights[0]);
        }
      }
    }
  }

  // The order matters: the initializers of a, b and old_c read the letters and sizes declared
  // before them.
  char transa, transb;
  gemm_extents sizes;
  matrix<A> a;
  matrix<B> b;
  matrix<int32_t> old_c = random_integers<int32_t>(sizes.rows, sizes.columns, 3);
};

using families = testing::Types<int16_t, int8_t>;
ZEB_TYPED_SUITE(integer_gemm, families);

TYPED_TEST(integer_gemm, follows_its_definition_in_every_mix_of_layouts) {
  // The letters come in both cases, and 'c' must act like 't' because the elements are real.
  for (const char* options : {"Nt", "cn"}) {
    for (const gemm_extents sizes : {gemm_extents{1, 1, 1},
                                     {149, 53, 23},
                                     {1160, 2, 5},
                                     {3, 1160, 16},
                                     {19, 5, 1031},
                                     {1, 150, 517},
                                     {150, 1, 517}}) {
      problem<TypeParam>(options, sizes).expect_exact(scalar_cases, every_form);
    }
  }
}

TYPED_TEST(integer_gemm, finds_its_blocks_and_sums_in_several_panels) {
  // The third block size limits the depth, so a depth of 41 needs at least three panels of up to
  // 16.
  const pretending core({.blocks = {{200, 60, 16}}, .tqw_processor = true});
  for (const char* options : {"NN", "TT"}) {
    problem<TypeParam>(options, {331, 101, 41}).expect_exact(scalar_cases, every_form);
  }
}

TYPED_TEST(integer_gemm, gives_the_same_on_any_number_of_threads) {
  const problem<TypeParam> large("NT", {300, 290, 200});
  on_each_thread_count([&] {
    // The first of these cases just adds to C; the last one uses alpha, beta, both operand offsets
    // and a column of offsets.
    large.expect_exact({scalar_cases[1], scalar_cases.back()}, every_form);
  });
}

TYPED_TEST(integer_gemm, is_exact_at_the_ends_of_the_range_with_every_instruction_set) {
  using A = TypeParam;
  using B = b_element<A>;
  problem<A> mixed("NN", {67, 51, 37}), extreme("TN", {5, 6, 9});
  // A is stored transposed, so the second index is a row of op(A): whole rows hold one end of the
  // range, and the products of a sum all push the same way.
  extreme.a.fill([](int, int i) {
    return i % 2 ? std::numeric_limits<A>::min() : std::numeric_limits<A>::max();
  });
  extreme.b.fill([](int, int j) {
    return j % 2 ? std::numeric_limits<B>::min() : std::numeric_limits<B>::max();
  });
  for (const int processor : {core::baseline, core::avx2, core::avx512}) {
    // Stopping at the first set that the machine lacks takes the constants to be in ascending
    // order.
    if (processor > zeb_serv_cpu_detect()) break;
    const pretending core({.processor = processor});
    mixed.expect_exact({scalar_cases[0]}, every_form);
    extreme.expect_exact({scalar_cases[0], scalar_cases.back()}, every_form);
  }
}

// With a depth of 0 the sums vanish, but C still becomes beta C plus the offset: with beta 0.5 an
// old 5 gives 2.5 and then 3.
TYPED_TEST(integer_gemm, takes_empty_dimensions_and_still_scales_and_offsets_c_without_depth) {
  for (const gemm_extents sizes : {gemm_extents{0, 9, 9}, {9, 0, 9}, {150, 7, 0}}) {
    problem<TypeParam>("NN", sizes).expect_exact(scalar_cases, every_form);
  }
}

TYPED_TEST(integer_gemm, computes_with_plain_buffers_under_a_core_of_another_version) {
  const pretending core({.version = 1});
  problem<TypeParam>("TT", {30, 20, 100})
      .expect_exact({scalar_cases.back()}, std::array{given::as_matrix, given::in_plain_layout});
}

TYPED_TEST(integer_gemm, reaches_elements_beyond_32_bits) {
  using A = TypeParam;
  const int m = 60, n = 150, k = 70;
  const problem<A> narrow("NN", {m, n, k});
  wide_spaced a(narrow.a);
  wide_spaced b(narrow.b);
  const pack_buffer buffer = buffer_for<A>('A', narrow.sizes);
  pack<A>('A', 'N', m, n, k, a.data(), a.ld(), buffer.as<A>());
  for (const scalars& s : {scalar_cases[1], scalar_cases.back()}) {
    for (const auto& [option, left] : {std::pair{'N', a.data()}, {'P', buffer.as<A>()}}) {
      wide_spaced c(narrow.old_c);
      // The list made for n = 150 also covers the 60 rows that a column of offsets needs, and the
      // temporary vector lives until the call returns.
      layer::integer_gemm_compute(option, 'N', s.offsetc, m, n, k, s.alpha, left, a.ld(),
                                  static_cast<A>(s.ao), b.data(), b.ld(), static_cast<A>(s.bo),
                                  s.beta, c.data(), c.ld(), narrow.offsets(s, n).data());
      EXPECT_TRUE(same(c.gathered(), narrow.expected(s))) << describe(option, s.alpha);
    }
  }
}

TYPED_TEST(integer_gemm, needs_no_memory) {
  // The watch stands before the operands are built, so packing runs under it as well as the
  // products.
  const core_watch watch(core_watch::all);
  problem<TypeParam>("NN", {150, 20, 30}).expect_exact(scalar_cases, every_form);
  EXPECT_EQ(watch.requests, 0);
}

TYPED_TEST(integer_gemm, leaves_the_buffer_alone_for_an_unknown_identifier) {
  const pack_buffer buffer = buffer_for<TypeParam>('A', {1, 1, 1});
  const TypeParam one = 1;
  pack<TypeParam>('X', 'N', 1, 1, 1, &one, 1, buffer.as<void>());
  EXPECT_TRUE(buffer.untouched());
}

TEST(integer_gemm_rounding, happens_once_after_all_panels_and_the_offset) {
  // A depth of 16 over blocks of 4 gives four panels. Rounding each panel would turn 0.25 into 0
  // four times instead of giving 1, and clamping before the last case's offset would give
  // 147483647 instead of 2000000000.
  const pretending core({.blocks = {{48, 48, 4}}});
  const struct {
    int16_t a, b;
    float alpha;
    int32_t co, result;
  } cases[] = {{1, 1, 0.25, 0, 1},
               {3, 1, 0.125, 0, 2},
               {-3, 1, 0.125, 0, -2},
               {20000, 25000, 2, 1, INT32_MAX},
               {-20000, 25000, 2, -1, INT32_MIN},
               {20000, 25000, 2, -2000000000, 2000000000}};
  for (const auto [a, b, alpha, co, result] : cases) {
    // Each of the four panels adds a b.
    problem<int16_t> dot("NN", {1, 1, 16});
    // The nonzero elements sit at p = 0, 4, 8 and 12, one in each panel.
    dot.a.fill([a = a](int, int p) { return static_cast<int16_t>(p % 4 == 0 ? a : 0); });
    dot.b.fill([b = b](int, int) { return b; });
    const scalars s{alpha, 0, 0, 0, 'F', co};
    // This holds the reference itself to the result worked out by hand, before the entries are
    // compared with it.
    ASSERT_EQ(dot.expected(s)(0, 0), result);
    dot.expect_exact({s}, every_form);
  }
}

TEST(integer_gemm_entry, reads_nothing_but_the_sizes_of_an_empty_c) {
  // Every other argument is null, so reading one of them would crash; a negative size counts as
  // empty too.
  for (const auto& [m, n] : {std::pair{0, 5}, {5, -1}}) {
    zeb_blas_gemm_s8u8s32({}, {}, {}, &m, &n, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {});
  }
}

}  // namespace
}  // namespace zeb::test
