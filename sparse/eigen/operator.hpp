/// The operators whose eigenpairs are sought: A, its two Gram operators, and B^-1 A.
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "sparse/eigen/factor.hpp"
#include "zeb/sparse.hpp"

namespace zeb::sparse::eigen {

/// Of A A^T, or of A^T A.
enum class gram_side { left, right };

template <class T>
class linear_operator {
 public:
  explicit linear_operator(described_matrix matrix) : a_(matrix), length_(matrix.rows()) {}

  linear_operator(described_matrix matrix, sparse_gv_factor_record<T>& b)
      : a_(matrix), b_(&b), length_(matrix.rows()), between_length_(length_) {}

  linear_operator(described_matrix matrix, gram_side side)
      : a_(matrix),
        is_gram_(true),
        inner_(side == gram_side::left ? op::transposed : op::plain),
        outer_(side == gram_side::left ? op::plain : op::transposed),
        length_(side == gram_side::left ? matrix.rows() : matrix.cols()),
        between_length_(side == gram_side::left ? matrix.cols() : matrix.rows()) {}

  int length() const { return length_; }
  bool is_gram() const { return is_gram_; }
  /// Of what `apply_inner` makes.
  int inner_length() const { return between_length_; }
  described_matrix matrix() const { return a_; }

  /// Those of the matrix that a product passes.
  std::int64_t entries() const {
    const sparse_storage_record& record = *a_.handle->own_record;
    return record.nnz * record.block_area();
  }

  /// Null except for a pencil, whose operator is not symmetric.
  sparse_gv_factor_record<T>* factor() const { return b_; }

  /// From here on a pencil whose B is very uneven is (S A S, S B S), where S brings the diagonal of
  /// B near its least element, and its vectors are S^-1 x. Otherwise a node that a huge penalty
  /// holds would move by less than the rounding of the others, and yet outweigh them in the metric
  /// of B.
  void balance() {
    if (b_ == nullptr) return;
    array<T> diagonal = diagonal_of(b_->triangle);
    const auto [least, largest] = std::minmax_element(diagonal.begin(), diagonal.end());
    const bool is_even = *largest * std::sqrt(std::numeric_limits<T>::epsilon()) <= *least;
    if (is_even || !(*least > 0)) return;
    // Powers of 2 cost no digits, and none above 1 leads out of the range.
    const int unit = std::ilogb(*least);
    for (T& d : diagonal) d = std::ldexp(T{1}, (unit - std::ilogb(d)) / 2);
    scale_ = std::move(diagonal);
    scaled_ = array<T>(length_);
  }

  /// Makes S^-1 x the caller's x.
  void scale(T* x) const {
    for (std::size_t i = 0; i < scale_.size(); ++i) x[i] *= scale_[i];
  }

  /// What a residual, or B x, is to the caller. The next call of any function may overwrite it.
  const T* as_given(const T* r) { return scaled_by(std::divides<T>(), r); }

  /// The most by which an element of a vector may count in the caller's B x.
  double largest_of_metric() const {
    double largest = 0;
    for (const T value : b_->triangle.values) largest = std::max(largest, std::abs(double{value}));
    return is_balanced() ? largest * *std::min_element(scale_.begin(), scale_.end()) : largest;
  }

  void apply(const T* x, T* y) {
    T* const between = between_for(1);
    multiply(outer_, T{1}, a_, is_gram_ ? apply_inner(x, between) : scaled(x), T{0}, y);
    if (b_ != nullptr) b_->solve(1, y, between);
    unscale(y);
  }

  /// The first half of a Gram operator. Returns y.
  const T* apply_inner(const T* x, T* y) const {
    multiply(inner_, T{1}, a_, x, T{0}, y);
    return y;
  }

  /// The residual of x for a Gram operator, from its image, which `apply_inner` has made.
  void residual_of_image(const T* x, const T* image, T theta, T* r) const {
    std::copy_n(x, length_, r);
    multiply(outer_, T{1}, a_, image, -theta, r);
  }

  /// A block lies by rows, except for a pencil, whose solver wants columns.
  void apply_block(int columns, const T* x, T* y) {
    T* const between = between_for(columns);
    if (is_gram_) multiply_block(inner_, columns, x, between);
    multiply_block(outer_, columns, is_gram_ ? between : x, y);
    if (b_ != nullptr) b_->solve(columns, y, between);
  }

  /// y := B x for a pencil, else x.
  void apply_metric(const T* x, T* y) {
    b_ != nullptr ? multiply(op::plain, T{1}, b_->matrix, scaled(x), T{0}, y)
                  : void(std::copy_n(x, length_, y));
    scale(y);
  }

  /// Completes a residual, where `r` holds what `apply_metric` makes of x.
  void subtract_from_image(const T* x, T theta, T* r) {
    unscale(r);
    multiply(outer_, T{1}, a_, is_gram_ ? apply_inner(x, between_for(1)) : scaled(x), -theta, r);
    scale(r);
  }

  /// r := Op x - theta x, or for a pencil A x - theta B x.
  void residual(const T* x, T theta, T* r) {
    apply_metric(x, r);
    subtract_from_image(x, theta, r);
  }

 private:
  static array<T> diagonal_of(const upper_triangle<T>& b) {
    array<T> diagonal(b.n, T{0});
    for (int i = 0; i < b.n; ++i) {
      for (int p = b.ia[i] - 1; p < b.ia[i + 1] - 1; ++p)
        if (b.ja[p] == i + 1) diagonal[i] += b.values[p];
    }
    return diagonal;
  }

  bool is_balanced() const { return !scale_.empty(); }

  void unscale(T* x) const {
    for (std::size_t i = 0; i < scale_.size(); ++i) x[i] /= scale_[i];
  }

  const T* scaled(const T* x) { return scaled_by(std::multiplies<T>(), x); }

  template <class Operation>
  const T* scaled_by(Operation operation, const T* x) {
    if (!is_balanced()) return x;
    std::transform(x, x + length_, scale_.begin(), scaled_.begin(), operation);
    return scaled_.data();
  }

  static void multiply(int operation, T alpha, described_matrix m, const T* x, T beta, T* y) {
    require_ok(layer::sparse_mv(operation, alpha, m.handle, m.descr, x, beta, y));
  }

  /// BSR serves only some layouts of a dense block; a copy in CSR serves them all.
  void multiply_block(int operation, int columns, const T* x, T* y) {
    const int layout = b_ != nullptr ? dense_layout::column_major : dense_layout::row_major;
    const int ld = b_ != nullptr ? length_ : columns;
    const auto multiply_by = [&](sparse_matrix_handle* m) {
      return layer::sparse_mm(operation, T{1}, m, a_.descr, layout, x, columns, ld, T{0}, y, ld);
    };
    if (!csr_copy_) {
      const int result = multiply_by(a_.handle);
      const bool means_the_same_in_csr = a_.descr.type <= matrix_type::triangular;
      if (result != status::unsupported || !means_the_same_in_csr) return require_ok(result);
      csr_copy_ = csr_copy_of(a_.handle);
    }
    require_ok(multiply_by(csr_copy_.get()));
  }

  /// Holds the inner product of a Gram operator, or is the solver's work space.
  T* between_for(int columns) {
    const std::size_t needed = elements(between_length_, columns);
    if (!between_ || between_.size() < needed) between_ = array<T>(needed);
    return between_.data();
  }

  described_matrix a_;
  sparse_gv_factor_record<T>* b_ = nullptr;
  bool is_gram_ = false;
  int inner_ = op::plain, outer_ = op::plain;
  int length_, between_length_ = 0;
  array<T> between_, scale_, scaled_;
  owned_handle csr_copy_;
};

}  // namespace zeb::sparse::eigen
