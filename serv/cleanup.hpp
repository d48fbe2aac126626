/// The clean-up stack: what is undone if the library is unloaded before the process ends.
#pragma once

namespace zeb::serv {

using cleanup_fn = void (*)(void* argument);

/// Adds fn(argument) to the stack. A ninth entry ends the process with code 3.
void push_cleanup(cleanup_fn fn, void* argument);

/// Calls the entries, the last one first, and leaves the stack empty.
void run_cleanups();

}  // namespace zeb::serv
