/// What the two threaded LU factorizations share: a matrix cut into column blocks, and the steps of
/// the right-looking algorithm on it.
///
/// Panel j is column block j from its diagonal down. The tasks of either factorization exchange
/// rows only to the right of a panel; the columns to its left catch up at the very end.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/region.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/dag1d.hpp"
#include "zeb_core/lapack/getrf.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::lapack {

using core::tuning_query;

template <class T>
struct blocked_lu {
  int m, n;
  T* a;
  int lda;
  int* ipiv;
  int* info;
  int nb = 0;
  int nblk = 0;  ///< The number of column blocks.
  int last = 0;  ///< The number of panels before the last block, which takes all other columns.

  int mn() const { return std::min(m, n); }
  T* element(int row, int column) const { return at(a, lda, row, column); }

  int ask(tuning_query query, int n3 = -1, int n4 = -1) const {
    return core::ilaenv(query, routine_name<T>("GETRF"), " ", m, n, n3, n4);
  }

  bool stays_serial(int nthr) const { return ask(tuning_query::crossover) != 0 || nthr <= 1; }

  void factor_serially() const {
    if (core::xgetrf_local(m, n, a, lda, ipiv, info, 0, 0) != 0) *info = ZEB_INFO_KERNEL_FAILED;
  }

  void factor_unblocked() const { core::getf2(m, n, a, lda, ipiv, info); }
  void factor_without_scratch() const { core::getrf(m, n, a, lda, ipiv, info); }

  /// False if blocks of this width leave nothing to share out.
  bool cut_into_blocks(int width) {
    if (width <= 1 || mn() <= width) return false;
    nb = width;
    nblk = blocks_for(n, nb);
    last = (mn() - 1) / nb;
    return true;
  }

  scratch<int> allocate_dag1d_state() const {
    return scratch<int>(std::size_t{core::dag1d_header_size} + nblk);
  }

  /// The columns of the blocks from `block_first` to `block_last`, which count from 1.
  share columns_of(int block_first, int block_last) const {
    const int first = (block_first - 1) * nb;
    const auto end = std::min<std::int64_t>(std::int64_t{block_last} * nb, n);
    return {first, static_cast<int>(end - first)};
  }

  /// The rows below the diagonal block of the panel that begins in row and column i0.
  share rows_below(int i0) const { return {i0 + nb, m - i0 - nb}; }

  /// Gives the columns that panel's interchanges, and turns their rows beside it into rows of U.
  void solve_with_panel(int i0, share columns) const {
    layer::laswp(columns.count, element(0, columns.first), lda, i0 + 1, i0 + nb, ipiv, 1);
    core::trsm('L', 'L', 'N', 'U', nb, columns.count, T{1}, element(i0, i0), lda,
               element(i0, columns.first), lda);
  }

  /// C := C - L U on some of the rows below that panel, by a kernel with gemm's arguments and more.
  template <class Kernel, class... More>
  void subtract_product(int i0, share rows, share columns, Kernel gemm, More... more) const {
    gemm('N', 'N', rows.count, columns.count, nb, T{-1}, element(rows.first, i0), lda,
         element(i0, columns.first), lda, T{1}, element(rows.first, columns.first), lda, more...);
  }

  /// Factors a panel, counted from 0, by kernel(m, n, a, lda, ipiv, info, more...). False if the
  /// kernel fails.
  template <class Kernel, class... More>
  bool factor_panel(int panel, Kernel kernel, More... more) const {
    const int i0 = panel * nb;
    int status = 0;
    const int result = kernel(m - i0, nb, element(i0, i0), lda, ipiv + i0, &status, more...);
    count_from_matrix({i0, nb}, status);
    return result == 0;
  }

  /// Factors the last block and gives every block before it the interchanges of all later ones.
  bool finish() const {
    const int k0 = last * nb;
    int status = 0;
    if (core::getrf_local(m - k0, n - k0, element(k0, k0), lda, ipiv + k0, &status, 0, k0) != 0) {
      return false;
    }
    count_from_matrix({k0, mn() - k0}, status);
    getrf_left_swap_loop();
    return true;
  }

 private:
  /// A kernel counts its pivots and its status from its own block. Panels are factored in order,
  /// so the first zero pivot is the one that stays in info.
  void count_from_matrix(share pivots, int status) const {
    if (*info == 0 && status > 0) *info = pivots.first + status;
    for (int i = pivots.first; i < pivots.end(); ++i) ipiv[i] += pivots.first;
  }

  void getrf_left_swap_loop() const {
    const auto getrf_dag_left_swap_body = [this](int block, int) {
      layer::laswp(nb, element(0, block * nb), lda, (block + 1) * nb + 1, mn(), ipiv, 1);
    };
    const region_affinity affinity;
    run_region(last, getrf_dag_left_swap_body, affinity);
  }
};

}  // namespace zeb::lapack
