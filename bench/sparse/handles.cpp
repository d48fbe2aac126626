#include <algorithm>
#include <numeric>
#include <random>

#include "bench/bench.hpp"
#include "bench/peers/conversions.hpp"
#include "tests/support/sparse_handle.hpp"
#include "zeb/spblas.hpp"

namespace zeb::bench {
namespace {

using csr = test::csr_matrix<double>;

constexpr const char *stencil_name = "stencil 96", *random_name = "random 10^6 x 16";

csr stencil() { return test::stencil(96); }
csr random_rows() { return test::random_rows(1'000'000, 1'000'000, 16); }

void on_both_problems(void (*rows)(const std::string&, csr)) {
  rows(stencil_name, stencil());
  rows(random_name, random_rows());
}

void measure_create(const std::string& name, csr a) {
  const auto x = random_matrix<double>(a.columns, 1);
  auto y = x;
  const action product = [&] {
    layer::csrmv('N', a.rows, a.columns, 1.0, "GLNC", a.a.data(), a.ja.data(), a.ia.data(),
                 a.ia.data() + 1, x.data(), 0.0, y.data());
  };
  test::handle handle;
  measure({.problem = "create " + name,
           .layer = [&] { handle = test::handle_of(a); },
           .has_serial = false,
           .peers = {{"one product", product}}});
}

void measure_transpose(const std::string& name, csr a) {
  test::handle handle;
  contest row{.problem = "transposed copy " + name,
              .layer = [&] { zeb_sparse_transposeMatrix_i4(handle, ZEB_SPARSE_TRANSPOSED); },
              .reset = [&] { handle = test::handle_of(a); }};
  if constexpr (ZEB_WITH_EIGEN) row.peers.push_back(eigen_transpose(a));
  measure(row);
}

void measure_order(const std::string& name, csr a) {
  std::mt19937 random;
  for (int row = 0; row < a.rows; ++row)
    std::shuffle(a.ja.begin() + a.ia[row], a.ja.begin() + a.ia[row + 1], random);
  const std::vector<int> shuffled = a.ja;
  const test::handle handle = test::handle_of(a);
  measure({.problem = "order " + name,
           .layer = [&] { zeb_sparse_order_i4(handle); },
           .reset = [&] { std::copy(shuffled.begin(), shuffled.end(), a.ja.begin()); }});
}

coordinates shuffled_entries(const csr& a) {
  coordinates result{a.rows, a.columns, {}, a.ja, a.a};
  for (int row = 0; row < a.rows; ++row) result.row.resize(a.ia[row + 1], row);
  std::mt19937 random;
  for (int k = 1; k < a.entries(); ++k) {
    const int other = random() % (k + 1);
    std::swap(result.row[k], result.row[other]);
    std::swap(result.column[k], result.column[other]);
    std::swap(result.value[k], result.value[other]);
  }
  return result;
}

void measure_coo_to_csr(const std::string& name, csr rows) {
  const coordinates a = shuffled_entries(rows);
  test::handle coo, result;
  layer::sparse_create_coo(coo.anew(), 0, a.rows, a.columns, rows.entries(), a.row.data(),
                           a.column.data(), a.value.data());
  contest row{.problem = "shuffled COO to CSR " + name,
              .layer = [&] { zeb_sparse_convert_csr_i4(coo, ZEB_SPARSE_PLAIN, result.anew()); },
              .has_serial = false};
  if constexpr (ZEB_WITH_EIGEN) row.peers.push_back(eigen_from_triplets(a));
  measure(row);
}

const family create("sparse/handles/create", [] { on_both_problems(measure_create); });
const family transpose("sparse/handles/transpose", [] { on_both_problems(measure_transpose); });
const family coo_stencil("sparse/handles/coo_stencil",
                         [] { measure_coo_to_csr(stencil_name, stencil()); });
const family coo_random("sparse/handles/coo_random",
                        [] { measure_coo_to_csr(random_name, random_rows()); });
const family order("sparse/handles/order", [] {
  on_both_problems(measure_order);
  measure_order("one row of 10^6", test::random_rows(1, 1 << 30, 1'000'000));
});

}  // namespace
}  // namespace zeb::bench
