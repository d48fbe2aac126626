/// Shared libraries in the process.
#pragma once

namespace zeb::platform {

/// The function of that name in a loaded library, or null.
void* find_function(void* library, const char* name);

/// Keeps the library that holds an address loaded until the process ends.
void keep_loaded(const void* address);

}  // namespace zeb::platform
