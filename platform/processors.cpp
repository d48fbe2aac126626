#include "platform/processors.hpp"

#include <sched.h>
#include <unistd.h>

#include <array>
#include <cstdio>

namespace zeb::platform {
namespace {

constexpr pid_t calling_thread = 0;

/// A mask as the kernel takes it.
using processor_set = std::array<cpu_set_t, processor_mask{}.size() / CPU_SETSIZE>;

std::optional<processor_mask> affinity_of(pid_t thread) {
  processor_set set;
  if (sched_getaffinity(thread, sizeof set, set.data()) != 0) return std::nullopt;
  processor_mask mask;
  for (std::size_t bit = 0; bit < mask.size(); ++bit) {
    mask[bit] = CPU_ISSET_S(bit, sizeof set, set.data());
  }
  return mask;
}

bool set_own_affinity(const processor_mask& mask) {
  processor_set set{};
  for (std::size_t bit = 0; bit < mask.size(); ++bit) {
    if (mask[bit]) CPU_SET_S(bit, sizeof set, set.data());
  }
  return sched_setaffinity(calling_thread, sizeof set, set.data()) == 0;
}

/// A thread that asks for every processor is granted those of its cpuset, however the control
/// groups are mounted or hidden.
std::optional<processor_mask> widest_affinity() {
  const auto own = affinity_of(calling_thread);
  if (!own || !set_own_affinity(processor_mask{}.set())) return std::nullopt;
  const auto widest = affinity_of(calling_thread);
  if (widest != own) set_own_affinity(*own);
  return widest;
}

/// The first number in one of the files that describe a processor, or -1.
int topology_number(int processor, const char* name) {
  char path[128];
  std::snprintf(path, sizeof path, "/sys/devices/system/cpu/cpu%d/topology/%s", processor, name);
  std::FILE* const file = std::fopen(path, "re");
  if (file == nullptr) return -1;
  int number;
  const bool found = std::fscanf(file, "%d", &number) == 1;
  std::fclose(file);
  return found ? number : -1;
}

}  // namespace

std::optional<affinity_masks> get_affinity_masks() {
  // Linux keeps a mask for each thread; that of the main thread stands for the process.
  const auto process = affinity_of(getpid());
  const auto system = widest_affinity();
  if (!process || !system) return std::nullopt;
  return affinity_masks{*process, *system};
}

processor_description describe_processor(int number) {
  const int package = topology_number(number, "physical_package_id");
  // A core goes by its first processor: the system's own core numbers may repeat on each die.
  const int core = topology_number(number, "thread_siblings_list");
  return {package >= 0 && core >= 0, package, core};
}

}  // namespace zeb::platform
