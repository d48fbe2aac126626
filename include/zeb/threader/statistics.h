/// The loops of the statistics domain (vsl) and of the data-fitting domain (df).
///
/// They plan for nthr threads: `requested` if that lies between 1 and the limit, else the limit.
/// The per-thread override does not reach them.
#pragma once

#include "zeb/types.h"

/// Runs one index of a loop. The slot is below `nslots`, and no two calls of a loop that run at a
/// time have the same one.
typedef void (*zeb_threader_fn)(int index, int slot, int nslots, void* arg);

/// The limit: oneTBB's default number of threads.
ZEB_DECLARE(int zeb_vsl_serv_threader_get_num_threads_limit(void))
ZEB_DECLARE(int zeb_df_serv_threader_get_num_threads_limit(void))

/// Calls fn for every index below n, in parallel. At the limit there are nthr slots. Below it the
/// statistics loop cuts the indices into at most nthr chunks, each a slot, and the data-fitting
/// loop makes every index a slot.
ZEB_DECLARE(void zeb_vsl_serv_threader_for(int n, int requested, void* arg, zeb_threader_fn fn))
ZEB_DECLARE(void zeb_df_serv_threader_for(int n, int requested, void* arg, zeb_threader_fn fn))

/// Calls fn(i, 0, 1, arg) for every i below n, in order, on the calling thread.
ZEB_DECLARE(void zeb_vsl_serv_threader_for_ordered(int n, int requested, void* arg,
                                                   zeb_threader_fn fn))
ZEB_DECLARE(void zeb_df_serv_threader_for_ordered(int n, int requested, void* arg,
                                                  zeb_threader_fn fn))

/// Calls fn(i, i, nthr, arg) for every i below nthr, in parallel.
ZEB_DECLARE(void zeb_vsl_serv_threader_sections(int requested, void* arg, zeb_threader_fn fn))
ZEB_DECLARE(void zeb_df_serv_threader_sections(int requested, void* arg, zeb_threader_fn fn))

/// The ordered region of an ordered loop: returns fn(index, slot, nslots, arg).
typedef int (*zeb_threader_ordered_fn)(int index, int slot, int nslots, void* arg);
ZEB_DECLARE(int zeb_vsl_serv_threader_ordered(int index, int slot, int nslots, void* arg,
                                              zeb_threader_ordered_fn fn))
ZEB_DECLARE(int zeb_df_serv_threader_ordered(int index, int slot, int nslots, void* arg,
                                             zeb_threader_ordered_fn fn))
