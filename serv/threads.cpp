#include <thread>
#include <utility>

#include "common/region.hpp"
#include "zeb/serv.h"
#include "zeb/threader.h"

namespace {
thread_local int override_of_this_thread = 0;
}

int zeb_serv_get_ncpus() noexcept { return 1; }

int zeb_serv_get_ncorespercpu() noexcept {
  static const int cores = static_cast<int>(std::thread::hardware_concurrency());
  return cores;
}

int zeb_serv_set_num_threads_local(int n) noexcept {
  return std::exchange(override_of_this_thread, n);
}

int zeb_serv_get_max_threads() noexcept {
  return override_of_this_thread > 0 ? override_of_this_thread : zeb_serv_get_ncorespercpu();
}

int zeb_serv_domain_get_max_threads(int) noexcept { return 1; }

void zeb_vsl_serv_threader_sections(int requested, void* arg, zeb_threader_fn fn) noexcept {
  const int limit = zeb_serv_get_ncorespercpu();
  zeb::run_region(requested < 1 || requested > limit ? limit : requested,
                  [&](int index, int nthr) { fn(index, index, nthr, arg); });
}
