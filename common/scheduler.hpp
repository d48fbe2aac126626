/// What the layer asks of oneTBB besides running tasks.
#pragma once

namespace zeb {

/// The number of threads that oneTBB uses unless it is told otherwise.
int scheduler_default_threads() noexcept;

/// The calling thread's place in its arena, which may be larger than the default; negative outside
/// any arena.
int scheduler_slot_of_this_thread() noexcept;

/// An address inside oneTBB's library.
const void* scheduler_code_address() noexcept;

}  // namespace zeb
