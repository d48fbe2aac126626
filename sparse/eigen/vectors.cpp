#include "sparse/eigen/vectors.hpp"

#include <cmath>
#include <limits>

#include "zeb_core/blas.hpp"
#include "zeb_core/magnitude.hpp"

namespace zeb::sparse::eigen {
namespace {

/// By the much faster dot product, unless the squares leave the range.
template <class T>
double norm_of_block(int count, const T* x) {
  using limits = std::numeric_limits<T>;
  const T squares = core::dot(count, x, 1, x, 1);
  const bool is_safe =
      squares > limits::min() / (limits::epsilon() * limits::epsilon()) && squares <= limits::max();
  return is_safe || std::isnan(squares) ? std::sqrt(double{squares}) : core::nrm2(count, x, 1);
}

template <class T>
void subtract(multiple<T> known, row_block rows, T* w) {
  if (known.vector == nullptr) return;
  core::axpy(rows.count, static_cast<T>(-known.factor), known.vector + rows.first, 1,
             w + rows.first, 1);
}

}  // namespace

template <class T>
long_vectors<T>::long_vectors(std::ptrdiff_t length, int columns)
    : length_(length),
      blocks_(static_cast<int>(blocks_for(length, block_length))),
      block_results_(blocks_),
      block_projections_(elements(blocks_, columns)) {}

template <class T>
int long_vectors<T>::threads_for(int passes) const {
  constexpr std::ptrdiff_t least_elements_for_a_thread = 32768;
  const std::ptrdiff_t worthwhile =
      std::min<std::ptrdiff_t>(blocks_, length_ * passes / least_elements_for_a_thread);
  return static_cast<int>(std::clamp<std::ptrdiff_t>(worthwhile, 1, zeb_serv_get_max_threads()));
}

template <class T>
double long_vectors<T>::largest_magnitude(const T* x) const {
  for_each_block(1, [&](row_block rows) {
    double largest = 0;
    for (int i = 0; i < rows.count; ++i) largest = larger(largest, std::abs(x[rows.first + i]));
    block_results_[rows.index] = largest;
  });
  double largest = 0;
  for (const double result : block_results_) largest = larger(largest, result);
  return largest;
}

template <class T>
void long_vectors<T>::divide(const T* x, double divisor, T* y) const {
  for_each_block(2, [=](row_block rows) {
    const T by = static_cast<T>(divisor);
    for (std::ptrdiff_t i = rows.first; i < rows.first + rows.count; ++i) y[i] = x[i] / by;
  });
}

template <class T>
double long_vectors<T>::subtract_and_dot(multiple<T> known, T* w, const T* v) const {
  return sum(3, [=](row_block rows) {
    subtract(known, rows, w);
    return core::dot(rows.count, v + rows.first, 1, w + rows.first, 1);
  });
}

template <class T>
void long_vectors<T>::subtract_and_project(multiple<T> known, T* w, const T* basis, int columns,
                                           T* h) const {
  for_each_block(columns + 2, [&](row_block rows) {
    subtract(known, rows, w);
    if (columns == 0) return;
    core::gemv('T', rows.count, columns, T{1}, basis + rows.first, static_cast<int>(length_),
               w + rows.first, 1, T{0}, at(block_projections_.data(), columns, 0, rows.index), 1);
  });
  std::fill_n(h, columns, T{0});
  for (int index = 0; index < blocks_; ++index) {
    for (int j = 0; j < columns; ++j) h[j] += *at(block_projections_.data(), columns, j, index);
  }
}

template <class T>
double long_vectors<T>::subtract_columns(const T* basis, int columns, const T* h, T* w) const {
  for_each_block(columns + 1, [&](row_block rows) {
    if (columns > 0) {
      core::gemv('N', rows.count, columns, T{-1}, basis + rows.first, static_cast<int>(length_), h,
                 1, T{1}, w + rows.first, 1);
    }
    block_results_[rows.index] = norm_of_block(rows.count, w + rows.first);
  });
  return norm_of_block(blocks_, block_results_.data());
}

template <class T>
void long_vectors<T>::combine_columns(T* basis, int columns, const T* z, int results, T* y,
                                      bool copy_back) const {
  const int n = static_cast<int>(length_);
  for_each_block(4 * (columns + results), [&](row_block rows) {
    core::gemm('N', 'N', rows.count, results, columns, T{1}, basis + rows.first, n, z, columns,
               T{0}, y + rows.first, n);
    for (int j = 0; copy_back && j < results; ++j) {
      std::copy_n(at(y, n, rows.first, j), rows.count, at(basis, n, rows.first, j));
    }
  });
}

template class long_vectors<float>;
template class long_vectors<double>;

}  // namespace zeb::sparse::eigen
