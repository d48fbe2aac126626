/// What the tests of real and integer packed products share. The one file of a program that
/// includes this header stands in for the core's answers about itself.
#pragma once

#include <optional>
#include <vector>

#include "tests/support/core_watch.hpp"
#include "zeb_core/blas/packed_gemm.hpp"

namespace zeb::test {

/// What the core says in place of its own answers.
struct core_answers {
  std::optional<int> version = {};
  std::optional<int> processor = {};
  std::optional<gemm_extents> blocks = {};
  bool tqw_processor = false;
};

inline core_answers answers;

/// Sets the answers while it lives.
struct pretending {
  explicit pretending(const core_answers& pretended)
      : previous(std::exchange(answers, pretended)) {}
  ~pretending() { answers = previous; }

  core_answers previous;
};

/// Exactly the bytes that a size query asked for, filled with rubbish, `skew` bytes behind a page
/// boundary. Fails the test if anything around them was written.
class pack_buffer {
 public:
  pack_buffer(std::size_t bytes, std::size_t skew)
      : storage_(bytes + 3 * page_bytes, rubbish),
        first_(align_up(storage_.data(), page_bytes) + skew),
        end_(first_ + bytes) {}

  pack_buffer(pack_buffer&&) = default;

  ~pack_buffer() {
    if (storage_.empty()) return;
    EXPECT_TRUE(is_rubbish(storage_.data(), first_) &&
                is_rubbish(end_, storage_.data() + storage_.size()));
  }

  template <class T>
  T* as() const {
    return reinterpret_cast<T*>(first_);
  }

  const packed_gemm_header& header() const { return *header_of(first_); }
  bool untouched() const { return is_rubbish(first_, end_); }

 private:
  static constexpr std::byte rubbish{0xff};

  static bool is_rubbish(const std::byte* first, const std::byte* end) {
    return std::count(first, end, rubbish) == end - first;
  }

  std::vector<std::byte> storage_;
  std::byte* first_;
  std::byte* end_;
};

/// How an operand reaches a compute.
enum class given { as_matrix, in_kernel_layout, in_plain_layout };

inline constexpr given every_form[] = {given::as_matrix, given::in_kernel_layout,
                                       given::in_plain_layout};

/// Calls pack() under a core that makes it write the wanted layout, and checks that it did.
template <class Pack>
void pack_in_form(given form, const pack_buffer& buffer, Pack pack) {
  const bool plain = form == given::in_plain_layout;
  core_answers pretended = answers;
  if (plain) pretended.version = 1;
  const pretending core(pretended);
  pack();
  EXPECT_EQ(buffer.header().layout, plain ? packed_layout::plain : packed_layout::kernel);
}

}  // namespace zeb::test

/// Stands in for a buffer operation, so that small products have many blocks.
#define ZEB_PROPOSE_PRETENDED_BLOCKS(name, Operand)                      \
  ZEB_INITIALIZE_BUFFERS_OF(name, Operand) noexcept {                    \
    ZEB_CORES_OWN(name)(a, b, blocking, buffers);                        \
    buffers->block = zeb::test::answers.blocks.value_or(buffers->block); \
  }

int zeb_blas_get_kernel_api_version() noexcept {
  return zeb::test::answers.version.value_or(ZEB_CORES_OWN(zeb_blas_get_kernel_api_version)());
}

int zeb_blas_get_ikernel_api_version() noexcept {
  return zeb::test::answers.version.value_or(ZEB_CORES_OWN(zeb_blas_get_ikernel_api_version)());
}

int zeb_serv_cpu_detect() noexcept {
  return zeb::test::answers.processor.value_or(ZEB_CORES_OWN(zeb_serv_cpu_detect)());
}

int zeb_serv_cpuistqw() noexcept { return zeb::test::answers.tqw_processor; }
