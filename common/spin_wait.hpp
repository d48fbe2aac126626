/// The layer waits as the core does.
#pragma once

#include "zeb_core/spin_wait.hpp"
