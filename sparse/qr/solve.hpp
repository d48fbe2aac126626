/// What is computed with the factors, for one vector.
#pragma once

#include "sparse/qr/context.hpp"

namespace zeb::sparse::qr {

enum class qr_solve_mode { qmult, rsolve, solve };

/// Needs the factors and the arrays of the solve stage. It writes x only when nothing can fail.
template <class T>
void solve_core(const sparse_qr_context& context, qr_solve_mode mode, const T* b, T* x);

}  // namespace zeb::sparse::qr
