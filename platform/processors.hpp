/// The logical processors of the machine: which of them may be used, and where each one sits.
#pragma once

#include <bitset>
#include <optional>

namespace zeb::platform {

/// One bit for each logical processor, for as many as a kernel can be built for.
using processor_mask = std::bitset<8192>;

struct affinity_masks {
  processor_mask process;
  /// All that the process could be given: the machine's processors, or those of its container.
  processor_mask system;
};

/// Empty if the system does not tell. The calling thread ends with the affinity it had.
std::optional<affinity_masks> get_affinity_masks();

struct processor_description {
  /// Whether the system reports how the processor is built; if not, the rest means nothing.
  bool reported;
  int package;
  int core;  ///< Equal for the processors of one core, and for no others in the package.
};

processor_description describe_processor(int number);

}  // namespace zeb::platform
