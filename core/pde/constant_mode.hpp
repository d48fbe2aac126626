/// The line that is constant along every transformed axis, when q is 0 and no end is Dirichlet. Its
/// system is singular, and rounding keeps the sweeps' tests for a zero pivot from seeing it.
#pragma once

#include <span>

#include "core/pde/plan.hpp"

namespace zeb::pde {

/// Replaces the line, as the line solves would get it, by its solution of mean 0. Returns the
/// constant that had to be taken from f for there to be one.
double solve_constant_mode(const layout& shape, std::span<double> line);

}  // namespace zeb::pde
