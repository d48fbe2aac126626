/// Vectors that end where the mapped memory does: a kernel that reads on ends the test.

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "tests/support/test.hpp"
#include "zeb_core/blas.hpp"

namespace zeb::test {
namespace {

/// A short vector of ones against the unmapped page into which a further step would lead.
template <class T>
class fenced_ones {
 public:
  fenced_ones(int n, int increment)
      : pages_(mmap(nullptr, 3 * page_, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)) {
    const int room = page_ / sizeof(T), span = (n - 1) * std::abs(increment) + 1;
    T* const middle = static_cast<T*>(pages_) + room;
    EXPECT_EQ(mprotect(middle, page_, PROT_READ | PROT_WRITE), 0);
    std::fill_n(middle, room, T{1});
    data_ = increment < 0 ? middle : middle + room - span;
  }
  ~fenced_ones() { munmap(pages_, 3 * page_); }

  T* data() const { return data_; }

 private:
  std::size_t page_ = sysconf(_SC_PAGESIZE);
  void* pages_;
  T* data_;
};

/// Calls body(n, increment, x, y) for lengths on all sides of the kernels' unrolled loops.
template <class T>
void on_fenced_vectors(auto body) {
  for (int n = 1; n <= 40; ++n) {
    for (const int increment : {1, -1, 3}) {
      SCOPED_TRACE(describe(n, increment));
      body(n, increment, fenced_ones<T>(n, increment).data(), fenced_ones<T>(n, increment).data());
    }
  }
}

ZEB_TYPED_SUITE(vector_ends, complex_types);

TYPED_TEST(vector_ends, stop_the_dot_product) {
  using T = TypeParam;
  on_fenced_vectors<T>([](int n, int increment, const T* x, const T* y) {
    EXPECT_EQ(core::dotc(n, x, increment, y, increment), number<T>(n));
  });
}

TYPED_TEST(vector_ends, stop_gemv_and_hemv) {
  using T = TypeParam;
  on_fenced_vectors<T>([](int n, int increment, const T* x, T* y) {
    const matrix<T> a(n, n, T{1});
    core::gemv('N', n, n, T{1}, a.data(), a.ld(), x, increment, T{0}, y, increment);
    for (const char uplo : {'U', 'L'}) {
      core::hemv(uplo, n, T{1}, a.data(), a.ld(), x, increment, T{1}, y, increment);
    }
    for (int i = 0; i < n; ++i) EXPECT_EQ(y[i * std::abs(increment)], number<T>(3 * n));
  });
}

TYPED_TEST(vector_ends, stop_trsv) {
  using T = TypeParam;
  for (const int n : {2, 129, 130, 131, 132}) {
    SCOPED_TRACE(n);
    const matrix<T> a(n, n, T{2});
    const fenced_ones<T> x(n, 1);
    core::trsv('U', 'N', 'N', n, a.data(), a.ld(), x.data(), 1);
    for (int i = 0; i < n; ++i) EXPECT_EQ(x.data()[i], number<T>(i == n - 1 ? 0.5 : 0));
  }
}

}  // namespace
}  // namespace zeb::test
