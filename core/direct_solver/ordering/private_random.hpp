/// METIS draws from the C library's `rand`, so that two threads would disturb each other's
/// separators, and each call would reseed the application's sequence. The core therefore exports
/// the three functions through which METIS draws.
#pragma once

namespace zeb::direct_solver {

/// While it lives, METIS draws from a generator of the calling thread. At all other times the three
/// functions pass on to METIS's own.
class private_random {
 public:
  private_random();
  ~private_random();

  private_random(const private_random&) = delete;
  private_random& operator=(const private_random&) = delete;
};

}  // namespace zeb::direct_solver
