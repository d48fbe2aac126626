/// The dense kernels on a system that is short of address space.

#include "core/buffer_pool.hpp"

#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <set>

#include "tests/support/application.hpp"
#include "tests/support/fresh_process.hpp"
#include "tests/support/test.hpp"
#include "zeb/blas.hpp"

namespace zeb::test {
namespace {

constexpr std::size_t mebibyte = 1 << 20;

// As when several hundred threads are inside a kernel at once, again and again.
TEST(buffer_pool, lends_each_buffer_to_one_user_and_loses_none) {
  constexpr std::size_t users = 700;
  core::buffer_pool pool(mebibyte);
  std::set<void*> ever_lent;
  for (int round = 0; round < 10; ++round) {
    std::set<void*> lent;
    for (std::size_t user = 0; user < users; ++user) lent.insert(pool.take());
    EXPECT_EQ(lent.size(), users);
    for (void* const buffer : lent) pool.give_back(buffer);
    ever_lent.merge(lent);
  }
  EXPECT_LE(ever_lent.size(), users + core::buffer_pool::parking_places);

  pool.unmap_idle();
  for (void* const buffer : ever_lent) EXPECT_NE(msync(buffer, mebibyte, MS_ASYNC), 0);
}

// A sanitizer needs address space of its own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

std::size_t address_space_in_use() {
  std::size_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  return pages * sysconf(_SC_PAGESIZE);
}

/// Eight threads multiply at once, with only so much address space left to them.
void multiply_with_room_for(std::size_t bytes) {
  constexpr int n = 400, threads = 8;
  const matrix<double> ones(n, n, 1), expected(n, n, n);
  std::vector<matrix<double>> products(threads, ones);
  // A heap of its own for each thread would take the room that is meant for the buffer.
  mallopt(M_ARENA_MAX, 1);
  std::once_flag limited;
  on_threads(threads, [&](int index) {
    std::call_once(limited, [&] {
      const rlimit limit{address_space_in_use() + bytes, RLIM_INFINITY};
      setrlimit(RLIMIT_AS, &limit);
    });
    const thread_override serial(1);
    layer::gemm('N', 'N', n, n, n, 1.0, ones.data(), ones.ld(), ones.data(), ones.ld(), 0.0,
                products[index].data(), ones.ld());
  });
  for (const matrix<double>& product : products) EXPECT_TRUE(same(product, expected));
}

TEST(buffer_pool, kernels_take_turns_when_there_is_room_for_one_buffer) {
  in_fresh_process([] { multiply_with_room_for(200 * mebibyte); });
}

TEST(buffer_pool, the_process_ends_with_a_sentence_when_there_is_room_for_none) {
  EXPECT_EXIT(multiply_with_room_for(20 * mebibyte), testing::ExitedWithCode(1), "no memory");
}

#endif

}  // namespace
}  // namespace zeb::test
