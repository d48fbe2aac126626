/// The serial generation of Q is LAPACK's.

#include "core/openblas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/qr.hpp"

// Binds the OpenBLAS routines that write out Q from stored reflectors straight to the layer's
// names, so blocking, argument checks and workspace queries are the library's. The unblocked g2r
// takes 8 arguments; the four blocked forms share one signature of 9, lwork included.
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_UNG2R, org2r, ung2r)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_UNGQR, orgqr, ungqr)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_UNGQR, orglq, unglq)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_UNGQR, orgql, ungql)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_UNGQR, orgrq, ungrq)

#define ZEB_EXPORT_GENERATE_Q(stem, T)                             \
  ZEB_DEFINE(zeb_lapack_##stem##g2r, 8, zeb::openblas::stem##g2r)  \
  ZEB_DEFINE(zeb_lapack_x##stem##gqr, 9, zeb::openblas::stem##gqr) \
  ZEB_DEFINE(zeb_lapack_x##stem##glq, 9, zeb::openblas::stem##glq) \
  ZEB_DEFINE(zeb_lapack_x##stem##gql, 9, zeb::openblas::stem##gql) \
  ZEB_DEFINE(zeb_lapack_x##stem##grq, 9, zeb::openblas::stem##grq)
ZEB_FOR_UNITARY_STEMS(ZEB_EXPORT_GENERATE_Q)
