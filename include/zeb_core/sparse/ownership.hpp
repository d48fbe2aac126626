/// How the records of a handle hold their arrays, their functions and each other.
#pragma once

#include <cstddef>
#include <memory>
#include <type_traits>

#include "zeb_core/array.hpp"

namespace zeb::sparse {

/// Of every record and array that hangs on a handle.
constexpr int record_alignment = 4096;

/// Both throw when they are refused.
template <class Record>
owned<Record> make_record() {
  return make_owned<Record, record_alignment>();
}

template <class T>
array<T> record_array(std::size_t count) {
  return array<T>::aligned(count, record_alignment);
}

/// Remembers how a record is destroyed, from the moment at which its type was complete.
template <class Record>
class attached_deleter {
 public:
  attached_deleter() = default;
  attached_deleter(record_deleter) : destroy_([](Record* record) { record_deleter{}(record); }) {}

  void operator()(Record* record) const noexcept { destroy_(record); }

 private:
  void (*destroy_)(Record*) = nullptr;
};

/// Owns a record that its holder knows only by name. Assign it what `make_record` made, and the
/// record's own destructor runs when the handle is destroyed.
template <class Record>
using attached = std::unique_ptr<Record, attached_deleter<Record>>;

/// The record in `slot`, made now if there is none; null if that is refused.
template <class Slot>
typename Slot::pointer ensure_record(Slot& slot) noexcept {
  return unless_refused(nullptr, [&] {
    if (!slot) slot = make_record<typename Slot::element_type>();
    return slot.get();
  });
}

/// The address of elements whose type only the handle knows.
class any_elements {
 public:
  any_elements(void* address = nullptr) : address_(address) {}

  explicit operator bool() const { return address_ != nullptr; }

  template <class T>
  T* as() const {
    return static_cast<T*>(address_);
  }

  /// For the owner: frees them and leaves null.
  void free() noexcept { zeb_serv_free(std::exchange(address_, nullptr)); }

 private:
  void* address_;
};

/// A function whose parameters only the driver of its hint list knows.
class any_function {
 public:
  any_function(std::nullptr_t = nullptr) {}

  template <class Function>
  requires std::is_function_v<Function> any_function(Function* function)
      : function_(reinterpret_cast<void (*)()>(function)) {}

  explicit operator bool() const { return function_ != nullptr; }
  bool operator==(const any_function&) const = default;

  /// As the type of pointer that was stored.
  template <class Pointer>
  Pointer as() const {
    return reinterpret_cast<Pointer>(function_);
  }

 private:
  void (*function_)() = nullptr;
};

}  // namespace zeb::sparse
