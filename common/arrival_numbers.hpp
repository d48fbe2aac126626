/// Numbers the threads that take part in one piece of work: 0, 1, 2, ... in the order in which they
/// first ask.
#pragma once

#include <memory>

namespace zeb {

class arrival_numbers {
 public:
  arrival_numbers();
  ~arrival_numbers();

  int of_this_thread();

 private:
  struct state;
  std::unique_ptr<state> state_;
};

}  // namespace zeb
