/// C := alpha op(A) + B as a new handle: one serial pass counts the rows, a parallel loop fills
/// them.

#include "sparse/products/sum.hpp"

#include <algorithm>
#include <span>

#include "sparse/handle/transpose.hpp"
#include "sparse/products/stages.hpp"
#include "sparse/row_loop.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/simd.hpp"
#include "zeb_core/sparse/products/sum.hpp"

namespace zeb::sparse::products {
namespace {

/// The stored columns of a row.
using row_columns = std::span<const int>;

row_columns columns_of(row_pattern a, int i) {
  return {a.indices + a.begin(i), static_cast<std::size_t>(a.length(i))};
}

/// Whether they never fall.
bool ascends(row_columns row) {
  int steps = 0;
  // The OR of the steps is negative exactly if one of them is: columns 2, 5, 4 give 3 | -1 = -1.
  // Equal neighbours count as ascending. There is no early exit, so the loop has no branch on the
  // data.
  for (std::size_t k = 1; k < row.size(); ++k) steps |= row[k] - row[k - 1];
  return steps >= 0;
}

/// The same, and calls visit(column) for each of them on the way.
template <class Visit>
bool walk(row_columns row, Visit visit) {
  // As previous starts at 0, the first step is the column itself, which is not negative and so
  // cannot spoil the result.
  int previous = 0, steps = 0;
  for (const int column : row) {
    steps |= column - std::exchange(previous, column);
    visit(column);
  }
  return steps >= 0;
}

using four_columns = core::vector_of<int, 4>;

/// All zeros if a row is the one before it, which is as long, moved by `shift` columns.
four_columns departure(row_columns row, row_columns before, int shift) {
  four_columns sum{};
  if (row.size() < 4) {
    // A difference equal to the shift cancels to 0 under the XOR, and any other leaves a bit set.
    // Rows too short for a vector gather these bits in the first lane alone.
    for (std::size_t k = 0; k < row.size(); ++k) sum[0] |= (row[k] - before[k]) ^ shift;
    return sum;
  }
  const auto look_at = [&](std::size_t k) {
    const auto four_of = [k](row_columns from) {
      return *reinterpret_cast<const four_columns*>(from.data() + k);
    };
    sum |= (four_of(row) - four_of(before)) ^ shift;
  };
  // The last four columns are looked at on their own and may overlap the group before, so nothing
  // past the end is read. A row of 6 is covered by the groups at 0 and 2, a row of 4 by the one at
  // 0.
  const std::size_t last = row.size() - 4;
  for (std::size_t k = 0; k < last; k += 4) look_at(k);
  look_at(last);
  return sum;
}

/// The same row of both operands.
struct row_pair {
  /// Whether both are those before, moved by the same number of columns, as on a grid most rows
  /// are. They are then in the same order and share as many columns.
  bool continues(const row_pair& before) const {
    // An empty row of A has no first column to take the shift from, so it counts as new. The first
    // row of all is new too, since the pair before it is empty.
    if (a.size() != before.a.size() || b.size() != before.b.size() || a.empty()) return false;
    const int shift = a[0] - before.a[0];
    // Both operands have to move by the same shift, or the number of columns they share could
    // change. A rows 3, 4 then 4, 5 with B rows 4 then 5 continue by 1; with B rows 4 then 6 they
    // do not.
    if (!b.empty() && b[0] - before.b[0] != shift) return false;
    const four_columns sum = departure(a, before.a, shift) | departure(b, before.b, shift);
    return (sum[0] | sum[1] | sum[2] | sum[3]) == 0;
  }

  row_columns a, b;
};

template <class T>
struct sparse_add_task_record {
  bool sorted;
  T alpha;
  sparse_rows<T> a, b;
  int layout_a, layout_b;
  matrix_shape c;
  const int* c_rows;
  int* c_cols;
  T* c_vals;
};

/// Calls the kernel for each of some rows, with `marker` as its last argument if there is one.
template <class T, class Kernel, class... Marker>
void add_rows(const sparse_add_task_record<T>& task, int begin, int end, Kernel kernel,
              Marker... marker) {
  const sparse_rows<T> a = task.a, b = task.b;
  const matrix_shape c = task.c;
  const std::ptrdiff_t block = block_elements(c.block_size);
  for (int i = begin; i < end; ++i) {
    // The pointers carry the base of their matrix, and the positions here do not. The kernel gets
    // the index and value arrays already advanced to the row, the values by whole blocks.
    const int p = a.begin(i), q = b.begin(i), r = task.c_rows[i] - c.index_base;
    kernel(c.block_size, c.cols, a.base, b.base, c.index_base, task.layout_a, task.layout_b,
           layout_flag(c.block_layout), a.starts + i, a.ends + i, a.indices + p,
           a.values + p * block, b.starts + i, b.ends + i, b.indices + q, b.values + q * block,
           task.c_cols + r, task.c_vals + r * block, task.alpha, marker...);
  }
}

template <class T>
void fill_sum(const sparse_add_task_record<T>& task) {
  refusal_relay relay;
  const auto add_row_body = [&](int begin, int end) {
    if (task.sorted) return add_rows(task, begin, end, core::add_sorted);
    // A refused allocation must not leave the loop body as an exception. The relay holds it until
    // pass_on raises it after the loop, where unless_refused in add can turn it into a status.
    relay.guard([&] {
      auto marker = record_array<int>(task.c.cols);
      // Once a part has been refused the sum is lost, so the others skip their rows.
      if (relay.refused()) return;
      marker.fill(0);
      add_rows(task, begin, end, core::add_unsorted, marker.data());
    });
  };
  run_row_loop(task.c.rows, task.c_rows, add_row_body);
  relay.pass_on();
}

int check_sum(sparse_value_type value_type, int operation, const sparse_matrix_handle& a,
              const sparse_matrix_handle& b) {
  if (!is_operation(operation)) return status::invalid;
  if (!are_combinable(a, b) || a.value_type != value_type) return status::unsupported;
  // The records are dereferenced below, so their presence is tested first.
  if (!a.own_record || !b.own_record) return status::failed;
  const sparse_storage_record &left = *a.own_record, &right = *b.own_record;
  if (!left.values || !right.values) return status::unsupported;
  if (left.block_size != right.block_size) return status::unsupported;
  const bool plain = operation == op::plain;
  // These are the dimensions of op(A): if A is 3 by 5 and is transposed, B has to be 5 by 3.
  const int m = plain ? left.rows : left.cols, n = plain ? left.cols : left.rows;
  return m == right.rows && n == right.cols ? status::ok : status::invalid;
}

template <class T>
int form_sum(int operation, sparse_matrix_handle& a, T alpha, const sparse_storage_record& right,
             sparse_matrix_handle*& c) {
  // The dimensions of B serve for C because check_sum has found those of op(A) equal to them.
  const matrix_shape shape = result_shape(a.format, right.rows, right.cols, *a.own_record, right);
  auto result = handle_create(value_type_of<T>, shape);
  result->memory_hint = a.memory_hint;
  result->cpu_code = a.cpu_code;
  if (operation != op::plain) {
    // The transpose has to be formed before record_for looks up the record for this operation.
    if (const int failure = transpose_matrix(a, operation)) return failure;
  }
  const sparse_storage_record& left = *record_for(a, operation);

  counted_sum counted = count_sum(left.pattern(), right.pattern(), shape);
  staged_result<T> sum;
  sum.rows_ptr = std::move(counted.rows_ptr);
  // The row pointers must be moved in first, as the room for columns and values is taken from
  // their last and first elements.
  sum.make_room(true, shape.block_size);
  fill_sum<T>({.sorted = counted.sorted,
               .alpha = alpha,
               .a = rows_of<T>(left, operation),
               .b = rows_of<T>(right),
               .layout_a = layout_flag(left.block_layout),
               .layout_b = layout_flag(right.block_layout),
               .c = shape,
               .c_rows = sum.rows_ptr.data(),
               .c_cols = sum.col_indx.data(),
               .c_vals = sum.values.data()});

  sparse_storage_record& record = *result->own_record;
  record.adopt(std::move(sum.rows_ptr), std::move(sum.col_indx), std::move(sum.values));
  record.sorted = counted.sorted;
  record.layout_marker = result->bsr_mode;
  // The caller's handle is set only when the result is complete. On an earlier return or
  // exception, result still owns the new handle and frees it, and the caller keeps the null that
  // add stored.
  c = result.release();
  return status::ok;
}

template <class T>
int add(int operation, sparse_matrix_handle* a, T alpha, sparse_matrix_handle* b,
        sparse_matrix_handle** c) {
  if (c != nullptr) *c = nullptr;
  if (a == nullptr || b == nullptr || c == nullptr) return status::null_argument;
  if (const int failure = check_sum(value_type_of<T>, operation, *a, *b)) return failure;
  return unless_refused(status::no_memory,
                        [&] { return form_sum(operation, *a, alpha, *b->own_record, *c); });
}

}  // namespace

/// The marker of a column is the last row of A that has set it, which spares a pass to clear it.
counted_sum count_sum(row_pattern a, row_pattern b, const matrix_shape& shape) {
  auto rows_ptr = record_array<int>(shape.rows + std::size_t{1});
  auto markers = record_array<int>(shape.cols);
  markers.fill(-1);
  int *const pointers = rows_ptr.data(), *const marker = markers.data();
  // The running pointer has 64 bits so that a sum beyond the range of int is seen before it is
  // narrowed.
  std::int64_t pointer = pointers[0] = shape.index_base;
  bool sorted = true;
  row_pair before;
  // This outlives the row on purpose: a row that continues the one before reuses its count, and
  // its order has already gone into `sorted`.
  std::int64_t only_in_b = 0;
  for (int i = 0; i < shape.rows; ++i) {
    const row_pair row{columns_of(a, i), columns_of(b, i)};
    // Stored columns can be compared directly only if the bases agree. Equal rows need no markers,
    // since B then adds no column.
    if (a.base == b.base && row.a.size() == row.b.size() &&
        have_same_columns(a.length(i), row.a.data(), row.b.data())) {
      sorted &= ascends(row.a);
      only_in_b = 0;
    } else if (!row.continues(before)) {
      only_in_b = 0;
      // A is walked first, so that B finds its marks. If A has columns 1, 4 and B has 2, 4, only 2
      // is unmarked and the row gets 2 + 1 = 3 entries. The &= evaluates walk even when `sorted`
      // is already false; a short circuit would lose marks and counts. B sets no marks, so a
      // column it repeats and A lacks is counted each time.
      sorted &= walk(row.a, [&](int column) { marker[column - a.base] = i; });
      sorted &= walk(row.b, [&](int column) { only_in_b += marker[column - b.base] != i; });
    }
    // Rows with equal columns are recorded as well, because the next row is compared with its
    // direct predecessor.
    before = row;
    pointer += row.a.size() + only_in_b;
    if (!fits_int(pointer)) throw std::bad_array_new_length();
    pointers[i + 1] = static_cast<int>(pointer);
  }
  return {std::move(rows_ptr), sorted};
}

}  // namespace zeb::sparse::products

#define ZEB_EXPORT_ADD(p, T, R) \
  ZEB_DEFINE(zeb_sparse_##p##_add_i4, 5, zeb::sparse::products::add<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_ADD)
