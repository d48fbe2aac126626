/// The Poisson sweeps: how many lines each has, what scratch they need, and the loop over them.

#include <algorithm>
#include <atomic>

#include "common/region.hpp"
#include "poisson/bodies.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::poisson {
namespace {

/// The buffers of one run of chunks.
class run_scratch {
 public:
  /// Gives every slot of the block that has bytes its buffer.
  bool equip(pl_params& block) {
    for (std::size_t slot = 0; slot < std::size(buffers_); ++slot) {
      if (block.scratch[slot].bytes == 0) continue;
      buffers_[slot] = malloc_scratch<std::byte>(block.scratch[slot].bytes, 64);
      if (!buffers_[slot]) return false;
      block.scratch[slot].ptr = buffers_[slot].data();
    }
    return true;
  }

 private:
  malloc_scratch<std::byte> buffers_[std::extent_v<decltype(pl_params::scratch)>];
};

/// Returns minus the number of chunks that failed or got no scratch.
int run_chunks(poisson_body body, const sweep& what, const pl_params& block) {
  if (block.status < 0) return block.status;
  constexpr int fewest_lines = 6;
  const int chunks = block.nlines / fewest_lines == 0 ? 1 : block.nlines / fewest_lines;

  std::atomic<int> failures = 0;
  run_loop(chunks, 1, [&](int begin, int end) {
    pl_params own = block;
    run_scratch buffers;
    const bool is_equipped = buffers.equip(own);
    if (!is_equipped && block.was_refused != nullptr) *block.was_refused = true;
    for (int chunk = begin; chunk < end; ++chunk) {
      const share lines = balanced_share(chunk, chunks, block.nlines);
      if (!is_equipped || body(own, what, lines.first, lines.end() - 1) != 0) --failures;
    }
  });
  return failures;
}

/// Slots [first, first + count) get so many values each.
struct scratch_need {
  share slots;
  std::size_t values;
};

/// One work line, or the two halves of a periodic one; in single precision its period may be n + 1.
template <class T>
scratch_need need_of_transform(const sweep& what, std::size_t n) {
  if (what.pair != pp) return {{0, 1}, n + 3};
  if (std::is_same_v<T, double> || what.dimensions == 2) return {{0, 2}, n / 2 + 3};
  const bool rounds_up =
      what.along == z_axis || (what.along == y_axis && what.does == operation::backward);
  return {{0, 2}, rounds_up ? (n + 1) / 2 + 3 : n / 2 + 4};
}

/// One value for each point of a uniform line. The other lines take doubles: two for each point,
/// three on a cycle, or four on the line through the poles.
template <class T>
scratch_need need_of_solve(const sweep& what, std::size_t n) {
  if (what.does == operation::solve) return {{0, 1}, n + 1};
  const int doubles = what.pair != pp ? 2 : what.does == operation::solve_on_sphere ? 4 : 3;
  return {{0, 1}, doubles * (n + 1) * sizeof(double) / sizeof(T)};
}

template <class T>
int drive(const sweep& what, pl_params block) {
  // The line through the poles takes the last column along with the first.
  const bool has_poles = what.does == operation::solve_on_sphere && what.pair == pp;
  block.nlines = block.intervals(what.counted_axis()) + (has_poles ? 0 : 1);

  const std::size_t n = std::max(block.intervals(what.along), 0);
  const scratch_need need =
      what.is_transform() ? need_of_transform<T>(what, n) : need_of_solve<T>(what, n);
  for (int slot = need.slots.first; slot < need.slots.end(); ++slot) {
    block.scratch[slot].bytes = need.values * sizeof(T);
  }
  return run_chunks(what.is_transform() ? transform_body<T> : line_solve_body<T>, what, block);
}

/// The words of the drivers' names.
namespace named {

using s = float;
using d = double;
using enum operation;

struct family {
  operation does;
  int dimensions;
  axis along;

  constexpr sweep with(boundary_pair pair) const { return {does, dimensions, along, pair}; }
};

constexpr family ft_2d{forward, 2, x_axis}, inv_ft_2d{backward, 2, x_axis};
constexpr family ft_3d_x{forward, 3, x_axis}, inv_ft_3d_x{backward, 3, x_axis};
constexpr family ft_3d_y{forward, 3, y_axis}, inv_ft_3d_y{backward, 3, y_axis};
constexpr family ft_3d_z{forward, 3, z_axis}, inv_ft_3d_z{backward, 3, z_axis};
constexpr family lu_2d{solve, 2, y_axis}, lu_sph_2d{solve_on_sphere, 2, y_axis};
constexpr family lu_3d{solve, 3, z_axis}, lu_nonuniform_3d{solve_nonuniform, 3, x_axis};

}  // namespace named
}  // namespace
}  // namespace zeb::poisson

#define ZEB_EXPORT_DRIVER(p, family, pair)                                     \
  int zeb_pdepl_##p##_##family##_##pair(const zeb_pl_params* block) noexcept { \
    using namespace zeb::poisson;                                              \
    return drive<named::p>(named::family.with(pair), *block);                  \
  }
ZEB_PDEPL_FOR_DRIVERS(ZEB_EXPORT_DRIVER)

void zeb_pdepl_pl_get_max_thread(int* first, int* second) noexcept {
  *first = 1;
  *second = 0;
}
