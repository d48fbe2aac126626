/// How calls that overlap share a handle: one that has to change it waits until it is alone.
#pragma once

#include <shared_mutex>

#include "sparse/eigen/problem.hpp"

namespace zeb::sparse::eigen {

/// While it lives, no eigensolver changes these handles. The second may be null or the first.
class handles_in_use {
 public:
  explicit handles_in_use(sparse_matrix_handle* a, sparse_matrix_handle* b = nullptr);

 private:
  std::shared_lock<std::shared_mutex> first_, second_;
};

enum class announced_products { vector, vector_and_transposed, vector_and_block };

/// Announces products with A and optimizes it, unless an earlier call has done so.
void prepare_products(described_matrix a, announced_products products);

/// Sees to it that a matrix which is not announced can be copied without a change to its handle.
void prepare_copies(described_matrix a);

}  // namespace zeb::sparse::eigen
