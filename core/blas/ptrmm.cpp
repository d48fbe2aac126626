/// Reserved names: neither their arguments nor their meaning is defined.

#include "core/not_provided.hpp"
#include "zeb_core/blas.hpp"

void zeb_blas_xsptrmm() noexcept { zeb::core::not_provided("SPTRMM"); }
void zeb_blas_xdptrmm() noexcept { zeb::core::not_provided("DPTRMM"); }
