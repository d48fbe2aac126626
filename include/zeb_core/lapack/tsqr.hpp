/// The tuning answers for the tall-skinny QR.
#pragma once

#include <type_traits>

#include "zeb_core/scalar.hpp"

/// Answers a tuning question about an m x n matrix, or gives 0 for one that it does not know.
/// `precision` is 0 for s, 1 for d, 2 for c and 3 for z; the rest is told below.
ZEB_DECLARE(int zeb_lapack_ilaenv_dt(int precision, int routine, int query, int m, int n))

namespace zeb::core {

/// The only `routine` so far.
inline constexpr int tsqr_routine = 1;

enum tsqr_query {
  tsqr_row_block = 2,  ///< In units of n.
  tsqr_most_leaves = 6
};

/// The same two as zeb_lapack_ilaenv knows them: the last size of its query 1 for "?GETSQR", after
/// m, n and the number of threads. This row block is in rows.
enum getsqr_question { getsqr_row_block = 1, getsqr_most_leaves = 2 };

template <class T>
int ilaenv_dt(tsqr_query query, int m, int n) {
  return zeb_lapack_ilaenv_dt(precision_index<T>, tsqr_routine, query, m, n);
}

}  // namespace zeb::core
