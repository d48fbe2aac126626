/// The LAPACK routines of the layer. Unless a routine says otherwise, its arguments are LAPACK's,
/// all by address, and if it finds argument i wrong, it sets info to -i and prints a line to
/// standard error.
#pragma once

#include "zeb/lapack/auxiliary.h"
#include "zeb/lapack/compact.h"
#include "zeb/lapack/eigen.h"
#include "zeb/lapack/getrf.h"
#include "zeb/lapack/linear_systems.h"
#include "zeb/lapack/norms.h"
#include "zeb/lapack/packed_triangle.h"
#include "zeb/lapack/potrf.h"
#include "zeb/lapack/qr.h"
#include "zeb/lapack/reductions.h"
#include "zeb/lapack/reserved.h"
#include "zeb/lapack/tridiagonal_eigen.h"
#include "zeb/lapack/trtri.h"
#include "zeb/lapack/tsqr.h"
