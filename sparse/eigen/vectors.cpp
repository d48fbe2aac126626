/*
 * Cuts long vectors into blocks of rows, runs a serial kernel on each and combines what the blocks
 * leave. Reductions write one slot per block in arrays that the object owns, and the calling
 * thread adds them up after the pass. Even const methods overwrite these slots, so two reductions
 * must not overlap on one object. Block bounds depend on the length alone, while the thread count
 * also weighs the work of a pass.
 */
#include "sparse/eigen/vectors.hpp"

#include <climits>
#include <cmath>
#include <limits>

#include "zeb_core/blas.hpp"
#include "zeb_core/magnitude.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::sparse::eigen {
namespace {

/// So many numbers fill whole cache lines, in either precision.
constexpr int whole_lines = 16;

/// By the much faster dot product, unless the squares leave the range.
template <class T>
double norm_of_block(int count, const T* x) {
  using limits = std::numeric_limits<T>;
  const T squares = core::dot(count, x, 1, x, 1);
  // The lower bound makes squares lost to underflow negligible. Zero, tiny and overflowed sums go
  // to nrm2, but a NaN is returned at once.
  const bool is_safe =
      squares > limits::min() / (limits::epsilon() * limits::epsilon()) && squares <= limits::max();
  return is_safe || std::isnan(squares) ? std::sqrt(double{squares}) : core::nrm2(count, x, 1);
}

template <class T>
void subtract(multiple<T> known, row_block rows, T* w) {
  // So an empty `known` never writes to w, which project() relies on when it casts const away.
  if (known.vector == nullptr) return;
  core::axpy(rows.count, static_cast<T>(-known.factor), known.vector + rows.first, 1,
             w + rows.first, 1);
}

template <class T>
ZEB_CLONED void divide_block(int count, const T* x, T divisor, T* y) {
  // Multiplying by 1 / divisor would round twice, and overflow for a subnormal divisor.
  for (int i = 0; i < count; ++i) y[i] = x[i] / divisor;
}

/// A short vector is still cut into enough blocks for several threads.
std::ptrdiff_t block_length_for(std::ptrdiff_t length) {
  constexpr std::ptrdiff_t shortest = 256, longest = 2048, wanted_blocks = 8;
  // Length 10000 gives 1250, rounded up to 1264: seven such blocks and one of 1152. Length 1000
  // gives 128, raised to 256.
  return std::clamp(round_up(blocks_for(length, wanted_blocks), whole_lines), shortest, longest);
}

}  // namespace

template <class T>
long_vectors<T>::long_vectors(std::ptrdiff_t length, int columns)
    : length_(length),
      block_length_(block_length_for(length)),
      blocks_(static_cast<int>(blocks_for(length, block_length_))),
      stride_(static_cast<int>(std::min<std::ptrdiff_t>(round_up(length, whole_lines), INT_MAX))),
      block_results_(blocks_),
      block_projections_(elements(blocks_, columns)) {}

template <class T>
int long_vectors<T>::threads_for(int passes) const {
  constexpr std::ptrdiff_t least_elements_for_a_thread = 16384;
  // For length 100000 and 3 passes this is min(49, 18) = 18, before the limit of available
  // threads.
  const std::ptrdiff_t worthwhile =
      std::min<std::ptrdiff_t>(blocks_, length_ * passes / least_elements_for_a_thread);
  return static_cast<int>(std::clamp<std::ptrdiff_t>(worthwhile, 1, zeb_serv_get_max_threads()));
}

template <class T>
double long_vectors<T>::largest_magnitude(const T* x) const {
  for_each_block(1, [&](row_block rows) {
    double largest = 0;
    // std::max(largest, NaN) would return `largest` and lose the NaN.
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
    divide_block(rows.count, x + rows.first, static_cast<T>(divisor), y + rows.first);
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
  for_each_block(
      columns + 2,
      [&](row_block rows) {
        subtract(known, rows, w);
        if (columns == 0) return;
        // Packed by the `columns` of this call, which must not exceed the constructor's. Each
        // block has its own column, so threads never add to the same element.
        T* const own = at(block_projections_.data(), columns, 0, rows.index);
        // The core has its fastest loop for a product that is added.
        std::fill_n(own, columns, T{0});
        core::gemv('T', rows.count, columns, T{1}, basis + rows.first, stride_, w + rows.first, 1,
                   T{1}, own, 1);
      },
      sweep::backward);
  std::fill_n(h, columns, T{0});
  for (int index = 0; index < blocks_; ++index) {
    for (int j = 0; j < columns; ++j) h[j] += *at(block_projections_.data(), columns, j, index);
  }
}

template <class T>
double long_vectors<T>::subtract_columns(const T* basis, int columns, const T* h, T* w) const {
  for_each_block(columns + 1, [&](row_block rows) {
    if (columns > 0) {
      core::gemv('N', rows.count, columns, T{-1}, basis + rows.first, stride_, h, 1, T{1},
                 w + rows.first, 1);
    }
    block_results_[rows.index] = norm_of_block(rows.count, w + rows.first);
  });
  // The norm of the block norms is that of w: blocks of norm 3 and 4 give 5.
  return norm_of_block(blocks_, block_results_.data());
}

template <class T>
void long_vectors<T>::combine_columns(const T* basis, int columns, const T* z, int results,
                                      T* y) const {
  for_each_block(4 * (columns + results), [&](row_block rows) {
    core::gemm('N', 'N', rows.count, results, columns, T{1}, basis + rows.first, stride_, z,
               columns, T{0}, y + rows.first, static_cast<int>(length_));
  });
}

template <class T>
void long_vectors<T>::rotate_columns(T* basis, int columns, const T* z, int results,
                                     T* work) const {
  for_each_block(
      4 * (columns + results),
      [&](row_block rows) {
        // The blocks of a part all pass through the same place, which stays in the cache.
        T* const rotated = work + rows.part * block_length_ * results;
        // Every result needs all old columns of these rows, so nothing is copied back before the
        // product is complete. `work` suffices with one thread per block too: at length 10000 the
        // eighth part starts at 8848 * results and needs 1152 * results.
        core::gemm('N', 'N', rows.count, results, columns, T{1}, basis + rows.first, stride_, z,
                   columns, T{0}, rotated, rows.count);
        for (int j = 0; j < results; ++j) {
          std::copy_n(at(rotated, rows.count, 0, j), rows.count, at(basis, stride_, rows.first, j));
        }
      },
      sweep::backward);
}

// The members defined above exist for these types only; another one needs its own line here to
// link.
template class long_vectors<float>;
template class long_vectors<double>;

}  // namespace zeb::sparse::eigen
