/// The whole exported interface of the multithreaded layer.
#pragma once

#include "zeb/blas.h"
#include "zeb/dft.h"
#include "zeb/direct_solver.h"
#include "zeb/direct_solver/factorization.h"
#include "zeb/direct_solver/graph.h"
#include "zeb/direct_solver/ordering.h"
#include "zeb/direct_solver/out_of_core_solve.h"
#include "zeb/direct_solver/refinement.h"
#include "zeb/direct_solver/solve.h"
#include "zeb/jacobian.h"
#include "zeb/lapack.h"
#include "zeb/poisson.h"
#include "zeb/serv.h"
#include "zeb/sparse.h"
#include "zeb/spblas.h"
#include "zeb/threader.h"
