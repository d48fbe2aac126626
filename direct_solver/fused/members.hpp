/// What sets one fused routine apart from another: its row of the table, and the row's kernels.
#pragma once

#include "direct_solver/fused/row_transfer.hpp"
#include "zeb_core/direct_solver/fused_kernels.hpp"
#include "zeb_core/direct_solver/fused_rows.hpp"

namespace zeb::direct_solver {

/// The four kernels that serve one call.
template <class T>
struct kernel_set {
  using factor_kernel = ZEB_KIV_FUSED_FACTOR_KERNEL((*), T);

  factor_kernel factor_range, factor_supernode;
  ZEB_KIV_FUSED_FORWARD_KERNEL((*forward), T);
  ZEB_KIV_FUSED_BACKWARD_KERNEL((*backward), T);
};

template <class T>
struct kernel_forms {
  kernel_set<T> seq, par;
};

template <class T>
struct fused_member {
  fused_row row;
  row_rule rule;
  kernel_forms<T> one, several;
};

template <class T>
const fused_member<T>& member_of(fused_row row);
template <>
const fused_member<double>& member_of(fused_row row);
template <>
const fused_member<zeb_complex_double>& member_of(fused_row row);

}  // namespace zeb::direct_solver
