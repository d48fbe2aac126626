/// The layer's side of the transforms: the commit, the allocators and the four-step modes.

#include "dft/allocators.hpp"
#include "tests/dft/fourier.hpp"
#include "tests/support/application.hpp"
#include "tests/support/core_watch.hpp"
#include "tests/support/fresh_process.hpp"
#include "zeb_core/dft/routines.hpp"

namespace {

// The answer that commits get about the four-step method; a forced_n1 of 0 declines it. Both are
// plain ints, so they may change only while no other thread reads them.
int forced_n1 = 0, forced_mode = 0;

}  // namespace

int zeb_dft_four_step_choice(int, int, int, int* n1, int* mode) noexcept {
  *n1 = forced_n1;
  *mode = forced_mode;
  return forced_n1 != 0;
}

namespace zeb::test {
namespace {

// Forces the choice until the end of its scope, so it must stand before the commit that is to see
// it. The destructor resets just n1, which alone decides, and restores no earlier choice, so
// scopes must not be nested.
struct four_steps {
  four_steps(int n1, int mode) { forced_n1 = n1, forced_mode = mode; }
  ~four_steps() { forced_n1 = 0; }
};

ZEB_TYPED_SUITE(four_step, complex_types);

TYPED_TEST(four_step, every_mode_equals_the_direct_sum) {
  for (const auto& [n1, n2] :
       {std::pair{5, 12}, {16, 16}, {16, 48}, {20, 37}, {40, 20}, {37, 19}}) {
    for (const int mode : {0, 1, -1}) {
      SCOPED_TRACE(describe(n1, n2, "mode", mode));
      const four_steps forced(n1, mode);
      const descriptor<real_t<TypeParam>> dft(ZEB_DFT_COMPLEX, {n1 * n2});
      dft.commit(true);
      // Without this check a commit that ignored the choice would go unnoticed, as other methods
      // give the same sums.
      ASSERT_TRUE(dft->four_step && dft->four_step->mode == mode);
      for (const bool in_place : {true, false}) check_complex<TypeParam>({n1 * n2}, in_place);
    }
  }
}

TYPED_TEST(four_step, lengths_of_1_do_not_hide_a_long_line) {
  const four_steps forced(20, 0);
  for (const std::vector<int>& lengths : {std::vector{1, 600}, {600, 1}, {1, 1, 600, 1}}) {
    const descriptor<real_t<TypeParam>> dft(ZEB_DFT_COMPLEX, lengths);
    dft.commit(true);
    EXPECT_NE(dft->four_step, nullptr);
  }
}

TYPED_TEST(four_step, threads_share_a_descriptor_but_not_its_buffer) {
  const four_steps forced(20, 0);
  const descriptor<real_t<TypeParam>> dft(ZEB_DFT_COMPLEX, {600});
  dft.commit(false);
  on_threads(4, [&](int seed) {
    const auto x = random_matrix<TypeParam>(600, 1, seed), expected = direct_sum(x, {600}, -1);
    for (int round = 0; round < 200; ++round) {
      auto y = x;
      zeb_dft_compute_forward_out(dft, x.data(), y.data());
      ASSERT_TRUE(close(y, expected, 6));
    }
  });
  EXPECT_FALSE(dft->four_step->busy);
}

TEST(four_step_memory, a_refusal_is_a_status_and_gives_the_buffer_back) {
  for (const bool is_lent : {false, true}) {
    const four_steps forced(5, 0);
    const descriptor<double> dft(ZEB_DFT_COMPLEX, {60});
    dft.commit(true);
    // Marks the buffer as lent by hand. The transform must then do without it, which takes 3
    // requests instead of 2, and must leave the mark as it was, whether it succeeds or is refused.
    dft->four_step->busy = is_lent;
    const int requests = refusing_each_request([&](const core_watch& watch) {
      zeb_complex_double x[60];
      const int status = zeb_dft_compute_forward(dft, x);
      EXPECT_EQ(status, watch.has_refused() ? ZEB_DFT_NO_MEMORY : ZEB_DFT_SUCCESS);
      EXPECT_EQ(dft->four_step->busy, is_lent);
    });
    EXPECT_EQ(requests, is_lent ? 3 : 2);
  }
}

TEST(dft_allocators, long_transforms_run_and_leak_nothing_after_the_arena_was_chosen) {
  // The choice of allocators holds for the whole process, so it is made in a process of its own.
  // The watch is declared first and so outlives the descriptors.
  in_fresh_process([] {
    const core_watch watch;
    const descriptor<double> first(ZEB_DFT_COMPLEX, {4});
    first->allocator_choice = 1;
    first.commit(true);
    const four_steps forced(5, 0);
    check_complex<zeb_complex_double>({60}, true);
    EXPECT_EQ(dft::installed_allocators()->allocate, dft::zeb_dft_arena_allocate);
  });
}

TEST(dft_allocators, the_arena_counts_without_a_block_what_it_hands_out_of_one) {
  alignas(64) unsigned char block[256];
  std::fill_n(block, 256, 7);
  // One arena starts at address 0, so that its addresses are offsets, the other at the block. In
  // both, 65 bytes move the next request to 128, and the 3 * 5 = 15 after it move the last to 192.
  // As the block was filled with 7, its only zeros are the 15 from calloc.
  dft::arena counting{0, false}, real{reinterpret_cast<std::uintptr_t>(block), true};
  EXPECT_EQ(zeb_dft_arena_malloc(65, 4096, &counting), nullptr);
  EXPECT_EQ(zeb_dft_arena_calloc(3, 5, 0, &counting), nullptr);
  EXPECT_EQ(zeb_dft_arena_allocate(0, 0, &counting), reinterpret_cast<void*>(192));
  EXPECT_EQ(zeb_dft_arena_malloc(65, 4096, &real), block);
  EXPECT_EQ(zeb_dft_arena_calloc(3, 5, 0, &real), block + 128);
  EXPECT_EQ(zeb_dft_arena_allocate(0, 0, &real), block + 192);
  EXPECT_EQ(std::count(block, block + 256, 0), 15);
}

TEST(dft_commit, describes_each_dimension_and_scales_on_the_first_shortest) {
  // The second number is the index of the node that carries the scales: the first of the shortest
  // lengths above 1, such as the 4 at index 2 of {8, 1, 4}, or node 0 if all lengths are 1.
  const std::pair<std::vector<int>, int> cases[] = {
      {{8}, 0}, {{5, 3}, 1}, {{8, 1, 4}, 2}, {{1, 6, 6}, 1}, {{1, 1}, 0}};
  for (const auto& [lengths, scaling_node] : cases) {
    const descriptor<float> dft(ZEB_DFT_COMPLEX, {4});
    dft->dimensions.clear();
    for (const int length : lengths) dft->dimensions.push_back({length});
    ASSERT_EQ(dft.commit(true, 0.1, 2), ZEB_DFT_SUCCESS);
    for (const dft::node* own = dft; own != nullptr; own = own->next) {
      EXPECT_EQ(own->single_scale.forward, own->index == scaling_node ? 0.1F : 1);
      EXPECT_EQ(own->double_scale.backward, own->index == scaling_node ? 2 : 1);
      EXPECT_EQ(own->largest_length, *std::max_element(lengths.begin(), lengths.end()));
    }
    EXPECT_EQ(zeb_dft_commit_node_s_c2c_md_omp(dft), lengths.size() > 1 ? ZEB_DFT_CHAIN_EXISTS : 0);
  }
  const descriptor<double> dft(ZEB_DFT_COMPLEX, {8, 3});
  dft.commit(true);
  const auto facts = [](const dft::node* own) {
    return std::tuple(own->complex_length, own->product, own->complex_product,
                      own->is_no_power_of_two, own->highest_bit);
  };
  // A first length of 8 gives 8 / 2 + 1 = 5 complex values, the second length stays 3, and 5 * 3 =
  // 15. The highest bits are 3 for 8 = 2^3 and 1 for 3 = 2 + 1.
  EXPECT_EQ(facts(dft), std::tuple(5, 24, 15, false, 3));
  EXPECT_EQ(facts(dft->next), std::tuple(3, 24, 15, true, 1));
}

TEST(dft_commit, asks_for_no_more_lanes_than_there_are_lines) {
  for (const int lines : {2, 4}) {
    const descriptor<double> dft(ZEB_DFT_COMPLEX, {lines, 1000});
    dft.commit(true);
    // Two buffers, and what keeps them apart.
    EXPECT_LT(dft->next->scratch_bytes, 2 * (lines * 1000 + 100) * sizeof(zeb_complex_double));
  }
}

TEST(dft_services, run_their_work_once_as_a_team_of_one) {
  const descriptor<double> dft(ZEB_DFT_COMPLEX, {4});
  zeb_dft_services& table = dft->services;
  int word = 0;
  // Though asked for 7, it calls the function once as thread 0 of 1 and passes the last pointer
  // on: 0 + 10 + 1 = 11. In the same way the 1010 below shows five arguments of 0, 1, 0, 1 and 0.
  EXPECT_EQ(table.run_2[1](
                7,
                [](int ithr, int nthr, void*, void*, void*, void* last) {
                  return 100 * ithr + 10 * nthr + (last != nullptr);
                },
                nullptr, nullptr, nullptr, &word),
            11);
  EXPECT_EQ(table.run_3[0](
                4, [](int a, int b, int c, void*) { return 100 * a + 10 * b + c; }, nullptr),
            1);
  EXPECT_EQ(table.run_5(
                2, 3,
                [](int a, int b, int c, int d, int e, void*) {
                  return (((a * 10 + b) * 10 + c) * 10 + d) * 10 + e;
                },
                nullptr),
            1010);

  // A missing run_5 alone stays missing. Once in_parallel is null too, the table is filled again,
  // but reserved keeps its value.
  table.run_5 = nullptr;
  EXPECT_EQ(zeb_dft_bless_node_omp(dft)->run_5, nullptr);
  table.in_parallel = nullptr;
  table.reserved = std::abort;
  EXPECT_NE(zeb_dft_bless_node_omp(dft)->run_5, nullptr);
  EXPECT_EQ(table.reserved, std::abort);
}

}  // namespace
}  // namespace zeb::test
