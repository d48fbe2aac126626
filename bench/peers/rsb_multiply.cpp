#include <rsb.h>

#include <memory>

#include "bench/peers/multiply.hpp"

namespace zeb::bench {

peer rsb_multiplier(const multiplication& task) {
  static constexpr double one = 1, zero = 0;
  [[maybe_unused]] static const rsb_err_t started = rsb_lib_init(RSB_NULL_INIT_OPTIONS);
  const test::csr_matrix<>& stored = task.a;
  const rsb_flags_t flags =
      RSB_FLAG_DEFAULT_RSB_MATRIX_FLAGS |
      (task.use == matrix_use::upper_symmetric ? RSB_FLAG_UPPER_SYMMETRIC : 0);
  const std::shared_ptr<rsb_mtx_t> a(
      rsb_mtx_alloc_from_csr_const(stored.a.data(), stored.ia.data(), stored.ja.data(),
                                   stored.entries(), RSB_NUMERICAL_TYPE_DOUBLE, stored.rows,
                                   stored.columns, 1, 1, flags, nullptr),
      rsb_mtx_free);
  const rsb_trans_t operation =
      task.use == matrix_use::transposed ? RSB_TRANSPOSITION_T : RSB_TRANSPOSITION_N;
  return {"librsb", [=] {
            if (task.columns == 1) {
              rsb_spmv(operation, &one, a.get(), task.x, 1, &zero, task.y, 1);
            } else {
              rsb_spmm(operation, &one, a.get(), task.columns, RSB_FLAG_WANT_ROW_MAJOR_ORDER,
                       task.x, task.columns, &zero, task.y, task.columns);
            }
          }};
}

}  // namespace zeb::bench
