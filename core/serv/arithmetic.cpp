/*
 * Small integer services that take their arguments by pointer: comparing letters, sharing out a
 * range among threads, and converting without rounding down.
 */
#include <algorithm>
#include <cmath>
#include <cstdint>

#include "zeb_core/split.hpp"

int zeb_serv_lsame(const char* a, const char* b) noexcept {
  return zeb::upper_case(*a) == zeb::upper_case(*b);
}

int zeb_serv_divbythreads(const int* index, const int* shares, const int* total,
                          int* length) noexcept {
  const auto part = zeb::balanced_share(*index, *shares, *total);
  *length = part.count;
  return part.first;
}

int zeb_serv_divbythreadsnb(const int* index, const int* shares, const int* total,
                            const int* multiple, int* length) noexcept {
  // Only the last block can be cut short: with 10 elements in blocks of 4, block 3 would start at
  // 12 and gives 10. The product is 64 bits wide because it may pass the int range before it is
  // capped.
  const auto start_of = [&](std::int64_t block) {
    return static_cast<int>(std::min<std::int64_t>(block * *multiple, *total));
  };
  const auto blocks = zeb::balanced_share(*index, *shares, zeb::blocks_for(*total, *multiple));
  const int first = start_of(blocks.first);
  *length = start_of(blocks.end()) - first;
  return first;
}

// 16777217 converts to 16777216, which is too small, so the next float, 16777218, is returned.
float zeb_serv_int2f_ceil(const int* value) noexcept {
  const auto nearest = static_cast<float>(*value);
  return static_cast<double>(nearest) < *value ? std::nextafter(nearest, HUGE_VALF) : nearest;
}

double zeb_serv_int2d_ceil(const int* value) noexcept { return *value; }
