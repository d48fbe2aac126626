/// The inverse of a diagonal block.
#pragma once

#include <algorithm>

#include "zeb/lapack/trtri.h"
#include "zeb/overloads.hpp"
#include "zeb_core/argument_checks.hpp"

/// zeb_lapack_?trti2: checks its arguments, but does not look for zeros on the diagonal. A large
/// triangle may go parallel, through the layer's ?trmm and ?trsm.
ZEB_DECLARE_ALL(ZEB_TRTRI, zeb_lapack_, trti2)

namespace zeb::core {

inline constexpr overloads<ZEB_ALL(zeb_lapack_, trti2)> trti2;

/// The checks that ?trtri and ?trti2 have in common; returns their info.
inline int check_triangle(const char* routine, char uplo, char diag, int n, int lda) {
  return check_arguments(routine, {{1, !names_triangle(uplo)},
                                   {2, diag != 'N' && diag != 'U'},
                                   {3, n < 0},
                                   {5, lda < std::max(1, n)}});
}

}  // namespace zeb::core
