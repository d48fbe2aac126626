/// A sparse matrix times a vector or a dense matrix. Memory is their limit, so a row also tells the
/// bytes that it moves per second, and their share of what a plain sum reaches.

#include <cmath>

#include "bench/machine.hpp"
#include "bench/peers/multiply.hpp"
#include "bench/sparse/optimized.hpp"
#include "zeb_core/sparse/product_forms.hpp"

namespace zeb::bench {
namespace {

using test::csr_matrix;
using test::general;
using test::handle;
using test::upper_symmetric;

constexpr int any_calls = 1000;

std::vector<peer> peers_for(const multiplication& task) {
  std::vector<peer> peers;
  if constexpr (ZEB_WITH_EIGEN) peers.push_back(eigen_multiplier(task));
  if constexpr (ZEB_WITH_RSB) peers.push_back(rsb_multiplier(task));
  if constexpr (ZEB_WITH_GRAPHBLAS) {
    if (task.use != matrix_use::upper_symmetric && task.columns == 1)
      peers.push_back(graphblas_multiplier(task));
  }
  return peers;
}

struct form_in_use {
  const char* name;
  double bytes;  ///< Of its arrays, x and y.
};

form_in_use form_of(const handle& a) {
  const sparse::sparse_storage_record& record = *a->own_record;
  const double vectors = 16.0 * record.rows * record.block_size;
  if (const auto& dia = record.opt_data->dia)
    return {"DIA", vectors + dia->block_diag_start.bytes() + 68.0 * dia->diag_offset.size()};
  if (const auto& esb = record.opt_data->esb)
    return {"ESB", vectors + esb->slice_start.bytes() + 12.0 * esb->slice_start.back()};
  return {record.block_size > 1 ? "BSR" : "CSR",
          vectors + 4.0 * record.rows + (4 + 8.0 * record.block_area()) * record.nnz};
}

/// The first call measures it, and prints its row.
double rate_of_sum() {
  static const double bytes_per_second = measure_memory();
  return bytes_per_second;
}

/// The rows of one matrix.
class products_with {
 public:
  products_with(std::string name, csr_matrix<> matrix)
      : name_(std::move(name)),
        a_(std::move(matrix)),
        x_(random_matrix<double>(a_.rows, 1)),
        y_(x_) {}

  /// Without a hint, against the peers; then optimized for each of these numbers of calls.
  void measure_general(std::initializer_list<int> expected_calls) {
    const handle unhinted = test::handle_of(a_);
    const std::vector<peer> libraries = peers_for(task());
    measure_mv("", unhinted, libraries);
    for (const int calls : expected_calls) {
      measure_optimized(calls, unhinted, calls == any_calls ? libraries : std::vector<peer>());
    }
  }

  void measure_blocks(int size) {
    csr_matrix<> blocks = test::in_blocks(a_, size, true);
    measure_mv("", test::block_handle_of(blocks, size), peers_for(task()));
  }

  void measure_spreading() {
    measure_mv("transposed ", test::handle_of(a_), peers_for(task(matrix_use::transposed)),
               ZEB_SPARSE_TRANSPOSED);
    a_ = test::upper_triangle(a_);
    measure_mv("symmetric ", test::handle_of(a_), peers_for(task(matrix_use::upper_symmetric)),
               ZEB_SPARSE_PLAIN, upper_symmetric);
  }

  void measure_columns(int columns) {
    const handle a = test::handle_of(a_);
    const auto x = random_matrix<double>(a_.rows, columns);
    auto y = x;
    const auto mm = [&](int layout, int ld) -> action {
      return [&, layout, ld] {
        zeb_sparse_d_mm_i4(ZEB_SPARSE_PLAIN, 1, a, general, layout, x.data(), columns, ld, 0,
                           y.data(), ld);
      };
    };
    const action one_by_one = [&] {
      for (int j = 0; j < columns; ++j) {
        zeb_sparse_d_mv_i4(ZEB_SPARSE_PLAIN, 1, a, general, &x(0, j), 0, &y(0, j));
      }
    };
    const std::string problem = formatted("dmm %s, %d columns, ", name_.c_str(), columns);
    measure({.problem = problem + "row-major",
             .layer = mm(ZEB_SPARSE_ROW_MAJOR, columns),
             .peers = peers_for({a_, x.data(), y.data(), matrix_use::plain, columns})});
    measure({.problem = problem + "column-major",
             .layer = mm(ZEB_SPARSE_COLUMN_MAJOR, x.ld()),
             .peers = {{"mv each", one_by_one}}});
  }

 private:
  multiplication task(matrix_use use = matrix_use::plain) {
    return {a_, x_.data(), y_.data(), use};
  }

  action product(const handle& a, int operation = ZEB_SPARSE_PLAIN,
                 sparse_matrix_descr descr = general) {
    return [this, &a, operation, descr] {
      zeb_sparse_d_mv_i4(operation, 1, a, descr, x_.data(), 0, y_.data());
    };
  }

  static std::string rate_of(const handle& a, double seconds) {
    const double rate = form_of(a).bytes / seconds;
    return formatted("%.0f GB/s, %.2f of the sum", rate / 1e9, rate / rate_of_sum());
  }

  void measure_mv(const std::string& kind, const handle& a, std::vector<peer> peers,
                  int operation = ZEB_SPARSE_PLAIN, sparse_matrix_descr descr = general) {
    rate_of_sum();
    measure({.problem = "dmv " + name_ + ", " + kind + form_of(a).name,
             .layer = product(a, operation, descr),
             .peers = std::move(peers),
             .remark = [&](double seconds) { return rate_of(a, seconds); }});
  }

  void measure_optimized(int calls, const handle& unhinted, std::vector<peer> peers) {
    const optimized stage(a_, [&](const handle& a) {
      zeb_sparse_set_mv_hint_i4(a, ZEB_SPARSE_PLAIN, general, calls);
    });
    const handle& a = stage.a;
    peers.insert(peers.begin(), {"no hint", product(unhinted)});
    measure({.problem = "dmv " + name_ + (calls == any_calls ? ", chosen " : ", asked for ") +
                        form_of(a).name,
             .layer = product(a),
             .has_serial = false,
             .peers = std::move(peers),
             .remark = [&](double seconds) {
               return rate_of(a, seconds) + ", " + stage.cost_in("products", seconds);
             }});

    // dotmv has no DIA, and stays in CSR.
    const bool stays_in_csr = !a->own_record->opt_data->esb;
    zeb_sparse_set_dotmv_hint_i4(a, ZEB_SPARSE_PLAIN, general, calls);
    zeb_sparse_optimize_i4(a);
    double d;
    measure({.problem = "ddotmv " + name_ + (stays_in_csr ? ", CSR" : ", ESB"),
             .layer =
                 [&] {
                   zeb_sparse_d_dotmv_i4(ZEB_SPARSE_PLAIN, 1, a, general, x_.data(), 0, y_.data(),
                                         &d);
                 },
             .has_serial = false,
             .peers = {{"mv alone", product(stays_in_csr ? unhinted : a)}}});
  }

  std::string name_;
  csr_matrix<> a_;
  matrix<double> x_, y_;
};

constexpr int million = 1'000'000;

/// The long rows come first.
csr_matrix<> power_law_rows() {
  return test::random_rows_of(million, million, [](int row) {
    return static_cast<int>(4 * std::pow(double{million} / (row + 1), 0.7));
  });
}

const family large("sparse/mv/large", [] {
  products_with("stencil 96", test::stencil(96))
      .measure_general({any_calls, ZEB_SPARSE_CALLS_FOR_ESB});
});

const family small("sparse/mv/small", [] {
  products_with("stencil 32", test::stencil(32))
      .measure_general({any_calls, ZEB_SPARSE_CALLS_FOR_ESB});
  products_with("200 rows of 5", test::random_rows(200, 200, 5)).measure_general({});
});

const family scattered("sparse/mv/random", [] {
  products_with products("random rows", test::random_rows(million, million, 16));
  products.measure_general({any_calls});
  products.measure_spreading();
});

const family uneven("sparse/mv/power_law", [] {
  products_with("power law", power_law_rows()).measure_general({any_calls});
});

const family blocks("sparse/mv/blocks", [] {
  const test::grid three_unknowns{
      .nx = 48, .ny = 48, .nz = 48, .with_corners = true, .unknowns = 3};
  products_with("stencil 48 of 3 x 3", test::grid_matrix(three_unknowns)).measure_blocks(3);
});

const family spreading("sparse/mv/spreading",
                       [] { products_with("stencil 96", test::stencil(96)).measure_spreading(); });

const family columns("sparse/mv/columns",
                     [] { products_with("stencil 96", test::stencil(96)).measure_columns(16); });

}  // namespace
}  // namespace zeb::bench
