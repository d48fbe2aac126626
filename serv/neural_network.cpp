/// The threading tables of the deep-neural-network primitives, one for each precision T.

#include "zeb/threader/neural_network.h"

#include <atomic>

#include "common/region.hpp"
#include "zeb/serv.h"

namespace zeb::serv {
namespace {

template <class T>
int thread_count() {
  constexpr int not_asked_yet = -1;
  // Each T has a cache of its own, so float and double settle their counts separately.
  static constinit std::atomic<int> cache = not_asked_yet;

  const int threads = zeb_serv_get_max_threads();
  // If several threads arrive at once, the exchange lets one count in and the others leave it
  // alone.
  if (int first = cache; first == not_asked_yet) cache.compare_exchange_strong(first, threads);
  // With 8 cached, a maximum that is now 4 gives 0, not 4.
  return cache == threads ? threads : 0;
}

template <class T>
void parallel_run(zeb_dnn_fn fn, void* arg) {
  const int nthr = thread_count<T>();
  // A 0, from a maximum that differs from the cached one, also runs fn whole on the calling
  // thread.
  if (nthr <= 1) return fn(0, 1, arg);
  run_each(nthr, [=](int ithr) { fn(ithr, nthr, arg); });
}

void do_nothing() {}
int return_zero() { return 0; }

template <class T>
constexpr zeb_dnn_threading_table table{thread_count<T>, parallel_run<T>, do_nothing, return_zero};

}  // namespace
}  // namespace zeb::serv

const zeb_dnn_threading_table* zeb_dnn_getTtl_F32() noexcept { return &zeb::serv::table<float>; }
const zeb_dnn_threading_table* zeb_dnn_getTtl_F64() noexcept { return &zeb::serv::table<double>; }
