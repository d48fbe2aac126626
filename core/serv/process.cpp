/// The process: its clock, its environment and its end.

#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "zeb_core/serv.hpp"

double zeb_serv_dsecnd() noexcept {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// Returns -1 for an unset variable, otherwise the full length of its value; a result of size or
// more means that the copy was cut short.
int zeb_serv_getenv(const char* name, char* buffer, int size) noexcept {
  const char* const value = std::getenv(name);
  return value == nullptr ? -1 : std::snprintf(buffer, size > 0 ? size : 0, "%s", value);
}

void zeb_serv_exit(int code) noexcept { std::exit(code); }
