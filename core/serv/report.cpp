/*
 * Writes the library's messages to the standard error stream. Numbered messages take their format
 * from a catalogue, while the other reports carry their own text. Only the report of a routine
 * that is not provided ends the process.
 */
#include <cstdarg>
#include <cstdio>

#include "core/not_provided.hpp"
#include "zeb_core/serv.hpp"
#include "zeb_core/sparse/contour.hpp"

namespace {

// A text with %s needs a matching string argument from the caller of zeb_serv_print, as nothing
// checks the arguments against the format.
const char* catalogue_text(int number) {
  switch (number) {
    case zeb::core::message::vector_math_module_missing:
      return "zeb: the vector-math kernel module is not loaded.\n";
    case zeb::core::message::vector_math_service_missing:
      return "zeb: the vector-math kernel module lacks %s.\n";
    case zeb::core::message::no_eigenvalue_found:
      return "zeb: no eigenvalue was found in the interval; see zeb/sparse/eigen.h.\n";
    default:
      return nullptr;
  }
}

}  // namespace

void zeb_serv_print(int, int number, int count, ...) noexcept {
  const char* const text = catalogue_text(number);
  if (text == nullptr) {
    std::fprintf(stderr, "zeb: message %d.\n", number);
    return;
  }
  std::va_list arguments;
  va_start(arguments, count);
  std::vfprintf(stderr, text, arguments);
  va_end(arguments);
}

int zeb_serv_progress(const int*, const int*, const char*, int) noexcept { return 0; }

// Nonzero means that the block is null.
int zeb_serv_check_ptr(const void* block, const char*) noexcept { return block == nullptr; }

int zeb_serv_check_ptr_and_warn(const void* block, const char* routine) noexcept {
  if (block != nullptr) return 0;
  std::fprintf(stderr, "zeb: %s was refused work memory and goes on without it.\n", routine);
  return 1;
}

// The name is printed up to its given length, so it needs no terminating zero.
void zeb_serv_xerbla(const char* routine, const int* position, int routine_length) noexcept {
  std::fprintf(stderr, "zeb: argument %d of %.*s is wrong.\n", *position, routine_length, routine);
}

void zeb::core::not_provided(const char* routine) {
  std::fprintf(stderr, "zeb: this core library does not provide %s.\n", routine);
  zeb_serv_exit(1);
}
