#include "blas/spin_barrier.hpp"

#include "common/spin_wait.hpp"
#include "zeb_core/serv.hpp"

namespace zeb::blas {

void spin_barrier_wait(spin_barrier& barrier, int member, int members, int& lock_word,
                       int spin_limit) {
  if (members <= 1) return;
  zeb_serv_inspector_suppress();

  // No release can come before this member has arrived, so all find the same target.
  const std::uint64_t target = barrier.generation + (members - 1);
  const auto wait_for = [&](const std::atomic<std::uint64_t>& counter) {
    spin_until([&] { return counter >= target; }, backoff(spin_limit));
  };
  if (member == 0) {
    wait_for(barrier.arrivals);
    barrier.generation = target;
  } else {
    zeb_serv_lock(&lock_word);
    ++barrier.arrivals;
    zeb_serv_unlock(&lock_word);
    wait_for(barrier.generation);
  }

  zeb_serv_inspector_unsuppress();
}

}  // namespace zeb::blas
