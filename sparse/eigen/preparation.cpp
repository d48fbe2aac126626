/*
 * Readies a matrix handle that several eigensolvers may share. A solver holds the handle's
 * `eigensolvers` lock through `handles_in_use`, and a change takes that lock alone, so it waits
 * until the solvers are done. A thread must therefore finish its preparations before it takes its
 * own hold, or it would wait for itself.
 */
#include "sparse/eigen/preparation.hpp"

#include <mutex>

#include "sparse/handle/arrays.hpp"

namespace zeb::sparse::eigen {
namespace {

/// Waiting is safe: a region takes up no foreign task, so none that would wait for its own thread.
template <class IsReady, class Change>
void change_unless(sparse_matrix_handle& a, IsReady is_ready, Change change) {
  // The shared hold ends with this statement, as it must before the same thread asks for the lock
  // alone.
  if (const handles_in_use hold(&a); is_ready()) return;
  const std::unique_lock alone(a.eigensolvers);
  // Another thread may have made the change between the two locks.
  if (!is_ready()) change();
}

}  // namespace

handles_in_use::handles_in_use(sparse_matrix_handle* a, sparse_matrix_handle* b)
    : first_(a->eigensolvers, std::defer_lock) {
  // One thread must not lock the same mutex twice, so a handle given as both A and B is locked
  // once.
  if (b == nullptr || b == a) {
    first_.lock();
  } else {
    second_ = std::shared_lock(b->eigensolvers, std::defer_lock);
    // Takes both without deadlock, even if another solver names the same two handles in reverse
    // order.
    std::lock(first_, second_);
  }
}

void prepare_products(described_matrix a, announced_products products) {
  constexpr int expected_calls = 100, expected_columns = 100;
  constexpr int layout = dense_layout::row_major;
  const bool needs_block = products == announced_products::vector_and_block;
  const bool needs_transposed = products == announced_products::vector_and_transposed;
  sparse_matrix_handle& handle = *a.handle;

  // A hint counts once it is no longer pending and promises enough calls: one for 50 is set anew,
  // one for 100 or more stays.
  const auto is_served = [&](hint_list list, int operation, int layout_of_block) {
    const auto& hint = hint_slot(handle, list, operation, a.descr, layout_of_block);
    return hint && !hint->pending && hint->expected_calls >= expected_calls;
  };
  const auto is_ready = [&] {
    return is_served(hint_list::mv, op::plain, 0) &&
           (!needs_transposed || is_served(hint_list::mv, op::transposed, 0)) &&
           (needs_block ? is_served(hint_list::mm, op::plain, layout)
                        : handle.memory_hint == ZEB_SPARSE_MEMORY_AGGRESSIVE);
  };
  change_unless(handle, is_ready, [&] {
    zeb_sparse_set_mv_hint_i4(&handle, op::plain, a.descr, expected_calls);
    if (needs_transposed)
      zeb_sparse_set_mv_hint_i4(&handle, op::transposed, a.descr, expected_calls);
    if (needs_block) {
      zeb_sparse_set_mm_hint_i4(&handle, op::plain, a.descr, layout, expected_columns,
                                expected_calls);
    } else {
      zeb_sparse_set_memory_hint_i4(&handle, ZEB_SPARSE_MEMORY_AGGRESSIVE);
    }
    // It also tries the caller's own hints, whose failures do not matter here.
    const int result = zeb_sparse_optimize_i4(&handle);
    // A failure matters only if a hint needed here is still not served.
    if (!is_ready()) require_ok(result);
  });
}

void prepare_copies(described_matrix a) {
  change_unless(
      *a.handle, [&] { return a.handle->own_record->three_array; },
      [&] { require_ok(convert_4arrays_format(*a.handle)); });
}

}  // namespace zeb::sparse::eigen
