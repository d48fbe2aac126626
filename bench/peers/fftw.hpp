/// FFTW on so many threads, with plans that are measured beforehand. Planning overwrites the data.
#pragma once

#include <vector>

#include "bench/bench.hpp"

namespace zeb::bench {

/// The forward transform; dimension 0 runs fastest.
peer fftw_transform(std::vector<int> lengths, zeb_complex_double* input, zeb_complex_double* output,
                    int threads);

/// A Poisson solve with n intervals and the same boundary pair along every axis: a transform in all
/// dimensions, a division, and the transform back. `grid` has the room that the layer needs.
peer fftw_poisson(int dimensions, int n, int pair, double* grid, int threads);

}  // namespace zeb::bench
