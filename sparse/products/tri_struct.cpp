/// A serial pass counts the entries of each row of the full matrix, and notes for every part of the
/// source's rows where its entries end there. The parts then retrace their steps backwards, in
/// parallel, so that every entry lands where it was counted and no row needs sorting.

#include "sparse/products/tri_struct.hpp"

#include "common/region.hpp"
#include "sparse/products/stages.hpp"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"

namespace zeb::sparse {
namespace {

using namespace products;

/// It bounds the table of `part_ends`.
constexpr int most_parts = 16;

// The same test serves for the blocks of the matrix and for the elements inside a diagonal block.
struct triangle {
  /// Whether element (i, j) lies in it and off the diagonal.
  bool holds(int i, int j) const { return lower ? j < i : j > i; }

  bool lower, unit, conjugated;
};

// Ends are counted from the start of their row, not of the matrix. They become positions once
// rows_ptr is added.
struct counted_expansion {
  /// How many entries the parts up to this one give to a row; only where this part gives any.
  part_slices<int> part_ends;
  array<int> rows_ptr;
  bool sorted = true;
};

// The rows must be visited in ascending order. For a lower triangle, row i then gets its own
// entries and diagonal before the mirrored ones from later rows; for an upper one, the mirrored
// entries of earlier rows come first. Either way the lower entries precede the diagonal and the
// upper ones follow it.
counted_expansion count_expansion(row_pattern source, int rows, triangle shape, int parts) {
  counted_expansion full{{parts, static_cast<std::size_t>(rows)}, zeroed_pointers(rows)};
  // Shifted by one, so that the length of row i lies where lengths_to_pointers leaves the end of
  // that row.
  int* const lengths = full.rows_ptr.data() + 1;
  std::int64_t total = 0;
  for (int part = 0; part < parts; ++part) {
    int* const ends = full.part_ends[part];
    const share own_rows = even_share(part, parts, rows);
    for (int i = own_rows.first; i < own_rows.end(); ++i) {
      const share row = entries_of(source, i);
      int own = 0;
      for (int p = row.first; p < row.end(); ++p) {
        const int j = source.column(p);
        if (!shape.holds(i, j)) continue;
        // A later entry of the same part overwrites this, so what remains is the end of the part's
        // last entry in row j.
        ends[j] = ++lengths[j];
        ++own;
      }
      // Each own entry also has a mirror, and the row has one diagonal entry. A full lower
      // triangle of 3 rows gives totals of 1, 4 and 9. The sum has 64 bits so that it can be
      // checked before the pointers are formed.
      total += 2 * std::int64_t{own} + 1;
      // This exception is a kind of std::bad_alloc, so too many entries are reported as refused
      // memory is.
      if (!fits_int(total)) throw std::bad_array_new_length();
      ends[i] = lengths[i] += own + 1;
      // The whole source row is tested, so disorder in the other triangle also clears the flag.
      full.sorted =
          full.sorted && std::is_sorted(source.indices + row.first, source.indices + row.end());
    }
  }
  lengths_to_pointers(full.rows_ptr, 0);
  return full;
}

// The pointers are borrowed from arrays that expand holds until all parts are done. Parts share
// them without locks because their slots are disjoint.
template <class T>
struct sparse_tri_struct_args {
  sparse_rows<T> source;
  triangle shape;
  int block_size;
  sparse_block_layout block_layout;

  const int* rows_ptr;
  int* col_indx;
  T* values;
  int* diag_pos;
};

/// Fills the slots of one part, each row of the full matrix from the back.
template <class T, bool blocks>
class part_filler {
 public:
  part_filler(const sparse_tri_struct_args<T>& args, int* ends) : args_(args), ends_(ends) {}

  // This is the order of count_expansion reversed, including the place of the diagonal. In a full
  // lower triangle of 3 rows, done as one part, row 2 fills its slots 8, 7 and 6 and the last
  // slots of rows 1 and 0, which are 5 and 2; row 1 then continues at 4.
  void fill(share rows) const {
    for (int i = rows.end() - 1; i >= rows.first; --i) {
      if (args_.shape.lower) place_diagonal(i);
      place_own_entries(i);
      if (!args_.shape.lower) place_diagonal(i);
    }
  }

 private:
  // The wide type keeps offsets from overflowing: position 1,000,000 in blocks of 50 by 50 begins
  // at element 2,500,000,000. Without blocks the size is a constant 1.
  std::ptrdiff_t size() const { return blocks ? args_.block_size : 1; }
  const T* source_block(int position) const {
    return args_.source.values + position * size() * size();
  }
  T* block(int position) const { return args_.values + position * size() * size(); }
  T mirrored(T x) const { return args_.shape.conjugated ? conjugate(x) : x; }

  /// Takes the last free slot of row i for column j.
  int new_entry(int i, int j) const {
    // An end of 3 yields slot 2 of the row and leaves 2 for the next call. The counts are used up
    // in this way, so each slice serves for one fill.
    const int position = args_.rows_ptr[i] + --ends_[i];
    args_.col_indx[position] = j;
    return position;
  }

  void place_own_entries(int i) const {
    const share row = entries_of(args_.source, i);
    for (int p = row.end() - 1; p >= row.first; --p) {
      const int j = args_.source.column(p);
      if (!args_.shape.holds(i, j)) continue;
      const T* stored = source_block(p);
      T* mirror = block(new_entry(j, i));
      T* own = block(new_entry(i, j));
      // Swapping the two offsets transposes the block whether it is stored by rows or by columns,
      // so the layout need not be known here.
      for (int u = 0; u < size(); ++u) {
        for (int v = 0; v < size(); ++v) {
          own[u * size() + v] = stored[u * size() + v];
          mirror[v * size() + u] = mirrored(stored[u * size() + v]);
        }
      }
    }
  }

  // Every row gets this entry, even if the source stores none, and then it is zero unless the
  // diagonal is unit. Duplicates are added up before the triangle is chosen.
  void place_diagonal(int i) const {
    args_.diag_pos[i] = new_entry(i, i);
    T* sum = block(args_.diag_pos[i]);
    std::fill_n(sum, size() * size(), T{0});
    const share row = entries_of(args_.source, i);
    for (int p = row.first; p < row.end(); ++p) {
      if (args_.source.column(p) != i) continue;
      for (std::ptrdiff_t e = 0; e < size() * size(); ++e) sum[e] += source_block(p)[e];
    }
    const auto element = [&](int u, int v) -> T& {
      return sum[offset_in_block(args_.block_layout, size(), u, v)];
    };
    // Only elements outside the named triangle are overwritten, so none is read after it was
    // changed. For a lower triangle, a sum with rows (4, 9) and (2, 5) becomes (4, 2) and (2, 5).
    // The main diagonal is not conjugated.
    for (int u = 0; u < size(); ++u) {
      if (args_.shape.unit) element(u, u) = T{1};
      for (int v = 0; v < size(); ++v) {
        if (args_.shape.holds(u, v)) element(v, u) = mirrored(element(u, v));
      }
    }
  }

  const sparse_tri_struct_args<T> args_;
  int* ends_;
};

void describe_expansion(const sparse_storage_record& source, sparse_storage_record& full) {
  full.rows = source.rows;
  full.cols = source.cols;
  full.index_base = 0;
  full.block_size = source.block_size;
  full.block_layout = source.block_layout;
  full.layout_marker = layout_flag(source.block_layout);
}

// The values and factors still belong to the source, so they must outlive their use here. The flag
// tells the destination's record that it does not own them.
void describe_diagonal(const sparse_exec_record& source, array<int> diag_pos,
                       sparse_exec_record& full) {
  full.prepared = true;
  full.diag_pos = std::move(diag_pos);
  full.lower_end.reset();
  full.upper_start.reset();
  full.owns_diag_arrays = false;
  full.diag_values = source.diag_values;
  full.diag_inverse = source.diag_inverse;
  full.block_lu = source.block_lu;
  full.block_pivots = source.block_pivots;
}

// Everything is allocated and filled before the destination's storage is changed, so a refusal
// leaves that storage as it was.
template <class T>
void expand(const sparse_storage_record& source, sparse_storage_record& full, triangle shape) {
  const int parts = std::min(zeb_serv_get_max_threads(), most_parts);
  counted_expansion counted = count_expansion(source.pattern(), source.rows, shape, parts);
  auto diag_pos = record_array<int>(source.rows);
  auto col_indx = record_array<int>(counted.rows_ptr.back());
  auto values = room_for_blocks<T>(counted.rows_ptr.back(), source.block_size);

  const sparse_tri_struct_args<T> args{.source = rows_of<T>(source),
                                       .shape = shape,
                                       .block_size = source.block_size,
                                       .block_layout = source.block_layout,
                                       .rows_ptr = counted.rows_ptr.data(),
                                       .col_indx = col_indx.data(),
                                       .values = values.data(),
                                       .diag_pos = diag_pos.data()};
  // The parts and their shares must be those of count_expansion, or the noted ends would not match
  // the entries met.
  run_region(parts, [&](int part, int) {
    const share rows = even_share(part, parts, source.rows);
    if (source.block_size == 1) {
      part_filler<T, false>(args, counted.part_ends[part]).fill(rows);
    } else {
      part_filler<T, true>(args, counted.part_ends[part]).fill(rows);
    }
  });

  full.adopt(std::move(counted.rows_ptr), std::move(col_indx), std::move(values));
  full.sorted = counted.sorted;
  describe_expansion(source, full);
  describe_diagonal(*source.exec_record, std::move(diag_pos), *full.exec_record);
}

}  // namespace

template <class T>
int tri_struct(const sparse_storage_record* source, sparse_storage_record* destination,
               sparse_matrix_descr descr, bool conjugated) noexcept {
  constexpr int failure = 1;
  if (source == nullptr || destination == nullptr) return failure;
  // The execution record is needed because describe_diagonal copies its pointers without a test.
  if (descr.fill == fill_mode::full || !source->exec_record) return failure;
  if (ensure_record(destination->exec_record) == nullptr) return failure;
  return unless_refused(failure, [&] {
    expand<T>(*source, *destination,
              {descr.fill == fill_mode::lower, descr.diag == diag_type::unit, conjugated});
    return 0;
  });
}

#define ZEB_INSTANTIATE_TRI_STRUCT(p, T, R)                                        \
  template int tri_struct<T>(const sparse_storage_record*, sparse_storage_record*, \
                             sparse_matrix_descr, bool) noexcept;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE_TRI_STRUCT)

}  // namespace zeb::sparse
