/// The layer's instances of the loops for one column.

#include "zeb_core/column_loops.hpp"

#include "zeb_core/define.hpp"

#define ZEB_INSTANTIATE(p, T, R) template struct zeb::column_loops<T>;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)
