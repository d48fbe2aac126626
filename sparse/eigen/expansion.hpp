/// A Krylov basis and its projected matrix, grown column by column: by Lanczos's recurrence for a
/// symmetric operator, by Arnoldi's process for a pencil.
#pragma once

#include "sparse/eigen/found_pairs.hpp"

namespace zeb::sparse::eigen {

enum class basis_use {
  /// No reorthogonalization under Lanczos, and a breakdown is judged by the width of the spectrum.
  bounds,
  /// It must stay orthonormal, so a residual that lost one digit is a breakdown too: in the next
  /// column the rounding of what was subtracted would grow with every restart.
  krylov_schur
};

template <class T>
class krylov_basis {
 public:
  /// An empty basis with room for `size` columns, the first of which will come from `numbers`.
  krylov_basis(linear_operator<T>& op, int size, basis_use use, int tolerance,
               random_stream numbers);

  /// Adds columns until the basis is full or breaks down. Returns whether it broke down.
  bool expand();

  /// After a breakdown: makes the residual a sound next column, or replaces it by a random one that
  /// is not coupled to the basis.
  void repair();

  /// Empties the basis, for a search that does without these pairs. They must outlive it.
  void start_anew(const found_pairs<T>& hidden);

  /// Keeps the first `kept` columns of V Q; `work` has room for them. The caller sees to the
  /// projected matrix.
  void compress(const T* q, int kept, T* work);

  /// Y := the first `results` columns of V Z.
  void combine(const T* z, int results, T* y) const;

  /// h := V^T x.
  void project(const T* x, T* h) const;

  int count() const { return count_; }

  /// It stands for the norm of the operator.
  double largest_image() const { return largest_image_; }

  /// Between the last column and the next one.
  double coupling() const { return coupling_; }

  /// The projected matrix has `size` rows. Entries are added to those of a new row and column.
  T& projected(int i, int j) const { return *at(projected_.data(), size_, i, j); }

  const long_vectors<T>& vectors() const { return vectors_; }

 private:
  T* column(int j) const { return at(columns_.data(), vectors_.stride(), 0, j); }

  /// Both orthogonalize the image of the new column c, and return the norm of its coefficients.
  double lanczos_step(int c);
  double arnoldi_step(int c);

  /// One pass of Gram-Schmidt against the first columns; the coefficients stay in `h_`.
  void orthogonalize(int columns, multiple<T> known = {});

  /// The norm of a residual that is nothing but rounding.
  double noise() const;

  bool is_breakdown(double image_norm) const;

  linear_operator<T>& op_;
  const found_pairs<T>* hidden_ = nullptr;
  int size_, count_ = 0;
  basis_use use_;
  double threshold_;
  random_stream numbers_;
  long_vectors<T> vectors_;
  array<T> columns_, projected_, h_;

  /// Divided by its norm it is the next column.
  array<T> residual_;
  double residual_norm_ = 0, coupling_ = 0;
  /// The largest norm of Op v so far, and the largest coupling.
  double largest_image_ = 0, largest_coupling_ = 0;
  /// Whether the last column is the only one that is coupled to the next.
  bool is_chained_ = false;
};

}  // namespace zeb::sparse::eigen
