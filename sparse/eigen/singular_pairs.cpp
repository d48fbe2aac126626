#include "sparse/eigen/singular_pairs.hpp"

#include "sparse/eigen/krylov_schur.hpp"
#include "sparse/eigen/projected.hpp"
#include "sparse/eigen/vectors.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse::eigen {
namespace {

/// The residual r of a value, as the method that has found the pairs gives it.
template <class T>
T residual_of(const eigenpairs<T>& pairs, const long_vectors<T>& space, const T* r, T theta,
              const int* parameters) {
  const double rounding = std::numeric_limits<T>::epsilon() * pairs.norm;
  return static_cast<T>(pairs.residual_unit != 0 ? space.norm(r) / pairs.residual_unit
                                                 : scaled_residual(space.largest_magnitude(r),
                                                                   theta, rounding, parameters));
}

/// Long vectors of one length, side by side.
template <class T>
struct columns {
  columns(int length, int count) : space(length, count), data(elements(space.stride(), count)) {}
  T* operator[](int j) const { return at(data.data(), space.stride(), 0, j); }

  long_vectors<T> space;
  array<T> data;
};

/// Turns k vectors v until their images A v are orthogonal and fall in length.
template <class T>
void separate_images(int k, const columns<T>& v, const columns<T>& images, double norm) {
  const array<T> products(elements(k, k)), z(products.size()),
      work(std::max(v.data.size(), images.data.size()));
  const double noise = 10 * std::numeric_limits<T>::epsilon() * norm;
  const auto length = [&](int j) { return images.space.norm(images[j]); };
  int first = 0;
  do {
    const int count = k - first;
    layer::syrk('U', 'T', count, static_cast<int>(images.space.length()), T{1}, images[first],
                images.space.stride(), T{0}, products.data(), count);
    solve_symmetric_projection(count, products.data(), false, spectrum_end::largest, z.data());
    for (const columns<T>* turned : {&v, &images})
      turned->space.rotate_columns((*turned)[first], count, z.data(), count, work.data());
    // Their products have the rounding of the longest one's square. So a pass separates only longer
    // images to ten times the rounding of A, and the next one does without those.
    const double longest = length(first), separated = 0.1 * longest * (longest / norm);
    while (++first < k && length(first) > separated) continue;
  } while (first < k && length(first) > noise);
}

}  // namespace

template <class T>
void refine_small_values(const linear_operator<T>& op, const int* parameters,
                         eigenpairs<T>& pairs) {
  const array<int> small(pairs.count);
  int k = 0;
  for (int i = 0; i < pairs.count; ++i)
    if (pairs.is_small(pairs.values[i])) small[k++] = i;
  // Thousands of images as long as the longer side could take more room than there is. The contour
  // method has had that room already, and its residuals would not tell of values left as they are.
  const bool may_be_refined =
      pairs.residual_unit != 0 || 1.0 * k * op.inner_length() * sizeof(T) < 1e9;
  if (k == 0 || !may_be_refined) return;

  const columns<T> v(op.length(), k), images(op.inner_length(), k);
  for (int j = 0; j < k; ++j) {
    std::copy_n(pairs.vector(small[j]), op.length(), v[j]);
    op.apply_inner(v[j], images[j]);
  }
  separate_images(k, v, images, std::sqrt(pairs.norm));
  const array<T> r(op.length());
  for (int j = 0; j < k; ++j) {
    const double value = images.space.norm(images[j]);
    const T theta = pairs.values[small[j]] = static_cast<T>(value * value);
    std::copy_n(v[j], op.length(), pairs.vector(small[j]));
    op.residual_of_image(v[j], images[j], theta, r.data());
    pairs.residuals[small[j]] = residual_of(pairs, v.space, r.data(), theta, parameters);
  }
}

template <class T>
eigenpairs<T> on_longer_side(linear_operator<T>& shorter, linear_operator<T> longer,
                             const int* parameters, const eigenpairs<T>& pairs,
                             const array<int>& chosen) {
  auto lifted = eigenpairs<T>::with_room_for(static_cast<int>(chosen.size()), longer.length());
  const long_vectors<T> short_side(shorter.length()), long_side(longer.length());
  const array<T> r(longer.length());
  for (const int index : chosen) {
    const T theta = pairs.values[index];
    T* const u = lifted.vector(lifted.count);
    const double image = long_side.norm(shorter.apply_inner(pairs.vector(index), u));
    shorter.residual(pairs.vector(index), theta, r.data());
    // Otherwise the square of the value cannot be told from 0, and u may be noise.
    require(image * image > short_side.norm(r.data()));
    long_side.divide(u, image, u);
    longer.residual(u, theta, r.data());
    lifted.values[lifted.count] = theta;
    lifted.residuals[lifted.count++] = residual_of(pairs, long_side, r.data(), theta, parameters);
  }
  return lifted;
}

#define ZEB_INSTANTIATE_SINGULAR_PAIRS(p, T, R)                                              \
  template void refine_small_values(const linear_operator<T>&, const int*, eigenpairs<T>&);  \
  template eigenpairs<T> on_longer_side(linear_operator<T>&, linear_operator<T>, const int*, \
                                        const eigenpairs<T>&, const array<int>&);
ZEB_FOR_REAL_TYPES(ZEB_INSTANTIATE_SINGULAR_PAIRS)

}  // namespace zeb::sparse::eigen
