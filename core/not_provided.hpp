/// For the routines that the layer forwards to and this core does not have.
#pragma once

namespace zeb::core {

/// Says so in one sentence and ends the process.
[[noreturn]] void not_provided(const char* routine);

}  // namespace zeb::core
