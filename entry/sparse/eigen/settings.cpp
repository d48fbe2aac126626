/*
 * Zeroes the caller's parameter words, then sets the tolerance by precision and asks for vectors
 * by default.
 */
#include "zeb/sparse/eigen.h"

#include <algorithm>

int zeb_sparse_ev_recommended(int single, int* parameters) noexcept {
  if (parameters == nullptr) return ZEB_SPARSE_NULL_ARGUMENT;
  std::fill_n(parameters, ZEB_SPARSE_EV_WORDS, 0);
  parameters[ZEB_SPARSE_EV_TOLERANCE] = single != 0 ? 5 : 9;
  parameters[ZEB_SPARSE_EV_VECTORS] = 1;
  return ZEB_SPARSE_OK;
}
