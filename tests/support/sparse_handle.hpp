/// Sparse handles that destroy themselves, for tests, measurements and the tour.
#pragma once

#include <utility>

#include "tests/support/problems.hpp"
#include "zeb/sparse.hpp"

namespace zeb::test {

constexpr sparse_matrix_descr general{ZEB_SPARSE_GENERAL, 0, 0};
constexpr sparse_matrix_descr upper_symmetric{ZEB_SPARSE_SYMMETRIC, ZEB_SPARSE_UPPER,
                                              ZEB_SPARSE_NON_UNIT};

/// Owns a handle; `out()` is the address for an entry that makes one.
class handle {
 public:
  handle() = default;
  handle(handle&& other) noexcept : a_(std::exchange(other.a_, nullptr)) {}
  ~handle() { zeb_sparse_destroy_i4(a_); }

  handle& operator=(handle other) noexcept {
    std::swap(a_, other.a_);
    return *this;
  }

  operator sparse_matrix_handle*() const { return a_; }
  sparse_matrix_handle* operator->() const { return a_; }
  sparse_matrix_handle* get() const { return a_; }
  sparse_matrix_handle** out() { return &a_; }

  /// The same address, after the present handle is destroyed.
  sparse_matrix_handle** anew() {
    zeb_sparse_destroy_i4(std::exchange(a_, nullptr));
    return &a_;
  }

 private:
  sparse_matrix_handle* a_ = nullptr;
};

/// A CSR handle over the arrays of a matrix; null if that fails.
template <class T>
handle handle_of(csr_matrix<T>& a) {
  handle result;
  layer::sparse_create_csr(result.out(), a.base, a.rows, a.columns, a.ia.data(), a.ia.data() + 1,
                           a.ja.data(), a.a.data());
  return result;
}

/// The same in BSR, with row-major blocks.
template <class T>
handle block_handle_of(csr_matrix<T>& a, int size) {
  handle result;
  layer::sparse_create_bsr(result.out(), a.base, ZEB_SPARSE_ROW_MAJOR, a.rows, a.columns, size,
                           a.ia.data(), a.ia.data() + 1, a.ja.data(), a.a.data());
  return result;
}

}  // namespace zeb::test
