/// A factor on disk is two streams of values: all L panels one after another, and all U panels.
#pragma once

#include "zeb_core/direct_solver/supernode.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::direct_solver {

constexpr int l_stream = 0, u_stream = 1;

/// The first value of a supernode in a stream, from 0; supernode nsuper + 1 gives their number.
inline offset stream_start(const factor_layout& layout, int stream, int supernode) {
  const int column = layout.super_start[supernode - 1];
  return stream == l_stream ? layout.l_start_of(column) : layout.u_start_of(column);
}

inline offset stream_size(const factor_layout& layout, int stream, supernode_range range) {
  return stream_start(layout, stream, range.last + 1) - stream_start(layout, stream, range.first);
}

}  // namespace zeb::direct_solver
