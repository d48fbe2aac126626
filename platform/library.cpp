#include "platform/library.hpp"

#include <dlfcn.h>

namespace zeb::platform {

void* find_function(void* library, const char* name) { return dlsym(library, name); }

bool is_loaded_with_program(const char* exported_name) {
  // A library that is loaded later joins the program's scope, if at all, after its constructors.
  void* const program = dlopen(nullptr, RTLD_LAZY);
  const bool in_scope = dlsym(program, exported_name) != nullptr;
  dlclose(program);
  return in_scope;
}

void keep_loaded(const void* address) {
  Dl_info holder;
  if (dladdr(address, &holder) != 0) {
    dlopen(holder.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
  }
}

}  // namespace zeb::platform
