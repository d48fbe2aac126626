/// Sparse matrices behind a handle. A program
///
///   1. creates a handle over its own CSR, CSC, COO or BSR arrays,
///   2. may announce the calls that it will repeat, and has the handle optimized for them,
///   3. computes with it,
///   4. destroys it.
///
/// Scalars travel by value, and every entry returns one of the statuses of `sparse/codes.h`.
#pragma once

#include "zeb/sparse/codes.h"
#include "zeb/sparse/convert.h"
#include "zeb/sparse/eigen.h"
#include "zeb/sparse/gauss_seidel.h"
#include "zeb/sparse/handle.h"
#include "zeb/sparse/multiply.h"
#include "zeb/sparse/product_drivers.h"
#include "zeb/sparse/products.h"
#include "zeb/sparse/qr.h"
#include "zeb/sparse/solve.h"
