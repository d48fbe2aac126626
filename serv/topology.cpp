/*
 * Turns the system's affinity mask into counts of packages, cores and logical processors.
 * detect_topology() describes each processor in the mask, packs the records at the front of a
 * scratch array and passes that part to count_topology(), which compares each record with the
 * earlier ones.
 */
#include "serv/topology.hpp"

#include <algorithm>

#include "zeb_core/scratch.hpp"

namespace zeb::serv {
namespace {

using platform::processor_description;

// An unreported processor matches nothing, not even another unreported one.
bool same_package(const processor_description& a, const processor_description& b) {
  return a.reported && b.reported && a.package == b.package;
}

bool same_core(const processor_description& a, const processor_description& b) {
  return same_package(a, b) && a.core == b.core;
}

/// The number of processors that share nothing with an earlier one; at least 1.
int count_distinct(std::span<const processor_description> processors, decltype(same_core) same) {
  int count = 0;
  for (auto next = processors.begin(); next != processors.end(); ++next) {
    // Packages 0, 0, 1, 1 add 1, 0, 1, 0 and so count as 2.
    count += std::none_of(processors.begin(), next,
                          [&](const auto& earlier) { return same(earlier, *next); });
  }
  // An empty span must not make cores_per_package() divide by zero.
  return std::max(count, 1);
}

}  // namespace

topology count_topology(std::span<const processor_description> processors) {
  return {.packages = count_distinct(processors, same_package),
          .total_cores = count_distinct(processors, same_core),
          .logical_processors = static_cast<int>(processors.size())};
}

topology detect_topology(const std::optional<platform::affinity_masks>& masks) {
  if (!masks || masks->process != masks->system) return {};
  const malloc_scratch<processor_description> processors(masks->system.count(), 0);
  if (!processors) return {};

  std::size_t count = 0;
  for (int number = 0; number < std::ssize(masks->system); ++number) {
    if (masks->system[number]) processors[count++] = platform::describe_processor(number);
  }
  return count_topology({processors.data(), count});
}

}  // namespace zeb::serv
