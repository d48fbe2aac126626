/*
 * Transforms a two-dimensional complex array in place and checks the result in two ways, by its
 * first coefficient and by the way back to x. The descriptor is configured, then committed, then
 * used in both directions, and freed after show has returned.
 */
#include "zeb/dft.h"

#include <numeric>

#include "examples/tour/tour.hpp"

namespace zeb::tour {
namespace {

const stop dft("dft", [] {
  const int lengths[] = {1000, 1024};
  const auto x = random_matrix<zeb_complex_double>(lengths[0] * lengths[1], 1);
  auto y = x;
  zeb_dft_descriptor descriptor;
  zeb_dft_create_descriptor_d_md(&descriptor, ZEB_DFT_COMPLEX, 2, lengths);
  // Forward and back together multiply by the number of elements, 1000 x 1024 = 1,024,000, which
  // this scale takes out.
  zeb_dft_set_backward_scale(descriptor, 1.0 / x.rows());
  zeb_dft_commit_descriptor(descriptor);
  show({.routine = "dft",
        .problem = "complex transform, 1000 x 1024",
        .reset = [&] { y = x; },
        .work = [&] { zeb_dft_compute_forward(descriptor, y.data()); },
        .residual =
            [&] {
              // The first coefficient is the sum, and the way back gives x.
              const auto sum = std::accumulate(x.data(), x.data() + x.rows(), zeb_complex_double{});
              const double error_of_sum = std::abs(y(0, 0) / sum - 1.0);
              // This overwrites y, so the first coefficient has to be read before.
              zeb_dft_compute_backward(descriptor, y.data());
              return error_of_sum + relative_error(y, x);
            }});
  zeb_dft_free_descriptor(&descriptor);
});

}  // namespace
}  // namespace zeb::tour
