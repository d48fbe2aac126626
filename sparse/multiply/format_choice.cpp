/// The measures come from the first passes of the two conversions, and read no values.

#include "sparse/multiply/format_choice.hpp"

#include <numeric>

#include "common/region.hpp"
#include "sparse/multiply/dia.hpp"
#include "sparse/multiply/esb.hpp"
#include "zeb/serv.h"
#include "zeb_core/sparse/multiply_kernels.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse {
namespace {

// Picks CSR, ESB or DIA for a matrix by estimating the bytes of each form, without converting
// anything. The slice widths and the diagonal counts are measured on the record's pattern, summed
// in 64 bits, and handed to a comparison that works on these numbers alone.
std::int64_t sum_of(const array<int>& counts) {
  return std::accumulate(counts.begin(), counts.end(), std::int64_t{0});
}

std::int64_t diagonals_of(const sparse_storage_record& a) {
  auto counts = record_array<int>(blocks_for(a.rows, core::dia_block_rows) + 1);
  const int parts = zeb_serv_get_max_threads();
  // The markers are allocated before the region starts, so a refusal is thrown outside the
  // parallel parts.
  const part_slices<int> markers = diagonal_markers(a, parts, record_alignment);
  // The parts write from index 1 on, but the sum includes index 0.
  counts[0] = 0;
  run_region(parts,
             [&](int part, int) { count_diagonals(a, markers, part, parts, counts.data()); });
  return sum_of(counts);
}

std::int64_t padded_entries_of(const sparse_storage_record& a) {
  const row_pattern pattern = a.pattern();
  std::int64_t total = 0;
  for (int row = 0; row < a.rows; ++row) {
    const std::int64_t length = pattern.length(row);
    // A row of 3 entries counts 4 + 4 = 8, one of 5 counts 8 + 8 = 16, and an empty one still
    // counts 4.
    total += length < 5 ? round_up(length, 4) + 4 : round_up(length, 8) + 8;
  }
  return total;
}

format_statistics statistics_of(const sparse_storage_record& a) {
  return {.rows = a.rows,
          .nnz = a.rows_start[a.rows] - a.index_base,
          .esb_entries = esb_slice_height * sum_of(slice_widths(a)),
          .diagonals = diagonals_of(a),
          .padded_entries = padded_entries_of(a)};
}

}  // namespace

mv_format format_for(const format_statistics& matrix, int value_bytes) {
  constexpr double index_bytes = sizeof(int);
  constexpr double dia_growth_allowed = 1.05, esb_gain_needed = 1.15, esb_row_length_needed = 8;
  const auto bytes_of = [](std::int64_t lines, std::int64_t items, double values_in_item) {
    // Each line costs a pointer, with one more at the end, and each item an index and its values.
    // For CSR with 1000 rows, 5000 entries and 8-byte values this is 4 * 1001 + 12 * 5000 = 64004.
    return index_bytes * (lines + 1) + (index_bytes + values_in_item) * items;
  };
  const double csr = bytes_of(matrix.rows, matrix.nnz, value_bytes);
  const double esb =
      bytes_of(blocks_for(matrix.rows, esb_slice_height), matrix.esb_entries, value_bytes);
  const double dia = bytes_of(blocks_for(matrix.rows, core::dia_block_rows), matrix.diagonals,
                              core::dia_block_rows * value_bytes);

  // DIA is tested first, so it wins even over a smaller ESB, and may be up to 5% larger than CSR.
  // A matrix without entries ends here, which keeps the divisor below from being zero.
  if (dia / csr < dia_growth_allowed) return mv_format::dia;
  if (esb < csr) return mv_format::esb;
  if (static_cast<double>(matrix.padded_entries) / matrix.esb_entries < esb_gain_needed)
    return mv_format::csr;
  const double row_length = static_cast<double>(matrix.nnz) / matrix.rows;
  // ESB may take more bytes if it saves work on long rows. Seven rows of 9 entries and one of 10
  // give 80 ESB entries against 192 for CSR, and a mean length above 8, hence ESB.
  return row_length < esb_row_length_needed ? mv_format::csr : mv_format::esb;
}

mv_format choose_mv_format(sparse_matrix_handle& a, int operation, int value_bytes) noexcept {
  sparse_storage_record* const record = record_for(a, operation);
  // The optimization data is created even if the answer is CSR; the ESB conversion needs it in
  // place.
  if (record == nullptr || ensure_record(record->opt_data) == nullptr) return mv_format::csr;
  return unless_refused(mv_format::csr,
                        [&] { return format_for(statistics_of(*record), value_bytes); });
}

}  // namespace zeb::sparse
