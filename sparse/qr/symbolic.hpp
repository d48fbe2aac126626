/// The second half of the analysis: the fronts, and the room that their factorization needs.
#pragma once

#include "sparse/qr/context.hpp"

namespace zeb::sparse::qr {

/// Groups the positions into fronts, and builds their tree and order. False if their column lists
/// would have more entries than an int counts.
bool find_fronts(sparse_qr_context& context);

void front_columns(sparse_qr_context& context);

/// Hands out the row slots and sizes every store; under `rank_detect`, as if any pivot might die.
/// It raises that flag if it meets a front with too few rows for its pivots.
void symbolic(sparse_qr_context& context);

}  // namespace zeb::sparse::qr
