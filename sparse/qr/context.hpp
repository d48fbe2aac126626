/// The memory of the sparse QR. Whatever is refused throws, and the entries make a status of it.
#pragma once

#include <cstddef>

#include "zeb_core/sparse/qr.hpp"

namespace zeb::sparse::qr {

/// Uninitialised. A count of 0 asks for nothing, and so cannot be refused.
template <class T>
array<T> work_array(std::size_t count, int alignment = 128) {
  return count == 0 ? array<T>() : array<T>::aligned(count, alignment);
}

template <class T>
array<T> zeroed_array(std::size_t count, int alignment = 128) {
  array<T> result = work_array<T>(count, alignment);
  result.fill(T{0});
  return result;
}

template <class T>
T* values_in(const array<std::byte>& store) {
  return reinterpret_cast<T*>(store.data());
}

/// Releases every array, and sets every count and flag to 0.
void clear_arrays(sparse_qr_context& context);

/// Points the context at the arrays that the record has now.
void borrow_pattern(sparse_qr_context& context, const sparse_storage_record& record);

/// Enters a stage and provides its arrays. Those obtained before a refusal stay.
void alloc_stage(sparse_qr_context& context, qr_stage stage);

}  // namespace zeb::sparse::qr
