#include "platform/library.hpp"

#include <dlfcn.h>

namespace zeb::platform {

void* find_function(void* library, const char* name) { return dlsym(library, name); }

void keep_loaded(const void* address) {
  Dl_info holder;
  if (dladdr(address, &holder) != 0) {
    dlopen(holder.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
  }
}

}  // namespace zeb::platform
