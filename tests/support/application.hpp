/// An application that uses oneTBB itself and calls the layer from its own tasks and threads.
#pragma once

#include <functional>

namespace zeb::test {

/// Calls body(index) for every index in [0, n), each as a task of an ordinary, unisolated loop.
void in_application_loop(int n, const std::function<void(int)>& body);

/// Calls body() from a task whose group has been cancelled.
void in_cancelled_group(const std::function<void()>& body);

/// Calls body() in an arena of that many threads, even if the machine has fewer.
void in_arena(int threads, const std::function<void()>& body);

/// Calls body(index) on `count` new threads, which start at the same moment.
void on_threads(int count, const std::function<void(int)>& body);

}  // namespace zeb::test
