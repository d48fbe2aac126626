/*
 * Runs the threaders, which cut a vector into chunks and call a kernel on each, with kernels
 * written here in place of real ones. The module that holds the error callback, the mode and the
 * status is both linked and passed as a handle, so a test can set that state, run a threader and
 * read what the chunks and the caller see. Chunks run on several threads, so what they record is
 * either guarded by a mutex or their own. Tests that depend on the first binding of the module run
 * in a fresh process.
 */
#include <dlfcn.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <mutex>
#include <numeric>
#include <thread>
#include <tuple>
#include <vector>

#include "tests/support/application.hpp"
#include "tests/support/fresh_process.hpp"
#include "zeb/threader.h"

// This program links the module, so that its kernels can look at the state.
extern "C" {
// The zeb_vml names are pointer types. Removing the pointer leaves the function type, which
// declares each function with exactly the signature that the library expects.
std::remove_pointer_t<zeb_vml_GetErrorCallBack> zeb_vml_kernel_GetErrorCallBack;
std::remove_pointer_t<zeb_vml_SetErrorCallBack> zeb_vml_kernel_SetErrorCallBack;
std::remove_pointer_t<zeb_vml_GetMode> zeb_vml_kernel_GetMode;
std::remove_pointer_t<zeb_vml_SetMode> zeb_vml_kernel_SetMode;
std::remove_pointer_t<zeb_vml_GetErrStatus> zeb_vml_kernel_GetErrStatus;
std::remove_pointer_t<zeb_vml_SetErrStatus> zeb_vml_kernel_SetErrStatus;
const void* input_vector_of_this_thread();
}

namespace zeb::test {
namespace {

using namespace std::chrono_literals;

// The program already links this module, so dlopen returns a handle to the loaded copy, and the
// declarations above reach the same state.
void* const kernel_module = dlopen(KERNEL_MODULE, RTLD_NOW);

const std::vector<float> input(10000);
std::vector<float> output(10000);

/// Runs body(begin, length) as the kernel of a threader.
void run_chunks(int n, float cost, void* handle, std::function<void(int, int)> body) {
  // A kernel has no argument for user data, so the body travels in a static. Only one run may be
  // active at a time; the test that starts eight threads therefore calls the threader directly.
  static std::function<void(int, int)> current;
  current = std::move(body);
  zeb_vml_serv_threader_s_1i_1o(
      [](int length, const float* a, float*) { current(a - input.data(), length); }, n,
      input.data(), output.data(), cost, handle);
}

std::vector<int> chunk_lengths(int n, float cost, void* handle = kernel_module) {
  std::vector<int> lengths;
  std::mutex mutex;
  run_chunks(n, cost, handle, [&](int, int length) {
    const std::scoped_lock lock(mutex);
    lengths.push_back(length);
  });
  // No element may be lost or done twice. The lengths stand in the order in which the chunks got
  // the lock, not by position.
  EXPECT_EQ(std::reduce(lengths.begin(), lengths.end()), n);
  return lengths;
}

/// An argument of a kernel, with values that tell its position and its elements apart.
template <class T>
struct argument {
  explicit argument(int position) : value(position) {}
  T get() { return value; }
  bool operator==(const argument&) const = default;
  T value;
};

template <class T>
struct argument<T*> {
  // An input of position 2 holds 0, 2, 4 and so on, so swapped arrays and shifted chunks change
  // the sums. Outputs start at 0. Only 4999 of the 5000 elements are worked on, so a write one
  // past the end shows up.
  explicit argument(int position) : values(5000) {
    for (int i = 0; i < std::ssize(values); ++i) values[i] = std::is_const_v<T> ? position * i : 0;
  }
  T* get() { return values.data(); }
  bool operator==(const argument&) const = default;
  std::vector<std::remove_const_t<T>> values;
};

/// Adds the real parts of all inputs to every output.
template <class... Arguments>
void sum_kernel(int n, Arguments... arguments) {
  for (int i = 0; i < n; ++i) {
    float sum = 0;
    // Arguments are visited from left to right, so inputs and scalars must stand before the
    // outputs that receive their sum. Outputs are added to, not overwritten, so an element worked
    // on twice comes out doubled.
    const auto visit = [&]<class A>(A next) {
      if constexpr (!std::is_pointer_v<A>) {
        sum += std::real(next);
      } else if constexpr (std::is_const_v<std::remove_pointer_t<A>>) {
        sum += std::real(next[i]);
      } else {
        next[i] += sum;
      }
    };
    (visit(arguments), ...);
  }
}

// The kernel's argument types are deduced from the threader's own type, so one function serves all
// signatures.
template <class... Arguments, class... Rest>
void expect_as_one_call(void (*threader)(void (*)(int, Arguments...), Rest...) noexcept) {
  auto next_position = [position = 0]() mutable { return ++position; };
  // The braces fix the order of evaluation from left to right, which gives the arguments the
  // positions 1, 2, 3 and so on.
  std::tuple actual{argument<Arguments>(next_position())...};
  auto expected = actual;
  // One direct call of the kernel over all elements is the reference for the chunked run on the
  // other copy.
  std::apply([](auto&... each) { sum_kernel(4999, each.get()...); }, expected);
  std::apply(
      [&](auto&... each) {
        threader(sum_kernel<Arguments...>, 4999, each.get()..., 50, kernel_module);
      },
      actual);
  EXPECT_TRUE(actual == expected) << __PRETTY_FUNCTION__;
}

TEST(threaders, advance_every_array_and_pass_every_scalar) {
  const auto check = [](auto... threaders) { (expect_as_one_call(threaders), ...); };
  check(zeb_vml_serv_threader_s_1i_1o, zeb_vml_serv_threader_d_1i_1o, zeb_vml_serv_threader_c_1i_1o,
        zeb_vml_serv_threader_z_1i_1o, zeb_vml_serv_threader_c_1i_s_1o,
        zeb_vml_serv_threader_z_1i_d_1o, zeb_vml_serv_threader_s_1i_c_1o,
        zeb_vml_serv_threader_d_1i_z_1o, zeb_vml_serv_threader_s_1i_2o,
        zeb_vml_serv_threader_d_1i_2o, zeb_vml_serv_threader_c_1i_2o, zeb_vml_serv_threader_z_1i_2o,
        zeb_vml_serv_threader_s_2i_1o, zeb_vml_serv_threader_d_2i_1o, zeb_vml_serv_threader_c_2i_1o,
        zeb_vml_serv_threader_z_2i_1o, zeb_vml_serv_threader_s_cs_2i_s_1o,
        zeb_vml_serv_threader_d_cd_2i_d_1o, zeb_vml_serv_threader_c_cc_2i_c_1o,
        zeb_vml_serv_threader_z_cz_2i_z_1o, zeb_vml_serv_threader_s_6i_1o,
        zeb_vml_serv_threader_d_6i_1o);
}

TEST(threaders, leave_the_module_alone_below_100_elements) {
  in_fresh_process([] {
    zeb_vml_kernel_SetErrStatus(7);
    // At this cost even a few elements would be worth a chunk, so only the length below 100 keeps
    // the vector whole. The null handle and the untouched 7 show that the module was not needed.
    EXPECT_EQ(chunk_lengths(99, 1e4f, nullptr), std::vector{99});
    EXPECT_EQ(zeb_vml_kernel_GetErrStatus(), 7);
  });
  int shortest = 0;
  EXPECT_EQ(zeb_vml_serv_GetMinN(&shortest), 1);
  EXPECT_EQ(shortest, 1);
}

TEST(threaders, end_the_process_without_a_whole_module) {
  // 100 is the first length that needs the module. GoogleTest runs the statement in a child
  // process and matches its error output.
  EXPECT_EXIT(chunk_lengths(100, 1, nullptr), testing::ExitedWithCode(2), "module is not loaded");
  EXPECT_EXIT(chunk_lengths(100, 1, dlopen(INCOMPLETE_KERNEL_MODULE, RTLD_NOW)),
              testing::ExitedWithCode(2), "lacks _vmlSetMode\\.");
}

TEST(threaders, bind_once_for_threads_that_start_together) {
  in_fresh_process([] {
    on_threads(8, [](int) {
      std::vector<float> r(1000);
      // Each thread has its own output, since all of them write the same range.
      zeb_vml_serv_threader_s_1i_1o(sum_kernel, 1000, input.data(), r.data(), 100, kernel_module);
    });
    // A null handle works now because the module bound above is kept.
    chunk_lengths(1000, 100, nullptr);
  });
}

TEST(threaders, cut_no_chunk_of_a_grain_or_less) {
  // A grain is 10000 divided by the cost. 3333 * 3 = 9999 stays in one piece, 3334 * 3 = 10002 is
  // halved, and a cost of 4 allows no chunk below 2500.
  EXPECT_EQ(chunk_lengths(3333, 3), std::vector{3333});
  EXPECT_EQ(chunk_lengths(3334, 3), std::vector(2, 1667));
  EXPECT_GE(std::ranges::min(chunk_lengths(10000, 4)), 2500);
  // A cost of or near zero makes the grain boundless, so nothing is cut. Costs that give no usable
  // grain, such as a negative one or NaN, must still cut.
  for (const float cost : {0.0f, 1e-30f}) EXPECT_EQ(chunk_lengths(500, cost), std::vector{500});
  for (const float cost : {2e4f, -1.0f, NAN}) EXPECT_GT(chunk_lengths(500, cost).size(), 1u);
}

int callers_callback(void*) { return 1; }

TEST(threaders, carry_the_state_to_the_chunks_and_their_status_back) {
  zeb_vml_kernel_SetErrorCallBack(callers_callback);
  zeb_vml_kernel_SetMode(42);
  // The caller's 9 must give way to the status of the chunks in both rounds, also when that is 0.
  for (const int error : {3, 0}) {
    zeb_vml_kernel_SetErrStatus(9);
    run_chunks(10000, 100, kernel_module, [&](int begin, int length) {
      EXPECT_EQ(zeb_vml_kernel_GetErrorCallBack(), callers_callback);
      EXPECT_EQ(zeb_vml_kernel_GetMode(), 42u);
      EXPECT_EQ(zeb_vml_kernel_GetErrStatus(), 0);
      // A chunk sees the start of the whole input, not its own start; after the run the pointer is
      // null again.
      EXPECT_EQ(input_vector_of_this_thread(), input.data());
      // Only the chunk with element 7000 reports, so the status must be gathered from whichever
      // thread ran it.
      if (begin <= 7000 && 7000 < begin + length) zeb_vml_kernel_SetErrStatus(error);
      std::this_thread::sleep_for(500us);
    });
    EXPECT_EQ(zeb_vml_kernel_GetErrStatus(), error);
    EXPECT_EQ(zeb_vml_kernel_GetMode(), 42u);
    EXPECT_EQ(input_vector_of_this_thread(), nullptr);
  }
}

TEST(threaders, leave_the_workers_as_they_found_them) {
  zeb_vml_kernel_SetErrorCallBack(callers_callback);
  zeb_vml_kernel_SetMode(42);
  run_chunks(10000, 100, kernel_module, [](int, int) {
    zeb_vml_kernel_SetErrStatus(5);
    std::this_thread::sleep_for(1ms);
  });
  in_application_loop(64, [caller = std::this_thread::get_id()](int) {
    std::this_thread::sleep_for(1ms);
    // The caller keeps the callback and the mode it set itself. Only the other threads must show a
    // blank state, and the sleeps give them time to take part in both loops.
    if (std::this_thread::get_id() == caller) return;
    EXPECT_EQ(zeb_vml_kernel_GetErrorCallBack(), nullptr);
    EXPECT_EQ(zeb_vml_kernel_GetMode(), 0u);
    EXPECT_EQ(zeb_vml_kernel_GetErrStatus(), 0);
    EXPECT_EQ(input_vector_of_this_thread(), nullptr);
  });
}

}  // namespace
}  // namespace zeb::test
