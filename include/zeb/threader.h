/// Parallel loops for the other domains of the library.
///
/// A loop returns when all its calls have. They need not run at the same time, so none may wait for
/// another; cancelling a task group of the application cuts no loop short.
#pragma once

#include "zeb/threader/hooks.h"
#include "zeb/threader/neural_network.h"
#include "zeb/threader/statistics.h"
#include "zeb/threader/vector_math.h"
