/// How many processes of an MPI job share this node, by what its launcher left in the environment.

#include <atomic>
#include <climits>
#include <cstdlib>
#include <optional>

#include "zeb/serv.h"
#include "zeb_core/serv.hpp"

namespace zeb::serv {
namespace {

struct variable {
  const char* name;
  char after_number;
};

constexpr variable variables[] = {{"ZEB_MPI_PPN", '\0'},
                                  {"Q_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE", '\0'},
                                  {"Q_MPI_PIN_MAPPING", ':'},
                                  {"OMPI_COMM_WORLD_LOCAL_SIZE", '\0'},
                                  {"MPI_LOCALNRANKS", '\0'}};

std::optional<int> positive_number_in(const variable& source) {
  char text[256];
  const int length = zeb_serv_getenv(source.name, text, sizeof text);
  if (length <= 0) return std::nullopt;

  char* end;
  const long number = std::strtol(text, &end, 10);
  // Where the buffer has cut the value off, its end is not the end of the value.
  const bool cut_off = *end == '\0' && end - text < length;
  if (*end != source.after_number || cut_off || number < 1 || number > INT_MAX) return std::nullopt;
  return static_cast<int>(number);
}

int processes_per_node() {
  for (const variable& source : variables) {
    if (const auto number = positive_number_in(source)) return *number;
  }
  return -1;
}

constexpr int not_worked_out = 0;
constinit std::atomic<int> cache = not_worked_out;

int cached_processes_per_node() {
  if (int known = cache; known == not_worked_out) {
    cache.compare_exchange_strong(known, processes_per_node());
  }
  return cache;
}

}  // namespace
}  // namespace zeb::serv

int zeb_serv_mpi_get_ppn() noexcept { return zeb::serv::cached_processes_per_node(); }
