/// Thread control.
#pragma once

#include "zeb/types.h"

/// The number of threads that a driver called from this thread plans for; at least 1.
ZEB_DECLARE(int zeb_serv_get_max_threads(void))

/// Overrides that number for the calling thread (0 or less: no override) and returns the previous
/// override.
ZEB_DECLARE(int zeb_serv_set_num_threads_local(int n))

/// The processor: packages, and cores in each.
ZEB_DECLARE(int zeb_serv_get_ncpus(void))
ZEB_DECLARE(int zeb_serv_get_ncorespercpu(void))

/// The thread count of a domain of the library (1 is the BLAS): always 1.
ZEB_DECLARE(int zeb_serv_domain_get_max_threads(int domain))
