/// METIS ends the process when it is refused memory. The core therefore exports the function
/// through which it does so.
#pragma once

#include <csetjmp>
#include <new>

namespace zeb::direct_solver {

/// While it lives, METIS jumps out when it is refused memory on this thread. What METIS still holds
/// at the end is freed.
class metis_refusal {
 public:
  metis_refusal();
  ~metis_refusal();

  metis_refusal(const metis_refusal&) = delete;
  metis_refusal& operator=(const metis_refusal&) = delete;

  std::jmp_buf way_out;
};

/// Calls METIS and returns its status; throws std::bad_alloc if it is refused memory. That jumps
/// out of `call`, which may therefore hold nothing with a destructor. Not for the functions of
/// METIS that catch a refusal themselves.
template <class Call>
int throwing_refusals(const Call& call) {
  metis_refusal refusal;
  if (setjmp(refusal.way_out) != 0) throw std::bad_alloc();
  return call();
}

}  // namespace zeb::direct_solver
