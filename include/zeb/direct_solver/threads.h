/// How the solver's drivers ask for their thread count and draw panel numbers.
#pragma once

#include "zeb/types.h"

/// Stores and returns zeb_serv_get_max_threads().
ZEB_DECLARE(int zeb_kiv_kiv_get_num_threads(int* threads))

/// Stores the thread count inside a solve driver, which is 1.
ZEB_DECLARE(void zeb_kiv_kiv_get_omp_num_threads(int* threads))

/// Non-zero if small systems may be given fewer threads: always.
ZEB_DECLARE(int zeb_kiv_get_dynamic_vortane(void))

/// The number of slices in the work arrays of the panel store's drivers, which is 1.
ZEB_DECLARE(int zeb_kiv_vortane_max_threads(void))

/// In modes 0 and 1 stores the counter in `panel` and then raises it, not atomically. Any other
/// mode does nothing.
ZEB_DECLARE(void zeb_kiv_get_panel(int* panel, int* counter, int mode))
ZEB_DECLARE(void zeb_kiv_sp_get_panel(int* panel, int* counter, int mode))
