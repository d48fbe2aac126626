/// Packed panels behind a handle. Every panel in flight has a buffer of its own, and is known by
/// the addresses of its first column; a retired panel's buffer serves a later one.

#include "zeb_core/lapack/gemm_internal.hpp"

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <new>

#include "core/lapack/strip_update.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core {
namespace {

/// A panel as strips of a tile's height, one after the other, each a matrix without gaps.
template <class T>
struct packed_panel {
  scratch<T> strips;
  packed_panel* next = nullptr;
  const T* source = nullptr;  ///< Null while the buffer is free.
  int rows = 0;

  static std::size_t capacity_for(int m, int k) {
    return elements(round_up<std::size_t>(m, register_tile<T, 64>::rows), k);
  }

  bool holds(const T* row) const {
    return source != nullptr && !std::less{}(row, source) && std::less{}(row, source + rows);
  }

  void pack(int k, int lda) const {
    with_widest_vectors([&](auto bytes) {
      constexpr int height = register_tile<T, bytes>::rows;
      for (int top = 0; top < rows; top += height) {
        const int count = std::min(height, rows - top);
        for (int j = 0; j < k; ++j) {
          std::copy_n(at(source, lda, top, j), count, at(strip_at(top, k), height, 0, j));
        }
      }
    });
  }

  /// C := C - A B, where A is m rows of the panel from `first_row` on.
  void subtract_product(int first_row, int m, int n, int k, const T* b, int ldb, T* c,
                        int ldc) const {
    with_widest_vectors([&](auto bytes) {
      using tile = register_tile<T, bytes>;
      for (int done = 0, count = 0; done < m; done += count) {
        const int row = first_row + done, skipped = row % tile::rows;
        count = std::min(tile::rows - skipped, m - done);
        const strip_update<T> update{
            k, strip_at(row - skipped, k) + skipped, tile::rows, b, ldb, c + done, ldc};
        int j = 0;
        for (; n - j >= tile::columns; j += tile::columns) {
          update.from(0, j).template on_rows<tile::lanes, tile::vectors, tile::columns>(count);
        }
        for (; j < n; ++j) update.from(0, j).template on_rows<tile::lanes, tile::vectors, 1>(count);
      }
    });
  }

 private:
  T* strip_at(int top, int k) const { return strips.data() + elements(top, k); }
};

/// An object in the core's memory, or null.
template <class Object, class... Arguments>
Object* create(Arguments&&... arguments) {
  void* const place = zeb_serv_allocate(sizeof(Object), 0);
  return place == nullptr ? nullptr : new (place) Object{std::forward<Arguments>(arguments)...};
}

template <class Object>
void destroy(Object* object) {
  std::destroy_at(object);
  zeb_serv_deallocate(object);
}

template <class T>
class panel_store {
 public:
  explicit panel_store(std::size_t capacity) : capacity_(capacity) {}

  ~panel_store() {
    while (first_ != nullptr) destroy(std::exchange(first_, first_->next));
  }

  /// Null when memory is refused.
  packed_panel<T>* add_buffer() {
    scratch<T> strips(capacity_);
    auto* const buffer = strips ? create<packed_panel<T>>(std::move(strips), first_) : nullptr;
    if (buffer != nullptr) first_ = buffer;
    return buffer;
  }

  /// A buffer for the panel, or null when memory is refused.
  packed_panel<T>* reserve(const T* source, int rows) {
    const std::scoped_lock hold(lock_);
    packed_panel<T>* buffer = first_;
    while (buffer != nullptr && buffer->source != nullptr) buffer = buffer->next;
    if (buffer == nullptr) buffer = add_buffer();
    if (buffer == nullptr) return nullptr;
    buffer->source = source;
    buffer->rows = rows;
    return buffer;
  }

  const packed_panel<T>* find(const T* row) {
    const std::scoped_lock hold(lock_);
    return holder_of(row);
  }

  void retire(const T* row) {
    const std::scoped_lock hold(lock_);
    if (packed_panel<T>* const panel = holder_of(row)) panel->source = nullptr;
  }

 private:
  packed_panel<T>* holder_of(const T* row) const {
    packed_panel<T>* panel = first_;
    while (panel != nullptr && !panel->holds(row)) panel = panel->next;
    return panel;
  }

  std::size_t capacity_;
  std::mutex lock_;
  packed_panel<T>* first_ = nullptr;
};

template <class T>
panel_store<T>* create_store(int m, int k) {
  auto* const store = create<panel_store<T>>(packed_panel<T>::capacity_for(m, k));
  if (store == nullptr || store->add_buffer() != nullptr) return store;
  destroy(store);
  return nullptr;
}

template <class T>
int run_pack_op(char transa, char transb, int m, int n, int k, T alpha, const T* a, int lda,
                const T* b, int ldb, T beta, T* c, int ldc, pack_op operation, void*& handle) {
  const auto store = [&] { return static_cast<panel_store<T>*>(handle); };
  switch (operation) {
    case pack_create:
      handle = create_store<T>(m, k);
      return handle == nullptr;
    case pack_panel:
      if (const auto* const panel = store()->reserve(a, m)) panel->pack(k, lda);
      break;
    case pack_multiply:
      // A panel that got no buffer is read where it lies, as for any product but an LU update.
      if (const auto* const panel = store()->find(a); panel && alpha == T{-1} && beta == T{1}) {
        panel->subtract_product(static_cast<int>(a - panel->source), m, n, k, b, ldb, c, ldc);
      } else {
        gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
      }
      break;
    case pack_retire:
      store()->retire(a);
      break;
    case pack_destroy:
      destroy(store());
      handle = nullptr;
      break;
  }
  return 0;
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_GEMM_INTERNAL(p, T, R) \
  ZEB_DEFINE(zeb_blas_x##p##gemm_internal, 15, zeb::core::run_pack_op<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_GEMM_INTERNAL)
