/// Selected inversion: the entries of the inverse that lie in the pattern of the factor.
#pragma once

#include "zeb_core/direct_solver/records.hpp"
#include "zeb_core/direct_solver/supernode_step.hpp"

namespace zeb::direct_solver {

/// Stores the diagonal block of the inverse that belongs to each supernode, column-major from its
/// entry of `block_starts` on. The matrix is the scaled and permuted one that `job` has factorized;
/// the interchanges leave no trace. For real types in point storage. It needs as much memory again
/// as the factor has, and throws if that is refused.
template <class T>
void find_inverse_blocks(const factor_structure& structure, const factorization<T>& job,
                         int threads, const offset* block_starts, T* blocks);

}  // namespace zeb::direct_solver
