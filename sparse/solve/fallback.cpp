/*
 * Solves triangular and diagonal systems without a prepared hint, by handing them to the classic
 * drivers or to kernels for whole blocks. The two functions at the end test the values, the
 * supported combinations and the empty matrix, then branch on the storage format. The helper for
 * each format translates operation and descriptor into letters and adjusts what its driver cannot
 * do itself, such as scaling, conjugation or a mismatch of layout and index base. Nothing is kept
 * between calls.
 */
#include "sparse/solve/fallback.hpp"

#include <algorithm>
#include <cstdint>

#include "common/region.hpp"
#include "sparse/classic.hpp"
#include "spblas/operands.hpp"
#include "spblas/options.hpp"
#include "spblas/thunks.hpp"
#include "zeb/serv.hpp"
#include "zeb/spblas.hpp"
#include "zeb_core/sparse/solve.hpp"
#include "zeb_core/spblas/small_work.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse {
namespace {

/// A call in the letters of the classic drivers. Every type is a triangle or a diagonal.
struct classic_options {
  classic_options(int operation, sparse_matrix_descr descr, int index_base)
      : transa(transpose_letter(operation)),
        descriptor(classic_descriptor("ttttdtd", descr, index_base)) {}

  // Some COO drivers take triangle and diagonal as single letters instead of a descriptor, so
  // these read them from their places in it.
  char uplo() const { return descriptor[1]; }
  char diag() const { return descriptor[2]; }

  char transa;
  std::array<char, 7> descriptor;
};

constexpr bool takes_whole_blocks(sparse_matrix_descr descr) {
  return descr.type == matrix_type::block_triangular || is_diagonal(descr.type);
}

/// For the types that take whole blocks; `triangle` is the letter of a block triangle.
template <class T, class Kernel, class... Rest>
int solve_with_blocks(Kernel kernel, const sparse_storage_record& a, const solve_call<T>& call,
                      char triangle, Rest... rest) {
  // A diagonal type replaces the triangle's letter by D, whatever the fill says. The trailing
  // arguments let one call serve kernels that take only a vector and those that also want
  // operation, layout and columns.
  return kernel(a.rows, a.block_size, static_cast<int>(a.block_layout), call.alpha,
                a.values.as<T>(), a.col_indx, a.rows_start, a.rows_end, call.x, call.y,
                call.descr.diag, a.index_base, is_diagonal(call.descr.type) ? 'D' : triangle,
                rest...);
}

template <class T>
int block_solve(const sparse_storage_record& a, const solve_call<T>& call, char triangle) {
  return solve_with_blocks(core::bsr_block_solve, a, call, triangle, call.operation, call.layout,
                           call.columns, call.ldx, call.ldy);
}

/// The classic BSR drivers know no block triangle, and never transpose a diagonal block.
template <class T>
bool needs_block_solve(const solve_call<T>& call) {
  // Only the plain solve with an ordinary diagonal can stay with the classic driver. A block
  // diagonal, a block triangle or a transposed diagonal goes to the block kernels.
  const bool is_classic = call.descr.type == matrix_type::diagonal && call.operation == op::plain;
  return takes_whole_blocks(call.descr) && !is_classic;
}

template <class T>
void coo_trsv(const sparse_coo_record& a, const solve_call<T>& call) {
  const classic_options options(call.operation, call.descr, a.index_base);
  const T* const values = a.values.as<T>();
  // The diagonal driver takes alpha itself, so this branch must leave before the scaling at the
  // end.
  if (is_diagonal(call.descr.type)) {
    return layer::coosv(options.transa, a.rows, call.alpha, options.descriptor.data(), values,
                        a.row_indx, a.col_indx, a.nnz, call.x, call.y);
  }
  const auto solve = [&](auto driver) {
    driver(options.uplo(), options.transa, options.diag(), a.rows, values, a.row_indx, a.col_indx,
           a.nnz, call.x, call.y);
  };
  a.index_base == 0 ? solve(layer::cspblas_cootrsv) : solve(layer::cootrsv);
  // The triangular drivers know no alpha. Since the solve is linear, scaling the result is the
  // same as scaling x: for the 1 by 1 system 2y = 3 * 6, the driver gives 3 and the scaling 9.
  layer::scal(a.rows, call.alpha, call.y, 1);
}

/// For CSR and CSC.
template <class T, class Driver>
void compressed_trsv(Driver driver, const sparse_storage_record& a, const solve_call<T>& call) {
  const classic_options options(call.operation, call.descr, a.index_base);
  const shifted_arrays<T> arrays(a, a.rows);
  driver(options.transa, a.rows, call.alpha, options.descriptor.data(), arrays.values,
         arrays.indices, a.rows_start, a.rows_end, call.x, call.y);
}

template <class T>
int bsr_trsv(const sparse_storage_record& a, const solve_call<T>& call) {
  if (needs_block_solve(call)) {
    const char triangle = call.descr.fill == fill_mode::upper ? 'U' : 'L';
    // This kernel has no parameter for the operation, so it serves the plain one only, and only
    // for matrices marked three_array. The rest take the general block kernel.
    return call.operation == op::plain && a.three_array
               ? solve_with_blocks(core::bsr_nt_sv_noopt, a, call, triangle)
               : block_solve(a, call, triangle);
  }

  const classic_options options(call.operation, call.descr, a.index_base);
  const shifted_arrays<T> arrays(a, a.rows);
  const auto solve = [&](T alpha, const T* x) {
    layer::bsrsv(options.transa, a.rows, a.block_size, alpha, options.descriptor.data(),
                 arrays.values, arrays.indices, a.rows_start, a.rows_end, x, call.y);
  };
  // Real types skip this, as conjugation changes nothing for them.
  if (is_complex<T> && call.operation == op::conjugate_transposed) {
    // The driver only transposes, so it gets the conjugate of the whole system.
    const int n = a.rows * a.block_size;
    std::transform(call.x, call.x + n, call.y, conjugate<T>);
    // The conjugated right-hand side already lies in y, which is input and output of this solve.
    // For the matrix i, alpha 1 and x = 1, the driver solves i * y = 1 and gives -i; conjugated,
    // that is i, which solves -i * y = 1. Alpha must be conjugated as well, or the last step would
    // leave its conjugate in the result.
    solve(conjugate(call.alpha), call.y);
    std::transform(call.y, call.y + n, call.y, conjugate<T>);
  } else {
    solve(call.alpha, call.x);
  }
  return status::ok;
}

/// By the CSR kernels, which have both layouts for either index base. The arrays of a CSC matrix
/// are those of its transpose.
template <class T>
void compressed_trsm(sparse_format format, const sparse_storage_record& a,
                     const solve_call<T>& call) {
  const classic_options options(call.operation, call.descr, a.index_base);
  const bool row_major = call.layout == dense_layout::row_major;
  spblas::operation operation = spblas::operation_of<T>(upper_case(options.transa));
  spblas::spblas_descriptor matrix = spblas::decode(options.descriptor.data());
  // Operation and triangle must flip together. A lower CSC matrix with the plain operation is
  // solved as an upper CSR matrix that is transposed.
  if (format == sparse_format::csc) {
    operation = operation.flipped();
    matrix = matrix.flipped();
  }
  // The kernel is chosen as if the index base matched the layout, zero for row-major and one for
  // column-major, and shift is 1 when it does not. A one-based matrix with row-major operands
  // gives false != true, so 1. This must come before letters_for, which reads the changed
  // descriptor.
  const int shift = std::exchange(matrix.zero_based, row_major) != row_major;

  // The kernel for a non-unit diagonal applies alpha itself. If the copy did so too, alpha 2 would
  // count as 4.
  const bool kernel_scales = is_diagonal(call.descr.type) && !matrix.unit;
  spblas::copy_and_scale(spblas::lines_of(a.rows, call.columns, row_major), !kernel_scales,
                         call.alpha, call.x, call.ldx, call.y, call.ldy);
  // For an identity the scaled copy in y is already the solution.
  if (matrix.is_identity()) return;

  const auto letters = spblas::letters_for<T>(operation, matrix);
  const shifted_arrays<T> arrays(a, a.rows);
  // The kernel solves in place: y holds the right-hand side on entry and the solution on return.
  spblas::csr_kernels<T>().sm[letters](&a.rows, &call.columns, &call.alpha, arrays.values,
                                       arrays.indices, a.rows_start, a.rows_end, call.y, &call.ldy,
                                       &shift);
}

template <class T>
void coo_trsm(const sparse_coo_record& a, const solve_call<T>& call) {
  const classic_options options(call.operation, call.descr, a.index_base);
  layer::coosm(options.transa, a.rows, call.columns, call.alpha, options.descriptor.data(),
               a.values.as<T>(), a.row_indx, a.col_indx, a.nnz, call.x, call.ldx, call.y, call.ldy);
}

template <class T>
void csc_trsm(const sparse_storage_record& a, const solve_call<T>& call) {
  const classic_options options(call.operation, call.descr, a.index_base);
  const shifted_arrays<T> arrays(a, a.rows);
  layer::cscsm(options.transa, a.rows, call.columns, call.alpha, options.descriptor.data(),
               arrays.values, arrays.indices, a.rows_start, a.rows_end, call.x, call.ldx, call.y,
               call.ldy);
}

template <class T>
int bsr_trsm(const sparse_storage_record& a, const solve_call<T>& call) {
  const auto solve = [&](sparse_matrix_descr descr) {
    const classic_options options(call.operation, descr, a.index_base);
    const shifted_arrays<T> arrays(a, a.rows);
    layer::bsrsm(options.transa, a.rows, call.columns, a.block_size, call.alpha,
                 options.descriptor.data(), arrays.values, arrays.indices, a.rows_start, a.rows_end,
                 call.x, call.ldx, call.y, call.ldy);
  };
  if (call.operation == op::conjugate_transposed && !is_diagonal(call.descr.type)) {
    solve({matrix_type::diagonal, fill_mode::lower, diag_type::unit});
    return status::unsupported;
  }
  if (needs_block_solve(call)) {
    return block_solve(a, call, call.descr.fill == fill_mode::lower ? 'L' : 'U');
  }
  solve(call.descr);
  return status::ok;
}

/// For the operands that no COO kernel takes.
template <class T>
void coo_trsm_by_columns(const sparse_coo_record& a, const solve_call<T>& call) {
  // The product is formed in 64 bits because it can exceed int: 100000 entries times 50000 columns
  // are 5000000000.
  const bool is_small = std::int64_t{a.nnz} * call.columns < fewest_entries_for_threads;
  // A thread beyond the number of columns would have nothing to solve.
  const int threads = is_small ? 1 : std::min(zeb_serv_get_max_threads(), call.columns);
  run_region(threads, [&](int index, int parts) {
    // The region already spreads the columns over threads, so the drivers called inside each part
    // are held to one.
    const thread_override serial(1);
    const share own = balanced_share(index, parts, call.columns);
    for (int j = own.first; j < own.end(); ++j) {
      // Column j starts j * ldy cells into y, and likewise for x, which holds only for
      // column-major operands. trsm_by_format calls this for no others. The inner call leaves out
      // layout and columns, as it solves a single vector.
      coo_trsv<T>(a, {call.operation, call.alpha, call.a, call.descr, at(call.x, call.ldx, 0, j),
                      at(call.y, call.ldy, 0, j)});
    }
  });
}

}  // namespace

template <class T>
int trsv_by_format(const solve_call<T>& call) {
  const sparse_matrix_handle& a = call.a;
  // Missing values are reported even for an empty matrix, since this test comes first.
  if (!has_values(a)) return status::unsupported;
  if (a.rows == 0) return status::ok;
  switch (a.format) {
    case sparse_format::coo:
      coo_trsv(*a.coo_record, call);
      break;
    case sparse_format::csr:
      compressed_trsv(layer::csrsv, *a.own_record, call);
      break;
    case sparse_format::csc:
      compressed_trsv(layer::cscsv, *a.own_record, call);
      break;
    case sparse_format::bsr:
      // Only the BSR road has a status of its own to pass on; the others end in ok below.
      return bsr_trsv(*a.own_record, call);
  }
  return status::ok;
}

template <class T>
int trsm_by_format(const solve_call<T>& call) {
  const sparse_matrix_handle& a = call.a;
  // The classic drivers take zero-based matrices with row-major operands, and the reverse.
  const bool row_major = call.layout == dense_layout::row_major;
  // Zero-based COO with column-major operands is crossed and is solved column by column. One-based
  // COO with row-major operands is crossed too, but is refused below. CSR never counts as crossed,
  // because compressed_trsm takes both layouts for either index base.
  const bool is_crossed = a.format != sparse_format::csr && row_major != (a.indexing == 0);
  const bool is_bsr = a.format == sparse_format::bsr;
  if (!has_values(a) || (is_crossed && (row_major || is_bsr))) return status::unsupported;
  if (is_bsr && call.descr.type == matrix_type::block_diagonal) return status::unsupported;
  // This follows the tests for support, so an unsupported call is refused even when the matrix is
  // empty.
  if (a.rows == 0) return status::ok;

  if (is_bsr) return bsr_trsm(*a.own_record, call);
  if (a.format == sparse_format::coo) {
    is_crossed ? coo_trsm_by_columns(*a.coo_record, call) : coo_trsm(*a.coo_record, call);
  } else if (a.format == sparse_format::csc && !is_crossed) {
    csc_trsm(*a.own_record, call);
  } else {
    // This takes CSR in either layout and the crossed CSC case, which the classic CSC driver
    // cannot serve.
    compressed_trsm(a.format, *a.own_record, call);
  }
  return status::ok;
}

// The templates are defined in this source, so callers elsewhere can link only the value types
// instantiated here.
#define ZEB_INSTANTIATE(p, T, R)                     \
  template int trsv_by_format(const solve_call<T>&); \
  template int trsm_by_format(const solve_call<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::sparse
