#include "entry/sparse/tuning.hpp"

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "zeb/serv.hpp"
#include "zeb/sparse/gauss_seidel.h"
#include "zeb/sparse/solve.h"
#include "zeb_core/sparse/analysis.hpp"

namespace zeb::sparse {
namespace {

using exported_inspector = int (*)(sparse_matrix_handle*, sparse_hint_record*, int) noexcept;

/// The first is one for which a handle `prefers_chunk_layout`.
/// Measured on cubes with AVX-512: on one thread it is up to 1.4 times as fast as the row layout.
/// It gains in the scalar part of the kernels, so it serves every processor.
constexpr int cpu_code_for_chunk_layout = 3;
constexpr int cpu_code_for_row_layout = 0;

/// Whether few rows have entries in their own chunk that are not beside the diagonal. On bands,
/// unstructured meshes and several unknowns in each node most rows do, and with such chunks the
/// chunk layout takes 1.4 to 2.2 times as long as the row layout. At one row in 25 both take the
/// same time.
bool suits_chunk_layout(const sparse_matrix_handle& a) {
  const row_pattern pattern = a.own_record->pattern();
  // A sample, for some hints need little more than one pass over the matrix. Its size is a prime
  // number, so that it does not only meet the ends of a grid's lines.
  const int samples = std::min(a.rows, 499);
  int crowded = 0;
  for (int k = 0; k < samples; ++k) {
    const int row = static_cast<int>(std::int64_t{k} * a.rows / samples);
    const int* const first = pattern.indices + pattern.begin(row);
    crowded += std::any_of(first, first + pattern.length(row), [&](int index) {
      const int column = index - pattern.base;
      return std::abs(column - row) > 1 && column / a.chunk_length == row / a.chunk_length;
    });
  }
  return crowded <= samples / 25;
}

// Work is counted in entries, and a row costs as much as ten. Measured on 8 cores against one
// thread: cubes lost with 14,000 in a level, drew level at 24,000 and gained from 27,000 on. Blocks
// of 280 still gained a little.
constexpr int work_of_a_row = 10;
constexpr int least_work_per_level = 25'000;
constexpr int least_work_per_block = 250;

/// Below it there can hardly be such levels.
constexpr int least_entries = 100'000;

bool is_worth_threads(const sparse_trsv_analysis& analysis) {
  const std::int64_t work = analysis.nnz + std::int64_t{work_of_a_row} * analysis.rows;
  return analysis.nlevels > 1 && work / analysis.nlevels >= least_work_per_level &&
         work / analysis.nblocks >= least_work_per_block;
}

int inspect_tuned(exported_inspector inspect, sparse_matrix_handle& a, sparse_hint_record& hint) {
  const auto inspect_for_one_thread = [&] {
    const thread_override one(1);
    return inspect(&a, &hint, 0);
  };
  if (a.value_type == sparse_value_type::real_double) {
    a.cpu_code = suits_chunk_layout(a) ? cpu_code_for_chunk_layout : cpu_code_for_row_layout;
  }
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
