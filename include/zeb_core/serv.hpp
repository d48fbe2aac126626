/// The services of the core: memory, locks, reports, the process, the processor, and small
/// arithmetic.
#pragma once

#include <cstring>

#include "zeb_core/scalar.hpp"

/// A block of at least `bytes` (0 is valid), or null when refused. It is aligned as asked, but to
/// 64 below 4096 bytes. Each pair frees its own blocks, and null. Calloc is malloc, cleared.
ZEB_DECLARE(void* zeb_serv_allocate(size_t bytes, int alignment))
ZEB_DECLARE(void zeb_serv_deallocate(void* block))
ZEB_DECLARE(void* zeb_serv_malloc(size_t bytes, int alignment))
ZEB_DECLARE(void* zeb_serv_calloc(size_t count, size_t size, int alignment))
ZEB_DECLARE(void zeb_serv_free(void* block))

/// Copies `bytes`, or returns non-zero and copies nothing if they exceed `room`.
ZEB_DECLARE(int zeb_serv_memcpy_unbounded_s(void* to, size_t room, const void* from, size_t bytes))

/// Non-zero when `block` is null; the second one then prints a warning that names the routine.
ZEB_DECLARE(int zeb_serv_check_ptr(const void* block, const char* routine))
ZEB_DECLARE(int zeb_serv_check_ptr_and_warn(const void* block, const char* routine))

/// Mutual exclusion among the holders of one word, which is 0 at first.
ZEB_DECLARE(void zeb_serv_lock(int* word))
ZEB_DECLARE(void zeb_serv_unlock(int* word))

/// Gives the processor away once.
ZEB_DECLARE(void zeb_serv_thread_yield())

/// Bracket a spin wait for the sake of analysis tools; this core has nothing to tell them.
ZEB_DECLARE(void zeb_serv_inspector_suppress())
ZEB_DECLARE(void zeb_serv_inspector_unsuppress())

/// Non-zero when both texts begin with the same letter, case ignored.
ZEB_DECLARE(int zeb_serv_lsame(const char* a, const char* b))

/// Reports that the argument at `position` (from 1) of a routine is wrong, and returns.
ZEB_DECLARE(void zeb_serv_xerbla(const char* routine, const int* position, int routine_length))

/// Prints message `number` of the catalogue (`zeb::core::message`) with its `count` arguments to
/// standard error, in either mode.
ZEB_DECLARE(void zeb_serv_print(int mode, int number, int count, ...))

/// Is told how far a long computation has come; non-zero asks it to stop. This one returns 0: an
/// application that wants to watch defines its own.
ZEB_DECLARE(int zeb_serv_progress(const int* thread, const int* percent, const char* stage,
                                  int stage_length))

/// Seconds since some moment in the past, on a clock that is never set.
ZEB_DECLARE(double zeb_serv_dsecnd())

/// Copies as much of an environment variable as fits `size` bytes with the terminator. Returns the
/// length of the whole value, or -1 if the variable is not set.
ZEB_DECLARE(int zeb_serv_getenv(const char* name, char* buffer, int size))

/// Ends the process.
ZEB_DECLARE(__attribute__((noreturn)) void zeb_serv_exit(int code))

/// The instruction set: 10 with AVX-512, 6 with AVX2, else 5.
ZEB_DECLARE(int zeb_serv_cpu_detect())

/// Whether this is the processor family that wants a word of its own in a thread map: never.
ZEB_DECLARE(int zeb_serv_cpuistqw())

/// Whether the paths tuned for the home processors may be taken: always.
ZEB_DECLARE(int zeb_serv_tarnu_cpu())

/// Cuts `total` items into `shares` consecutive shares, the longer ones first. Returns the first
/// item (from 0) of share `index` and writes its length. The second one cuts only at multiples of
/// `multiple`. A share may be empty.
ZEB_DECLARE(int zeb_serv_divbythreads(const int* index, const int* shares, const int* total,
                                      int* length))
ZEB_DECLARE(int zeb_serv_divbythreadsnb(const int* index, const int* shares, const int* total,
                                        const int* multiple, int* length))

/// The integer as a floating-point number that is never below it.
ZEB_DECLARE(float zeb_serv_int2f_ceil(const int* value))
ZEB_DECLARE(double zeb_serv_int2d_ceil(const int* value))

namespace zeb::core {

/// The numbers of the catalogue.
namespace message {
constexpr int vector_math_module_missing = 758;
constexpr int vector_math_service_missing = 759;  ///< With the name of the service.
}  // namespace message

/// Holds a lock word while it lives.
class word_lock {
 public:
  explicit word_lock(int& word) : word_(word) { zeb_serv_lock(&word_); }
  ~word_lock() { zeb_serv_unlock(&word_); }

  word_lock(const word_lock&) = delete;
  word_lock& operator=(const word_lock&) = delete;

 private:
  int& word_;
};

/// Reports the wrong argument at `position` and returns the `info` that says so.
inline int bad_argument(const char* routine, int position) {
  zeb_serv_xerbla(routine, &position, static_cast<int>(std::strlen(routine)));
  return -position;
}

/// A whole number for an array of T, such as a workspace size; it reads back at least as large.
template <class T>
T whole_number(int value) {
  if constexpr (std::is_same_v<real_t<T>, float>) {
    return zeb_serv_int2f_ceil(&value);
  } else {
    return zeb_serv_int2d_ceil(&value);
  }
}

}  // namespace zeb::core
