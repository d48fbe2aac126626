/// What nearly every test needs.
#pragma once

#include <gtest/gtest.h>

#include <sstream>
#include <string>

#include "tests/support/matrix.hpp"
#include "zeb/serv.hpp"

namespace zeb::test {

using all_types = testing::Types<float, double, zeb_complex_float, zeb_complex_double>;
using real_types = testing::Types<float, double>;
using complex_types = testing::Types<zeb_complex_float, zeb_complex_double>;

/// Declares a suite of TYPED_TESTs over one of the lists above.
#define ZEB_TYPED_SUITE(suite, types) \
  template <class>                    \
  struct suite : testing::Test {};    \
  TYPED_TEST_SUITE(suite, types)

/// Its arguments between blanks, for SCOPED_TRACE.
template <class... Words>
std::string describe(const Words&... words) {
  std::ostringstream text;
  ((text << words << ' '), ...);
  return text.str();
}

/// Calls body() under overrides of 1, 2, 3 and 8 threads.
template <class Body>
void on_each_thread_count(Body body) {
  for (const int threads : {1, 2, 3, 8}) {
    SCOPED_TRACE(describe(threads, "threads"));
    const thread_override count(threads);
    body();
  }
}

/// Equal element by element, NaN where NaN is expected, and the frame untouched.
template <class T>
testing::AssertionResult same(const matrix<T>& actual, const matrix<T>& expected) {
  for (int j = 0; j < expected.columns(); ++j) {
    for (int i = 0; i < expected.rows(); ++i) {
      const T x = actual(i, j), y = expected(i, j);
      if (x == y || (x != x && y != y)) continue;
      return testing::AssertionFailure() << describe("element", i, j, "is", x, "and not", y);
    }
  }
  if (!actual.frame_intact()) return testing::AssertionFailure() << "the frame was written to";
  return testing::AssertionSuccess();
}

/// Equal in norm to `units` roundings of the element type, and the frame untouched.
template <class T>
testing::AssertionResult close(const matrix<T>& actual, const matrix<T>& expected, double units) {
  const double error = relative_error(actual, expected) / epsilon<T>;
  if (!(error <= units)) return testing::AssertionFailure() << "off by " << error << " roundings";
  if (!actual.frame_intact()) return testing::AssertionFailure() << "the frame was written to";
  return testing::AssertionSuccess();
}

}  // namespace zeb::test
