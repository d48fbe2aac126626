/// The steps that the sums and products share: count the rows of a result in parts, turn the counts
/// into pointers, divide the rows anew, fill them. Whatever allocates throws when it is refused.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <utility>

#include "sparse/part_slices.hpp"
#include "sparse/row_pointers.hpp"
#include "zeb_core/sparse/products/operands.hpp"

namespace zeb::sparse::products {

/// The rows of each part in a pass.
class row_split {
 public:
  /// Even shares.
  row_split(int rows, int parts) : rows_(rows), parts_(parts) {}

  /// Shares of about equal work, some perhaps empty. work[i] - work[0] is that before row i.
  row_split(std::span<const int> work, int parts);
  row_split(std::span<const std::int64_t> work, int parts);

  share operator[](int part) const {
    if (!bounds_) return even_share(part, parts_, rows_);
    return {bounds_[part], bounds_[part + 1] - bounds_[part]};
  }

 private:
  int rows_, parts_;
  array<int> bounds_;
};

/// The multiplications of each row of a symmetric product. They stay 0 if the call does not count.
class row_costs {
 public:
  explicit row_costs(int rows);

  /// A count kernel writes the cost of row i to element i + 1.
  std::int64_t* data() const { return costs_.data(); }

  /// By cost if the rows are expensive, else evenly. It uses the costs up.
  row_split split(int parts) &&;

 private:
  array<std::int64_t> costs_;
};

template <class T>
array<T> room_for_blocks(int count, int block_size) {
  const std::ptrdiff_t area = block_elements(block_size);
  if (count > 0 && area > PTRDIFF_MAX / count) throw std::bad_alloc();
  return record_array<T>(count * area);
}

/// For every row k of `inner` that some `rows` of `outer` name, sets cursors[k] to the number of
/// its leading entries left of column rows.first. Its mark, found `unmet`, is raised by 1.
void find_cursors(row_pattern outer, row_pattern inner, share rows, int unmet, int* marks,
                  int* cursors);

/// Where the caller of a staged driver keeps the result between the stages.
template <class T>
struct result_slots {
  int base;
  T** values;
  int** col_indx;
  int** rows_ptr;
};

enum class pass_kind { count, pattern, values, both };

/// What a request asks of spmm and sypr.
struct stage_plan {
  stage_plan(int request, bool has_columns)
      : counts(request == stage::full || request == stage::count || request == stage::pattern),
        fills(request != stage::count),
        fill_pass(request == stage::pattern || request == stage::finish_pattern ? pass_kind::pattern
                  : request == stage::finish && has_columns                     ? pass_kind::values
                                                            : pass_kind::both) {}

  bool forms_values() const { return fills && fill_pass != pass_kind::pattern; }

  bool counts, fills;
  pass_kind fill_pass;
};

/// Owns the three arrays of a result during a call, and so frees them if the call fails.
template <class T>
struct staged_result {
  staged_result() = default;

  /// Takes the arrays that the plan reads, and leaves all slots null.
  staged_result(const result_slots<T>& slots, stage_plan plan, int rows) {
    int* const given_rows = std::exchange(*slots.rows_ptr, nullptr);
    int* const given_columns = std::exchange(*slots.col_indx, nullptr);
    T* const given_values = std::exchange(*slots.values, nullptr);
    if (!plan.counts) rows_ptr = array<int>::adopting(given_rows, rows + std::size_t{1});
    if (plan.fill_pass == pass_kind::values) col_indx = array<int>::adopting(given_columns, 0);
    if (plan.forms_values()) values = array<T>::adopting(given_values, 0);
  }

  int nnz() const { return rows_ptr.back() - rows_ptr[0]; }

  /// Allocates those of the columns and the values that it does not have yet.
  void make_room(bool with_values, int block_size) {
    if (!col_indx) col_indx = record_array<int>(nnz());
    if (with_values && !values) values = room_for_blocks<T>(nnz(), block_size);
  }

  void hand_back(const result_slots<T>& slots) {
    *slots.rows_ptr = rows_ptr.release();
    *slots.col_indx = col_indx.release();
    *slots.values = values.release();
  }

  array<int> rows_ptr, col_indx;
  array<T> values;
};

/// Calls call(kernel) for that one of the kernels whose place among them is `index`.
template <class Call, class... Kernels>
void with_kernel(int index, Call call, Kernels... kernels) {
  int place = 0;
  ((place++ == index ? call(kernels) : void()), ...);
}

/// The place of a pair of block layouts in the order rr, rc, cr, cc.
constexpr int layouts_index(block_format blocks) {
  return 2 * (blocks.a_layout != 0) + (blocks.b_layout != 0);
}

/// The first and the last factor of a symmetric product with the order of C and of what lies
/// between them: A and A^H, exchanged for every operation but the plain one.
template <class T>
struct adjoint_pair {
  adjoint_pair(int operation, int rows, int cols, sparse_rows<T> a, sparse_rows<T> at)
      : first(a), last(at), c_dim(rows), inner_dim(cols) {
    first.base = last.base = a.base != 0;
    if (operation == op::plain) return;
    std::swap(first, last);
    std::swap(c_dim, inner_dim);
  }

  std::size_t work_len() const { return std::max(c_dim, inner_dim); }

  sparse_rows<T> first, last;
  int c_dim, inner_dim;
};

/// x := beta x, which is not read if beta is 0.
template <class T>
void scale_elements(T beta, T* x, std::ptrdiff_t count) {
  if (beta == T{0}) {
    std::fill_n(x, count, T{0});
  } else {
    for (std::ptrdiff_t i = 0; i < count; ++i) x[i] *= beta;
  }
}

}  // namespace zeb::sparse::products

/// What the parameters ZEB_SPARSE_FACTORS and ZEB_SPARSE_RESULT make up.
#define ZEB_ADJOINT_PAIR adjoint_pair(operation, rows, cols, ZEB_ROWS_OF(a), ZEB_ROWS_OF(at))
#define ZEB_RESULT_SLOTS(T, base) (result_slots<T>{base, c_values, c_col_indx, c_rows_ptr})
