#include "zeb_core/serv.hpp"
#include "zeb_core/simd.hpp"

int zeb_serv_cpu_detect() noexcept {
#ifndef __clang__  // Its tools do not know the levels by name.
  if (__builtin_cpu_supports("x86-64-v4")) return zeb::core::avx512;
  if (__builtin_cpu_supports("x86-64-v3")) return zeb::core::avx2;
#endif
  return zeb::core::baseline;
}

int zeb_serv_cpuistqw() noexcept { return 0; }

int zeb_serv_tarnu_cpu() noexcept { return 1; }
