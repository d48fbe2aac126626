/// Operands for the tests of the sums and products, and what those tests read from a result.
#pragma once

#include "tests/sparse/handles.hpp"
#include "tests/support/core_watch.hpp"

namespace zeb::test {

constexpr int plain = ZEB_SPARSE_PLAIN;

constexpr storage_form csr_form{};

constexpr storage_form bsr_form(int size, int base = 0, int layout = ZEB_SPARSE_ROW_MAJOR) {
  return {sparse_format::bsr, base, row_placement::three_arrays, size, layout};
}

constexpr storage_form csc_form(int base) { return {sparse_format::csc, base}; }

/// The CSR and BSR forms of the table, and the block sizes that have other loops than those.
inline std::vector<storage_form> product_forms() {
  std::vector<storage_form> forms = all_storage_forms();
  std::erase_if(forms, [](const storage_form& form) {
    return form.format != sparse_format::csr && form.format != sparse_format::bsr;
  });
  for (const int size : {1, 4, 5}) {
    forms.push_back(bsr_form(size));
    forms.push_back(bsr_form(size, 1, ZEB_SPARSE_COLUMN_MAJOR));
  }
  return forms;
}

/// An unsorted integer matrix with duplicates; its sizes count blocks. The handle is null if its
/// memory was refused.
template <class T>
struct operand : handle {
  operand(const storage_form& form, int rows, int columns, int seed, bool with_values = true)
      : operand(integer_sparse<T>(rows * form.block_size, columns * form.block_size, seed,
                                  form.block_size == 1 ? 2 : 1),
                form, with_values) {}

  operand(const sparse<T>& model, const storage_form& form, bool with_values = true)
      : arrays(model, form), dense(dense_of(model)) {
    arrays.create(out(), with_values);
  }

  sparse_arrays<T> arrays;
  matrix<T> dense;
};

/// An operand whose op() has these sizes.
template <class T>
operand<T> operand_for(int operation, const storage_form& stored, int rows, int columns, int seed) {
  if (operation != plain) std::swap(rows, columns);
  return {stored, rows, columns, seed};
}

/// Calls body(left, right) for all forms that can be combined.
template <class Body>
void for_each_pair_of_forms(Body body) {
  for (const storage_form& left : product_forms()) {
    for (const storage_form& right : product_forms()) {
      if (left.format != right.format || left.block_size != right.block_size) continue;
      SCOPED_TRACE(describe(left, "with", right));
      body(left, right);
    }
  }
}

/// Calls body(form, operation).
template <class Body>
void for_each_csr_form(Body body) {
  for (const storage_form& stored : product_forms()) {
    if (stored.format != sparse_format::csr) continue;
    for (const int operation : operations) {
      SCOPED_TRACE(describe(stored, "operation", operation));
      body(stored, operation);
    }
  }
}

/// Handles that do not go with `square`, or with each other.
struct wrong_operands {
  wrong_operands() { zeb_sparse_spmm_i4(square, square, ZEB_SPARSE_STAGE_COUNT, counted.out()); }

  std::vector<std::pair<sparse_matrix_handle*, sparse_matrix_handle*>> unsupported_pairs() const {
    return {{square, blocks_of_2}, {blocks_of_2, blocks_of_3}, {csc, csc},
            {square, single},      {pattern, square},          {square, pattern}};
  }

  operand<double> square{csr_form, 4, 4, 1}, wide{csr_form, 4, 5, 1};
  operand<double> pattern{csr_form, 4, 4, 1, false}, csc{csc_form(0), 4, 4, 1};
  operand<double> blocks_of_2{bsr_form(2), 4, 4, 1}, blocks_of_3{bsr_form(3), 4, 4, 1};
  operand<float> single{csr_form, 4, 4, 1};
  handle counted;
};

inline const zeb::sparse::sparse_storage_record& record_of(const sparse_matrix_handle* a) {
  return *a->own_record;
}

/// Calls visit(i, j, position) for the entries or blocks of a CSR or BSR handle.
template <class Visit>
void for_each_stored(const sparse_matrix_handle* a, Visit visit) {
  const auto rows = record_of(a).pattern();
  for (int i = 0; i < record_of(a).rows; ++i) {
    for (int p = rows.begin(i); p < rows.end(i); ++p) visit(i, rows.column(p), p);
  }
}

/// How often each place is stored.
inline matrix<double> entry_counts(const sparse_matrix_handle* a) {
  matrix<double> counts(record_of(a).rows, record_of(a).cols);
  for_each_stored(a, [&](int i, int j, int) { ++counts(i, j); });
  return counts;
}

/// Read from the record, since export allocates and may rearrange it.
template <class T>
matrix<T> image_of(const sparse_matrix_handle* a) {
  const auto& record = record_of(a);
  const int size = record.block_size;
  matrix<T> dense(record.rows * size, record.cols * size);
  for_each_stored(a, [&](int i, int j, int position) {
    const T* block = record.values.as<T>() + position * size * size;
    for (int u = 0; u < size; ++u) {
      for (int v = 0; v < size; ++v) {
        dense(i * size + u, j * size + v) +=
            block[offset_in_block(record.block_layout, size, u, v)];
      }
    }
  });
  return dense;
}

template <class T>
struct result_arrays {
  bool operator==(const result_arrays&) const = default;

  std::vector<int> pointers, columns;
  std::vector<T> values;
};

template <class T>
result_arrays<T> arrays_of(const sparse_matrix_handle* c) {
  const auto& record = record_of(c);
  const T* values = record.values.as<T>();
  return {{record.rows_start, record.rows_start + record.rows + 1},
          {record.col_indx, record.col_indx + record.nnz},
          {values, values + record.nnz * record.block_area()}};
}

/// Whether C is one-based, and has column-major blocks, just if both operands do.
inline bool has_common_form(const sparse_matrix_handle* c, const sparse_matrix_handle* a,
                            const sparse_matrix_handle* b) {
  const auto by_columns = [](const sparse_matrix_handle* x) {
    return record_of(x).block_layout == zeb::sparse::sparse_block_layout::column_major;
  };
  return c->format == a->format && c->indexing == (a->indexing && b->indexing) &&
         record_of(c).rows_start[0] == c->indexing &&
         by_columns(c) == (by_columns(a) && by_columns(b));
}

template <class T>
matrix<T> applied(int operation, const matrix<T>& a) {
  return operation == plain ? a : transposed(a, operation == ZEB_SPARSE_CONJUGATE_TRANSPOSED);
}

/// The triangle that a descriptor names, with its mirror image.
template <class T>
matrix<T> mirrored(const matrix<T>& stored, sparse_matrix_descr descr, bool conjugated) {
  return matrix<T>(stored).fill([&](int i, int j) {
    if (i == j) return descr.diag == ZEB_SPARSE_UNIT ? T{1} : stored(i, i);
    if ((i > j) == (descr.fill == ZEB_SPARSE_LOWER)) return stored(i, j);
    return conjugated ? conjugate(stored(j, i)) : stored(j, i);
  });
}

}  // namespace zeb::test
