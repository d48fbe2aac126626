#include "core/sparse/solve/tuning.hpp"

#include "zeb/serv.hpp"
#include "zeb/sparse/gauss_seidel.h"
#include "zeb/sparse/solve.h"
#include "zeb_core/sparse/analysis.hpp"

namespace zeb::sparse {
namespace {

using exported_inspector = int (*)(sparse_matrix_handle*, sparse_hint_record*, int) noexcept;

/// Measured on cubes with AVX-512: on one thread it is up to 1.4 times as fast as the row layout.
/// It gains in the scalar part of the kernels, so it serves every processor.
constexpr int cpu_code_for_chunk_layout = 3;

// Measured on 8 cores: a 27-point cube of side 16 (6,000 entries in a level) lost against one
// thread and one of side 32 (26,000) gained; a random pattern (140 in a block) lost sevenfold.
constexpr int least_entries = 100'000;
constexpr int least_entries_per_level = 16'000;
constexpr int least_entries_per_block = 200;

bool is_worth_threads(const sparse_trsv_analysis& analysis) {
  return analysis.nlevels > 1 && analysis.nnz / analysis.nlevels >= least_entries_per_level &&
         analysis.nnz / analysis.nblocks >= least_entries_per_block;
}

int inspect_tuned(exported_inspector inspect, sparse_matrix_handle& a, sparse_hint_record& hint) {
  const auto inspect_for_one_thread = [&] {
    const thread_override one(1);
    return inspect(&a, &hint, 0);
  };
  if (a.value_type == sparse_value_type::real_double) a.cpu_code = cpu_code_for_chunk_layout;
  if (a.own_record->nnz < least_entries) return inspect_for_one_thread();

  // Earlier hints rely on an analysis that is there already.
  if (analysis_of(swept_record(a, hint.descr.fill)) != nullptr) return inspect(&a, &hint, 0);

  const int result = inspect(&a, &hint, 0);
  sparse_storage_record* const record = swept_record(a, hint.descr.fill);
  const sparse_trsv_analysis* const analysis = analysis_of(record);
  if (analysis == nullptr || analysis->nblocks <= 1 || is_worth_threads(*analysis)) return result;

  hint.executor = hint.second_executor = nullptr;
  record->opt_data->analysis.reset();
  return inspect_for_one_thread();
}

}  // namespace

int inspect_trsv_tuned(sparse_matrix_handle& a, sparse_hint_record& hint) {
  return inspect_tuned(zeb_sparse_optimize_csr_trsv_i4, a, hint);
}

int inspect_symgs_tuned(sparse_matrix_handle& a, sparse_hint_record& hint) {
  return inspect_tuned(zeb_sparse_optimize_csr_symgs_i4, a, hint);
}

}  // namespace zeb::sparse
