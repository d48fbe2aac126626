/// Dense drivers in a process whose heap has nothing left. Their work memory comes from the core,
/// which still grants it.

#include <dlfcn.h>

#include <array>
#include <new>

#include "tests/support/application.hpp"
#include "tests/support/eigen.hpp"
#include "tests/support/test.hpp"
#include "zeb/lapack.hpp"

namespace {

// Holds for the whole process, so allocations by other threads are refused as well.
bool heap_refuses = false;

}  // namespace

void* operator new(std::size_t bytes) {
  if (heap_refuses) throw std::bad_alloc();
  // Finds the operator new that this one hides, by its mangled name. What it returns can therefore
  // go to the usual operator delete.
  static const auto own = reinterpret_cast<void* (*)(std::size_t)>(dlsym(RTLD_NEXT, "_Znwm"));
  return own(bytes);
}

namespace zeb::test {
namespace {

// The body must not throw, as the flag would stay up, and checks belong after it, since a failing
// one may allocate.
template <class Body>
void without_heap(Body body) {
  heap_refuses = true;
  body();
  heap_refuses = false;
}

TEST(refused_tasks, end_in_the_same_factors) {
  static constexpr int n = 600;
  const auto getrf = [](matrix<double>& a) {
    // On the stack, as a vector would throw here.
    std::array<int, n> pivots;
    int info;
    layer::getrf(n, n, a.data(), a.ld(), pivots.data(), &info);
  };
  const auto potrf = [](matrix<double>& a) {
    int info;
    layer::potrf('L', n, a.data(), a.ld(), &info);
  };
  const auto geqrf = [](matrix<double>& a) {
    std::array<double, n> tau, work;
    int info;
    layer::geqrf(n, n, a.data(), a.ld(), tau.data(), work.data(), n, &info);
  };
  const thread_override threads(4);
  const auto a = positive_definite_matrix<double>(n);
  // The plus signs turn the lambdas into plain function pointers, which need no heap. That works
  // because they capture nothing; n is static for this reason.
  for (void (*const factor)(matrix<double>&) : {+getrf, +potrf, +geqrf}) {
    // A second thread of oneTBB would need the heap to start.
    in_arena(1, [&] {
      // Both copies are made while the heap still grants memory.
      auto expected = a, actual = a;
      factor(expected);
      without_heap([&] { factor(actual); });
      EXPECT_TRUE(close(actual, expected, 10));
    });
  }
}

TEST(refused_thread_numbers, are_reported_by_a_band_reduction_that_has_changed_nothing) {
  const auto before = random_band<double>('L', 60, 4, 8);
  auto band = before;
  std::array<double, 60> d, e;
  std::array<double, 10000> work;
  int info = 0;
  without_heap([&] {
    layer::hbrdbn('L', 60, 4, band.data(), band.ld(), d.data(), e.data(), work.data(), 10000,
                  &info);
  });
  EXPECT_EQ(info, -100);
  // The refusal must come before the first change to the band, so that the caller still has the
  // input.
  EXPECT_TRUE(same(band, before));
}

}  // namespace
}  // namespace zeb::test
