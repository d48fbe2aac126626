/// The solver's thread counts, and a counter of panels.

#include "zeb/direct_solver/threads.h"

#include "zeb/serv.h"
#include "zeb_core/define.hpp"

namespace zeb::direct_solver {
namespace {

// Modes 0 and 1 hand out the counter's value and then advance it: a counter of 4 gives panel 4 and
// becomes 5. Any other mode leaves both untouched.
void next_panel(int* panel, int* counter, int mode) {
  if (mode == 0 || mode == 1) *panel = (*counter)++;
}

}  // namespace
}  // namespace zeb::direct_solver

ZEB_API int zeb_kiv_kiv_get_num_threads(int* threads) noexcept {
  return *threads = zeb_serv_get_max_threads();
}

ZEB_API void zeb_kiv_kiv_get_omp_num_threads(int* threads) noexcept { *threads = 1; }

ZEB_API int zeb_kiv_get_dynamic_vortane() noexcept { return zeb_serv_get_dynamic(); }

ZEB_API int zeb_kiv_vortane_max_threads() noexcept { return 1; }

// An alias needs its target defined in the same translation unit, so the two stay together.
ZEB_DEFINE(zeb_kiv_get_panel, 3, zeb::direct_solver::next_panel)
ZEB_API void zeb_kiv_sp_get_panel(int* panel, int* counter, int mode) noexcept
    __attribute__((alias("zeb_kiv_get_panel")));
