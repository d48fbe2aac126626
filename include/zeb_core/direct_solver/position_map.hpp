/// What the position map needs of the core.
#pragma once

#include "zeb/types.h"

/// Sorts `count` keys ascending, and their companions with them. Each work array holds `count`.
ZEB_DECLARE(void zeb_kiv_kgiqsort_vortane(const int* count, int* keys, int* companion, int* work1,
                                          int* work2))
