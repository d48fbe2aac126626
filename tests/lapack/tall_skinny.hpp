/// Tall-skinny factors of a chosen layout, and their Q built from the public description alone.
/// Stands in for the core's tuning answers: for one file of a program only.
#pragma once

#include <optional>
#include <ostream>
#include <vector>

#include "tests/lapack/householder.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb_core/lapack/tsqr.hpp"

namespace zeb::test {

/// Gives these answers while it lives; the row block is in units of n.
struct tsqr_tuned {
  tsqr_tuned(int height, int leaves) : row_block(height), most_leaves(leaves) { current = this; }
  ~tsqr_tuned() { current = nullptr; }

  static inline tsqr_tuned* current = nullptr;
  int row_block, most_leaves;
  std::optional<int> precision_asked;
};

/// An m x n matrix with row blocks of `height` times n.
struct tsqr_shape {
  int m, n, height, leaves;

  friend std::ostream& operator<<(std::ostream& out, const tsqr_shape& shape) {
    return out << describe(shape.m, 'x', shape.n, "height", shape.height, "leaves", shape.leaves);
  }
};

inline constexpr tsqr_shape tsqr_shapes[] = {
    {1, 1, 2, 1},     // nothing to reflect
    {6, 6, 2, 1},     // square
    {40, 1, 4, 3},    // one column
    {20, 5, 8, 4},    // leaves of just n rows
    {26, 4, 8, 3},    // leaves of one block
    {25, 4, 3, 2},    // only the longer leaf has a chunk, of one row
    {56, 4, 3, 2},    // whole chunks
    {31, 3, 0, 3},    // chunks of one row, which fill the leaves' parts of T most
    {131, 5, 2, 5},   // a short last chunk
    {190, 35, 2, 2},  // more reflectors than one block of the kernels
};

/// What a query writes.
template <class T>
struct tsqr_sizes {
  tsqr_sizes(int m, int n) {
    layer::getsqr(m, n, nullptr, std::max(1, m), header.data(), -1, work.data(), -1, &info);
    EXPECT_TRUE(header.frame_intact() && work.frame_intact());
  }

  int entry(int index) const { return static_cast<int>(std::real(header(index, 0))); }
  int tsize() const { return entry(0); }
  int row_block() const { return entry(3); }
  int leaves() const { return entry(4); }
  int lwork() const { return reported_length(work); }

  matrix<T> header = workspace<T>(5), work = workspace<T>(1);
  int info = 99;
};

/// A matrix with a T of just the right length, and then its factors.
template <class T>
struct tsqr_factors {
  explicit tsqr_factors(const matrix<T>& original)
      : a(original), sizes(a.rows(), a.columns()), t(workspace<T>(sizes.tsize())) {}

  /// Returns info.
  int factor(int tsize, int lwork) {
    auto work = workspace<T>(lwork);
    int info = 99;
    layer::getsqr(a.rows(), a.columns(), a.data(), lda, t.data(), tsize, work.data(), lwork, &info);
    EXPECT_TRUE(work.frame_intact() && t.frame_intact());
    EXPECT_EQ(work(0, 0), sizes.work(0, 0));
    for (int i = 0; i < 5; ++i) EXPECT_EQ(t(i, 0), sizes.header(i, 0));
    return info;
  }

  matrix<T> a;
  int lda = a.ld();
  tsqr_sizes<T> sizes;
  matrix<T> t;
};

template <class T>
tsqr_factors<T> factored_by_leaves(const matrix<T>& a) {
  tsqr_factors<T> f(a);
  EXPECT_EQ(f.factor(f.sizes.tsize(), f.sizes.lwork()), 0);
  return f;
}

template <class T>
tsqr_factors<T> factored_by_leaves(const matrix<T>& a, const tsqr_shape& shape) {
  const thread_override threads(8);
  const tsqr_tuned answers(shape.height, shape.leaves);
  auto f = factored_by_leaves(a);
  EXPECT_EQ(f.sizes.leaves(), shape.leaves);
  return f;
}

/// The whole m x m Q, of the first k reflectors of every block.
template <class T>
matrix<T> q_from_layout(const tsqr_factors<T>& f, int k) {
  const int m = f.a.rows(), n = f.a.columns();
  const int mb = f.sizes.row_block(), leaves = f.sizes.leaves();
  const auto start_of = [&](int leaf) { return leaf * (m / leaves) + std::min(leaf, m % leaves); };
  auto q = identity<T>(m);

  // Q := Q H, for the vector with a 1 in row `one` and with A's column in the stored rows.
  const auto append = [&](T tau, int one, int column, const auto& is_stored) {
    matrix<T> v(m, 1);
    v.fill([&](int i, int) { return i == one ? T{1} : is_stored(i) ? f.a(i, column) : T{0}; });
    const auto qv = product('N', q, 'N', v);
    openblas::gemm('N', 'C', m, m, 1, -tau, qv.data(), m, v.data(), m, T{1}, q.data(), q.ld());
  };

  for (int leaf = 0; leaf < leaves; ++leaf) {
    const int start = start_of(leaf), end = start_of(leaf + 1);
    const T* tau = &f.t(5 + n + leaf * (m / leaves / (mb - n) + 1) * n, 0);
    for (int from = start, to = start + mb; from < end; from = to, to += mb - n, tau += n) {
      for (int j = 0; j < k; ++j) {
        append(tau[j], start + j, j,
               [&](int i) { return i > start + j && i >= from && i < std::min(to, end); });
      }
    }
  }
  for (int j = 0; j < k; ++j) {
    append(f.t(5 + j, 0), j, j, [&](int i) {
      int leaf = leaves - 1;
      while (start_of(leaf) > i) --leaf;
      return leaf > 0 && i - start_of(leaf) <= j;
    });
  }
  return q;
}

}  // namespace zeb::test

int zeb_lapack_ilaenv_dt(int precision, int routine, int query, int m, int n) noexcept {
  auto* const answers = zeb::test::tsqr_tuned::current;
  if (answers == nullptr || routine != 1 || (query != 2 && query != 6)) {
    return ZEB_CORES_OWN(zeb_lapack_ilaenv_dt)(precision, routine, query, m, n);
  }
  answers->precision_asked = precision;
  return query == 2 ? answers->row_block : answers->most_leaves;
}
