/// From the root down. With index 1 for a supernode and 2 for the rows below it, Z the inverse,
/// W = A21 inverse(A11) and V = inverse(A11) A12:
///
///   Z21 = -Z22 W      Z12 = -V Z22      Z11 = inverse(A11) - V Z21
///
/// All of Z22 lies in the panels of ancestors, since rows that share a supernode are coupled. Z is
/// kept in the layout of the factor, with both triangles of each diagonal block. The schedule is
/// the factorization's backwards: one counter, and a wait for each ancestor, the nearest last.

#include "core/direct_solver/factorization/inverse.hpp"

#include <algorithm>
#include <atomic>

#include "core/direct_solver/factorization/panel.hpp"
#include "core/parallel.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/spin_wait.hpp"

namespace zeb::direct_solver {
namespace {

/// One worker.
template <class T>
class inverse_step {
 public:
  inverse_step(const factor_structure& structure, const factorization<T>& job,
               const factor_view<T>& inverse, int* ready)
      : job_(job),
        inverse_(inverse),
        ready_(ready),
        w_(structure.largest_panel),
        v_(job.has_u != 0 ? structure.largest_panel : 0),
        gathered_(std::max(structure.largest_update, structure.largest_panel)),
        places_(structure.tallest_panel) {}

  void invert(int supernode) {
    z_ = inverse_.supernode(supernode);
    divide_by_block(job_.factor.supernode(supernode));
    std::fill_n(z_.l, z_.l_size(), T{0});
    if (has_u()) std::fill_n(z_.u, z_.u_size(), T{0});

    for (int end = z_.height; end > z_.width;) {
      const int ancestor = job_.column_super[z_.rows[end - 1] - 1];
      const supernode_view<T> above = inverse_.supernode(ancestor);
      const int* const first = std::lower_bound(z_.rows, z_.rows + end, above.first_column);
      spin_until([&] { return ready(ancestor).load(std::memory_order_acquire) != 0; });
      end = add_ancestor(above, static_cast<int>(first - z_.rows), end);
    }

    for (int j = 0; j < z_.width; ++j) std::copy_n(w_at(0, j), z_.width, at(z_.l, z_.height, 0, j));
    subtract('T', z_.width, z_.below(), v_at(z_.width), ldv(), z_.l_below(), z_.height, z_.l,
             z_.height);
    ready(supernode).store(1, std::memory_order_release);
  }

 private:
  bool has_u() const { return job_.has_u != 0; }
  std::atomic_ref<int> ready(int supernode) const { return std::atomic_ref(ready_[supernode - 1]); }

  /// W, and V transposed, from a row of the panel on; without U the two are one.
  T* w_at(int row, int column = 0) const { return at(w_.data(), z_.height, row, column); }
  T* v_at(int row) const { return has_u() ? v_.data() + (row - z_.width) : w_at(row); }
  int ldv() const { return has_u() ? z_.below() : z_.height; }

  void divide_by_block(const supernode_view<T>& s) const {
    const diagonal_block<T> block{
        .method = method_of(job_.has_u, job_.factor_kind, job_.diagonal_pivoting),
        .conjugating = false,
        .order = s.width,
        .values = s.l,
        .ld = s.height,
        .pivots = s.pivots,
        .column_pivots = s.column_pivots,
        .pivot_threshold = 0};
    panel<T>{block, s.u}.divide_by_block(w_.data(), v_.data(), gathered_.data());
  }

  /// C := C - op(A) B, with as many columns as the supernode.
  void subtract(char trans, int rows, int depth, const T* a, int lda, const T* b, int ldb, T* c,
                int ldc) const {
    if (rows == 0 || depth == 0) return;
    core::gemm(trans, 'N', rows, z_.width, depth, T{-1}, a, lda, b, ldb, T{1}, c, ldc);
  }

  /// Brings in the columns and rows [first, end) of Z22, which are an ancestor's own, as far as
  /// they lie on or beyond the diagonal. Returns `first`.
  int add_ancestor(const supernode_view<T>& above, int first, int end) const {
    const int height = z_.height, own = end - first, all = height - first, rest = height - end;
    const int* place = above.rows;
    for (int i = first; i < height; ++i) {
      place = std::lower_bound(place, above.rows + above.height, z_.rows[i]);
      places_[i] = static_cast<int>(place - above.rows);
    }
    T* const g = gathered_.data();
    const auto gather = [&](const T* panel, int ld, int top, int from) {
      for (int j = first; j < end; ++j) {
        const T* const column = at(panel, ld, 0, places_[j]);
        for (int i = from; i < height; ++i) {
          *at(g, all, i - first, j - first) = column[places_[i] - top];
        }
      }
    };

    gather(above.l, above.height, 0, first);
    subtract('N', all, own, g, all, w_at(first), height, z_.l + first, height);
    if (has_u()) {
      subtract('T', own, all, g, all, v_at(first), ldv(), z_.u + (first - z_.width), z_.below());
      gather(above.u, above.below(), above.width, end);
      subtract('N', rest, own, g + own, all, v_at(first), ldv(), z_.u + (end - z_.width),
               z_.below());
    }
    subtract('T', own, rest, g + own, all, w_at(end), height, z_.l + first, height);
    return first;
  }

  const factorization<T>& job_;
  const factor_view<T>& inverse_;
  int* ready_;
  array<T> w_, v_, gathered_;
  array<int> places_;  ///< Of the supernode's rows in an ancestor's list.
  supernode_view<T> z_ = {};
};

}  // namespace

template <class T>
void find_inverse_blocks(const factor_structure& structure, const factorization<T>& job,
                         int threads, const offset* block_starts, T* blocks) {
  const array<T> l(structure.l_size()), u(structure.u_size());
  const array<int> ready(structure.nsuper, 0);
  const factor_view<T> inverse{job.factor.layout, l.data(), u.data()};
  std::atomic<int> left = structure.nsuper;

  // A worker has all its memory before it takes a supernode, so nobody waits for one that gave up.
  refusal_relay relay;
  core::run_sections(threads, [&](int, int) {
    relay.guard([&] {
      inverse_step<T> step(structure, job, inverse, ready.data());
      for (int item; (item = left.fetch_sub(1, std::memory_order_relaxed)) > 0;) {
        const int supernode = structure.order[item - 1];
        step.invert(supernode);
        const supernode_view<T> z = inverse.supernode(supernode);
        T* const block = blocks + block_starts[supernode - 1];
        for (int j = 0; j < z.width; ++j) {
          std::copy_n(at(z.l, z.height, 0, j), z.width, at(block, z.width, 0, j));
        }
      }
    });
  });
  relay.pass_on();
}

template void find_inverse_blocks(const factor_structure&, const factorization<float>&, int,
                                  const offset*, float*);
template void find_inverse_blocks(const factor_structure&, const factorization<double>&, int,
                                  const offset*, double*);

}  // namespace zeb::direct_solver
