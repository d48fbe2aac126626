/// Shared libraries in the process.
#pragma once

namespace zeb::platform {

/// The function of that name in a loaded library, or null.
void* find_function(void* library, const char* name);

/// For a library's constructor, given a name that it exports: whether the library is being loaded
/// with the program, and so can never be unloaded.
bool is_loaded_with_program(const char* exported_name);

/// Keeps the library that holds an address loaded until the process ends.
void keep_loaded(const void* address);

}  // namespace zeb::platform
