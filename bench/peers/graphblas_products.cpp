/*
 * Runs sparse sums and products, and products with a vector, in GraphBLAS. The matrices are copied
 * into its own form before the timing and held by shared pointers that free them. `combined` makes
 * a new result for each step of a chain, while the multiplier adds into one vector again and
 * again.
 */
#include <complex>
#include <memory>

#include "bench/peers/multiply.hpp"
#include "bench/peers/products.hpp"

extern "C" {
#include <GraphBLAS.h>
}

namespace zeb::bench {
namespace {

using graph_matrix = std::shared_ptr<GB_Matrix_opaque>;

graph_matrix empty_matrix(GrB_Index rows, GrB_Index columns) {
  GrB_Matrix a = nullptr;
  GrB_Matrix_new(&a, GrB_FP64, rows, columns);
  // `GrB_Matrix_free` wants the address of the handle, which the deleter's own parameter provides.
  return {a, [](GrB_Matrix done) { GrB_Matrix_free(&done); }};
}

graph_matrix copy_of(const test::csr_matrix<>& a) {
  std::vector<GrB_Index> rows, columns(a.ja.begin(), a.ja.end());
  // Growing to the end of row i appends i once for each of its entries: starts 0, 2, 2, 3 give the
  // rows 0, 0, 2.
  for (int i = 0; i < a.rows; ++i) rows.resize(a.ia[i + 1], i);
  const graph_matrix copy = empty_matrix(a.rows, a.columns);
  // The last argument adds up entries at the same place.
  GrB_Matrix_build_FP64(copy.get(), rows.data(), columns.data(), a.a.data(), a.entries(),
                        GrB_PLUS_FP64);
  // In nonblocking mode work may be put off; this has it done now rather than in the timed part.
  GrB_Matrix_wait(copy.get(), GrB_MATERIALIZE);
  return copy;
}

graph_matrix combined(sparse_operation operation, GrB_Matrix a, GrB_Matrix b) {
  GrB_Index rows, columns;
  GrB_Matrix_nrows(&rows, a);
  GrB_Matrix_ncols(&columns, b);
  const graph_matrix c = empty_matrix(rows, columns);
  // Whatever is not a sum is multiplied, and the result stays sparse.
  if (operation == sparse_operation::sum) {
    GrB_Matrix_eWiseAdd_BinaryOp(c.get(), nullptr, nullptr, GrB_PLUS_FP64, a, b, nullptr);
  } else {
    GrB_mxm(c.get(), nullptr, nullptr, GrB_PLUS_TIMES_SEMIRING_FP64, a, b, nullptr);
  }
  return c;
}

}  // namespace

peer graphblas_peer(sparse_operation operation, const sparse_operands& operands) {
  GrB_init(GrB_NONBLOCKING);  // A second call only reports that it is one.
  std::vector<graph_matrix> x;
  for (const test::csr_matrix<>* a : operands) x.push_back(copy_of(*a));
  return {"GraphBLAS", [=] {
            graph_matrix c = x[0];
            // The old `c` is released only after `combined` has returned, so its operand is alive
            // during the call.
            for (std::size_t i = 1; i < x.size(); ++i) c = combined(operation, c.get(), x[i].get());
          }};
}

peer graphblas_multiplier(const multiplication& task) {
  GrB_init(GrB_NONBLOCKING);
  const auto full_vector = [&] {
    GrB_Vector v = nullptr;
    GrB_Vector_new(&v, GrB_FP64, task.a.rows);
    // Assigning to all places makes the vector full; the loop then only replaces values that
    // exist.
    GrB_Vector_assign_FP64(v, nullptr, nullptr, 0, GrB_ALL, task.a.rows, nullptr);
    for (int i = 0; i < task.a.rows; ++i) GrB_Vector_setElement_FP64(v, task.x[i], i);
    GrB_Vector_wait(v, GrB_MATERIALIZE);
    return std::shared_ptr<GB_Vector_opaque>(v, [](GrB_Vector done) { GrB_Vector_free(&done); });
  };
  const GrB_Descriptor form = task.use == matrix_use::transposed ? GrB_DESC_T0 : nullptr;
  // Adding into a full vector is its fastest way.
  return {"GraphBLAS", [=, a = copy_of(task.a), x = full_vector(), y = full_vector()] {
            // As y is added to, its values depend on how often this has run.
            GrB_mxv(y.get(), nullptr, GrB_PLUS_FP64, GrB_PLUS_TIMES_SEMIRING_FP64, a.get(), x.get(),
                    form);
          }};
}

}  // namespace zeb::bench
