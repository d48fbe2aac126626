/// The line that is constant along every transformed axis, when no end is Dirichlet. For a q of 0
/// its system is singular, and rounding keeps the sweeps' tests for a zero pivot from seeing it. A
/// small q, which alone decides the mean of the solution, would be rounded off their diagonal.
#pragma once

#include <span>

#include "entry/poisson/plan.hpp"

namespace zeb::poisson {

/// Replaces the line, as the line solves would get it, by its solution; for a q of 0 by that of
/// mean 0. Returns the constant that had to be taken from f for there to be one. Throws if memory
/// is refused.
double solve_constant_mode(const layout& shape, std::span<double> line);

}  // namespace zeb::poisson
