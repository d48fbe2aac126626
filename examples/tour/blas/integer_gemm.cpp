/*
 * Multiplies a signed by an unsigned 8-bit matrix into 32-bit integers and checks the result in
 * double precision, comparing C x with A times the product of the shifted B and x.
 */
#include <cstdint>

#include "examples/tour/tour.hpp"
#include "zeb/blas.hpp"

namespace zeb::tour {
namespace {

template <class To, class From>
matrix<To> converted(const matrix<From>& x, double factor = 1, double shift = 0) {
  matrix<To> result(x.rows(), x.columns());
  result.fill([&](int i, int j) { return static_cast<To>(factor * x(i, j) + shift); });
  return result;
}

const stop integer_gemm("blas/integer_gemm", [] {
  const int n = 2000;
  const auto a = converted<std::int8_t>(random_matrix<double>(n, n, 1), 127);
  const auto b = converted<std::uint8_t>(random_matrix<double>(n, n, 2), 127, 128);
  const auto x = random_matrix<double>(n, 1, 3);
  // No entry can overflow: each is a sum of 2000 products of at most 128 x 128 in size, so at most
  // 32,768,000.
  matrix<std::int32_t> c(n, n);
  // The offset bo undoes the shift of 128 in b: 0.5 is stored as 127 x 0.5 + 128 = 191.5, cut to
  // 191, and counts as 191 - 128 = 63.
  const std::int8_t ao = 0, bo = -128;
  const auto multiply = [&] {
    layer::integer_gemm('N', 'N', 'F', n, n, n, 1.0F, a.data(), a.ld(), ao, b.data(), b.ld(), bo,
                        0.0F, c.data(), c.ld(), std::int32_t{0});
  };
  const auto residual = [&] {
    const auto bx = product('N', converted<double>(b, 1, bo), 'N', x);
    return relative_error(product('N', converted<double>(c), 'N', x),
                          product('N', converted<double>(a), 'N', bx));
  };
  show({.routine = "gemm_s8u8s32",
        .problem = "8-bit product, order 2000",
        .work = multiply,
        .residual = residual});
});

}  // namespace
}  // namespace zeb::tour
