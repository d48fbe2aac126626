/// The dense kernels on a system that is short of address space.

#include "core/buffer_pool.hpp"

#include <malloc.h>

#include <set>

#include "core/work_buffer.hpp"
#include "tests/support/address_space.hpp"
#include "tests/support/application.hpp"
#include "tests/support/fresh_process.hpp"
#include "tests/support/test.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/serv.hpp"

namespace zeb::test {
namespace {

// As when several hundred threads are inside a kernel at once, again and again.
TEST(buffer_pool, lends_each_buffer_to_one_user_and_loses_none) {
  constexpr std::size_t users = 700;
  const auto last_byte_of = [](void* buffer) -> char& {
    return static_cast<char*>(buffer)[mebibyte - 1];
  };
  core::buffer_pool pool(mebibyte);
  std::set<void*> ever_lent;
  for (int round = 0; round < 10; ++round) {
    std::set<void*> lent;
    for (std::size_t user = 0; user < users; ++user) lent.insert(pool.take());
    EXPECT_EQ(lent.size(), users);
    for (void* const buffer : lent) {
      last_byte_of(buffer) = 1;
      pool.give_back(buffer);
    }
    ever_lent.merge(lent);
  }
  EXPECT_LE(ever_lent.size(), users + core::buffer_pool::parking_places);

  pool.unmap_idle();
  // A thread that starts late may have taken the room by now, but finds it empty.
  for (void* const buffer : ever_lent) {
    EXPECT_TRUE(msync(buffer, mebibyte, MS_ASYNC) != 0 || last_byte_of(buffer) == 0);
  }
}

#ifdef ZEB_CAN_LIMIT_ADDRESS_SPACE

/// Eight threads multiply at once, with only so much address space left to them.
void multiply_with_room_for(std::size_t bytes) {
  constexpr int n = 400, threads = 8;
  const matrix<double> ones(n, n, 1), expected(n, n, n);
  std::vector<matrix<double>> products(threads, ones);
  // A heap of its own for each thread would take the room that is meant for the buffer.
  mallopt(M_ARENA_MAX, 1);
  std::once_flag limited;
  on_threads(threads, [&](int index) {
    std::call_once(limited, leave_address_space_for, bytes);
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

TEST(buffer_pool, gets_the_room_of_a_large_block_that_was_freed) {
  in_fresh_process([] {
    leave_address_space_for(500 * mebibyte);
    void* const block = zeb_serv_malloc(450 * mebibyte, 64);
    ASSERT_NE(block, nullptr);
    zeb_serv_free(block);
    EXPECT_NE(core::buffer_pool(core::work_buffer::bytes).take(), nullptr);
  });
}

#endif

}  // namespace
}  // namespace zeb::test
