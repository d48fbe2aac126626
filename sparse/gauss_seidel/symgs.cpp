/// The symmetric Gauss-Seidel step: two sweeps over an analysis, or else the core's serial kernel.
///
/// The forward sweep leaves b - L x' behind as the right-hand side of the backward one, and that
/// sums U x for the product. So a step reads the matrix one and a half times, from a start of 0
/// once, and the product costs another half.

#include "sparse/gauss_seidel/symgs.hpp"

#include "sparse/in_place.hpp"
#include "sparse/solve/kernel_calls.hpp"
#include "sparse/solve/sweep.hpp"
#include "zeb/sparse/gauss_seidel.h"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/gauss_seidel.hpp"

namespace zeb::sparse {
namespace {

/// The passes of one step, and what each does to a block.
template <class T>
struct symgs_driver {
  /// The kernel for regular chunks if the analysis has them, else its twin.
  template <class Kernel, class RegularKernel>
  auto either(Kernel kernel, RegularKernel high_opt) const {
    // Both kernels take the same arguments, so the callers can treat the result as one kernel.
    return [=, this](auto... arguments) {
      a.has_regular_chunks() ? high_opt(arguments...) : kernel(arguments...);
    };
  }

  // Puts U x of the block, taken from the start values, into work_hi. It has to run before forward
  // solves overwrite the entries of x that it reads.
  void multiply_start(const row_block& block) const {
    call_with_slices<T>(core::mv_fwd_ker, a, block, &a.up_slice_ptr[block.chunks.first],
                        a.up_slice_col, a.up_slice_val, x, a.work_hi<T>() + block.rows.first);
  }

  // Solves one block for x' and leaves b - L x' in the work array, where solve_backward picks it
  // up.
  void solve_forward(const row_block& block) const {
    const int row = block.rows.first;
    const auto solve = [&](auto kernel, auto... work_hi) {
      call_forward<T>(kernel, a, block, chunk_pointers::withheld, b + row, x, x + row,
                      a.work<T>() + row, work_hi..., exec.diag_inverse.as<T>() + row);
    };
    // With alpha = 0 the start is 0 and U x vanishes. multiply_start has not run then, so work_hi
    // holds nothing for this step and the ker0 kernels are called without it.
    alpha == T{0}
        ? solve(either(core::sv_fwd_ker0, core::sv_fwd_ker0_high_opt))
        : solve(either(core::sv_fwd_ker1, core::sv_fwd_ker1_high_opt), a.work_hi<T>() + row);
  }

  void solve_backward(const row_block& block) const {
    const int row = starting_row(a, block, direction::backward);
    const auto solve = [&](auto kernel, auto... own_y) {
      call_backward<T>(kernel, a, block, a.work<T>() + row, x, x + row, own_y...,
                       exec.diag_inverse.as<T>() + row);
    };
    // The ker1 kernels also store U x in y, which complete_product builds on. Without the product
    // y is null, so it must not be offset by row.
    y == nullptr ? solve(either(core::sv_bwd_ker0, core::sv_bwd_ker0_high_opt))
                 : solve(either(core::sv_bwd_ker1, core::sv_bwd_ker1_high_opt), y + row);
  }

  // Adds the lower and diagonal parts to the U x that the backward sweep left in y.
  void complete_product(const row_block& block) const {
    const int row = block.rows.first;
    call_with_slices<T>(core::mv_bwd_ker, a, block, &a.lo_slice_ptr[block.chunks.first],
                        a.lo_slice_col, a.lo_slice_val, x, y + row, x + row,
                        exec.diag_values.as<T>() + row);
  }

  void forward_sweep() const {
    const sweep blocks(a, direction::forward, a.dep_count, 1);
    claim_levels(a.nlevels, direction::forward, claims::single_levels, [&](int level) {
      // No wait is needed: whoever overwrites these start values waits for this level.
      if (alpha != T{0}) {
        a.for_each_block_of(level, direction::forward,
                            [&](const row_block& block) { multiply_start(block); });
      }
      // Follows the start products of the level, because solve_forward reads work_hi for the same
      // rows.
      blocks.run(level, [&](const row_block& block) { solve_forward(block); });
    });
  }

  void backward_sweep() const {
    const sweep blocks(a, direction::backward, a.dep_count, 5000);
    claim_levels(a.nlevels, direction::backward, claims::single_levels, [&](int level) {
      blocks.run(level, [&](const row_block& block) { solve_backward(block); });
    });
  }

  // x is final by now and a block writes only its own rows of y, so the blocks need none of the
  // waits of a sweep.
  void product_pass() const {
    claim_levels(a.nlevels, direction::forward, claims::single_levels, [&](int level) {
      a.for_each_block_of(level, direction::forward,
                          [&](const row_block& block) { complete_product(block); });
    });
  }

  /// From a start of 0 no sweep reads the entries that it solves for, but all read the further
  /// ones.
  void scale_start() const {
    // With 4 rows and 6 columns, x[4] and x[5] are cleared, while x[0] to x[3] keep their old
    // contents until the forward sweep writes them.
    if (alpha == T{0}) {
      std::fill(x + a.rows, x + a.cols, T{0});
    } else if (alpha != T{1}) {
      // Scales all a.cols entries, not just a.rows, since the further ones are read too.
      scale_vector(a.cols, 1, alpha, x, x);
    }
  }

  void run() const {
    // The work arrays belong to the analysis, not to the call. Two steps at once on one matrix
    // would overwrite each other's right-hand sides, so the lock is held through all passes.
    const std::scoped_lock turn(a.in_use);
    scale_start();
    forward_sweep();
    backward_sweep();
    if (y != nullptr) product_pass();
  }

  T alpha;
  // Read by the forward sweep only; the backward one starts from the work array.
  const T* b;
  // Holds the start on entry and the solution on return, in a.cols entries.
  T* x;
  T* y;  ///< Null without the product.
  const sparse_exec_record& exec;
  const sparse_trsv_analysis& a;
};

/// Without the product, y is null.
template <class T>
int run_step(const symgs_call<T>& call, T* y) {
  // Neither pointer is tested here: symgs_inspect installs the executors only after this record
  // has its analysis.
  const sparse_storage_record* const record = swept_record(call.a, call.descr.fill);
  symgs_driver<T>{call.alpha, call.b, call.x, y, *record->exec_record, *analysis_of(record)}.run();
  return status::ok;
}

// The order of the tests matters: `a` is tested before it is read, and own_record before its shape
// is. An unsupported operation is reported even if pointers are null.
template <class T>
int check(int operation, const sparse_matrix_handle* a, sparse_matrix_descr descr,
          bool has_vectors) {
  if (operation != op::plain) return status::unsupported;
  if (a == nullptr || !has_vectors) return status::null_argument;
  if (a->format != sparse_format::csr) return status::unsupported;
  if (!is_descriptor(descr)) return status::invalid;
  if (!a->own_record) return status::failed;
  if (!has_shape_for_symgs(*a->own_record, descr)) return status::invalid;
  return a->value_type == value_type_of<T> && has_values(*a) ? status::ok : status::unsupported;
}

/// `vectors` are x, or x and y.
template <class T, class Kernel, class... Vectors>
int run_default(Kernel kernel, const sparse_storage_record& a, sparse_matrix_descr descr, T alpha,
                const T* b, Vectors... vectors) {
  // The pack expands to x, or to x and y, so one wrapper serves both serial kernels.
  return kernel(a.rows, a.index_base, a.values.as<T>(), a.rows_start, a.rows_end, a.col_indx, alpha,
                b, vectors..., descr.type, descr.fill, descr.diag);
}

template <class T>
int symgs(int operation, const sparse_matrix_handle* a, sparse_matrix_descr descr, T alpha,
          const T* b, T* x) {
  if (const int error = check<T>(operation, a, descr, b && x)) return error;
  // Without the copy, alpha = 2 would make scale_start double b before the forward sweep reads it.
  // The second call has distinct pointers, so it goes no deeper.
  if (b == x) {
    return with_copy_of(b, a->rows,
                        [&](const T* copy) { return symgs(operation, a, descr, alpha, copy, x); });
  }
  // Only a hint for this very operation and descriptor leads to the sweeps; otherwise the serial
  // kernel runs on the own record.
  if (const auto* hint = find_hint(*a, hint_list::symgs, operation, descr)) {
    return run_executor(hint->executor, *hint, symgs_call<T>{*a, descr, alpha, b, x});
  }
  return run_default(core::symgs_def, *a->own_record, descr, alpha, b, x);
}

template <class T>
int symgs_mv(int operation, const sparse_matrix_handle* a, sparse_matrix_descr descr, T alpha,
             const T* b, T* x, T* y) {
  if (const int error = check<T>(operation, a, descr, b && x && y)) return error;
  // Both are outputs with different contents, so no copy could help, whereas b may coincide with
  // either.
  if (x == y) return status::invalid;
  if (b == x || b == y) {
    return with_copy_of(b, a->rows, [&](const T* copy) {
      return symgs_mv(operation, a, descr, alpha, copy, x, y);
    });
  }
  if (const auto* hint = find_hint(*a, hint_list::symgs, operation, descr)) {
    // The inner braces fill the symgs_call part, which is all that run_step takes besides y.
    return run_executor(hint->second_executor, *hint,
                        symgs_mv_call<T>{{*a, descr, alpha, b, x}, y});
  }
  return run_default(core::symgs_mv_def, *a->own_record, descr, alpha, b, x, y);
}

}  // namespace

// A 3 by 5 matrix passes with a full fill, but not as a mirrored triangle: an entry in column 4
// would need a row 4. With fewer columns than rows, the last rows would have no diagonal.
bool has_shape_for_symgs(const sparse_storage_record& a, sparse_matrix_descr descr) {
  const bool has_mirror =
      descr.type == matrix_type::symmetric || descr.type == matrix_type::hermitian;
  return has_mirror && is_one_triangle(descr.fill) ? a.cols == a.rows : a.cols >= a.rows;
}

// The null y selects the ker0 kernels in the backward sweep and skips the product pass.
template <class T>
int symgs_executors<T>::symgs_exec_fill(const sparse_hint_record&, const symgs_call<T>& call) {
  return run_step<T>(call, nullptr);
}

template <class T>
int symgs_executors<T>::symgs_mv_exec_fill(const sparse_hint_record&,
                                           const symgs_mv_call<T>& call) {
  return run_step<T>(call, call.y);
}

// The members are defined in this file alone, so the inspector can link to them only if they are
// instantiated here.
#define ZEB_INSTANTIATE(p, T, R) template struct symgs_executors<T>;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::sparse

// The numbers 6 and 7 are the argument counts of symgs and symgs_mv.
#define ZEB_EXPORT_SYMGS(p, T, R)                                 \
  ZEB_DEFINE(zeb_sparse_##p##_symgs_i4, 6, zeb::sparse::symgs<T>) \
  ZEB_DEFINE(zeb_sparse_##p##_symgs_mv_i4, 7, zeb::sparse::symgs_mv<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SYMGS)
