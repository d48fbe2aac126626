/// Two services that the core has under another spelling. The many routines that pass on to a
/// serial kernel do so in their family's folder, as in lapack/entries.cpp.

#include "zeb/serv.h"
#include "zeb_core/verbose.hpp"

void zeb_serv_getversion(zeb_version* version) noexcept { zeb_serv_get_version(version); }

double zeb_serv_getmaxcpufrequency() noexcept { return zeb_serv_get_max_cpu_frequency(); }
