/// Four parallel passes: count the diagonals of each block, cut the blocks into parts of equal
/// cost, list the offsets of the diagonals, place the values.

#include "sparse/multiply/dia.hpp"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <numeric>

#include "common/region.hpp"
#include "sparse/multiply/value_slots.hpp"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/multiply_kernels.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse {
namespace {

constexpr int height = core::dia_block_rows;
constexpr int table_alignment = 128, panel_alignment = 512;

/// Where the marker of an offset lies: the negative ones follow the columns.
constexpr std::ptrdiff_t slot_of(int offset, std::ptrdiff_t cols) {
  // Offsets in a block reach from 1 - height to cols - 1, so the slots end at cols + height - 1,
  // the last marker that diagonal_markers provides. With 100 columns, offset 5 has slot 5 and
  // offset -3 has slot 103; slot 100 stays unused.
  return offset >= 0 ? offset : cols - offset;
}

/// Whether a row is the one above it, moved right by one column: in a stencil nearly all are.
bool continues_row_above(row_pattern a, int row) {
  const int length = a.length(row);
  // Equal lengths are needed before the loop, which reads both rows by one counter.
  if (length != a.length(row - 1)) return false;
  const int* const above = a.indices + a.begin(row - 1);
  const int* const own = a.indices + a.begin(row);
  int differences = 0;
  // Each term is zero only if the indices differ by exactly one. Below a row 3, 4, 7 the row 4, 5,
  // 8 leaves zero, while 4, 5, 9 does not. The base cancels out, and two empty rows count as
  // continued.
  for (int k = 0; k < length; ++k) differences |= (own[k] - 1) ^ above[k];
  return differences == 0;
}

/// Calls visit(offset) once for each diagonal of a block. The markers start as zeros; since the
/// blocks then come in ascending order, each one's stamp outranks all earlier ones.
template <class Visit>
void for_each_diagonal(const sparse_storage_record& a, int block, int* markers, Visit visit) {
  const row_pattern pattern = a.pattern();
  const int cols = a.cols;
  const share rows = nth_block(block, height, a.rows);
  for (int i = 0, row = rows.first; i < rows.count; ++i, ++row) {
    // Such a row has the offsets of the row above, which are all marked by now. The first row of a
    // block is exempt, because the row above it belongs to another block.
    if (i > 0 && continues_row_above(pattern, row)) continue;
    for (int k = pattern.begin(row), end = pattern.end(row); k < end; ++k) {
      // The offset is relative to the first row of the block, not to the diagonal of the matrix.
      const int offset = pattern.column(k) - i;
      int& marker = markers[slot_of(offset, cols)];
      // The stamp is block + 1, so that a zero means unseen for block 0 too. A slot stamped 5 by
      // block 4 counts as unseen in block 6, which then stamps it 7.
      if (marker > block) continue;
      marker = block + 1;
      visit(offset);
    }
  }
}

/// The cost of the blocks before each block.
struct block_costs {
  // The one added for each block makes the cost rise strictly, even across blocks without
  // diagonals, and the sum is taken in 64 bits.
  std::int64_t operator()(int block) const { return std::int64_t{starts[block]} + block; }

  const int* starts;
  int blocks;
};

/// A block near the one whose cost is `target`: brackets that by strides from `guess`, and
/// interpolates.
int stride_towards(std::int64_t target, int guess, block_costs cost) {
  // The target must differ from the cost of the guess; otherwise low and high would stay equal and
  // the slope would divide by zero. dia_find_split calls this only when the two are far apart. The
  // target must also lie between 0 and the total cost, or the strides would not end.
  constexpr int strides = 20;
  int low = guess, high = guess;
  if (target > cost(guess)) {
    // With 1000 blocks and a guess of 400 the stride is 30, so blocks 430, 460 and so on are
    // tried, and low trails high by one stride.
    const int step = std::max(1, (cost.blocks - guess) / strides);
    while (target > cost(high)) low = std::exchange(high, std::min(high + step, cost.blocks));
  } else {
    const int step = std::max(1, guess / strides);
    while (target < cost(low)) high = std::exchange(low, std::max(low - step, 0));
  }
  // If block 430 costs 2000 and block 460 costs 2600, the slope is 20, and a target of 2300 gives
  // block 445.
  const double slope = static_cast<double>(cost(high) - cost(low)) / (high - low);
  return static_cast<int>(low + (target - cost(low)) / slope);
}

void cut_into_parts(sparse_dia_data& dia, int parts) {
  sparse_dia_partition& table = *dia.partition;
  table.part_count = parts;
  // Each part writes only the end of its own range, and part 0 also the leading zero, so no two
  // parts write the same place.
  run_each(parts, [&](int part) {
    if (part == 0) table.first_block[0] = 0;
    table.first_block[part + 1] =
        part == parts - 1
            ? dia.num_blocks
            : dia_find_split(part + 1, parts, dia.block_diag_start.data(), dia.num_blocks);
  });
}

share blocks_of(const sparse_dia_data& dia, int part) {
  const int* const first_block = dia.partition->first_block;
  return {first_block[part], first_block[part + 1] - first_block[part]};
}

void list_offsets(const sparse_storage_record& a, const sparse_dia_data& dia, share blocks,
                  int* markers) {
  for (int block = blocks.first; block < blocks.end(); ++block) {
    int* const first = dia.diag_offset.data() + dia.block_diag_start[block];
    int* next = first;
    // The counting pass visited the same diagonals, so the offsets exactly fill the stretch up to
    // the start of the next block.
    for_each_diagonal(a, block, markers, [&](int offset) { *next++ = offset; });
    // Offsets arrive in the order in which the rows first show them, not by size.
    std::sort(first, next);
  }
}

/// Entries that share a place add up. The markers here tell the diagonal of each offset.
template <class T>
void place_values(const sparse_storage_record& a, const T* source, const sparse_dia_data& dia,
                  share blocks, int* markers, T* panels) {
  const row_pattern pattern = a.pattern();
  const int cols = a.cols;
  for (int block = blocks.first; block < blocks.end(); ++block) {
    const int first = dia.block_diag_start[block], end = dia.block_diag_start[block + 1];
    // The zeros are needed twice: entries are added to their places, and places without an entry
    // must read as zero.
    std::fill(panels + first * height, panels + end * height, T{0});
    for (int diagonal = first; diagonal < end; ++diagonal) {
      // Markers left by earlier blocks need no clearing. Every offset that occurs in this block is
      // in its list, so its marker is set here before it is read below.
      markers[slot_of(dia.diag_offset[diagonal], cols)] = diagonal;
    }
    const share rows = nth_block(block, height, a.rows);
    for (int i = 0, row = rows.first; i < rows.count; ++i, ++row) {
      for (int k = pattern.begin(row), row_end = pattern.end(row); k < row_end; ++k) {
        // Each diagonal owns `height` consecutive values, one for each row of the block: row 2 of
        // diagonal 7 lies at 7 * height + 2.
        panels[markers[slot_of(pattern.column(k) - i, cols)] * height + i] += source[k];
      }
    }
  }
}

/// All of the form but its values; false if their number leaves an int.
bool find_diagonals(const sparse_storage_record& a, const part_slices<int>& markers, int parts,
                    sparse_dia_data& dia) {
  dia.num_blocks = blocks_for(a.rows, height);
  dia.tail_rows = a.rows % height;
  array<int>& starts = dia.block_diag_start;
  starts = array<int>::aligned(dia.num_blocks + 1, table_alignment);
  starts.fill(0);
  run_each(parts, [&](int part) { count_diagonals(a, markers, part, parts, starts.data()); });
  // From here on the array holds starts instead of counts. The next steps need that: the last
  // start is the number of offsets, and the cut reads the starts as costs.
  if (!diagonals_to_starts(starts)) return false;

  dia.partition = make_owned<sparse_dia_partition, table_alignment>();
  dia.diag_offset = array<int>::aligned(starts.back(), panel_alignment);
  cut_into_parts(dia, parts);
  // The markers are zeroed again, because the stamps of the counting pass would make diagonals
  // look visited. The parts also hold other blocks now, cut by cost and not by number.
  run_each(parts,
           [&](int part) { list_offsets(a, dia, blocks_of(dia, part), markers.filled(part, 0)); });
  return true;
}

template <class T>
int build_dia(sparse_storage_record& a, int operation) {
  if (a.rows < height || a.cols < height) return status::failed;
  auto dia = make_record<sparse_dia_data>();
  const int parts = std::min(zeb_serv_get_max_threads(), sparse_dia_partition::most_parts);
  const part_slices<int> markers = diagonal_markers(a, parts, table_alignment);
  if (!find_diagonals(a, markers, parts, *dia)) return status::no_memory;

  auto panels = array<T>::aligned(dia->diag_offset.size() * height, panel_alignment);
  run_each(parts, [&](int part) {
    place_values(a, a.values_for<T>(operation), *dia, blocks_of(*dia, part), markers[part],
                 panels.data());
  });
  slots_for<T>(operation, dia->diag_values, dia->diag_values_conj).wanted = panels.release();
  // The form is attached last, so a refusal at any earlier step leaves the record without one.
  a.opt_data->dia = std::move(dia);
  return status::ok;
}

}  // namespace

part_slices<int> diagonal_markers(const sparse_storage_record& a, int parts, int alignment) {
  return {parts, std::size_t(a.cols) + height, alignment};
}

void count_diagonals(const sparse_storage_record& a, const part_slices<int>& markers, int part,
                     int parts, int* counts) {
  // The cost of a block is not known yet, so the blocks are shared out by number. Each part writes
  // only the counts of its own blocks, and counts[0] is left as the caller set it.
  const share blocks = even_share(part, parts, blocks_for(a.rows, height));
  int* const own_markers = markers.filled(part, 0);
  for (int block = blocks.first; block < blocks.end(); ++block) {
    int count = 0;
    for_each_diagonal(a, block, own_markers, [&](int) { ++count; });
    counts[block + 1] = count;
  }
}

bool diagonals_to_starts(const array<int>& counts) {
  // There are no more diagonals than entries, so their own sum cannot wrap.
  std::partial_sum(counts.begin(), counts.end(), counts.begin());
  // Positions in the panels are computed as ints, so the number of values has to fit as well, not
  // just the number of diagonals. Counts 0, 3, 5 become starts 0, 3, 8, and 8 * height is tested.
  return fits_int(std::int64_t{counts.back()} * height);
}

int dia_find_split(int part, int parts, const int* block_diag_start, int blocks) {
  constexpr double least_cost_to_balance = 100, most_blocks_to_scan = 20;
  const block_costs cost{block_diag_start, blocks};
  const double per_part = static_cast<double>(cost(blocks)) / parts;
  const double per_block = static_cast<double>(cost(blocks)) / blocks;
  // The first guess takes all blocks to cost the same; if the parts are cheap, it is also the
  // answer.
  int block = static_cast<int>(static_cast<double>(part) / parts * blocks);
  if (per_part < least_cost_to_balance) return block;

  const auto target = static_cast<std::int64_t>(part * per_part);
  // A guess within about 20 average blocks of the target is corrected by the scan below alone.
  if (std::abs(target - cost(block)) > most_blocks_to_scan * per_block) {
    block = stride_towards(target, block, cost);
  }
  // Going up, the scan ends at the last block whose cost is at most the target; going down, at the
  // last one whose cost is below it. The step down cannot leave the range, since block 0 costs
  // nothing and so takes the first branch.
  if (cost(block) <= target) {
    while (block + 1 < blocks && cost(block + 1) <= target) ++block;
  } else {
    do --block;
    while (block > 0 && cost(block) >= target);
  }
  return block;
}

template <class T>
int convert_to_dia(sparse_matrix_handle& a, int operation) noexcept {
  sparse_storage_record* const record = record_for(a, operation);
  if (record == nullptr) return status::failed;
  if (ensure_record(record->opt_data) == nullptr) return status::no_memory;
  return unless_refused(status::no_memory, [&] {
    sparse_dia_data* const dia = record->opt_data->dia.get();
    // Offsets and parts depend only on the pattern, so a form that exists is kept, and only the
    // values for this operation are seen to.
    if (dia == nullptr) return build_dia<T>(*record, operation);
    complete_values<T>(slots_for<T>(operation, dia->diag_values, dia->diag_values_conj),
                       dia->diag_offset.size() * height);
    return status::ok;
  });
}

#define ZEB_INSTANTIATE_DIA(p, T, R) \
  template int convert_to_dia<T>(sparse_matrix_handle&, int) noexcept;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE_DIA)

}  // namespace zeb::sparse
