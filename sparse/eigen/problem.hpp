/// What all parts of the eigensolvers speak of.
///
/// A product or a solve can fail deep inside any of them. Such a status is thrown, as a refusal of
/// memory is, and the entries catch both.
#pragma once

#include <memory>

#include "zeb/sparse.h"
#include "zeb_core/scratch.hpp"
#include "zeb_core/sparse/eigen_support.hpp"
#include "zeb_core/sparse/records.hpp"

namespace zeb::sparse::eigen {

struct failure {
  int status;
};

inline void require_ok(int result) {
  if (result != status::ok) throw failure{result};
}

/// For a step that has no sparse status of its own.
inline void require(bool condition, int otherwise = status::failed) {
  if (!condition) throw failure{otherwise};
}

/// Calls body(), and returns the status of what it throws.
template <class Body>
int status_of(Body body) noexcept {
  try {
    body();
    return status::ok;
  } catch (const failure& thrown) {
    return thrown.status;
  } catch (const std::bad_alloc&) {
    return status::no_memory;
  }
}

enum class spectrum_end { largest, smallest };

struct interval {
  double centre() const { return (low + high) * 0.5; }
  double width() const { return high - low; }

  double low, high;
};

/// A handle of the caller's, and how it is read.
struct described_matrix {
  int block_size() const { return handle->own_record->block_size; }
  int rows() const { return handle->rows * block_size(); }
  int cols() const { return handle->cols * block_size(); }

  sparse_matrix_handle* handle;
  sparse_matrix_descr descr;
};

struct handle_deleter {
  void operator()(sparse_matrix_handle* a) const noexcept { zeb_sparse_destroy_i4(a); }
};

using owned_handle = std::unique_ptr<sparse_matrix_handle, handle_deleter>;

/// The handle that make(&handle) leaves.
template <class Make>
owned_handle new_handle(Make make) {
  sparse_matrix_handle* made = nullptr;
  require_ok(make(&made));
  return owned_handle(made);
}

inline owned_handle csr_copy_of(sparse_matrix_handle* a, int operation = op::plain) {
  return new_handle([&](auto copy) { return zeb_sparse_convert_csr_i4(a, operation, copy); });
}

/// What a method has found, in any order.
template <class T>
struct eigenpairs {
  /// With room for that many pairs, and none found yet.
  static eigenpairs with_room_for(int pairs, int length) {
    return {0, length, array<T>(pairs), array<T>(pairs), array<T>(elements(length, pairs))};
  }

  T* vector(int index) const { return at(vectors.data(), length, 0, index); }

  /// The root of a larger value has lost less than a digit.
  bool is_small(T value) const { return !(value > 0.01 * norm); }

  int count, length;
  array<T> values, residuals, vectors;
  /// What the contour method has divided all residuals by; 0 for the other.
  double residual_unit = 0;
  /// Of a Gram operator, about the largest eigenvalue.
  double norm = 0;
};

}  // namespace zeb::sparse::eigen
