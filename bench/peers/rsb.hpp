/// Our matrices as librsb's.
#pragma once

#include <rsb.h>

#include <memory>

#include "tests/support/problems.hpp"

namespace zeb::bench {

/// Its routines take their scalars by address.
inline constexpr double one = 1, zero = 0;

inline std::shared_ptr<rsb_mtx_t> assembled(const test::csr_matrix<>& a, rsb_flags_t flags) {
  [[maybe_unused]] static const rsb_err_t started = rsb_lib_init(RSB_NULL_INIT_OPTIONS);
  return {rsb_mtx_alloc_from_csr_const(a.a.data(), a.ia.data(), a.ja.data(), a.entries(),
                                       RSB_NUMERICAL_TYPE_DOUBLE, a.rows, a.columns, 1, 1,
                                       RSB_FLAG_DEFAULT_RSB_MATRIX_FLAGS | flags, nullptr),
          rsb_mtx_free};
}

}  // namespace zeb::bench
