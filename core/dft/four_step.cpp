/// The stages of a long transform, and the choice of its shape.

#include <cmath>

#include "core/dft/tables.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/dft/routines.hpp"

namespace zeb::dft {
namespace {

template <class T, class R = real_t<T>>
int first_stage(const four_step_plan& plan, T* source, T* destination, int first, int lines,
                direction way, void* work) {
  const lines_at<T> to = destination == nullptr ? lines_at<T>{source, 1, plan.n1}
                         : plan.mode == four_step_plan::by_rows
                             ? lines_at<T>{destination, plan.ld, 1}
                             : lines_at<T>{destination, 1, plan.n1};
  const lines_at<const T> from = destination == nullptr ? lines_at<const T>{source, 1, plan.n1}
                                                        : lines_at<const T>{source, plan.n2, 1};
  // No scale is given here, because last_stage applies it. `first` matters beyond addressing: the
  // twiddles depend on a line's number in the whole transform.
  transform_lines<R>(*plan.first_stage, from, to, {way}, work, first, lines);
  return ZEB_DFT_SUCCESS;
}

template <class T, class R = real_t<T>>
int last_stage(const node& stage, T* data, int n1, int lines, compute_entry entry, R scale,
               void* work) {
  // The direction arrives only as an entry point, and any entry other than the stage's forward one
  // counts as backward.
  const direction way = entry == stage.entry<R>(forward) ? forward : backward;
  transform_lines<R, T>(stage, {data, n1, 1}, {data, n1, 1}, {way, scale}, work, 0, lines);
  return ZEB_DFT_SUCCESS;
}

template <class T>
void scale_row(int n, real_t<T> factor, T* x, int incx) {
  for (std::ptrdiff_t j = 0; j < n; ++j) x[j * incx] *= factor;
}

// Transposes while copying: element j of row k goes to j * stride + k * distance. With ld = 4,
// stride = 3 and distance = 1, element 1 of row 2 moves from index 9 to 5. The indices are wide so
// that the products cannot overflow an int.
template <class T>
void scatter_rows(int n, int m, const T* rows, int ld, T* destination, int stride, int distance) {
  for (std::ptrdiff_t j = 0; j < n; ++j) {
    for (std::ptrdiff_t k = 0; k < m; ++k)
      destination[j * stride + k * distance] = rows[j + k * ld];
  }
}

}  // namespace
}  // namespace zeb::dft

// Returns 0 if a single line should be used, and the caller must then ignore n1 and mode, which
// may or may not have been written.
int zeb_dft_four_step_choice(int n, int element_bytes, int in_place, int* n1, int* mode) noexcept {
  // On 8 threads the steps win from 2^16 double numbers on. On one they take twice as long as a
  // single line, and serve only to spare its two work arrays.
  const std::int64_t fewest_bytes = zeb_serv_get_max_threads() > 2 ? 1 << 20 : 32 << 20;
  constexpr int shortest_stage = 32;
  if (std::int64_t{n} * element_bytes < fewest_bytes) return 0;

  const auto largest_divisor = [n](auto suits) {
    // Searching down from the square root keeps n1 <= n2. The search ends at 1 at the latest,
    // which passes both tests used here, and a length with no better divisor is then refused as
    // too short.
    int divisor = static_cast<int>(std::sqrt(n));
    while (n % divisor != 0 || !suits(divisor)) --divisor;
    return divisor;
  };
  *n1 = largest_divisor([](int) { return true; });
  *mode = zeb::dft::four_step_plan::direct;
  if (in_place) {
    // Only a row of squares is quickly transposed in place; the layer's loop over rows is serial.
    const int side = largest_divisor([n](int divisor) { return n / divisor % divisor == 0; });
    if (side >= shortest_stage && 4 * side >= *n1) {
      *n1 = side;
    } else {
      *mode = zeb::dft::four_step_plan::by_rows;
    }
  }
  // As n1 is the smaller factor, this bounds both stages.
  return *n1 >= shortest_stage;
}

#define ZEB_EXPORT_STAGES(p, T, R)                                                              \
  ZEB_DEFINE_LONG(                                                                              \
      ZEB_DFT_FIRST_STAGE(zeb_dft_x##p##_4step_1_2, T, R),                                      \
      zeb::dft::first_stage(*plan, source, destination, first_line, lines, direction, scratch)) \
  ZEB_DEFINE_LONG(ZEB_DFT_LAST_STAGE(zeb_dft_x##p##_4step_3, T, R),                             \
                  zeb::dft::last_stage(*stage, data, n1, lines, entry, scale, scratch))         \
  ZEB_DEFINE(zeb_dft_scatter_##p##_##p, 7, zeb::dft::scatter_rows<T>)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_STAGES)

ZEB_DEFINE(zeb_dft_dft_csscal, 4, zeb::dft::scale_row<zeb_complex_float>)
ZEB_DEFINE(zeb_dft_dft_zdscal, 4, zeb::dft::scale_row<zeb_complex_double>)
