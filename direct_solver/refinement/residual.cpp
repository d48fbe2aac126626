/// The product y = op(A) x of the solver's residuals, by the classic sparse BLAS.

#include <cstdlib>

#include "zeb/spblas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/direct_solver/substitution.hpp"

namespace zeb::direct_solver {
namespace {

// Multiplies the solver's matrix, stored by entries or by square blocks, by the columns of x and
// overwrites y with the result. An exported entry packs its arguments into a residual_product, and
// multiply derives the two BLAS letters from the matrix type and the system before it picks one of
// four BLAS drivers. The index arrays come in one-based on every path. Row-major blocks alone have
// them lowered for the length of the call, so ia and ja must be writable.
template <class T>
struct residual_product {
  transposition system;
  int n, nrhs, mtype, block_size;
  bool zero_based;     ///< Only blocks care: they are row-major then.
  bool as_one_matrix;  ///< Even a single column goes to the driver for several.
  int* ia;
  int* ja;
  const T* a;
  const T* x;
  T* y;

  // Odd types count as general, negative ones too, because their remainder is -1 and not 0. Of the
  // even types only 4 and -4 are Hermitian, and only for a complex T: 6 gives S, and so does 4
  // with real values.
  char matrix_letter() const {
    if (mtype % 2 != 0) return 'G';
    return is_complex<T> && std::abs(mtype) == 4 ? 'H' : 'S';
  }

  /// A transposition that leaves the matrix as it is counts as none.
  char trans_letter() const {
    if (system == transposition::none) return 'N';
    // A symmetric matrix equals its transpose and a Hermitian one its adjoint, so those pairs give
    // N. Crossed pairs keep their letter: H with a transposed system gives T, and complex S with
    // an adjoint one gives C. For real values an adjoint system is already T here.
    const char letter = is_complex<T> && system == transposition::adjoint ? 'C' : 'T';
    return matrix_letter() == (letter == 'C' ? 'H' : 'S') ? 'N' : letter;
  }
};

/// Makes one-based index arrays zero-based while it lives.
class zero_based_indices {
 public:
  // The entry count is taken from ia[n] before the shift, as afterwards ia[n] is one lower and the
  // restoring shift would miss the last entry.
  zero_based_indices(int n, int* ia, int* ja) : n_(n), entries_(ia[n] - 1), ia_(ia), ja_(ja) {
    shift(-1);
  }
  ~zero_based_indices() { shift(1); }

  // A copy would raise the arrays a second time when it is destroyed.
  zero_based_indices(const zero_based_indices&) = delete;
  zero_based_indices& operator=(const zero_based_indices&) = delete;

 private:
  void shift(int by) const {
    for (int i = 0; i <= n_; ++i) ia_[i] += by;
    for (int e = 0; e < entries_; ++e) ja_[e] += by;
  }

  int n_, entries_;
  int* ia_;
  int* ja_;
};

template <class T>
void multiply(const residual_product<T>& p) {
  const bool row_major = p.zero_based && p.block_size > 1;
  const char trans = p.trans_letter();
  const char descriptor[6] = {p.matrix_letter(), 'U', 'N', row_major ? 'C' : 'F'};
  // The distance between columns of x and y: 100 block rows of size 3 give 300.
  const int n = p.n, rows = p.n * p.block_size;
  const bool one_vector = p.nrhs == 1 && !p.as_one_matrix;
  const auto multiply_blocks_by_column = [&](int j) {
    layer::bsrmv(trans, n, n, p.block_size, T{1}, descriptor, p.a, p.ja, p.ia, p.ia + 1,
                 at(p.x, rows, 0, j), T{0}, at(p.y, rows, 0, j));
  };

  if (row_major) {
    // The zero-based driver for several vectors would take them as row-major too.
    const zero_based_indices lowered(n, p.ia, p.ja);
    for (int j = 0; j < p.nrhs; ++j) multiply_blocks_by_column(j);
  } else if (p.block_size > 1 && one_vector) {
    multiply_blocks_by_column(0);
  } else if (p.block_size > 1) {
    layer::bsrmm(trans, n, p.nrhs, n, p.block_size, T{1}, descriptor, p.a, p.ja, p.ia, p.ia + 1,
                 p.x, rows, T{0}, p.y, rows);
  } else if (one_vector) {
    layer::csrmv(trans, n, n, T{1}, descriptor, p.a, p.ja, p.ia, p.ia + 1, p.x, T{0}, p.y);
  } else {
    layer::csrmm(trans, n, p.nrhs, n, T{1}, descriptor, p.a, p.ja, p.ia, p.ia + 1, p.x, n, T{0},
                 p.y, n);
  }
}

}  // namespace
}  // namespace zeb::direct_solver

#define ZEB_EXPORT_PRODUCT(sp, c, T, R)                                                        \
  ZEB_DEFINE_LONG(                                                                             \
      ZEB_KIV_AMUXY(zeb_kiv_##sp##c##amuxy_vortane, T, R),                                     \
      zeb::direct_solver::multiply<T>({.system = zeb::direct_solver::transposition_of(*trans), \
                                       .n = *n,                                                \
                                       .nrhs = *nrhs,                                          \
                                       .mtype = *mtype,                                        \
                                       .block_size = *block_size,                              \
                                       .zero_based = *zero_based == 1,                         \
                                       .as_one_matrix = options[2] > 0,                        \
                                       .ia = ia,                                               \
                                       .ja = ja,                                               \
                                       .a = a,                                                 \
                                       .x = x,                                                 \
                                       .y = y}))
ZEB_KIV_FOR_ALL_PREFIXES(ZEB_EXPORT_PRODUCT)
