#include "core/direct_solver/ordering/metis_refusals.hpp"

#include <dlfcn.h>

#include <cstdarg>
#include <cstdio>

#include "zeb/types.h"

/// METIS's list of the blocks that a thread has obtained since the first call; the second one frees
/// them.
extern "C" int gk_malloc_init();
extern "C" void gk_malloc_cleanup(int shows_statistics);

namespace zeb::direct_solver {
namespace {

constinit thread_local std::jmp_buf* way_out_of_metis = nullptr;

}  // namespace

metis_refusal::metis_refusal() {
  if (gk_malloc_init() == 0) throw std::bad_alloc();
  way_out_of_metis = &way_out;
}

metis_refusal::~metis_refusal() {
  way_out_of_metis = nullptr;
  gk_malloc_cleanup(0);
}

}  // namespace zeb::direct_solver

/// Weak, since an archive of METIS brings its own along, and then ends the process after all.
ZEB_API __attribute__((weak)) void gk_errexit(int signal, const char* format, ...) {
  using zeb::direct_solver::way_out_of_metis;
  if (way_out_of_metis != nullptr) std::longjmp(*way_out_of_metis, 1);

  static const auto own = reinterpret_cast<decltype(&gk_errexit)>(dlsym(RTLD_NEXT, "gk_errexit"));
  char text[500];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  own(signal, "%s", text);
}
