/// How the columns of a triangle are shared out, so that all get about as many elements.
#pragma once

#include <cmath>
#include <cstdint>

#include "zeb_core/split.hpp"

namespace zeb::blas {

enum class triangle { upper, lower };

/// The columns that `index` of `shares` gets of a triangle of order n; possibly none.
inline share triangle_column_range(int index, int shares, int n, triangle side) {
  const std::int64_t elements_per_share = n * (std::int64_t{n} + 1) / 2 / shares;
  // The columns at the narrow end that hold `count` shares: the root of x (x + 1) / 2 = elements.
  const auto narrow_columns = [&](int count) {
    const auto elements = static_cast<double>(count * elements_per_share);
    return static_cast<int>((std::sqrt(8 * elements + 1) - 1) / 2);
  };
  const auto first_column = [&](int of_index) {
    if (of_index == 0) return 0;
    if (of_index == shares) return n;
    return side == triangle::upper ? narrow_columns(of_index)
                                   : n - narrow_columns(shares - of_index);
  };
  const int first = first_column(index);
  return {first, first_column(index + 1) - first};
}

}  // namespace zeb::blas
