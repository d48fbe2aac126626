#include "core/direct_solver/ordering/private_random.hpp"

#include <dlfcn.h>

#include <cstdint>

#include "zeb/types.h"

namespace zeb::direct_solver {
namespace {

/// A linear congruential generator, with the 31 bits of `rand`.
struct thread_generator {
  bool is_in_use;
  std::uint64_t state;

  std::uint32_t next() {
    state = state * 6364136223846793005 + 1442695040888963407;
    return static_cast<std::uint32_t>(state >> 33);
  }
};

constinit thread_local thread_generator generator{};

}  // namespace

private_random::private_random() { generator.is_in_use = true; }
private_random::~private_random() { generator.is_in_use = false; }

}  // namespace zeb::direct_solver

#define ZEB_METIS_OWN(name)                                                             \
  ([] {                                                                                 \
    static const auto own = reinterpret_cast<decltype(&name)>(dlsym(RTLD_NEXT, #name)); \
    return own;                                                                         \
  }())

using zeb::direct_solver::generator;

ZEB_API void gk_randinit(std::uint64_t seed) noexcept {
  if (!generator.is_in_use) return ZEB_METIS_OWN(gk_randinit)(seed);
  generator.state = seed;
}

ZEB_API std::uint32_t gk_randint32() noexcept {
  return generator.is_in_use ? generator.next() : ZEB_METIS_OWN(gk_randint32)();
}

ZEB_API std::uint64_t gk_randint64() noexcept {
  if (!generator.is_in_use) return ZEB_METIS_OWN(gk_randint64)();
  const std::uint64_t high = generator.next();
  return high << 32 | generator.next();
}
