/// Q' is applied front by front up the tree, as the factorization went; R is solved on the way
/// down.

#include "sparse/qr/solve.hpp"

#include <algorithm>

#include "sparse/qr/panels.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/lapack/qr.hpp"

namespace zeb::sparse::qr {
namespace {

template <class T>
class vector_solve {
 public:
  explicit vector_solve(const sparse_qr_context& context)
      : c_(context),
        w_(values_in<T>(context.work1)),
        in_transit_(values_in<T>(context.work2)),
        front_vector_(work_array<T>(context.max_front_rows, 64)),
        block_scratch_(work_array<T>(contribution_panel_width, 64)),
        owner_(work_array<int>(context.rows, 64)) {
    std::fill_n(w_, c_.rows, T{0});
    std::fill_n(in_transit_, c_.rows, T{0});
    owner_.fill(-1);
  }

  void multiply_by_q(const T* b) {
    for (int f = 0; f < c_.front_count; ++f) {
      const sparse_qr_front& front = c_.front(f);
      gather(front, b);
      for_each_panel<T>(front, [&](const panel<T>& p) {
        core::larfb('L', 'T', 'F', 'C', p.nrows, 1, p.columns.count, p.v, p.ldv, p.t, p.ldt,
                    &front_vector_[p.first_row], front.row_count, block_scratch_.data(), 1);
      });
      scatter(f);
    }
  }

  void solve_with_r() {
    for (int f = c_.front_count - 1; f >= 0; --f) {
      const sparse_qr_front& front = c_.front(f);
      const int pivots = front.pivots, known = front.col_count - pivots, ld = r_block_ld(front);
      T* const unknowns = w_ + c_.front_first_col[f];
      if (known > 0) {
        for (int t = 0; t < known; ++t) in_transit_[t] = w_[front.col_list[pivots + t]];
        layer::gemv('T', known, pivots, T{-1}, r_element<T>(front, 0, pivots), ld, in_transit_, 1,
                    T{1}, unknowns, 1);
      }
      layer::trsv('L', 'T', 'N', pivots, r_element<T>(front, 0, 0), ld, unknowns, 1);
    }
  }

  void load_by_rows(const T* b) {
    for (int row = 0; row < c_.rows; ++row) {
      if (is_row_of_r(row)) w_[c_.row_position[row]] = b[row];
    }
  }

  void store_by_rows(T* x) const {
    for (int row = 0; row < c_.rows; ++row) {
      x[row] = is_row_of_r(row) ? w_[c_.row_position[row]] : T{0};
    }
  }

  void store_by_columns(T* x) const {
    for (int position = 0; position < c_.live_cols(); ++position) {
      x[c_.col_perm[position]] = w_[position];
    }
  }

 private:
  bool is_row_of_r(int row) const { return c_.row_position[row] < c_.live_cols(); }

  void gather(const sparse_qr_front& front, const T* b) {
    for (int i = 0; i < front.row_count; ++i) {
      const int row = front.row_list[i];
      front_vector_[i] = owner_[row] >= 0 ? in_transit_[row] : b[row];
    }
  }

  /// Keeps what belongs to R and hands the contribution rows on. The rest is residual.
  void scatter(int f) {
    const sparse_qr_front& front = c_.front(f);
    for (int j = 0, i = 0; j < front.pivots; ++j) {
      w_[c_.front_first_col[f] + j] = front.dead_pivot[j] ? T{0} : front_vector_[i++];
    }
    for (int i = front.r_rows, end = i + contribution_rows(front); i < end; ++i) {
      in_transit_[front.row_list[i]] = front_vector_[i];
      owner_[front.row_list[i]] = f;
    }
  }

  const sparse_qr_context& c_;
  T* const w_;  ///< By position: the right-hand side of R, then the solution.
  /// On the way up, by row of A, what a front has handed on; on the way down, a front's knowns.
  T* const in_transit_;
  array<T> front_vector_, block_scratch_;
  array<int> owner_;  ///< The front that last handed a row on, or -1.
};

}  // namespace

template <class T>
void solve_core(const sparse_qr_context& context, qr_solve_mode mode, const T* b, T* x) {
  vector_solve<T> solve(context);
  mode == qr_solve_mode::rsolve ? solve.load_by_rows(b) : solve.multiply_by_q(b);
  if (mode == qr_solve_mode::qmult) return solve.store_by_rows(x);
  solve.solve_with_r();
  solve.store_by_columns(x);
}

template void solve_core(const sparse_qr_context&, qr_solve_mode, const float*, float*);
template void solve_core(const sparse_qr_context&, qr_solve_mode, const double*, double*);

}  // namespace zeb::sparse::qr
