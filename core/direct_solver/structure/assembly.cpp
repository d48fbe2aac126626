/// The assembly lists of an unsymmetric matrix: where in the factor each of its entries goes.

#include "core/direct_solver/structure/structure.hpp"
#include "core/parallel.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/position_map.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {
namespace {

/// Calls body(in_u, column, panel row, entry, caller's row) for all entries; each counts from 1,
/// and the panel row is a row of the factor still. U is stored transposed.
template <class Body>
void for_each_entry(const matrix_pattern& pattern, const int* matched_row,
                    const factor_structure& factor, Body body) {
  for (int row = 1; row <= factor.n; ++row) {
    // With a matching, only the row passes through matched_row; the column is mapped as it stands.
    const int i = factor.iperm[(matched_row != nullptr ? matched_row[row - 1] : row) - 1];
    // The first column behind the diagonal block of i. That whole block goes to L: if i = 6 lies
    // in a supernode of columns 5 to 8, then j = 8 is still L, as row 6 of column 8, while j = 9
    // is U, as row 9 of column 6.
    const int beyond_block = factor.super_start[factor.column_super[i - 1]];
    for (int entry = pattern.ia[row - 1]; entry < pattern.ia[row]; ++entry) {
      const int j = factor.iperm[pattern.ja[entry - 1] - 1];
      const bool in_u = j >= beyond_block;
      body(in_u, in_u ? i : j, in_u ? j : i, entry, row);
    }
  }
}

/// Sorts the entries into the lists, with the row of the factor in place of each target.
void distribute_entries(const matrix_pattern& pattern, const int* matched_row,
                        factor_structure& factor) {
  // Counted at index column, so that counts 2, 0, 1 become 1, 3, 3, 4: column c starts at next[c -
  // 1], and the last element less 1 is the number of entries.
  array<int> next[2] = {array<int>(factor.n + 1, 0), array<int>(factor.n + 1, 0)};
  for_each_entry(pattern, matched_row, factor,
                 [&](bool in_u, int column, int, int, int) { ++next[in_u][column]; });
  for (array<int>& counts : next) sum_up(counts, 1);
  // Taken before the second pass, which advances next as it fills the slots.
  factor.assembly_start = array<int>(std::span<const int>(next[0]));
  factor.u_assembly_start = array<int>(std::span<const int>(next[1]));

  const int in_l = next[0].back() - 1;
  factor.assembly_target.resize(in_l);
  factor.u_assembly_target.resize(next[1].back() - 1);
  for_each_entry(pattern, matched_row, factor,
                 [&](bool in_u, int column, int panel_row, int entry, int row) {
                   const int slot = next[in_u][column - 1]++ - 1;
                   (in_u ? factor.u_assembly_target : factor.assembly_target)[slot] = panel_row;
                   // Source and scale keep both lists in one array, U behind the in_l entries of
                   // L.
                   factor.assembly_source[slot + (in_u ? in_l : 0)] = entry;
                   factor.assembly_scale[slot + (in_u ? in_l : 0)] = row;
                 });
}

/// Turns the rows into positions among the values.
void find_targets(share supernodes, factor_structure& factor) {
  const factor_layout layout = factor.layout();
  array<int> place_in_list(factor.n + 1);
  const auto convert = [&](array<offset>& target, const array<int>& start, int column,
                           offset first_value) {
    for (int slot = start[column - 1] - 1; slot < start[column] - 1; ++slot) {
      target[slot] = first_value + place_in_list[target[slot]];
    }
  };
  for (int s = supernodes.first + 1; s <= supernodes.end(); ++s) {
    const supernode_shape shape = layout.shape_of(s);
    // Places of earlier supernodes are not cleared, so each target row must stand in the list of
    // its own supernode.
    for (int k = 0; k < shape.list_length; ++k) place_in_list[layout.rows_of(s)[k]] = k;
    for (int column = shape.first_column; column <= shape.last_column(); ++column) {
      convert(factor.assembly_target, factor.assembly_start, column,
              factor.value_start[column - 1]);
      // The list opens with the supernode's own columns, which U does not store. With a start of
      // 21, 4 columns and place 6, the target is 21 - 4 + 6 = 23.
      convert(factor.u_assembly_target, factor.u_assembly_start, column,
              factor.u_value_start[column - 1] - shape.columns);
    }
  }
}

/// Short rows by insertion; the others through their sorted places.
void sort_with_companion(int count, int* keys, int* companion, int* places, int* copy) {
  if (count <= 16) {
    for (int next = 1; next < count; ++next) {
      for (int k = next; k > 0 && keys[k - 1] > keys[k]; --k) {
        std::swap(keys[k - 1], keys[k]);
        std::swap(companion[k - 1], companion[k]);
      }
    }
    return;
  }
  for (int k = 0; k < count; ++k) places[k] = k;
  // places[k] becomes the old position of what belongs at k. The comparison reads the keys, so
  // they move only afterwards. Unlike the insertion above, this may reorder equal keys.
  std::sort(places, places + count, [keys](int k, int l) { return keys[k] < keys[l]; });
  for (int* const list : {keys, companion}) {
    std::copy_n(list, count, copy);
    for (int k = 0; k < count; ++k) list[k] = copy[places[k]];
  }
}

}  // namespace

void build_unsymmetric_lists(const matrix_pattern& pattern, const int* matched_row, int threads,
                             factor_structure& factor) {
  factor.assembly_source.resize(pattern.ja.size());
  factor.assembly_scale.resize(pattern.ja.size());
  // Leaves rows in the target lists, which find_targets overwrites with positions, so each entry
  // must be converted just once.
  distribute_entries(pattern, matched_row, factor);
  const int* const starts = factor.index_start.data();
  refusal_relay relay;
  // At most one section per full 1000 supernodes: 3500 of them and 8 threads ask for 3. Slots are
  // grouped by column, so sections with different supernodes write different slots.
  core::run_sections(std::min(threads, factor.nsuper / 1000), [&](int index, int sections) {
    const share mine = share_by_entries(index, sections, starts, starts + 1, {0, factor.nsuper});
    relay.guard([&] { find_targets(mine, factor); });
  });
  relay.pass_on();
}

}  // namespace zeb::direct_solver

ZEB_DEFINE(zeb_kiv_kgiqsort_vortane, 5, zeb::direct_solver::sort_with_companion)
