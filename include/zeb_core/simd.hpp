/// Loops compiled for several instruction sets, function by function. Never widen a whole file with
/// -m flags: its instances of common templates could end up serving processors that lack them.
#pragma once

#include <type_traits>
#include <utility>

#include "zeb_core/serv.hpp"

/// Compiles a function, with all that it calls, once for each instruction set; the loader picks.
/// It would run the picker before the thread sanitizer is up, and clang's tools know no such
/// clones.
#if defined(__SANITIZE_THREAD__) || defined(__clang__)
#define ZEB_CLONED
#else
#define ZEB_CLONED \
  __attribute__((target_clones("arch=x86-64-v4", "arch=x86-64-v3", "default"), flatten))
#endif

namespace zeb::core {

/// The answers of zeb_serv_cpu_detect.
enum instruction_set { baseline = 5, avx2 = 6, avx512 = 10 };

template <int bytes>
using vector_bytes = std::integral_constant<int, bytes>;

namespace detail {

template <class R, int lanes>
struct vector_of {
  using type [[gnu::vector_size(lanes * sizeof(R)), gnu::aligned(sizeof(R)), gnu::may_alias]] = R;
};

template <class Kernel>
[[gnu::target("arch=x86-64-v4"), gnu::flatten]] auto with_avx512(const Kernel& kernel) {
  return kernel(vector_bytes<64>{});
}

template <class Kernel>
[[gnu::target("arch=x86-64-v3"), gnu::flatten]] auto with_avx2(const Kernel& kernel) {
  return kernel(vector_bytes<32>{});
}

template <class Kernel>
[[gnu::flatten]] auto with_baseline(const Kernel& kernel) {
  return kernel(vector_bytes<16>{});
}

}  // namespace detail

/// `lanes` numbers side by side; may lie wherever an R may.
template <class R, int lanes>
using vector_of = typename detail::vector_of<R, lanes>::type;

/// i z, for complex numbers z that lie side by side in a vector of reals.
template <class Vector, int... lane>
Vector times_i(Vector z, std::integer_sequence<int, lane...>) {
  return __builtin_shufflevector(z, z, (lane ^ 1)...) * Vector{(lane % 2 == 0 ? -1 : 1)...};
}

/// Calls kernel(), compiled for the instruction set whose registers hold so many bytes. The caller
/// has asked whether the processor has it.
template <int bytes, class Kernel>
auto with_vectors_of(const Kernel& kernel) {
  const auto call = [&](auto) { return kernel(); };
  if constexpr (bytes == 64) {
    return detail::with_avx512(call);
  } else if constexpr (bytes == 32) {
    return detail::with_avx2(call);
  } else {
    return detail::with_baseline(call);
  }
}

/// For a kernel whose shape depends on the register width: calls kernel(vector_bytes<width>),
/// compiled for the widest instruction set that this processor has.
template <class Kernel>
auto with_widest_vectors(const Kernel& kernel) {
  switch (zeb_serv_cpu_detect()) {
    case avx512:
      return detail::with_avx512(kernel);
    case avx2:
      return detail::with_avx2(kernel);
    default:
      return detail::with_baseline(kernel);
  }
}

}  // namespace zeb::core
