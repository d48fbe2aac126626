/// Descriptors that free themselves, and the Fourier transform by its definition.
#pragma once

#include <numbers>
#include <numeric>
#include <vector>

#include "tests/support/test.hpp"
#include "zeb/dft.h"

namespace zeb::test {

// Owns one handle of the C interface. Copying is deleted because two owners would free the same
// handle. The conversion lets it be passed to the C functions directly, and a failed creation is
// kept in status instead of being thrown.
template <class R>
class descriptor {
 public:
  descriptor(int domain, const std::vector<int>& lengths)
      : status((std::is_same_v<R, float> ? zeb_dft_create_descriptor_s_md
                                         : zeb_dft_create_descriptor_d_md)(
            &handle_, domain, static_cast<int>(lengths.size()), lengths.data())) {}
  ~descriptor() { zeb_dft_free_descriptor(&handle_); }

  descriptor(const descriptor&) = delete;
  descriptor& operator=(const descriptor&) = delete;

  operator zeb_dft_descriptor() const { return handle_; }
  zeb_dft_descriptor operator->() const { return handle_; }

  // The placement and the scales take effect with the commit at the end, so they are set first.
  // The status returned is that of the commit.
  int commit(bool in_place, double forward_scale = 1, double backward_scale = 1) const {
    zeb_dft_set_placement(handle_, in_place ? ZEB_DFT_IN_PLACE : ZEB_DFT_OUT_OF_PLACE);
    zeb_dft_set_forward_scale(handle_, forward_scale);
    zeb_dft_set_backward_scale(handle_, backward_scale);
    return zeb_dft_commit_descriptor(handle_);
  }

 private:
  zeb_dft_descriptor handle_ = nullptr;

 public:
  // Declared after handle_, because members are initialized in that order: the creation that
  // yields status also writes the handle, whose initial null must come before that and not after.
  const int status;
};

inline int product_of(const std::vector<int>& lengths) {
  return std::accumulate(lengths.begin(), lengths.end(), 1, std::multiplies<>());
}

/// Of a column that holds the array with these lengths; the sign is that of the exponent.
template <class T>
matrix<T> direct_sum(const matrix<T>& x, const std::vector<int>& lengths, int sign,
                     double scale = 1) {
  using wide = std::complex<long double>;
  // Transforms one dimension after the other, the first with stride 1, and works in long double to
  // keep its own rounding low.
  std::vector<wide> values(x.data(), x.data() + x.rows());
  int stride = 1;
  for (const int n : lengths) {
    std::vector<wide> roots(n), sums(values.size());
    for (int k = 0; k < n; ++k)
      roots[k] = std::polar(1.0L, sign * 2 * std::numbers::pi_v<long double> * k / n);
    // For lengths {4, 3} the second pass has stride 4, so place 6 has k = 1 and sums over places
    // 2, 6 and 10. The sums go to a second array because each value is read for all n places of
    // its line.
    for (int place = 0; place < x.rows(); ++place) {
      const int k = place / stride % n;
      for (int j = 0; j < n; ++j)
        sums[place] += values[place + (j - k) * stride] * roots[j * k % n];
    }
    values = sums;
    stride *= n;
  }
  return matrix<T>(x.rows(), 1).fill([&](int i, int) {
    return T(values[i] * static_cast<long double>(scale));
  });
}

/// Both ways with scales, against the direct sum; out of place the input stays.
template <class T>
void check_complex(const std::vector<int>& lengths, bool in_place) {
  const descriptor<real_t<T>> dft(ZEB_DFT_COMPLEX, lengths);
  ASSERT_EQ(dft.commit(in_place, 0.5, 3), ZEB_DFT_SUCCESS);
  const auto x = random_matrix<T>(product_of(lengths), 1);
  for (const int sign : {-1, 1}) {
    auto input = x, output = in_place ? x : matrix<T>(x.rows(), 1, not_a_number<T>);
    const int status =
        in_place
            ? (sign < 0 ? zeb_dft_compute_forward : zeb_dft_compute_backward)(dft, output.data())
            : (sign < 0 ? zeb_dft_compute_forward_out : zeb_dft_compute_backward_out)(
                  dft, input.data(), output.data());
    EXPECT_EQ(status, ZEB_DFT_SUCCESS);
    EXPECT_TRUE(close(output, direct_sum(x, lengths, sign, sign < 0 ? 0.5 : 3), 6))
        << "sign " << sign;
    EXPECT_TRUE(same(input, x));
  }
}

}  // namespace zeb::test
