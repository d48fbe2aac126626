/// Joining two block reflectors, which the core does serially and the layer in parallel.
#pragma once

#include "zeb_core/scalar.hpp"
#include "zeb_core/split.hpp"
#include "zeb_core/trans.hpp"

namespace zeb {

/// A holds the vectors V1 of the columns before `added` and V2 of those columns, in m rows; their
/// triangles T11 and T22 lie on the diagonal of T. Fills in T12 = -T11 V1' V2 T22 by the given
/// products, which makes T the triangle of all these columns.
template <class T>
void extend_t(const auto& trmm, const auto& gemm, int m, share added, const T* a, int lda, T* t,
              int ldt) {
  const int c0 = added.first, w = added.count, below = added.end();
  T* const t12 = at(t, ldt, 0, c0);
  core::omatcopy('C', 'C', w, c0, T{1}, at(a, lda, c0, 0), lda, t12, ldt);
  trmm('R', 'L', 'N', 'U', c0, w, T{1}, at(a, lda, c0, c0), lda, t12, ldt);
  gemm('C', 'N', c0, w, m - below, T{1}, at(a, lda, below, 0), lda, at(a, lda, below, c0), lda,
       T{1}, t12, ldt);
  trmm('L', 'U', 'N', 'N', c0, w, T{1}, t, ldt, t12, ldt);
  trmm('R', 'U', 'N', 'N', c0, w, T{-1}, at(t, ldt, c0, c0), ldt, t12, ldt);
}

}  // namespace zeb
