#include <cstdio>
#include <cstdlib>

#include "core/not_provided.hpp"
#include "zeb_core/serv.hpp"

int zeb_serv_check_ptr(const void* block, const char*) noexcept { return block == nullptr; }

int zeb_serv_check_ptr_and_warn(const void* block, const char* routine) noexcept {
  if (block != nullptr) return 0;
  std::fprintf(stderr, "zeb: %s was refused work memory and goes on without it.\n", routine);
  return 1;
}

void zeb_serv_xerbla(const char* routine, const int* position, int routine_length) noexcept {
  std::fprintf(stderr, "zeb: argument %d of %.*s is wrong.\n", *position, routine_length, routine);
}

void zeb_serv_exit(int code) noexcept { std::exit(code); }

void zeb::core::not_provided(const char* routine) {
  std::fprintf(stderr, "zeb: this core library does not provide %s.\n", routine);
  zeb_serv_exit(1);
}
