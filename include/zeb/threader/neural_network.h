/// The threading operations of the deep-neural-network primitives.
#pragma once

#include "zeb/types.h"

typedef void (*zeb_dnn_fn)(int ithr, int nthr, void* arg);

typedef struct zeb_dnn_threading_table {
  /// The thread count at this table's first query, or 0 if the calling thread's differs from it.
  int (*thread_count)(void);
  /// Calls fn(ithr, nthr, arg) for every ithr below that count, in parallel; fn(0, 1, arg) if the
  /// count is 0.
  void (*parallel_run)(zeb_dnn_fn fn, void* arg);
  void (*do_nothing)(void);
  int (*return_zero)(void);
} zeb_dnn_threading_table;

/// The tables for single and for double precision.
ZEB_DECLARE(const zeb_dnn_threading_table* zeb_dnn_getTtl_F32(void))
ZEB_DECLARE(const zeb_dnn_threading_table* zeb_dnn_getTtl_F64(void))
