/*
 * Times products and triangular solves with sparse CSR matrices built from a stencil. The
 * registered family walks a list of cases; each makes its matrix and dense operands first, then
 * hands measure a label and a closure that holds just the library call. The descriptor's first
 * letter picks product or solve, its fourth the index base.
 */
#include "zeb/spblas.hpp"

#include "bench/bench.hpp"
#include "tests/support/problems.hpp"

namespace zeb::bench {
namespace {

std::string size_of(const test::csr_matrix<double>& s) {
  return std::to_string(s.entries() / 1000) + "k entries";
}

void measure_csrmv(int side) {
  const auto s = test::stencil(side, 1);
  const auto x = random_matrix<double>(s.rows, 1);
  auto y = x;
  measure({.problem = "dcsrmv " + size_of(s), .layer = [&] {
             layer::csrmv('N', s.rows, s.rows, 1.0, "GLNF", s.a.data(), s.ja.data(), s.ia.data(),
                          s.ia.data() + 1, x.data(), 0.0, y.data());
           }});
}

/// The product with n columns or, with type T, the solve.
void measure_columns(char transa, const std::string& descriptor, int side, int n) {
  const bool zero_based = descriptor[3] == 'C', solves = descriptor[0] == 'T';
  const auto s = test::stencil(side, zero_based ? 0 : 1);
  // Zero-based descriptors go with dense operands stored by rows, so B is made n by s.rows: the n
  // values of a row lie together.
  const auto b =
      zero_based ? random_matrix<double>(n, s.rows, 1, 0) : random_matrix<double>(s.rows, n);
  auto c = b;
  const action multiply = [&] {
    layer::csrmm(transa, s.rows, n, s.rows, 1.0, descriptor.c_str(), s.a.data(), s.ja.data(),
                 s.ia.data(), s.ia.data() + 1, b.data(), b.ld(), 0.0, c.data(), c.ld());
  };
  const action solve = [&] {
    layer::csrsm(transa, s.rows, n, 1.0, descriptor.c_str(), s.a.data(), s.ja.data(), s.ia.data(),
                 s.ia.data() + 1, b.data(), b.ld(), c.data(), c.ld());
  };
  // The inner parentheses let every + meet a std::string; without them transa would be added to a
  // pointer.
  measure({.problem = (solves ? "dcsrsm " : "dcsrmm ") + (transa + (' ' + descriptor)) + ' ' +
                      size_of(s) + ", " + std::to_string(n) + " columns",
           .layer = solves ? solve : multiply});
}

const family spblas("spblas/csr", [] {
  for (const int side : {35, 45, 72}) measure_csrmv(side);
  for (const char* descriptor : {"GLNF", "GLNC", "SLNF", "SLNC"})
    measure_columns('N', descriptor, 35, 8);
  for (const char* descriptor : {"GLNF", "GLNC"}) measure_columns('T', descriptor, 35, 8);
  for (const char* descriptor : {"TLNF", "TLNC"}) measure_columns('N', descriptor, 35, 32);
});

}  // namespace
}  // namespace zeb::bench
