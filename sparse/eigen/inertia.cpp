/*
 * Counts eigenvalues by factorizing A - sigma B at both ends of an interval and subtracting the
 * numbers of positive pivots' signs that the solver reports. A plain matrix gets an explicit
 * identity as its B, so both cases share one path. Errors do not reach the caller as exceptions:
 * they end as a result without a number, which may also say that further tries are pointless.
 */
#include "sparse/eigen/inertia.hpp"

#include <numeric>

namespace zeb::sparse::eigen {
namespace {

/// The identity in the format, base and blocks of a handle.
template <class T>
class identity_arrays {
 public:
  explicit identity_arrays(described_matrix like)
      : like_(like),
        indices_(like.handle->rows + std::size_t{1}),
        values_(elements(like.rows(), like.block_size()), T{0}) {
    // Entry i is where row i begins, entry i + 1 where it ends, and entry i also names its column.
    // For three rows and base 1 the array is 1, 2, 3, 4: row 2 runs from 2 to 3 and holds column
    // 2.
    std::iota(indices_.begin(), indices_.end(), like.handle->indexing);
    const int size = like.block_size();
    // `i` counts scalar rows, and each takes `size` values. With 2 by 2 blocks and 4 rows the ones
    // fall on places 0, 3, 4 and 7, the diagonals of two blocks.
    for (int i = 0; i < like.rows(); ++i) *at(values_.data(), size, i % size, i) = 1;
  }

  /// The pointers serve as the columns too.
  owned_handle handle() const {
    const int base = like_.handle->indexing, n = like_.handle->rows;
    // An identity block reads the same in either layout, so the values need not depend on this
    // choice.
    const int layout = base == 0 ? dense_layout::row_major : dense_layout::column_major;
    int* const index = indices_.data();
    return new_handle([&](auto unit) {
      return like_.handle->format == sparse_format::csr
                 ? layer::sparse_create_csr(unit, base, n, n, index, index + 1, index,
                                            values_.data())
                 : layer::sparse_create_bsr(unit, base, layout, n, n, like_.block_size(), index,
                                            index + 1, index, values_.data());
    });
  }

 private:
  described_matrix like_;
  array<int> indices_;
  array<T> values_;
};

// The ends that `place_interval` passes are already rounded to T, so the cast of sigma loses
// nothing and the count holds for the very interval that is returned. The sum is read with the
// descriptor of A.
template <class T>
upper_triangle<T> shifted_matrix(described_matrix a, sparse_matrix_handle* b, double sigma) {
  const owned_handle sum = new_handle(
      [&](auto c) { return layer::sparse_add(op::plain, b, static_cast<T>(-sigma), a.handle, c); });
  return to_csr<T>({sum.get(), a.descr});
}

template <class T>
std::optional<int> positive_eigenvalues(const upper_triangle<T>& a) {
  triangle_solver<T> solver(a);
  solver.parameters[ZEB_KIV_CHECK_VALUES] = 1;
  // A failed factorization has no usable count of signs, so it gives none rather than 0.
  if (solver.run(ZEB_KIV_ANALYSE_AND_FACTORIZE) != 0) return std::nullopt;
  return solver.parameters[ZEB_KIV_POSITIVE];
}

// With eigenvalues 1, 2, 3, 4 and the range (1.5, 3.5], 3 lie above the low end and 1 above the
// high end, which leaves 2. A failure at the high end saves the second factorization.
template <class T>
inertia_count count_against(described_matrix a, sparse_matrix_handle* b, interval range) {
  const auto above_high = positive_eigenvalues(shifted_matrix<T>(a, b, range.high));
  if (!above_high) return {std::nullopt, true};
  const auto above_low = positive_eigenvalues(shifted_matrix<T>(a, b, range.low));
  if (!above_low) return {std::nullopt, true};
  return {*above_low - *above_high};
}

}  // namespace

template <class T>
inertia_count count_by_inertia(const linear_operator<T>& op, interval range) noexcept {
  const described_matrix a = op.matrix();
  inertia_count count;
  if (op.factor() != nullptr) {
    // If forming the matrices throws, `count` keeps its initial state: no number, but not hopeless
    // either, so the caller may try another interval.
    status_of([&] { count = count_against<T>(a, op.factor()->matrix.handle, range); });
    return count;
  }
  return unless_refused(inertia_count{std::nullopt, true}, [&] {
    const identity_arrays<T> identity(a);
    status_of([&] { count = count_against<T>(a, identity.handle().get(), range); });
    return count;
  });
}

template inertia_count count_by_inertia(const linear_operator<float>&, interval) noexcept;
template inertia_count count_by_inertia(const linear_operator<double>&, interval) noexcept;

}  // namespace zeb::sparse::eigen
