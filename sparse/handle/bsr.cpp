/// New BSR handles from an old one: its transpose, and the same matrix in blocks of another size.
/// Both run on the calling thread and leave their source alone.

#include <algorithm>
#include <cstdint>
#include <limits>

#include "sparse/handle/compressed.hpp"
#include "sparse/handle/row_sort.hpp"
#include "zeb/sparse.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse {
namespace {

// Clears *c before the other tests, so a caller whose source is refused finds null there and not
// an old handle.
template <class T>
int check_source(const sparse_matrix_handle* a, sparse_matrix_handle** c) {
  if (c != nullptr) *c = nullptr;
  if (a == nullptr || c == nullptr) return status::null_argument;
  if (a->value_type != value_type_of<T> || a->format != sparse_format::bsr)
    return status::unsupported;
  return a->own_record ? status::ok : status::failed;
}

/// Has the entry create a handle over the arrays, and gives them to it if that succeeds.
template <class T>
int create_owner(compressed_arrays<T> arrays, int layout, int cols, int block_size,
                 sparse_matrix_handle** c) {
  // There is one pointer more than there are rows, and the first one equals the index base. The
  // same array serves as row starts and, shifted by one, as row ends.
  int* const pointers = arrays.pointers.data();
  const int rows = static_cast<int>(arrays.pointers.size() - 1);
  if (const int error =
          layer::sparse_create_bsr(c, pointers[0], layout, rows, cols, block_size, pointers,
                                   pointers + 1, arrays.indices.data(), arrays.values.data()))
    return error;
  // Until this line the handle merely refers to the arrays. If creation fails, they are released
  // with the parameter.
  arrays.move_into(*(*c)->own_record);
  return status::ok;
}

/// A counting sort by block columns.
template <class T>
compressed_arrays<T> transpose_blocks(const compressed_view<T>& a, bool conjugates) {
  auto result = compressed_arrays<T>::with_room_for(a.cols, a.nnz, a.block_size,
                                                    a.values != nullptr, work_alignment);
  const row_pattern rows = a.pattern;
  // First the number of blocks in each column, then, after lay_out_rows, the next free position of
  // each new row. Column counts of 2, 0, 1 become the cursors 0, 2, 2.
  array<int> cursors(a.cols, 0);
  for (int row = 0; row < a.rows; ++row) {
    for (int k = rows.begin(row); k < rows.end(row); ++k) ++cursors[rows.column(k)];
  }
  result.lay_out_rows(rows.base, cursors);

  // For real types both choices are the same function, as is_complex<T> is false.
  const auto move_block =
      conjugates ? transpose_block<is_complex<T>, T> : transpose_block<false, T>;
  const std::ptrdiff_t area = a.block_area();
  for (int row = 0; row < a.rows; ++row) {
    for (int k = rows.begin(row); k < rows.end(row); ++k) {
      // Old rows are visited in ascending order, so every new row comes out sorted by column, even
      // if the old rows were not.
      const int position = cursors[rows.column(k)]++;
      result.indices[position] = row + rows.base;
      if (result.values)
        move_block(a.block_size, a.values + k * area, &result.values[position * area]);
    }
  }
  return result;
}

template <class T>
int convert_bsr_transpose(sparse_matrix_handle* a, int, int, int operation,
                          sparse_matrix_handle** c) {
  if (const int error = check_source<T>(a, c)) return error;
  const sparse_storage_record& source = *a->own_record;
  return unless_refused(status::no_memory, [&] {
    // Only conjugate_transposed conjugates; every other operation gives the plain transpose. The
    // old block rows become the block columns, and the layout within the blocks is kept.
    return create_owner(transpose_blocks(view_of<T>(source), operation == op::conjugate_transposed),
                        layout_code_of(source.block_layout), source.rows, source.block_size, c);
  });
}

/// The blocks of one matrix, for those who address their elements.
template <class T>
struct block_values {
  T* values;
  int size;
  sparse_block_layout layout;

  // The position is a ptrdiff_t, so the product is not computed in int. In blocks of size 2,
  // element (1, 0) of block 3 lies at 12 + 2 = 14 if rows are contiguous, and at 13 if columns
  // are.
  T& operator()(std::ptrdiff_t position, int row, int column) const {
    return values[position * size * size + offset_in_block(layout, size, row, column)];
  }
};

/// A matrix with sorted block rows, which is cut anew into blocks of another size and layout.
template <class T>
class reblocking {
 public:
  /// Makes the sorted copy.
  reblocking(const sparse_storage_record& source, int new_size, sparse_block_layout new_layout)
      : copy_(packed_copy(view_of<T>(source), work_alignment)),
        blocks_(copy_.pattern()),
        old_{copy_.values.data(), source.block_size, source.block_layout},
        rows_(source.rows),
        new_size_(new_size),
        new_layout_(new_layout) {
    // walk_members and has_repeated_block both rely on ascending columns within a row. Sorting the
    // copy leaves the source as it was.
    const std::ptrdiff_t area = source.block_area();
    for (int row = 0; row < rows_; ++row)
      sort_blocks(copy_.indices.data(), old_.values, area, area, blocks_.begin(row),
                  blocks_.end(row));
  }

  // Looks at neighbours only, which suffices in sorted rows. merge needs this answer first: it
  // assigns elements and does not add them, so the second of two equal blocks would replace the
  // first.
  bool has_repeated_block() const {
    for (int row = 0; row < rows_; ++row) {
      const int* const end = blocks_.indices + blocks_.end(row);
      if (std::adjacent_find(blocks_.indices + blocks_.begin(row), end) != end) return true;
    }
    return false;
  }

  /// Every block becomes `parts` by `parts` smaller ones.
  compressed_arrays<T> split(int parts) const {
    const std::int64_t count = std::int64_t{parts} * parts;
    const std::int64_t nnz = copy_.pointers.back() - blocks_.base;
    // The count is tested before the product is formed, so the 64-bit product of two int-sized
    // numbers cannot overflow. The index base is included because the last row pointer is nnz *
    // count + base. The exception is reported like a failed allocation.
    if (nnz > 0 && !(fits_int(count) && fits_int(nnz * count, blocks_.base)))
      throw std::bad_alloc();
    auto result = room_for(rows_ * parts, nnz * count);

    int position = 0;
    for (int row = 0; row < rows_ * parts; ++row) {
      // Each old row is read `parts` times, once for each new row cut from it. With parts = 2, an
      // old block in column 3 gives columns 6 and 7 in both new rows; row % parts picks its upper
      // or lower half.
      for (int k = blocks_.begin(row / parts); k < blocks_.end(row / parts); ++k) {
        for (int part = 0; part < parts; ++part, ++position) {
          result.indices[position] = blocks_.column(k) * parts + part + blocks_.base;
          copy_square(new_size_, {k, row % parts, part}, result, {position, 0, 0});
        }
      }
      result.pointers[row + 1] = position + blocks_.base;
    }
    return result;
  }

  /// Every square of `members` by `members` places that holds a block becomes one larger block.
  compressed_arrays<T> merge(int members) const {
    const int new_rows = rows_ / members;
    // change_block_size has made sure that `members` divides the rows, so the minimum differs from
    // `members` only for a matrix without rows. A large block size then claims no large array.
    array<int> heads(std::min(members, rows_));
    int count = 0;
    // The first walk only counts the new blocks, so that the arrays can be allocated at their
    // exact size; the second one fills them.
    for (int row = 0; row < new_rows; ++row)
      walk_members(
          row, heads, [&](int) { ++count; }, [](int, int) {});

    auto result = room_for(new_rows, count);
    // Places of a new block that no old block covers must read as 0.
    result.values.fill(T{0});
    count = 0;
    const auto open = [&](int column) { result.indices[count++] = column + blocks_.base; };
    const auto take = [&](int member, int k) {
      // `open` has already advanced the count, so the current block is count - 1. With two
      // members, old block (3, 4) goes to new row 1, column 2, as the square in row 1, column 0.
      copy_square(old_.size, {k, 0, 0}, result, {count - 1, member, blocks_.column(k) % members});
    };
    for (int row = 0; row < new_rows; ++row) {
      walk_members(row, heads, open, take);
      result.pointers[row + 1] = count + blocks_.base;
    }
    return result;
  }

 private:
  /// A square in the block at `position`, counted in squares of its size.
  struct square {
    int position, row, column;
  };

  // Sets only the first row pointer; split and merge add one after each row they finish.
  compressed_arrays<T> room_for(int rows, int nnz) const {
    auto result = compressed_arrays<T>::with_room_for(rows, nnz, new_size_, bool(copy_.values),
                                                      work_alignment);
    result.pointers[0] = blocks_.base;
    return result;
  }

  // Copies element by element because the two layouts may differ. `size` is the smaller of the two
  // block sizes: going from 2 to 4, the target square (1, 0) covers rows 2 and 3 and columns 0 and
  // 1. A matrix without values has nothing to copy.
  void copy_square(int size, square from, const compressed_arrays<T>& result, square to) const {
    if (!result.values) return;
    const block_values<T> target{result.values.data(), new_size_, new_layout_};
    for (int i = 0; i < size; ++i) {
      for (int j = 0; j < size; ++j) {
        target(to.position, to.row * size + i, to.column * size + j) =
            old_(from.position, from.row * size + i, from.column * size + j);
      }
    }
  }

  /// Merges the old block rows that make up a new one, with a head in each. Calls open(new column)
  /// for every new block from left to right, then take(member, position) for the old ones in it.
  template <class Open, class Take>
  void walk_members(int new_row, const array<int>& heads, Open open, Take take) const {
    // Larger than any column, so a finished row never wins the minimum, and the walk ends when all
    // rows are finished.
    constexpr int exhausted = std::numeric_limits<int>::max();
    const int members = static_cast<int>(heads.size()), first = new_row * members;
    const auto next_column = [&](int member) {
      const int k = heads[member];
      return k < blocks_.end(first + member) ? blocks_.column(k) / members : exhausted;
    };
    // The heads are set anew for each new row, so the callers can reuse one array.
    for (int member = 0; member < members; ++member) heads[member] = blocks_.begin(first + member);
    for (;;) {
      int column = exhausted;
      for (int member = 0; member < members; ++member)
        column = std::min(column, next_column(member));
      if (column == exhausted) return;
      open(column);
      for (int member = 0; member < members; ++member) {
        while (next_column(member) == column) take(member, heads[member]++);
      }
    }
  }

  // Must stay ahead of blocks_ and old_, which are initialised from it and point into its arrays.
  compressed_arrays<T> copy_;
  row_pattern blocks_;
  block_values<T> old_;
  int rows_, new_size_;
  sparse_block_layout new_layout_;
};

/// All that follows the sorted copy.
template <class T>
int change_block_size(const sparse_storage_record& source, const reblocking<T>& blocks, int size,
                      int layout, sparse_matrix_handle** c) {
  const int old_size = source.block_size;
  const auto hand_out = [&](compressed_arrays<T> arrays) -> int {
    // Columns are counted in blocks: 6 columns of size 2 become 3 of size 4.
    const int cols = source.cols * old_size / size;
    if (create_owner(std::move(arrays), layout, cols, size, c)) return ZEB_SPARSE_BSRBSR_FAILED;
    return status::ok;
  };
  // The test for size < 1 comes first and keeps the remainders from dividing by zero. From old
  // size 4, sizes 2 and 8 pass and 6 does not.
  if (size < 1 || (size % old_size != 0 && old_size % size != 0))
    return ZEB_SPARSE_BSRBSR_BAD_BLOCK_SIZE;
  if (size < old_size) return hand_out(blocks.split(old_size / size));

  // An unchanged size also comes this way, with members = 1, and gets sorted rows and the new
  // layout.
  const int members = size / old_size;
  if (source.rows % members != 0 || source.cols % members != 0) return ZEB_SPARSE_BSRBSR_NOT_TILED;
  if (blocks.has_repeated_block()) return ZEB_SPARSE_BSRBSR_FAILED;
  return hand_out(blocks.merge(members));
}

template <class T>
int bsrbsr(sparse_matrix_handle* a, int size, int layout, int, sparse_matrix_handle** c) {
  if (const int error = check_source<T>(a, c)) return error;
  const sparse_storage_record& source = *a->own_record;
  // The nesting tells the failures apart: the outer code stands for the sorted copy, the inner one
  // for whatever runs out of memory after it.
  return unless_refused(ZEB_SPARSE_BSRBSR_NO_WORKING_COPY, [&] {
    const reblocking<T> blocks(source, size, block_layout_of(layout));
    return unless_refused(ZEB_SPARSE_BSRBSR_FAILED,
                          [&] { return change_block_size(source, blocks, size, layout, c); });
  });
}

}  // namespace
}  // namespace zeb::sparse

// Both functions take five arguments, counting the unnamed ones.
#define ZEB_EXPORT_BSR_CONVERSIONS(p, T, R)                                                       \
  ZEB_DEFINE(zeb_sparse_##p##_convert_bsr_transpose_i4, 5, zeb::sparse::convert_bsr_transpose<T>) \
  ZEB_DEFINE(zeb_sparse_##p##_bsrbsr_i4, 5, zeb::sparse::bsrbsr<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_BSR_CONVERSIONS)
