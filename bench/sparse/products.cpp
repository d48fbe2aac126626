/// Sums and products of sparse handles. Transposed copies and the full form of B exist before the
/// best run, since every row is run several times.

#include <cstdlib>

#include "bench/peers/products.hpp"
#include "tests/support/sparse_handle.hpp"
#include "zeb/sparse.hpp"

namespace zeb::bench {
namespace {

using test::csr_matrix;
using test::handle;
using test::upper_symmetric;

/// As sp2md wants it.
constexpr sparse_matrix_descr general{ZEB_SPARSE_GENERAL, ZEB_SPARSE_FULL, ZEB_SPARSE_NON_UNIT};

// The seed tells the two operands of the random sum apart: measure_sum gets seeds 1 and 2, the
// products the default.
csr_matrix<> random_square(int seed = 1) { return test::random_rows(100'000, 100'000, 12, seed); }

// Gathers the entries by column and writes each column out as a row. Rows are read with i rising,
// so each list is already sorted by i and the result needs no sort. An entry 5 at (2, 7) becomes
// one at (7, 2).
csr_matrix<> transposed(const csr_matrix<>& a) {
  std::vector<std::vector<std::pair<int, double>>> columns(a.columns);
  for (int i = 0; i < a.rows; ++i) {
    a.for_each_in_row(i, [&](int j, double value) { columns[j].emplace_back(i, value); });
  }
  csr_matrix<> result{a.columns, a.rows};
  // An empty column still gets its end_row(), so the result has exactly a.columns rows.
  for (const auto& column : columns) {
    for (const auto& [i, value] : column) result.append(i, value);
    result.end_row();
  }
  return result;
}

// The operands are the factors or terms in order, with transposes already written out as matrices
// of their own. GraphBLAS competes only where the result is sparse; the dense operations get Eigen
// alone. The list is empty in a build with neither library.
std::vector<peer> peers_for(sparse_operation operation, const sparse_operands& operands) {
  const bool is_sparse =
      operation == sparse_operation::sum || operation == sparse_operation::product;
  std::vector<peer> peers;
  if constexpr (ZEB_WITH_GRAPHBLAS) {
    if (is_sparse) peers.push_back(graphblas_peer(operation, operands));
  }
  if constexpr (ZEB_WITH_EIGEN) peers.push_back(eigen_peer(operation, operands));
  return peers;
}

/// Forms a result by form(&c) and drops it.
template <class Form>
action dropping(Form form) {
  // The copy of form outlives this call, but what form itself refers to does not get copied: the
  // handles must live as long as the action. Each run starts with a fresh c, and a failed call
  // aborts, since its time would mean nothing.
  return [form] {
    handle c;
    if (form(c.out()) != ZEB_SPARSE_OK) std::abort();
  };
}

// Keeps a reference to the handle, so pass one that outlives the action, not a temporary.
action squaring(const handle& a) {
  return dropping([&](auto c) { return zeb_sparse_spmm_i4(a, a, ZEB_SPARSE_STAGE_FULL, c); });
}

void measure_square(const char* name, csr_matrix<> matrix) {
  const handle a = test::handle_of(matrix);
  const double whole = measure({.problem = formatted("dspmm %s", name),
                                .layer = squaring(a),
                                .peers = peers_for(sparse_operation::product, {&matrix, &matrix})});
  // The finish stage refills the values of an existing result, so c needs one full product before
  // the timing starts. It then stays the same handle through all runs, unlike in squaring().
  handle c;
  zeb_sparse_spmm_i4(a, a, ZEB_SPARSE_STAGE_FULL, c.out());
  // The remark copies the time of the whole product from the row above: 0.03 s here after 0.1 s
  // there prints "0.30 of the whole".
  measure({.problem = formatted("dspmm %s, values again", name),
           .layer = [&] { zeb_sparse_spmm_i4(a, a, ZEB_SPARSE_STAGE_FINISH, c.out()); },
           .has_serial = false,
           .remark = [=](double time) { return formatted("%.2f of the whole", time / whole); }});
}

const family spmm("sparse/products/general", [] {
  measure_square("stencil 48", test::stencil(48));
  measure_square("random", random_square());

  // Three unknowns at each of 24 x 24 x 24 points make 41,472 rows, or 13,824 rows of blocks. The
  // one peer is the layer itself on the same points without blocks, so the row shows what the
  // block form gains.
  csr_matrix<> points =
      test::grid_matrix({.nx = 24, .ny = 24, .nz = 24, .with_corners = true, .unknowns = 3});
  csr_matrix<> blocks = test::in_blocks(points, 3, true);
  const handle csr = test::handle_of(points), bsr = test::block_handle_of(blocks, 3);
  measure({.problem = "dspmm stencil 24, blocks of 3",
           .layer = squaring(bsr),
           .peers = {{"as CSR", squaring(csr)}}});
});

// The plain operation is A times its transpose. The layer gets A alone, while the peers multiply
// two general matrices and so need the transpose as a second operand.
void measure_syrk(const char* name, csr_matrix<> matrix) {
  const handle a = test::handle_of(matrix);
  const csr_matrix<> transpose = transposed(matrix);
  measure({.problem = formatted("dsyrk %s", name),
           .layer = dropping([&](auto c) {
             return zeb_sparse_syrk_i4(ZEB_SPARSE_PLAIN, a, ZEB_SPARSE_STAGE_FULL, c);
           }),
           .peers = peers_for(sparse_operation::product, {&matrix, &transpose})});
}

const family symmetric_products("sparse/products/symmetric", [] {
  csr_matrix<> fine = test::stencil(48), interpolation = test::trilinear_interpolation(48);
  measure_syrk("stencil 48", fine);
  measure_syrk("random", random_square());

  // The layer forms the triple product from p and s. The peers get the same three factors in the
  // order of multiplication: restriction, fine matrix, interpolation.
  const handle s = test::handle_of(fine), p = test::handle_of(interpolation);
  const csr_matrix<> restriction = transposed(interpolation);
  measure({.problem = "dsypr stencil 48 to 24",
           .layer = dropping([&](auto c) {
             return zeb_sparse_sypr_i4(ZEB_SPARSE_TRANSPOSED, p, s, upper_symmetric,
                                       ZEB_SPARSE_STAGE_FULL, c);
           }),
           .peers = peers_for(sparse_operation::product, {&restriction, &fine, &interpolation})});
});

void measure_sum(const char* name, csr_matrix<> left, csr_matrix<> right) {
  const handle a = test::handle_of(left), b = test::handle_of(right);
  measure(
      {.problem = formatted("dadd %s", name),
       .layer = dropping([&](auto c) { return layer::sparse_add(ZEB_SPARSE_PLAIN, a, 1.0, b, c); }),
       .peers = peers_for(sparse_operation::sum, {&left, &right})});
}

const family sum("sparse/products/sum", [] {
  // The 7-point pattern lies within the 27-point one, so the first sum has the pattern of its left
  // term. The random pair mostly has entries in different places, so its result is larger than
  // either term.
  measure_sum("stencils 48, 27 and 7 points", test::stencil(48), test::grid_matrix({48, 48, 48}));
  measure_sum("random", random_square(1), random_square(2));
});

const family dense_results("sparse/products/dense", [] {
  // A dense result of 4000 x 4000 doubles takes 128 MB. The rows below share one c, and with a
  // factor of 0.0 on the old content no run adds to the one before.
  constexpr int n = 4000, by_rows = ZEB_SPARSE_ROW_MAJOR, plain = ZEB_SPARSE_PLAIN;
  csr_matrix<> m = test::random_rows(n, n, 40);
  const csr_matrix<> mt = transposed(m);
  const handle a = test::handle_of(m);
  const auto b = random_matrix<double>(n, n, 1, 0);
  matrix<double> c(n, n, 0, 0);
  // The operation is captured by value because the parameter is gone once the action is returned;
  // a and c are local to the family and outlive it.
  const auto syrkd = [&](int operation) -> action {
    return [&, operation] { layer::sparse_syrkd(operation, a, 1.0, 0.0, c.data(), by_rows, n); };
  };
  measure({.problem = "dsp2md 4000, 40 a row",
           .layer =
               [&] {
                 layer::sparse_sp2md(plain, general, a, plain, general, a, 1.0, 0.0, c.data(),
                                     by_rows, n);
               },
           .has_serial = false,
           .peers = peers_for(sparse_operation::dense_product, {&m, &m})});
  // The operands are the two outer factors, A and its transpose; b, the dense matrix between them,
  // is not among them.
  measure({.problem = "dsyprd 4000, 40 a row",
           .layer =
               [&] {
                 layer::sparse_syprd(plain, a, b.data(), by_rows, n, 1.0, 0.0, c.data(), by_rows,
                                     n);
               },
           .peers = peers_for(sparse_operation::dense_between, {&m, &mt})});
  measure({.problem = "dsyrkd 4000, 40 a row",
           .layer = syrkd(plain),
           .peers = peers_for(sparse_operation::dense_product, {&m, &mt})});
  // The transposed form is the transpose times A, so the peers' operands swap places against the
  // row above.
  measure({.problem = "dsyrkd 4000, 40 a row, transposed",
           .layer = syrkd(ZEB_SPARSE_TRANSPOSED),
           .peers = peers_for(sparse_operation::dense_product, {&mt, &m})});
});

}  // namespace
}  // namespace zeb::bench
