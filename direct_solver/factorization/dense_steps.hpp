/// The arithmetic of the factorizations on the panel store: assembly, updates, the dense step of
/// each method, and the forward substitution on the way.
#pragma once

#include "direct_solver/factorization/panel_schedules.hpp"
#include "zeb_core/direct_solver/factor_kernels.hpp"

namespace zeb::direct_solver {

/// What only the methods that choose their pivots, or scale, are given.
template <class T>
struct pivoting_arguments {
  int diagonal_pivoting = 1;
  const real_t<T>* pivot_threshold = nullptr;
  int* column_pivots = nullptr;
  int *perturbed = nullptr, *positive = nullptr, *negative = nullptr;
  const real_t<T>* scale = nullptr;
};

/// The arguments of a driver that its schedule does not need.
template <class T>
struct panel_operands {
  const T* a_values;
  const int *value_scale_index, *perm;
  T* factor_values;
  T* u_values = nullptr;
  int* pivots;

  int slice_count, int_work_len;
  int* int_work;
  offset dbl_work_len;
  T* dbl_work;

  T *matrix_diagonal, *factor_diagonal;
  const int *matrix_type, *transpose_mode;  ///< Not every driver reads these.
  int nrhs, rhs_work_factor;
  T* rhs;
  pivoting_arguments<T> pivoting = {};
};

/// The forward substitution that is done on the way.
template <class T>
struct forward_pass {
  T* work = nullptr;  ///< For the rows below a block; null if there is no such pass.
  bool conjugates = false;
  T* conjugated_panel = nullptr;  ///< Null: the panel is conjugated in place, and back.
};

template <class T>
class dense_steps final : public supernode_work {
 public:
  dense_steps(const panel_frame& arguments, const panel_operands<T>& operands, T* diagonal_record,
              const forward_pass<T>& forward)
      : frame(arguments), op(operands), diagonal_record_(diagonal_record), forward_(forward) {}

  void* values_at(int selector, offset position) const override;
  void clear_work() const override;
  void assemble(const placed_supernode& s) const override;
  void keep_matrix_entries(const placed_supernode& s) const override;
  void update(const placed_supernode& s, const placed_tail& source) const override;
  bool factor(const placed_supernode& s) const override;
  void substitute_forward(const placed_supernode& s) const override;

 private:
  using view = supernode_view<T>;

  view view_of(const placed_supernode& s) const;
  T mirror(T x) const { return frame.hermitian ? conjugate(x) : x; }
  bool is_bunch_kaufman() const { return op.pivoting.diagonal_pivoting == 0; }

  /// The room for a copy of the matrix's diagonal block, at the end of the work array.
  T* block_copy(int width) const { return op.dbl_work + (op.dbl_work_len - offset{width} * width); }

  T value_to_store(const assembly_buffers& lists, int column, int entry) const;

  bool cholesky_step(const view& s) const;
  bool indefinite_step(const view& s) const;
  int factor_indefinite_block(const view& s, pivot_counts& counts) const;
  void solve_below_bunch_kaufman(const view& s) const;
  void lu_step(const view& s) const;
  void solve_below_with_u(const view& s, const int* column_pivots) const;
  void keep_diagonals(const view& s) const;

  void forward_with_l(const view& s) const;
  void forward_with_u(const view& s) const;
  void add_work_to_rows_below(const view& s) const;

  const panel_frame& frame;
  const panel_operands<T>& op;
  T* diagonal_record_;
  forward_pass<T> forward_;
};

}  // namespace zeb::direct_solver
