/// Where the sparse products begin to use threads.
#pragma once

namespace zeb {

/// A product with fewer entries is done before other threads could start.
inline constexpr int fewest_entries_for_threads = 30'000;

}  // namespace zeb
