/// How the layer asks for a node of the tree.

#include "zeb_core/direct_solver/tree.hpp"

ZEB_API int zeb_kiv_get_ddist_bounds(int* first, int* last, const int* ddist, const int* first_leaf,
                                     const int* parts, const int* level, const int*) noexcept {
  const auto node = zeb::direct_solver::tree_node(ddist, *parts, *first_leaf, *level);
  *first = node.first;
  *last = node.last;
  return 0;
}
