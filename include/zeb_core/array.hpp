/// Arrays that outlive a call, and the way of a refusal from deep inside up to the entry.
///
/// An `array` that is refused its memory throws std::bad_alloc. The entry turns that into its
/// status with `unless_refused`; since no exception may leave a task, a parallel body that
/// allocates runs under a `refusal_relay`.
#pragma once

#include <algorithm>
#include <atomic>
#include <complex>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <span>
#include <type_traits>
#include <utility>

#include "zeb_core/serv.hpp"

namespace zeb {

/// Owns elements in one block from `zeb_serv_malloc`, knows their number and can grow. Numbers and
/// plain records are not initialised unless a value is given, so their pages stay untouched. An
/// operation that throws leaves the array as it was.
template <class T>
class array {
 public:
  static constexpr int default_alignment = 128;

  /// Holds no block.
  array() = default;

  /// Holds a block, even for a count of 0.
  explicit array(std::size_t count) : array(aligned(count, default_alignment)) {}

  array(std::size_t count, const T& value) : array(count) { fill(value); }

  explicit array(std::span<const T> source) : array(source.size()) {
    std::copy(source.begin(), source.end(), data_);
  }

  static array aligned(std::size_t count, int alignment) {
    array result = with_room_for(count, alignment);
    result.resize(count);
    return result;
  }

  /// For a caller that has another way: holds no block if the memory is refused.
  static array if_granted(std::size_t count, int alignment = default_alignment) noexcept {
    try {
      return aligned(count, alignment);
    } catch (const std::bad_alloc&) {
      return {};
    }
  }

  /// Takes over a block from `zeb_serv_malloc`, or null.
  static array adopting(T* block, std::size_t count) noexcept {
    array result;
    result.data_ = block;
    result.size_ = result.capacity_ = block != nullptr ? count : 0;
    return result;
  }

  array(array&& other) noexcept { swap(other); }

  array& operator=(array other) noexcept {
    swap(other);
    return *this;
  }

  ~array() {
    std::destroy_n(data_, size_);
    if (data_ != nullptr) zeb_serv_free(data_);
  }

  /// Whether it holds a block.
  explicit operator bool() const { return data_ != nullptr; }

  bool empty() const { return size_ == 0; }
  std::size_t size() const { return size_; }
  std::size_t bytes() const { return size_ * sizeof(T); }

  T* data() const { return data_; }
  T* begin() const { return data_; }
  T* end() const { return data_ + size_; }
  T& operator[](std::ptrdiff_t index) const { return data_[index]; }
  T& back() const { return data_[size_ - 1]; }

  void fill(const T& value) { std::fill_n(data_, size_, value); }

  /// Makes room for `count` elements; the present ones move if it needs a new block.
  void reserve(std::size_t count) {
    if (count <= capacity_) return;
    array larger = with_room_for(count, default_alignment);
    std::uninitialized_move_n(data_, size_, larger.data_);
    larger.size_ = size_;
    swap(larger);
  }

  /// Keeps the first elements. It never gives memory back.
  void resize(std::size_t count) {
    reserve(count);
    if (count < size_) {
      std::destroy(data_ + count, end());
    } else if constexpr (!is_complex_number) {
      std::uninitialized_default_construct(end(), data_ + count);
    }
    size_ = count;
  }

  void push_back(T value) {
    if (size_ == capacity_) reserve(std::max<std::size_t>(16, 2 * capacity_));
    std::construct_at(end(), std::move(value));
    ++size_;
  }

  void pop_back() { resize(size_ - 1); }
  void clear() { resize(0); }

  /// Frees the block.
  void reset() noexcept { *this = array(); }

  /// Gives the block away; its new owner frees it with `zeb_serv_free`.
  [[nodiscard]] T* release() noexcept {
    static_assert(std::is_trivially_destructible_v<T>);
    size_ = capacity_ = 0;
    return std::exchange(data_, nullptr);
  }

  void swap(array& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(capacity_, other.capacity_);
  }

 private:
  /// Their constructor would clear them.
  static constexpr bool is_complex_number =
      std::is_same_v<T, zeb_complex_float> || std::is_same_v<T, zeb_complex_double>;

  static array with_room_for(std::size_t count, int alignment) {
    if (count > PTRDIFF_MAX / sizeof(T)) throw std::bad_alloc();
    array result;
    result.data_ = static_cast<T*>(zeb_serv_malloc(count * sizeof(T), alignment));
    if (result.data_ == nullptr) throw std::bad_alloc();
    result.capacity_ = count;
    return result;
  }

  T* data_ = nullptr;
  std::size_t size_ = 0, capacity_ = 0;
};

/// Destroys a record that `make_owned` made.
struct record_deleter {
  template <class Record>
  void operator()(Record* record) const noexcept {
    std::destroy_at(record);
    zeb_serv_free(record);
  }
};

/// Owns one record on the core's heap.
template <class Record>
using owned = std::unique_ptr<Record, record_deleter>;

/// A record built from these arguments; throws like an array.
template <class Record, int alignment = 128, class... Arguments>
owned<Record> make_owned(Arguments&&... arguments) {
  auto block = array<std::byte>::aligned(sizeof(Record), alignment);
  new (block.data()) Record(std::forward<Arguments>(arguments)...);
  return owned<Record>(std::launder(reinterpret_cast<Record*>(block.release())));
}

/// What body() returns, or `status` if it was refused memory.
template <class Body>
auto unless_refused(std::invoke_result_t<Body> status, Body body) noexcept {
  try {
    return body();
  } catch (const std::bad_alloc&) {
    return status;
  }
}

/// Carries a refusal out of the tasks of a parallel region:
///
///   refusal_relay relay;
///   run_sections(n, [&](int index, int) { relay.guard([&] { build(index); }); });
///   relay.pass_on();
class refusal_relay {
 public:
  /// Calls body(), unless a body has been refused already.
  template <class Body>
  void guard(Body body) noexcept {
    try {
      if (!refused()) body();
    } catch (const std::bad_alloc&) {
      refused_.store(true, std::memory_order_relaxed);
    }
  }

  bool refused() const { return refused_.load(std::memory_order_relaxed); }

  void pass_on() const {
    if (refused()) throw std::bad_alloc();
  }

 private:
  std::atomic<bool> refused_ = false;
};

}  // namespace zeb
