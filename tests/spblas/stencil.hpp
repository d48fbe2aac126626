/// A sparse matrix of the kind that users have, for the measurements and the tour.
#pragma once

#include <vector>

namespace zeb::test {

/// In CSR: every point of a cube is coupled to its up to 26 neighbours, and the diagonal dominates.
struct stencil {
  stencil(int side, int base) : order(side * side * side), ia{base} {
    const auto inside = [side](int coordinate) { return coordinate >= 0 && coordinate < side; };
    for (int point = 0; point < order; ++point) {
      for (int step = 0; step < 27; ++step) {
        const int x = point % side + step % 3 - 1;
        const int y = point / side % side + step / 3 % 3 - 1;
        const int z = point / side / side + step / 9 - 1;
        if (!inside(x) || !inside(y) || !inside(z)) continue;
        const int neighbour = (z * side + y) * side + x;
        ja.push_back(neighbour + base);
        a.push_back(neighbour == point ? 27 : -1);
      }
      ia.push_back(entries() + base);
    }
  }

  int entries() const { return static_cast<int>(a.size()); }

  int order;
  std::vector<double> a;
  std::vector<int> ia, ja;
};

}  // namespace zeb::test
