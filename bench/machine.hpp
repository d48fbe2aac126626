/// What the machine itself gives, for the rows that are held against it.
#pragma once

namespace zeb::bench {

/// Prints the row of a sum over 300 MB on all threads, and returns its bytes per second.
double measure_memory();

}  // namespace zeb::bench
