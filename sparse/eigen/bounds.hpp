/// The ends of a spectrum, roughly: the extreme Ritz values of a short Krylov run.
#pragma once

#include "sparse/eigen/operator.hpp"

namespace zeb::sparse::eigen {

template <class T>
interval spectrum_bounds(linear_operator<T>& op);

}  // namespace zeb::sparse::eigen
