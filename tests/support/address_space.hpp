/// A process that is short of address space, as under `ulimit -v`.
#pragma once

#include <sys/resource.h>
#include <unistd.h>

#include <cstddef>
#include <fstream>

// A sanitizer needs address space of its own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define ZEB_CAN_LIMIT_ADDRESS_SPACE
#endif

extern "C" int blas_thread_shutdown_();

namespace zeb::test {

constexpr std::size_t mebibyte = 1 << 20;

/// For good, so only in a fresh process.
inline void leave_address_space_for(std::size_t bytes) {
  // A thread of the reference that starts late would ask for its buffer for ever.
  blas_thread_shutdown_();
  std::size_t pages_in_use = 0;
  std::ifstream("/proc/self/statm") >> pages_in_use;
  rlimit limit;
  getrlimit(RLIMIT_AS, &limit);
  limit.rlim_cur = pages_in_use * sysconf(_SC_PAGESIZE) + bytes;
  setrlimit(RLIMIT_AS, &limit);
}

}  // namespace zeb::test
