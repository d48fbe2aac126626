/// Sparse matrices behind a handle. A program
///
///   1. creates a handle over its own CSR, CSC, COO or BSR arrays,
///   2. may announce the calls that it will repeat, and has the handle optimized for them,
///   3. computes with it,
///   4. destroys it.
///
/// For y := A x, without the second step:
///
///   sparse_matrix_handle* a;
///   const sparse_matrix_descr general = {.type = ZEB_SPARSE_GENERAL};
///   zeb_sparse_d_create_csr_i4(&a, ZEB_SPARSE_ZERO_BASED, m, n, starts, starts + 1, columns, v);
///   zeb_sparse_d_mv_i4(ZEB_SPARSE_PLAIN, 1, a, general, x, 0, y);
///   zeb_sparse_destroy_i4(a);
///
/// Scalars travel by value, and every entry returns one of the statuses of `sparse/codes.h`. The
/// `_i4` of the names stands for indices of four bytes. CSR is the format that serves every job:
/// with entries in any order, create a COO handle and call zeb_sparse_convert_csr_i4.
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
