/// Two services that the core has under another spelling.

#include "zeb/serv.h"
#include "zeb_core/verbose.hpp"

void zeb_serv_getversion(zeb_version* version) noexcept { zeb_serv_get_version(version); }

double zeb_serv_getmaxcpufrequency() noexcept { return zeb_serv_get_max_cpu_frequency(); }
