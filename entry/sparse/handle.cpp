/// Handles come and go here. Creation is the one place that checks the caller's arrays: every later
/// pass takes their indices for addresses.

#include <atomic>
#include <cstdint>

#include "core/parallel.hpp"
#include "zeb/sparse.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/records.hpp"
#include "zeb_core/split.hpp"

namespace zeb::sparse {
namespace {

/// Whether all of `count` indices, less the base, lie in [0, limit).
bool in_range(const int* indices, int count, int base, int limit) {
  // One unsigned comparison covers both ends, since an index below the base wraps to a huge value.
  // With base 1 and limit 5, index 5 gives 4 and passes, while 6 gives 5 and 0 gives 4294967295,
  // which both fail. The limit must not be negative; check_shape sees to that.
  unsigned outside = 0;
  for (int k = 0; k < count; ++k) outside |= unsigned(indices[k]) - base >= unsigned(limit);
  return outside == 0;
}

/// Whether holds(share) is true of all shares of `count` items, which stand for `nnz` indices.
template <class Predicate>
bool holds_everywhere(int count, int nnz, Predicate holds) {
  // Judged by indices rather than items, so that a few long rows still get threads.
  constexpr int indices_worth_threads = 100'000;
  if (nnz < indices_worth_threads) return holds(share{0, count});
  // Sections run at once but only ever store false, so their order does not matter.
  std::atomic<bool> result = true;
  core::run_sections(zeb_serv_get_max_threads(), [&](int index, int sections) {
    if (!holds(balanced_share(index, sections, count))) result = false;
  });
  return result;
}

bool all_in_range(const int* indices, int nnz, int base, int limit) {
  return holds_everywhere(nnz, nnz, [&](share part) {
    return in_range(indices + part.first, part.count, base, limit);
  });
}

// Looks at each row on its own, because rows with separate ends may leave gaps, whose indices
// belong to no row and need not be valid.
bool rows_in_range(row_pattern a, int rows, int nnz, int limit) {
  return holds_everywhere(rows, nnz, [&](share part) {
    for (int row = part.first; row < part.end(); ++row) {
      if (!in_range(a.indices + a.begin(row), a.length(row), a.base, limit)) return false;
    }
    return true;
  });
}

/// The sum of the row lengths, or -1 if a row starts before the base or ends before it starts.
std::int64_t count_entries(row_pattern a, int rows) {
  // Row lengths are ints, but their sum may not fit one; create_compressed tests that afterwards.
  std::int64_t count = 0;
  unsigned wrong = 0;
  for (int row = 0; row < rows; ++row) {
    wrong |= (a.starts[row] < a.base) | (a.ends[row] < a.starts[row]);
    // Unsigned, because the difference of two arbitrary ints may overflow. A wrapped value does no
    // harm: its row has set `wrong`, and the count is dropped.
    count += unsigned(a.ends[row]) - unsigned(a.starts[row]);
  }
  return wrong == 0 ? count : -1;
}

/// Whether these are 64-bit pointers: read as ints, every other one is 0, and so every other row
/// would pass for an empty one. Only two rows may well have their ends right behind their starts.
bool has_64_bit_pointers(row_pattern a, int rows) {
  // What is starts + 1 in 64-bit units is starts + 2 in ints. Pointers 0, 2, 4, 6 then read as 0,
  // 0, 2, 0, 4, 0, 6, 0: the three rows seem to have 2, 0 and 2 entries, and count_entries objects
  // to nothing. One-based pointers fail there already, as 0 is below the base.
  if (rows < 3 || a.ends != a.starts + 2) return false;
  // Starts and ends together span rows + 2 ints, so the loop stays within them.
  for (int k = 1; k < rows + 2; k += 2) {
    if (a.starts[k] != 0) return false;
  }
  return true;
}

int check_shape(const matrix_shape& shape) {
  if (shape.index_base != ZEB_SPARSE_ZERO_BASED && shape.index_base != ZEB_SPARSE_ONE_BASED)
    return status::invalid;
  if (shape.rows < 0 || shape.cols < 0 || shape.block_size < 1) return status::invalid;
  // The sides count blocks, and the size in scalars has to fit an int as well: 70,000 block rows
  // of size 40,000 make 2.8e9 and are refused. The 64-bit type keeps the product itself from
  // overflowing.
  const std::int64_t longer_side = std::max(shape.rows, shape.cols);
  return fits_int(longer_side * shape.block_size) ? status::ok : status::no_memory;
}

/// Stores the handle that make() returns.
template <class Make>
int hand_out(sparse_matrix_handle** result, Make make) {
  // If make() throws, *result keeps the null that clear() stored.
  return unless_refused(status::no_memory, [&] {
    *result = make().release();
    return status::ok;
  });
}

/// Sets the caller's handle to null, and tells whether there is one.
bool clear(sparse_matrix_handle** result) {
  if (result != nullptr) *result = nullptr;
  return result != nullptr;
}

/// Points a record at arrays that stay somebody else's.
void borrow(sparse_storage_record& record, int nnz, int* starts, int* ends, int* indices,
            any_elements values) {
  record.nnz = nnz;
  record.owns_arrays = false;
  // Three arrays only if each row ends where the next begins and the first starts at the base. The
  // record must have its index_base by now, and the null test has to precede starts[0].
  record.three_array = starts != nullptr && ends == starts + 1 && starts[0] == record.index_base;
  record.rows_start = starts;
  record.rows_end = ends;
  record.col_indx = indices;
  record.values = values;
}

/// The caller's values. Without entries null means no pattern: an empty vector has no other
/// address.
any_elements given_values(int nnz, any_elements values) {
  // Static, because a handle may keep this address for as long as it lives.
  static zeb_complex_double no_element;
  return nnz == 0 && !values ? any_elements(&no_element) : values;
}

// Each check makes the next one legal: the shape bounds the loops over starts and ends, and these
// bound the reads of indices. The handle is made last, when nothing is left to reject.
int create_compressed(sparse_matrix_handle** result, sparse_value_type value_type,
                      const matrix_shape& shape, int* starts, int* ends, int* indices,
                      any_elements values) {
  if (!clear(result)) return status::null_argument;
  if (const int error = check_shape(shape)) return error;
  // CSC is checked as the CSR form of the transpose: a 3 x 5 matrix has 5 starts, and its indices,
  // less the base, must stay below 3.
  const bool by_columns = shape.format == sparse_format::csc;
  const int rows = by_columns ? shape.cols : shape.rows;
  const int limit = by_columns ? shape.rows : shape.cols;
  if (rows > 0 && (starts == nullptr || ends == nullptr)) return status::null_argument;

  const row_pattern pattern{shape.index_base, starts, ends, indices};
  const std::int64_t nnz = count_entries(pattern, rows);
  if (nnz < 0 || has_64_bit_pointers(pattern, rows)) return status::invalid;
  // The base counts too, as the last one-based pointer is nnz + 1.
  if (!fits_int(nnz, pattern.base)) return status::no_memory;
  if (nnz > 0) {
    if (indices == nullptr) return status::null_argument;
    // With ends = starts + 1 the rows join without gaps, so one scan split by entries will do.
    // Starts 2, 4 and a last end 7 at base 0 give nnz = 5 and check indices[2] to indices[6].
    const bool valid = ends == starts + 1
                           ? all_in_range(indices + pattern.begin(0), nnz, pattern.base, limit)
                           : rows_in_range(pattern, rows, nnz, limit);
    if (!valid) return status::invalid;
  }

  return hand_out(result, [&] {
    auto a = handle_create(value_type, shape);
    // The caller has to keep the arrays alive, and their indices in range, for as long as the
    // handle uses them.
    borrow(*a->own_record, nnz, starts, ends, indices, given_values(nnz, values));
    return a;
  });
}

template <class T, sparse_format format>
int create_csr_or_csc(sparse_matrix_handle** result, int indexing, int rows, int cols, int* starts,
                      int* ends, int* indices, T* values) {
  return create_compressed(result, value_type_of<T>, {format, indexing, rows, cols}, starts, ends,
                           indices, values);
}

template <class T>
int create_bsr(sparse_matrix_handle** result, int indexing, int layout, int rows, int cols,
               int block_size, int* starts, int* ends, int* indices, T* values) {
  // A null result skips the layout test, and create_compressed then reports it as a null argument.
  if (clear(result) && !is_layout(layout)) return status::invalid;
  const matrix_shape shape{sparse_format::bsr,     indexing, rows, cols, block_size,
                           block_layout_of(layout)};
  return create_compressed(result, value_type_of<T>, shape, starts, ends, indices, values);
}

template <class T>
int create_coo(sparse_matrix_handle** result, int indexing, int rows, int cols, int nnz,
               const int* row_indx, const int* col_indx, const T* values) {
  const matrix_shape shape{sparse_format::coo, indexing, rows, cols};
  if (!clear(result)) return status::null_argument;
  if (const int error = check_shape(shape)) return error;
  if (nnz < 0) return status::invalid;
  if (!fits_int(nnz, indexing)) return status::no_memory;
  if (nnz > 0 && (row_indx == nullptr || col_indx == nullptr)) return status::null_argument;
  // Null arrays get this far only with nnz = 0, when nothing is read. Neither the order of the
  // entries nor duplicates are checked.
  if (!all_in_range(row_indx, nnz, indexing, rows) || !all_in_range(col_indx, nnz, indexing, cols))
    return status::invalid;

  return hand_out(result, [&] {
    auto a = handle_create(value_type_of<T>, shape);
    a->coo_record = make_record<sparse_coo_record>();
    *a->coo_record = {
        rows, cols, nnz, indexing, row_indx, col_indx, given_values(nnz, const_cast<T*>(values))};
    return a;
  });
}

/// The handle is made first, so that it can take at once what export gives away.
template <class T>
int convert_csr(sparse_matrix_handle& a, int operation, sparse_matrix_handle** result) {
  auto c = handle_create(a.value_type, {sparse_format::csr, a.indexing});
  int rows = 0, cols = 0, *pointers, *indices, are_lent;
  T* values;
  if (const int error = layer::sparse_export_csr_data(&a, operation, &rows, &cols, &pointers,
                                                      &indices, &values, &are_lent))
    return error;
  // Export reports the sides of A, while the pointers belong to op(A): a transposed 3 x 5 matrix
  // has 5 rows and 6 pointers. The swap has to come before pointers[rows] is read.
  if (operation != op::plain) std::swap(rows, cols);

  sparse_storage_record& record = *c->own_record;
  c->rows = record.rows = rows;
  c->cols = record.cols = cols;
  borrow(record, pointers[rows] - a.indexing, pointers, pointers + 1, indices, values);
  record.owns_arrays = !are_lent;
  // Until the release below c is still owned here, so a failed copy destroys it and the caller's
  // handle stays null.
  if (const int error = zeb_sparse_copy_sparse_matrix_i4(c.get())) return error;
  *result = c.release();
  return status::ok;
}

}  // namespace
}  // namespace zeb::sparse

int zeb_sparse_destroy_i4(sparse_matrix_handle* a) noexcept {
  if (a == nullptr) return zeb::sparse::status::null_argument;
  zeb::record_deleter{}(a);
  return zeb::sparse::status::ok;
}

int zeb_sparse_convert_csr_i4(sparse_matrix_handle* a, int operation,
                              sparse_matrix_handle** c) noexcept {
  using namespace zeb::sparse;
  if (!clear(c) || a == nullptr) return status::null_argument;
  return zeb::unless_refused(status::no_memory, [&] {
    return dispatch(a->value_type, [&]<class T>(T) { return convert_csr<T>(*a, operation, c); });
  });
}

// The number is the count of parameters, and must match the template that the entry forwards to.
#define ZEB_EXPORT_CREATE(p, T, R)                                               \
  ZEB_DEFINE(zeb_sparse_##p##_create_csr_i4, 8,                                  \
             zeb::sparse::create_csr_or_csc<T, zeb::sparse::sparse_format::csr>) \
  ZEB_DEFINE(zeb_sparse_##p##_create_csc_i4, 8,                                  \
             zeb::sparse::create_csr_or_csc<T, zeb::sparse::sparse_format::csc>) \
  ZEB_DEFINE(zeb_sparse_##p##_create_bsr_i4, 10, zeb::sparse::create_bsr<T>)     \
  ZEB_DEFINE(zeb_sparse_##p##_create_coo_i4, 8, zeb::sparse::create_coo<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_CREATE)
