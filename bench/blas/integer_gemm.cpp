/*
 * Times products of 8-bit and 16-bit integer matrices with 32-bit results beside a
 * single-precision product of the same order.
 */
#include <cstdint>
#include <vector>

#include "bench/bench.hpp"
#include "core/openblas.hpp"
#include "zeb/blas.hpp"

namespace zeb::bench {
namespace {

/// Against itself on one thread. OpenBLAS has no integer product: its user would call sgemm.
template <class A, class B>
void measure_integer_gemm(const std::string& name, int n, float alpha, A ao) {
  // Constant entries keep the sums small: unscaled and without offsets, an entry of C is 3 * 5 *
  // 1000 = 15000, far within 32 bits. The size n * n is an int product, so n must not exceed
  // 46340.
  const std::vector<A> a(n * n, 3);
  const std::vector<B> b(n * n, 5);
  std::vector<std::int32_t> c(n * n);
  const auto real_operand = random_matrix<float>(n, n, 1, 0);
  matrix<float> real_c(n, n, 0, 0);
  const auto integers = [&] {
    layer::integer_gemm('N', 'N', 'F', n, n, n, alpha, a.data(), n, ao, b.data(), n, ao, 0.0F,
                        c.data(), n, std::int32_t{0});
  };
  // One real matrix serves as both factors. `alpha` is passed here too, so a scaled row meets a
  // scaled product.
  const auto reals = [&] {
    openblas::gemm('N', 'N', n, n, n, alpha, real_operand.data(), n, real_operand.data(), n, 0.0F,
                   real_c.data(), n);
  };
  measure({.problem = name + ' ' + by(n, n, n), .layer = integers, .openblas = reals});
}

const family integer_gemm("blas/integer_gemm", [] {
  measure_integer_gemm<std::int8_t, std::uint8_t>("s8u8s32", 1000, 1, 0);
  measure_integer_gemm<std::int8_t, std::uint8_t>("s8u8s32, scaled", 1000, 0.5, 2);
  measure_integer_gemm<std::int16_t, std::int16_t>("s16s16s32", 1000, 1, 0);
});

}  // namespace
}  // namespace zeb::bench
