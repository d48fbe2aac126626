#include "common/region.hpp"

#include "bench/bench.hpp"
#include "zeb/threader.h"

namespace zeb::bench {
namespace {

/// A thousand at a time, so that the milliseconds of a row are the microseconds of one. The serial
/// side opens a region of one index as often.
void measure_empty(const std::string& name, void (*open)(int indices)) {
  const auto thousand = [=](int indices) {
    return [=] {
      for (int repeat = 0; repeat < 1000; ++repeat) open(indices);
    };
  };
  measure({.problem = "1000 " + name, .layer = thousand(8), .serial = thousand(1)});
}

const family region("serv/region", [] {
  measure_empty("empty regions of 8 indices",
                [](int indices) { run_region(indices, [](int, int) {}); });
  measure_empty("times 8 empty sections, as the core opens", [](int indices) {
    zeb_vsl_serv_threader_sections(indices, nullptr, [](int, int, int, void*) {});
  });
});

}  // namespace
}  // namespace zeb::bench
