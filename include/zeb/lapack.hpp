/// The layer's LAPACK routines as overloads by element type. Where the real and the complex members
/// of a family differ in name, the overloads take the complex one.
#pragma once

#include "zeb/lapack.h"
#include "zeb/overloads.hpp"

namespace zeb::layer {

inline constexpr overloads<ZEB_ALL(zeb_lapack_, lacpy)> lacpy;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, laset)> laset;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, laswp)> laswp;

}  // namespace zeb::layer
