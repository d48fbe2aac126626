#include "bench/peers/multiply.hpp"
#include "bench/peers/rsb.hpp"

namespace zeb::bench {

peer rsb_multiplier(const multiplication& task) {
  const auto a =
      assembled(task.a, task.use == matrix_use::upper_symmetric ? RSB_FLAG_UPPER_SYMMETRIC
                                                                : RSB_FLAG_NOFLAGS);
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
