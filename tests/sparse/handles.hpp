/// The table of handles that every sparse family is run through, and their dense image.
#pragma once

#include <algorithm>
#include <memory>
#include <numeric>
#include <ostream>
#include <vector>

#include "tests/support/model.hpp"
#include "tests/support/sparse_handle.hpp"
#include "tests/support/test.hpp"
#include "zeb/sparse.hpp"
#include "zeb_core/sparse/records.hpp"

namespace zeb::test {

using zeb::sparse::sparse_format;
namespace matrix_type = zeb::sparse::matrix_type;
namespace fill_mode = zeb::sparse::fill_mode;
namespace diag_type = zeb::sparse::diag_type;

/// A matrix of this type, of which only one triangle counts.
constexpr sparse_matrix_descr lower_half(int type, int diag = diag_type::non_unit) {
  return {type, fill_mode::lower, diag};
}
constexpr sparse_matrix_descr upper_half(int type, int diag = diag_type::non_unit) {
  return {type, fill_mode::upper, diag};
}

constexpr auto lower = lower_half(matrix_type::triangular);
constexpr auto upper = upper_half(matrix_type::triangular);
constexpr auto unit_lower = lower_half(matrix_type::triangular, diag_type::unit);
constexpr auto unit_upper = upper_half(matrix_type::triangular, diag_type::unit);
constexpr auto block_lower = lower_half(matrix_type::block_triangular);
constexpr auto unit_block_lower = lower_half(matrix_type::block_triangular, diag_type::unit);
constexpr auto diagonal_only = lower_half(matrix_type::diagonal);
constexpr auto block_diagonal = lower_half(matrix_type::block_diagonal);

constexpr int operations[] = {ZEB_SPARSE_PLAIN, ZEB_SPARSE_TRANSPOSED,
                              ZEB_SPARSE_CONJUGATE_TRANSPOSED};

/// Where the rows lie: one after the other behind one array of pointers, or behind two arrays with
/// gaps that must not be read, in their order or the last row first.
enum class row_placement { three_arrays, with_gaps, out_of_order };

struct storage_form {
  sparse_format format = sparse_format::csr;
  int base = 0;
  row_placement placement = row_placement::three_arrays;
  int block_size = 1;
  int layout = ZEB_SPARSE_ROW_MAJOR;

  friend std::ostream& operator<<(std::ostream& text, const storage_form& form) {
    const char* const formats[] = {"COO", "CSR", "CSC", "BSR"};
    const char* const placements[] = {"three arrays", "with gaps", "out of order"};
    return text << describe(formats[int(form.format)], "base", form.base,
                            placements[int(form.placement)], "blocks of", form.block_size, "layout",
                            form.layout);
  }
};

/// Every format in both bases and with its rows in every placement; BSR in both layouts, with
/// blocks of 2 and 3.
inline std::vector<storage_form> all_storage_forms() {
  using enum row_placement;
  std::vector<storage_form> forms;
  for (const int base : {0, 1}) {
    forms.push_back({sparse_format::coo, base});
    for (const row_placement placement : {three_arrays, with_gaps, out_of_order}) {
      const int size = placement == with_gaps ? 3 - base : 2 + base;
      forms.push_back({sparse_format::csr, base, placement});
      forms.push_back({sparse_format::csc, base, placement});
      forms.push_back({sparse_format::bsr, base, placement, size, ZEB_SPARSE_ROW_MAJOR});
      forms.push_back({sparse_format::bsr, base, placement, size, ZEB_SPARSE_COLUMN_MAJOR});
    }
  }
  return forms;
}

/// A caller's arrays. The entries of a row keep the order of the model, and those that share a
/// place stay apart: in BSR the second one opens another block.
template <class T>
class sparse_arrays {
 public:
  /// The block size must divide the sizes of the matrix.
  sparse_arrays(const sparse<T>& a, storage_form storage)
      : form(storage), rows(a.rows / form.block_size), cols(a.columns / form.block_size) {
    values.reserve(1);  // Null would mean a pattern.
    if (form.format == sparse_format::coo) {
      for (const entry<T>& e : a.entries) {
        starts.push_back(e.row + form.base);
        indices.push_back(e.column + form.base);
        values.push_back(e.value);
      }
    } else {
      place(compress(form.format == sparse_format::csc ? transposed(a) : a));
    }
  }

  /// Returns the status of the creation.
  int create(sparse_matrix_handle** a, bool with_values = true) {
    return create(a, starts.data(), ends.data(), indices.data(),
                  with_values ? values.data() : nullptr);
  }

  /// The same over copies of the arrays that lie elsewhere.
  int create(sparse_matrix_handle** a, int* first, int* last, int* index, T* value) const {
    if (form.placement == row_placement::three_arrays && first != nullptr) last = first + 1;
    switch (form.format) {
      case sparse_format::coo:
        return layer::sparse_create_coo(a, form.base, rows, cols, int(indices.size()), first, index,
                                        value);
      case sparse_format::csr:
        return layer::sparse_create_csr(a, form.base, rows, cols, first, last, index, value);
      case sparse_format::csc:
        return layer::sparse_create_csc(a, form.base, rows, cols, first, last, index, value);
      default:
        return layer::sparse_create_bsr(a, form.base, form.layout, rows, cols, form.block_size,
                                        first, last, index, value);
    }
  }

  handle make_handle(bool with_values = true) {
    handle a;
    EXPECT_EQ(create(a.out(), with_values), ZEB_SPARSE_OK);
    return a;
  }

  storage_form form;
  int rows, cols;                          ///< In blocks.
  std::vector<int> starts, ends, indices;  ///< In COO, `starts` holds the row of each entry.
  std::vector<T> values;

 private:
  struct block {
    int column;
    std::vector<T> elements;
    std::vector<bool> taken;
  };
  using block_row = std::vector<block>;

  std::vector<block_row> compress(const sparse<T>& a) const {
    const int size = form.block_size;
    const auto layout = zeb::sparse::block_layout_of(form.layout);
    std::vector<block_row> result(a.rows / size);
    for (const entry<T>& e : a.entries) {
      block_row& row = result[e.row / size];
      const auto offset = zeb::sparse::offset_in_block(layout, size, e.row % size, e.column % size);
      auto home = size == 1 ? row.end() : std::find_if(row.begin(), row.end(), [&](const block& b) {
        return b.column == e.column / size && !b.taken[offset];
      });
      if (home == row.end()) {
        home = row.insert(
            home, {e.column / size, std::vector<T>(size * size), std::vector<bool>(size * size)});
      }
      home->elements[offset] = e.value;
      home->taken[offset] = true;
    }
    return result;
  }

  void place(const std::vector<block_row>& compressed) {
    const int count = static_cast<int>(compressed.size());
    const bool packed = form.placement == row_placement::three_arrays;
    const auto next_pointer = [&] { return static_cast<int>(indices.size()) + form.base; };
    starts.resize(count);
    ends.resize(count);
    for (int step = 0; step < count; ++step) {
      const int row = form.placement == row_placement::out_of_order ? count - 1 - step : step;
      if (!packed && step % 3 != 1) {
        indices.push_back(1 << 30);
        values.resize(values.size() + form.block_size * form.block_size, T(NAN));
      }
      starts[row] = next_pointer();
      for (const block& b : compressed[row]) {
        indices.push_back(b.column + form.base);
        values.insert(values.end(), b.elements.begin(), b.elements.end());
      }
      ends[row] = next_pointer();
    }
    if (packed) starts.push_back(next_pointer());
  }
};

/// A handle with the arrays under it.
template <class T>
struct stored_matrix : sparse_arrays<T> {
  explicit stored_matrix(const sparse<T>& model, storage_form storage = {}, bool with_values = true)
      : sparse_arrays<T>(model, storage), a(this->make_handle(with_values)) {}

  operator sparse_matrix_handle*() const { return a; }
  sparse_matrix_handle* operator->() const { return a; }

  handle a;
};

/// The same matrix with sorted rows and one entry in each place.
template <class T>
sparse<T> tidied(const sparse<T>& a) {
  std::vector<entry<T>> entries = a.entries;
  const auto place = [](const entry<T>& e) { return std::pair(e.row, e.column); };
  std::stable_sort(entries.begin(), entries.end(),
                   [&](const auto& x, const auto& y) { return place(x) < place(y); });
  sparse<T> result{a.rows, a.columns};
  for (const entry<T>& e : entries) {
    if (!result.entries.empty() && place(result.entries.back()) == place(e)) {
      result.entries.back().value += e.value;
    } else {
      result.entries.push_back(e);
    }
  }
  return result;
}

/// Square ones, unsorted with duplicates and tidy; a wide one; a tall one with empty rows; one
/// without entries, and one without rows. Every size is a multiple of 6.
template <class T>
std::vector<sparse<T>> all_sample_matrices() {
  sparse<T> with_empty_rows = integer_sparse<T>(18, 6, 4, 2);
  std::erase_if(with_empty_rows.entries, [](const entry<T>& e) { return e.row / 6 != 1; });
  return {integer_sparse<T>(12, 12, 1, 3),
          tidied(integer_sparse<T>(18, 18, 2, 2)),
          integer_sparse<T>(6, 18, 3),
          with_empty_rows,
          sparse<T>{6, 6},
          sparse<T>{0, 6}};
}

/// Calls body(model, form) for every sample matrix in every form.
template <class T, class Body>
void for_each_sample(Body body) {
  for (const sparse<T>& model : all_sample_matrices<T>()) {
    for (const storage_form& form : all_storage_forms()) {
      SCOPED_TRACE(describe(model.rows, 'x', model.columns, "of", model.entries.size(), form));
      body(model, form);
    }
  }
}

/// Whether no index falls within a row of the handle's own record.
inline bool has_sorted_rows(sparse_matrix_handle* a) {
  const zeb::sparse::row_pattern rows = a->own_record->pattern();
  for (int row = 0; row < zeb::sparse::compressed_rows(*a->own_record, a->format); ++row) {
    if (!std::is_sorted(rows.indices + rows.begin(row), rows.indices + rows.end(row))) return false;
  }
  return true;
}

/// op(A) of the stored entries.
template <class T>
matrix<T> dense_of(const sparse<T>& a, int operation) {
  if (operation == ZEB_SPARSE_PLAIN) return dense_of(a);
  return transposed(dense_of(a), operation == ZEB_SPARSE_CONJUGATE_TRANSPOSED);
}

/// The entries of op(A) in the order in which export gives them; those of a pattern are ones. Like
/// export, it brings a handle of four arrays into three.
template <class T>
sparse<T> entries_of(sparse_matrix_handle* a, int operation = ZEB_SPARSE_PLAIN) {
  int rows = 0, cols = 0, *pointers, *indices, are_lent;
  T* values;
  const int status = layer::sparse_export_csr_data(a, operation, &rows, &cols, &pointers, &indices,
                                                   &values, &are_lent);
  EXPECT_EQ(status, ZEB_SPARSE_OK);
  if (status != ZEB_SPARSE_OK) return {0, 0};
  if (operation != ZEB_SPARSE_PLAIN) std::swap(rows, cols);

  sparse<T> result{rows, cols};
  const int base = pointers[0];
  EXPECT_EQ(base, a->indexing);
  for (int row = 0; row < rows; ++row) {
    for (int k = pointers[row] - base; k < pointers[row + 1] - base; ++k)
      result.entries.push_back({row, indices[k] - base, values != nullptr ? values[k] : T{1}});
  }
  if (!are_lent) {
    for (void* block : std::initializer_list<void*>{pointers, indices, values})
      zeb_serv_free(block);
  }
  return result;
}

/// Whether op(A), read through export, is this dense matrix.
template <class T>
testing::AssertionResult holds(sparse_matrix_handle* a, const matrix<T>& expected,
                               int operation = ZEB_SPARSE_PLAIN) {
  const sparse<T> actual = entries_of<T>(a, operation);
  if (actual.rows != expected.rows() || actual.columns != expected.columns())
    return testing::AssertionFailure() << describe("it is", actual.rows, 'x', actual.columns);
  return same(dense_of(actual), expected);
}

}  // namespace zeb::test
