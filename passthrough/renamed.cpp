/// The names that pass on to a function of the core with another name. Every other name of the core
/// reaches a program directly, since a program links both libraries.

#include "zeb/serv.h"
#include "zeb_core/verbose.hpp"

void zeb_serv_getversion(zeb_version* version) noexcept { zeb_serv_get_version(version); }

double zeb_serv_getmaxcpufrequency() noexcept { return zeb_serv_get_max_cpu_frequency(); }
