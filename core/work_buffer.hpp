#pragma once

#include <cstddef>

namespace zeb::core {

/// One of the buffers that OpenBLAS's kernels work in, for a kernel of the core's own. It is never
/// refused. Its holder must not ask for a second one, and so must not call OpenBLAS.
class work_buffer {
 public:
  /// The size is the one that the archive's kernels were built for.
  static constexpr std::size_t bytes = 128 << 20;

  work_buffer();
  ~work_buffer();

  work_buffer(const work_buffer&) = delete;
  work_buffer& operator=(const work_buffer&) = delete;

  template <class T>
  T* as() const {
    return static_cast<T*>(memory_);
  }

 private:
  void* memory_;
};

}  // namespace zeb::core
