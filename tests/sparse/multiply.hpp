/// The model of the products of a handle with a vector or a dense matrix.
#pragma once

#include <vector>

#include "tests/sparse/handles.hpp"
#include "zeb_core/sparse/product_forms.hpp"

namespace zeb::test {

namespace op = zeb::sparse::op;
namespace status = zeb::sparse::status;
namespace dense_layout = zeb::sparse::dense_layout;

// General comes first with a single entry, since its fill and diag are not varied. The loop counts
// from symmetric to block_diagonal, so the constants of these types must be consecutive.
inline std::vector<sparse_matrix_descr> all_descriptors() {
  std::vector<sparse_matrix_descr> all{general};
  for (int type = matrix_type::symmetric; type <= matrix_type::block_diagonal; ++type) {
    for (const int fill : {fill_mode::lower, fill_mode::upper, fill_mode::full}) {
      // A type that does not read the fill would yield the same model for each of the three, so it
      // is listed with lower only.
      if (fill != fill_mode::lower && !zeb::sparse::reads_fill(type)) continue;
      for (const int diag : {diag_type::non_unit, diag_type::unit})
        all.push_back({type, fill, diag});
    }
  }
  return all;
}

inline std::string describe_call(int operation, sparse_matrix_descr descr) {
  return describe("operation", operation, "type", descr.type, "fill", descr.fill, "diag",
                  descr.diag);
}

/// The entries of op(A) for a descriptor. They may share places, and diagonal blocks are transposed
/// with the matrix.
template <class T>
sparse<T> model_of(const sparse<T>& stored, int block_size, int operation,
                   sparse_matrix_descr descr) {
  // The matrix may be rectangular; `order` is the length of its main diagonal.
  const int type = descr.type, order = std::min(stored.rows, stored.columns);
  // For the types numbered from diagonal upwards, whole blocks make up the diagonal. With blocks
  // of 2 the entry (3, 2) belongs to it, since 3 / 2 == 2 / 2; with a size of 1 only i == j does.
  const int size = type >= matrix_type::diagonal ? block_size : 1;
  const bool unit = type != matrix_type::general && descr.diag == diag_type::unit;
  const bool hermitian = type == matrix_type::hermitian;
  const bool mirrored = hermitian || type == matrix_type::symmetric;

  sparse<T> a{stored.rows, stored.columns};
  for (const auto& [i, j, value] : stored.entries) {
    if (type == matrix_type::general) {
      a.entries.push_back({i, j, value});
    } else if (i / size == j / size) {
      // A unit diagonal drops what is stored here, for block types the whole diagonal block, and
      // the ones follow after the loop. A Hermitian diagonal counts by its real part alone.
      if (!unit) a.entries.push_back({i, j, hermitian ? T{std::real(value)} : value});
    } else if (zeb::sparse::reads_fill(type) && (i > j) == (descr.fill == fill_mode::lower)) {
      // The test above treats a full fill like upper, because it only asks whether the fill is
      // lower. An entry outside the leading square has no mirror image: in a 6 x 18 matrix (2, 9)
      // is left out, as there is no row 9.
      if (mirrored && std::max(i, j) >= order) continue;
      a.entries.push_back({i, j, value});
      if (mirrored) a.entries.push_back({j, i, hermitian ? conjugate(value) : value});
    }
  }
  // These ones replace the dropped diagonal, so each place gets its 1 whether or not anything was
  // stored there.
  for (int i = 0; unit && i < order; ++i) a.entries.push_back({i, i, T{1}});
  if (operation == op::conjugate_transposed) {
    for (entry<T>& e : a.entries) e.value = conjugate(e.value);
  }
  return operation == op::plain ? a : transposed(a);
}

/// The operands of a product with op(A), and its result. With a beta of 0, Y holds NaN. X has at
/// least as many rows as Y, which the dot product needs.
template <class T>
struct product_case {
  static constexpr T alpha = number<T>(2, -1);

  product_case(const sparse<T>& op_a, bool with_beta, int columns = 1)
      : beta(with_beta ? number<T>(-1, 2) : T{0}),
        x(integer_matrix<T>(std::max(op_a.rows, op_a.columns), columns, 5)),
        y(with_beta ? integer_matrix<T>(op_a.rows, columns, 6)
                    : matrix<T>(op_a.rows, columns, not_a_number<T>)),
        expected(y) {
    // A beta of 0 must overwrite Y. Computing beta * y here would turn the NaN in Y into an
    // expected NaN.
    expected.fill([&](int i, int j) { return with_beta ? beta * y(i, j) : T{0}; });
    for (const auto& [i, k, value] : op_a.entries) {
      // Summing entry by entry lets op_a hold several entries for one place.
      for (int j = 0; j < columns; ++j) expected(i, j) += alpha * value * x(k, j);
    }
  }

  /// Each of these expects the result, or else this refusal and an untouched Y.
  testing::AssertionResult mv(sparse_matrix_handle* a, int operation, sparse_matrix_descr descr,
                              int refusal = status::ok) const {
    // The call works on a copy, so one case serves many calls and judge can still compare with the
    // original Y.
    matrix<T> result = y;
    const int answer = layer::sparse_mv(operation, alpha, a, descr, x.data(), beta, result.data());
    return judge(answer, refusal, result);
  }

  testing::AssertionResult dotmv(sparse_matrix_handle* a, int operation, sparse_matrix_descr descr,
                                 int refusal = status::ok) const {
    matrix<T> result = y;
    // The mark shows whether a refused call wrote to d.
    T d = matrix<T>::mark;
    const int answer =
        layer::sparse_dotmv(operation, alpha, a, descr, x.data(), beta, result.data(), &d);
    if (d != (answer == status::ok ? expected_dot() : matrix<T>::mark))
      return testing::AssertionFailure() << describe("d is", d, "and not", expected_dot());
    return judge(answer, refusal, result);
  }

  testing::AssertionResult mm(sparse_matrix_handle* a, int operation, sparse_matrix_descr descr,
                              int layout, int refusal = status::ok) const {
    // Both operands are rearranged for the call, and the result is turned back before it is
    // compared, so `expected` is needed in one layout only.
    const bool row_major = layout == dense_layout::row_major;
    const matrix<T> input = in_layout(x, row_major);
    matrix<T> result = in_layout(y, row_major);
    const int answer = layer::sparse_mm(operation, alpha, a, descr, layout, input.data(),
                                        x.columns(), input.ld(), beta, result.data(), result.ld());
    // This is tested on the very array that the call wrote to, and also when the call was refused.
    if (!result.frame_intact()) return testing::AssertionFailure() << "the frame was written to";
    return judge(answer, refusal, in_layout(result, row_major));
  }

  T expected_dot() const {
    T sum{0};
    // X is conjugated and only the first column counts. The loop runs over the rows of Y, which is
    // why X may not have fewer.
    for (int i = 0; i < expected.rows(); ++i) sum += conjugate(x(i, 0)) * expected(i, 0);
    return sum;
  }

  T beta;
  // The order matters: `expected` is initialized as a copy of y and gets its size from it.
  matrix<T> x, y, expected;

 private:
  testing::AssertionResult judge(int answer, int refusal, const matrix<T>& result) const {
    if (answer != refusal)
      return testing::AssertionFailure() << describe("status", answer, "and not", refusal);
    // A refusal that was asked for still has to leave Y as it was.
    return same(result, answer == status::ok ? expected : y);
  }
};

/// Announces mv, dotmv and mm in both layouts.
inline void set_product_hints(sparse_matrix_handle* a, int operation, sparse_matrix_descr descr,
                              int calls) {
  EXPECT_EQ(zeb_sparse_set_mv_hint_i4(a, operation, descr, calls), status::ok);
  EXPECT_EQ(zeb_sparse_set_dotmv_hint_i4(a, operation, descr, calls), status::ok);
  for (const int layout : {dense_layout::row_major, dense_layout::column_major}) {
    EXPECT_EQ(zeb_sparse_set_mm_hint_i4(a, operation, descr, layout, 3, calls), status::ok);
  }
}

inline void optimize_products(sparse_matrix_handle* a, int operation, sparse_matrix_descr descr,
                              int calls) {
  // The hints must be in place before optimize runs, as it prepares the handle for the calls they
  // announce.
  set_product_hints(a, operation, descr, calls);
  EXPECT_EQ(zeb_sparse_optimize_i4(a), status::ok);
}

/// `per_row` random entries in each row, none farther than `reach` from the diagonal.
template <class T>
sparse<T> integer_band(int order, int per_row, int reach) {
  // The fixed seed gives the same matrix on every run.
  random_numbers numbers(7);
  sparse<T> a{order, order};
  for (int i = 0; i < order; ++i) {
    for (int k = 0; k < per_row; ++k) {
      // A column beyond either end is dropped, so rows near the corners may get fewer than
      // `per_row` entries. Two draws may also hit the same column, which leaves duplicates.
      const int j = i + static_cast<int>(numbers() * reach);
      if (j >= 0 && j < order) a.entries.push_back({i, j, numbers.next_integer<T>()});
    }
  }
  return a;
}

}  // namespace zeb::test
