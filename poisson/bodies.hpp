/// What a Poisson sweep does to a chunk of its lines.
#pragma once

#include "zeb_core/poisson/grid.hpp"
#include "zeb_core/split.hpp"

namespace zeb::poisson {

enum class operation { forward, backward, solve, solve_on_sphere, solve_nonuniform };

/// In two dimensions the parallel loop counts the grid's lines; in three, planes of them.
struct sweep {
  operation does;
  int dimensions;
  axis along;
  boundary_pair pair;

  constexpr bool is_transform() const {
    return does == operation::forward || does == operation::backward;
  }
  constexpr axis counted_axis() const {
    return dimensions == 2 ? inner_axis(along) : outer_axis(along);
  }

  /// Whether `edge_s` counts, in single precision.
  constexpr bool reads_edge() const {
    return dimensions == 3 && pair != nn && !(does == operation::solve && pair == pp);
  }
};

/// The number of boundary points that join a line at a Dirichlet or periodic end.
template <class T>
int edge_of(const pl_params& block, const sweep& what) {
  return std::is_same_v<T, float> && what.reads_edge() ? block.edge_s : 0;
}

/// Calls body(line, inner index, outer index) for the grid's lines in a chunk.
template <class T, class Body>
void for_each_line(const pl_params& block, const sweep& what, int first, int last, Body body) {
  const int last_in_plane = block.intervals(inner_axis(what.along));
  for (int index = first; index <= last; ++index) {
    if (what.dimensions == 2) {
      body(line_of<T>(block, what.along, index), index, 0);
      continue;
    }
    for (int inner = 0; inner <= last_in_plane; ++inner) {
      body(line_of<T>(block, what.along, inner, index), inner, index);
    }
  }
}

/// A body works through first to last whatever happens, and returns -1 if something failed, else 0.
/// For lines that make no sense it fails at once.
using poisson_body = int (*)(pl_params block, const sweep& what, int first, int last);

template <class T>
int transform_body(pl_params block, const sweep& what, int first, int last);

template <class T>
int line_solve_body(pl_params block, const sweep& what, int first, int last);

/// What the line solve body does in `solve`. Returns whether all pivots were usable.
template <class T>
bool solve_uniform_lines(const pl_params& block, const sweep& what, int first, int last);

/// The same for neighbouring lines of one plane along which the solutions are waves.
template <class T>
bool solve_waves(const pl_params& block, const sweep& what, share inner, int outer);

}  // namespace zeb::poisson
