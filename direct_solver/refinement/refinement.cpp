/// Iterative refinement on a solver_context: r = op(A) x - b, the entry solves A d = r, and x -= d.
/// The driver has no stopping test; it ends at parameter 7, which the entry may lower as it goes.

#include "zeb/direct_solver/refinement.h"

#include <algorithm>
#include <utility>

#include "zeb/spblas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/records.hpp"
#include "zeb_core/direct_solver/solve_kernels.hpp"
#include "zeb_core/direct_solver/solve_kind.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::direct_solver {
namespace {

/// A parameter that is cleared before every correction, and at the end.
constexpr int cleared_entry = 39;

/// The rows of A that this process holds, in CSR of either base.
template <class T>
struct held_rows {
  int count, first, last;
  const int* ia;
  const int* ja;
  const T* a;

  explicit held_rows(const solver_context<T>& context)
      : count(context.vbsr_flag != 0 ? context.node_row_count : context.row_count),
        first(context.vbsr_flag != 0 ? context.node_row_first : context.row_first),
        last(context.vbsr_flag != 0 ? context.node_row_last : context.row_last),
        ia(context.ia),
        ja(context.ja),
        a(context.matrix_values) {}

  /// The entries of a row; everything counts from 0.
  share entries_of(int row) const {
    return {ia[row - first] - ia[0], ia[row - first + 1] - ia[row - first]};
  }
  int column_of(int entry) const { return ja[entry] - ia[0]; }

  void multiply(const T* x, T* y) const {
    const char descriptor[6] = {'G', 'U', 'N', ia[0] == 0 ? 'C' : 'F'};
    layer::csrmv('N', count, count, T{1}, descriptor, a, ja, ia, ia + 1, x, T{0}, y + first);
  }

  void add_transposed_product(bool conjugated, const T* x, T* y) const {
    for (int row = first; row <= last; ++row) {
      const share entries = entries_of(row);
      for (int e = entries.first; e < entries.end(); ++e) {
        y[column_of(e)] += conjugate_if(conjugated, a[e]) * x[row];
      }
    }
  }

  /// For an upper triangle, each entry of which serves its mirror image too; with `conjugated` for
  /// the conjugate of the matrix. Only the first entry of a row can be its diagonal.
  void add_mirrored_product(bool hermitian, bool conjugated, const T* x, T* y) const {
    for (int row = first; row <= last; ++row) {
      const share entries = entries_of(row);
      const T own = x[row];
      int e = entries.first;
      T sum{0};
      if (!entries.empty() && column_of(e) == row)
        sum = conjugate_if(conjugated && !hermitian, a[e++]) * own;
      for (; e < entries.end(); ++e) {
        sum += conjugate_if(conjugated, a[e]) * x[column_of(e)];
        y[column_of(e)] += conjugate_if(conjugated != hermitian, a[e]) * own;
      }
      y[row] += sum;
    }
  }
};

/// y += op(A) x, into a y that is zero.
template <class T>
void add_product(const solver_context<T>& context, const T* x, T* y) {
  const held_rows<T> matrix(context);
  const transposition system = transposition_of_parameter(context.params[ZEB_KIV_SYSTEM]);
  if (context.unsymmetric == 0) {
    const bool is_symmetric = context.mtype == ZEB_KIV_COMPLEX_SYMMETRIC;
    const bool conjugated =
        is_symmetric ? system == transposition::adjoint
                     : is_hermitian(context.mtype) && system == transposition::transposed;
    matrix.add_mirrored_product(!is_symmetric, conjugated, x, y);
  } else if (system == transposition::none) {
    matrix.multiply(x, y);
  } else {
    matrix.add_transposed_product(system == transposition::adjoint, x, y);
  }
}

template <class T>
void form_residuals(const solver_context<T>& context, const T* b, T* residuals) {
  const int n = context.rows();
  const held_rows<T> matrix(context);
  for (int j = 0; j < context.nrhs; ++j) {
    T* const r = at(residuals, n, 0, j);
    std::fill_n(r, n, T{0});
    add_product(context, at(context.work_rhs, n, 0, j), r);
    if (context.part_index != 0) continue;
    const int end = matrix.first == 0 ? n : matrix.last + 1;
    for (int i = matrix.first; i < end; ++i) r[i] -= *at(b, n, i, j);
  }
}

/// Returns the number of steps. The context names the caller's arrays again afterwards.
template <class T>
int take_steps(solver_context<T>& context, T* residuals, T* corrections) {
  const std::size_t size = elements(context.rows(), context.nrhs);
  T* const b = std::exchange(context.rhs, residuals);
  T* const solution = std::exchange(context.sol, corrections);
  std::copy_n(solution, size, context.work_rhs);

  int steps = 0;
  for (; steps < context.params[ZEB_KIV_MOST_STEPS]; ++steps) {
    form_residuals(context, b, residuals);
    context.params[cleared_entry] = 0;
    kiv_solving<T>(&context);
    const bool corrects = context.part_index == 0;
    for (std::size_t i = 0; i < size; ++i) {
      if (corrects) solution[i] -= corrections[i];
      context.work_rhs[i] = solution[i];
    }
  }
  context.rhs = b;
  context.sol = solution;
  return steps;
}

template <class T>
int refine(zeb_kiv_context* opaque) {
  solver_context<T>& context = context_of<T>(opaque);
  const std::size_t size =
      (context.double_scratch != 0 ? 2 : 1) * elements(context.rows(), context.nrhs) + 1;
  array<T> residuals, corrections;
  const int status = unless_refused(int{ZEB_KIV_NO_MEMORY}, [&] {
    residuals = context.template obtain<T>(size);
    corrections = context.template obtain<T>(size);
    context.params[ZEB_KIV_STEPS_DONE] = take_steps(context, residuals.data(), corrections.data());
    context.params[cleared_entry] = 0;
    return 0;
  });
  context.release(residuals);
  context.release(corrections);
  return status;
}

}  // namespace
}  // namespace zeb::direct_solver

#define ZEB_EXPORT_REFINEMENT(sp, field, T, R) \
  ZEB_DEFINE(zeb_kiv_##sp##kiv_refinement##field, 1, zeb::direct_solver::refine<T>)
ZEB_KIV_FOR_ALL_TYPES(ZEB_EXPORT_REFINEMENT)
