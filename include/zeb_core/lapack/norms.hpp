/// The serial matrix norms.
#pragma once

#include "zeb/lapack/norms.h"

// Declares the norm routines; the complex-only lanhe takes lansy's arguments.
ZEB_DECLARE_ALL(ZEB_LANGE, zeb_lapack_ps_x, lange)
ZEB_DECLARE_ALL(ZEB_LANSY, zeb_lapack_ps_x, lansy)
ZEB_DECLARE_COMPLEX(ZEB_LANSY, zeb_lapack_ps_x, lanhe)
