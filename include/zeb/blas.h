/// The threaded BLAS. Every argument is passed by address unless a routine says otherwise, and
/// none is checked.
#pragma once

#include "zeb/blas/batch.h"
#include "zeb/blas/compact.h"
#include "zeb/blas/gemm_variants.h"
#include "zeb/blas/integer.h"
#include "zeb/blas/level1.h"
#include "zeb/blas/level2.h"
#include "zeb/blas/level3.h"
#include "zeb/blas/packed.h"
