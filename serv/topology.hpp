/// Counts the packages, cores and logical processors that the process may run on.
#pragma once

#include <optional>
#include <span>

#include "platform/processors.hpp"

namespace zeb::serv {

struct topology {
  int packages = 1;
  int total_cores = 1;
  int logical_processors = 1;

  int cores_per_package() const { return total_cores / packages; }
  bool hyper_threading() const { return total_cores != logical_processors; }
  bool operator==(const topology&) const = default;
};

/// The counting rule. A processor of unknown build is a package with one core.
topology count_topology(std::span<const platform::processor_description> processors);

/// The topology of the system's processors; a single processor if the masks are unknown or differ,
/// or if memory is refused.
topology detect_topology(const std::optional<platform::affinity_masks>& masks);

}  // namespace zeb::serv
