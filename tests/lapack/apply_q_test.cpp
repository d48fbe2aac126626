/*
 * Checks the product of a matrix with the Q of a QR, LQ, QL or RQ factorization, from either side,
 * against unblocked LAPACK. A table pairs each factorization with the routine under test and its
 * reference, and the helpers loop over it. They make reflectors, put NaN wherever the routines
 * must not read, and compare the products. The tests then vary shapes, threads, tuning,
 * instruction sets and refused memory, while others look at the workspace query, the wrong
 * arguments and the core's block reflector alone.
 */
#include <array>
#include <functional>
#include <string>
#include <vector>

#include "tests/lapack/householder.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/instruction_sets.hpp"
#include "tests/support/read_only.hpp"
#include "tests/support/tuning.hpp"

// LAPACK spells the real routines orm2r and the complex ones unm2r; the table below uses the
// second name for both.
ZEB_OPENBLAS_ALL(ZEB_LARFB, larfb)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_UNM2R, orm2r, unm2r)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_UNM2R, orml2, unml2)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_UNM2R, orm2l, unm2l)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_UNM2R, ormr2, unmr2)

namespace zeb::test {
namespace {

// One factorization with its three routines. The std::function members fix a signature, which
// picks the right overload for T when a table row is initialised.
template <class T>
struct kind {
  const char* name;
  // A backward kind has the implied 1 of a reflector after its stored entries, a forward kind
  // before them; a rowwise kind keeps reflectors in rows.
  bool backward, rowwise;
  std::function<void(int, int, T*, int, T*, T*, int, int*)> factor;
  std::function<void(char, char, int, int, int, const T*, int, const T*, T*, int, T*, int, int*)>
      apply;
  // No workspace size here, and the factor is not const: the unblocked routines may put the
  // implied 1 in place for a while and then restore the entry.
  std::function<void(char, char, int, int, int, T*, int, const T*, T*, int, T*, int*)> reference;
};

template <class T>
const kind<T> kinds[] = {{"QR", false, false, openblas::geqrf, layer::unmqr, openblas::unm2r},
                         {"LQ", false, true, openblas::gelqf, layer::unmlq, openblas::unml2},
                         {"QL", true, false, openblas::geqlf, layer::unmql, openblas::unm2l},
                         {"RQ", true, true, openblas::gerqf, layer::unmrq, openblas::unmr2}};

/// The order of Q, the other dimension of C, and the number of reflectors.
using sizes = std::array<int, 3>;

/// k reflectors of length nq, with NaN in the place of the triangular factor.
template <class T>
factors<T> reflectors(const kind<T>& of, int nq, int k) {
  auto f = factored(of.factor, of.rowwise ? random_matrix<T>(k, nq) : random_matrix<T>(nq, k));
  // For nq = 9 and k = 5, reflector 1 keeps positions 2 to 8 in a forward kind and 0 to 4 in a
  // backward one. The implied 1 is overwritten with NaN as well, so a routine that reads it spoils
  // its product.
  f.a.fill([&](int i, int j) {
    const int position = of.rowwise ? j : i, reflector = of.rowwise ? i : j;
    const bool stored = of.backward ? position < nq - k + reflector : position > reflector;
    return stored ? f.a(i, j) : not_a_number<T>;
  });
  return f;
}

// Asks with lwork = -1 and null arrays, so only the answer may be written. It starts with an
// imaginary part of 5, which the caller can look for afterwards.
template <class T>
T answer_to_query(const kind<T>& of, char side, int m, int n, int k) {
  T answer = number<T>(5, 5);
  int info = 99;
  of.apply(side, 'N', m, n, k, nullptr, m + n + 1, nullptr, nullptr, m + 1, &answer, -1, &info);
  EXPECT_EQ(info, 0);
  return answer;
}

// The least length is nw, one element for each row or column of C that the reflectors run across;
// the best is what the query answers.
enum class workspace_length { least, best };

template <class T>
void expect_product(const kind<T>& of, char side, char trans, sizes size, workspace_length length) {
  const auto [nq, nw, k] = size;
  SCOPED_TRACE(describe(of.name, side, trans, nq, nw, k));
  const bool left = upper_case(side) == 'L', notran = upper_case(trans) == 'N';
  const int m = left ? nq : nw, n = left ? nw : nq;
  auto f = reflectors(of, nq, k);
  auto c = random_matrix<T>(m, n, 2), expected = c;
  int info = 99;
  // The reference gets legal letters only: whatever is not L counts as R, and whatever is not N as
  // the adjoint. This lets a caller pass stray letters and still have a product to compare with.
  of.reference(left ? 'L' : 'R', notran ? 'N' : adjoint<T>, m, n, k, f.a.data(), f.a.ld(),
               f.tau.data(), expected.data(), expected.ld(), workspace<T>(nw).data(), &info);

  const int best = static_cast<int>(std::real(answer_to_query(of, side, m, n, k)));
  auto work = workspace<T>(length == workspace_length::best ? best : nw);
  info = 99;
  // The read_only temporaries live until the end of the full expression, and so through the whole
  // call.
  of.apply(side, trans, m, n, k, read_only(f.a).data(), f.a.ld(), read_only(f.tau).data(), c.data(),
           c.ld(), work.data(), work.rows(), &info);
  EXPECT_EQ(info, 0);
  EXPECT_TRUE(close(c, expected, 20));
  EXPECT_TRUE(work.frame_intact());
  // The best length is reported even when the call was given only the least one. With nothing to
  // apply, or nothing to apply it to, the report is 1.
  EXPECT_EQ(reported_length(work), nw == 0 || k == 0 ? 1 : best);
}

template <class T>
void expect_all_products(sizes size, workspace_length length) {
  for (const kind<T>& of : kinds<T>) {
    for (const char side : {'L', 'r'}) {
      for (const char trans : {'n', adjoint<T>}) expect_product(of, side, trans, size, length);
    }
  }
}

ZEB_TYPED_SUITE(apply_q, all_types);

TYPED_TEST(apply_q, equals_unblocked_lapack_and_only_reads_the_reflectors) {
  // In the order nq, nw, k: an empty C, no reflectors, a single entry, then up to as many
  // reflectors as Q has rows, and a k above nw.
  const sizes shapes[] = {{9, 0, 5},   {9, 4, 0},    {1, 1, 1},   {9, 4, 1},
                          {40, 1, 40}, {50, 33, 33}, {90, 70, 75}};
  for (const int threads : {1, 3}) {
    const thread_override count(threads);
    for (const sizes size : shapes) {
      expect_all_products<TypeParam>(size, workspace_length::best);
      expect_all_products<TypeParam>(size, workspace_length::least);
    }
  }
}

TYPED_TEST(apply_q, follows_every_tuning_answer) {
  const thread_override threads(2);
  // With k = 20, the answers 19 and 20 lie just below and exactly at the number of reflectors.
  for (const tuning answers : {tuning{1}, {2}, {8}, {8, 9}, {19}, {20}}) {
    const tuned steering(answers);
    expect_all_products<TypeParam>({25, 17, 20}, workspace_length::best);
  }
}

TYPED_TEST(apply_q, takes_a_stray_letter_as_the_right_side_or_the_adjoint) {
  using T = TypeParam;
  on_each_thread_count([] {
    for (const kind<T>& of : kinds<T>) {
      for (const int k : {1, 20}) {
        expect_product(of, 'R', is_complex<T> ? 'T' : 'C', {30, 12, k}, workspace_length::best);
        expect_product(of, 'X', 'N', {30, 12, k}, workspace_length::best);
      }
    }
  });
}

TYPED_TEST(apply_q, goes_reflector_by_reflector_when_memory_is_refused) {
  on_each_thread_count([] {
    const core_watch watch(core_watch::all);
    // The least workspace makes the routine ask for memory, and every request is refused. The
    // product must still be right, and has_refused proves that the fallback was really reached.
    expect_all_products<TypeParam>({30, 12, 20}, workspace_length::least);
    EXPECT_TRUE(watch.has_refused() && watch.warnings.empty());
  });
}

TYPED_TEST(apply_q, answers_a_query_in_the_real_part) {
  using T = TypeParam;
  const thread_override threads(2);
  struct query {
    int nb, n, k, for_qr, for_the_others;
  };
  // With k = 32 and a block of 32 the answer is just the other dimension, 300. An empty C still
  // gets a full answer to a query, such as 224, though a call that does the work reports 1.
  const query queries[] = {{32, 300, 200, 16640, 16640},
                           {32, 300, 32, 300, 300},
                           {32, 0, 0, 1, 1},
                           {8, 0, 20, 224, 224},
                           {1, 0, 20, 20, 21}};
  for (const auto [nb, n, k, for_qr, for_the_others] : queries) {
    const tuned answers({.block_size = nb});
    for (const kind<T>& of : kinds<T>) {
      const T expected = number<T>(of.backward || of.rowwise ? for_the_others : for_qr, 5);
      EXPECT_EQ(answer_to_query(of, 'L', 1000, n, k), expected);
      EXPECT_EQ(answer_to_query(of, 'R', n, 1000, k), expected);
    }
  }
}

/// The core's block reflector of all k reflectors, against LAPACK's.
template <class T>
void expect_block_product(const kind<T>& of, char side, char trans, sizes size) {
  const auto [nq, nw, k] = size;
  SCOPED_TRACE(describe(of.name, side, trans, nq, nw, k));
  const char direct = of.backward ? 'B' : 'F', storev = of.rowwise ? 'R' : 'C';
  const auto f = reflectors(of, nq, k);
  // Runs one pair of larft and larfb on a fresh C, the same for both pairs. T starts as NaN, so
  // the triangle that larft does not fill would spoil the product if larfb read it.
  const auto apply = [&, nq = nq, nw = nw, k = k](const auto& larft, const auto& larfb) {
    auto c = side == 'L' ? random_matrix<T>(nq, nw, 2) : random_matrix<T>(nw, nq, 2);
    matrix<T> t(k, k, not_a_number<T>), work(nw, k, not_a_number<T>);
    larft(direct, storev, nq, k, f.a.data(), f.a.ld(), f.tau.data(), t.data(), t.ld());
    larfb(side, trans, direct, storev, c.rows(), c.columns(), k, f.a.data(), f.a.ld(), t.data(),
          t.ld(), c.data(), c.ld(), work.data(), work.ld());
    EXPECT_TRUE(t.frame_intact() && work.frame_intact());
    return c;
  };
  EXPECT_TRUE(close(apply(core::larft, core::larfb), apply(openblas::larft, openblas::larfb), 20));
}

TYPED_TEST(apply_q, cuts_a_large_block_product_among_threads_and_into_stretches) {
  using T = TypeParam;
  const thread_override threads(3);
  for (const kind<T>& of : kinds<T>) {
    for (const sizes size : {sizes{1100, 130, 32}, {150, 70, 60}}) {
      for (const char side : {'L', 'R'}) {
        for (const char trans : {'N', adjoint<T>}) expect_block_product(of, side, trans, size);
      }
    }
  }
}

TYPED_TEST(apply_q, subtracts_from_whole_groups_of_columns_on_every_instruction_set) {
  using T = TypeParam;
  const thread_override serial(1);
  on_each_instruction_set([] {
    // Below or beside their triangle the reflectors have nq - k further entries: none for 9 and 9,
    // then 47, 2493 and 40.
    for (const kind<T>& of : kinds<T>) {
      // No rectangle; every width of a last strip; several stretches; the largest W.
      for (const sizes size : {sizes{9, 8, 9}, {52, 16, 5}, {2500, 8, 7}, {90, 24, 50}}) {
        expect_block_product(of, 'L', adjoint<T>, size);
      }
    }
  });
}

TEST(apply_q_query, is_cut_where_an_int_ends) {
  const thread_override threads(2);
  // 0x7fffff80 is 2^31 - 128, the largest float below 2^31. Rounding up to 2^31 would give a
  // length that no int can take.
  EXPECT_EQ(answer_to_query(kinds<float>[0], 'L', 100, 100'000'000, 100), 0x7fffff80);
}

// The core routine is strict about letters that the layer's routine accepts. Each call breaks a
// single rule, and info is minus the position of that argument; null arrays do no harm because the
// checks come first.
TEST(serial_apply_q, names_the_first_wrong_argument) {
  const core_watch watch;
  const auto info_of = [](char side, char trans, int m, int k, int lda, int ldc, int lwork) {
    double* const nowhere = nullptr;
    int info;
    core::unmlq(side, trans, m, 3, k, nowhere, lda, nowhere, nowhere, ldc, nowhere, lwork, &info);
    return info;
  };
  EXPECT_EQ(info_of('X', 'N', 5, 2, 2, 5, 3), -1);
  EXPECT_EQ(info_of('L', 'C', 5, 2, 2, 5, 3), -2);
  EXPECT_EQ(info_of('L', 'N', -1, 2, 2, 5, 3), -3);
  // From the right, Q has the order n = 3, so k = 4 is too many.
  EXPECT_EQ(info_of('R', 'N', 5, 4, 4, 5, 5), -5);
  EXPECT_EQ(info_of('L', 'N', 5, 2, 1, 5, 3), -7);
  EXPECT_EQ(info_of('L', 'N', 5, 2, 2, 4, 3), -10);
  EXPECT_EQ(info_of('L', 'N', 5, 2, 2, 5, 2), -12);
  EXPECT_EQ(watch.bad_arguments.back(), "DORMLQ 12");
}

}  // namespace
}  // namespace zeb::test
