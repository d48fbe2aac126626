/// The LAPACK routines of the layer. Arguments are LAPACK's, all by address, unless a routine says
/// otherwise.
#pragma once

#include "zeb/lapack/auxiliary.h"
#include "zeb/lapack/qr.h"
