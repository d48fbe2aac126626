/// The scheduler of a Cholesky factorization by tiles. Tiles and steps count from 1.
///
/// A block is `tile_count` x `tile_count` tiles from tile (tile_i, tile_j) of the lower triangle.
/// Its step k < tile_j subtracts the product of the tiles (tile_i, k) and (tile_j, k); its step
/// tile_j finishes it: factors it if it lies on the diagonal, and solves with that factor if not.
/// Once the state is prepared, any threads may call at the same time.
#pragma once

#include "zeb/types.h"

/// The ints in the state for nt tiles a side.
ZEB_DECLARE(int zeb_lapack_dag1st_dagdatasize(const int* nt))

/// Prepares the state. The first diagonal block counts as handed out.
ZEB_DECLARE(void zeb_lapack_dag1st_init(const int* nt, const int* nthreads, int* state))

/// The largest tile_count of a block, and the request to lower it. In this core it is always 1.
ZEB_DECLARE(int zeb_lapack_dag1st_maxtiles(const int* state))
ZEB_DECLARE(void zeb_lapack_dag1st_maxtilesreduce(int* state))

/// Records that a block has had every step before `next_step`.
ZEB_DECLARE(void zeb_lapack_dag1st_committiles(const int* tile_j, const int* tile_i,
                                               const int* next_step, const int* tile_count,
                                               int* state))

/// Replace a block by one that is ready and that nobody has been given; a step_k below 1 means
/// none. The first hands one out whenever there is one, the second may hold it back.
#define ZEB_GETTILES(name) \
  void name(int* tile_j, int* tile_i, int* step_k, int* tile_count, int* state)
ZEB_DECLARE(ZEB_GETTILES(zeb_lapack_dag1st_gettiles))
ZEB_DECLARE(ZEB_GETTILES(zeb_lapack_dag1st_gettiles_neighbour))
