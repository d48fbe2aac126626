/// The LAPACK routines of the layer. Arguments are LAPACK's, all by address, unless a routine says
/// otherwise.
#pragma once

#include "zeb/lapack/auxiliary.h"
#include "zeb/lapack/compact.h"
#include "zeb/lapack/eigen.h"
#include "zeb/lapack/getrf.h"
#include "zeb/lapack/potrf.h"
#include "zeb/lapack/qr.h"
