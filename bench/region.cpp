#include "bench/bench.hpp"
#include "zeb/threader.h"

namespace zeb::bench {
namespace {

// A thousand at a time, so that the milliseconds of a row are the microseconds of one.
constexpr int repeats = 1000, indices = 8;

const family region("serv/region", [] {
  const zeb_threader_fn nothing = [](int, int, int, void*) {};
  const auto thousand = [&](auto loop) {
    return [=] {
      for (int repeat = 0; repeat < repeats; ++repeat) loop(indices, nullptr, nothing);
    };
  };
  measure({.problem = "1000 empty regions of 8 indices",
           .layer = thousand(zeb_vsl_serv_threader_sections),
           .serial = thousand([](int n, void* arg, zeb_threader_fn fn) {
             zeb_vsl_serv_threader_for_ordered(n, 1, arg, fn);
           })});
});

}  // namespace
}  // namespace zeb::bench
