/// Parallel loops for the other domains of the library.
#pragma once

#include "zeb/types.h"

/// Runs one index of a loop. No two calls that run at a time have the same slot below `nslots`.
typedef void (*zeb_threader_fn)(int index, int slot, int nslots, void* arg);

/// Calls fn(i, i, nthr, arg) for every i below nthr, in parallel. nthr is `requested` if that lies
/// between 1 and the thread limit, else the limit.
ZEB_DECLARE(void zeb_vsl_serv_threader_sections(int requested, void* arg, zeb_threader_fn fn))
