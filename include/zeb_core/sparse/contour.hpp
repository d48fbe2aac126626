/// The two subspace iterations, which find all eigenpairs in an interval [emin, emax] with a
/// block of m0 vectors. Both may go parallel.
///
/// They leave m eigenvalues, ascending, at the front of `e`, with their vectors and residuals in
/// the same places; the three arrays have room for m0. `epsout` is the largest of those residuals.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb/types.h"

namespace zeb::core {

namespace message {
constexpr int no_eigenvalue_found = 1415;
}

/// The words of the parameter array.
namespace feast_word {
constexpr int verbose = 0, stop_criterion = 5, own_filter = 10, polynomial = 29;  ///< Not read.
constexpr int nodes = 1;
constexpr int double_tolerance = 2, single_tolerance = 6;  ///< A residual passes below 10^(1 - t).
constexpr int loops = 3;
constexpr int first_column = 23, columns = 24;  ///< Of the block of a request, counted from 1.
constexpr int absolute = 30;  ///< Not 0: the filter iteration does not divide its residuals.
constexpr int count = 128;
}  // namespace feast_word

namespace feast_info {
constexpr int done = 0;
constexpr int loops_used_up = 2;
constexpr int subspace_too_small = 3;  ///< Never if m0 is n.
constexpr int no_memory = -1;
constexpr int solver_failed = -2;
constexpr int reduced_problem_failed = -3;  ///< Also for a B that is not definite.
constexpr int bad_argument = -4;
}  // namespace feast_info

/// What the filter iteration asks of its caller.
namespace feast_request {
constexpr int start = -1;  ///< The caller's first word.
constexpr int finished = 0;
constexpr int next_loop = -2, factorize = 10, solve = 11;  ///< Nothing to do.
constexpr int multiply = 30;                               ///< W := Op X.
constexpr int copy = 40;                                   ///< W := X.
constexpr int filter = -100;                               ///< X := p(Op) W.
constexpr int evaluate = -101;                             ///< filter_values := p(e).
}  // namespace feast_request

}  // namespace zeb::core

/// Clears the parameters and sets 8 nodes, 20 loops, and the tolerances 12 and 5.
ZEB_DECLARE(void zeb_feast_feastinit(int* parameters))

/// zeb_feast_?feast_scsrev, zeb_feast_?feast_scsrgv: by a contour integral, for the one-based upper
/// triangles of A and of a positive definite B; `uplo` must be U. Rows may be unsorted, repeat a
/// column or lack their diagonal entry. The columns of x are B-orthonormal, and a residual is
/// |A x - lambda B x| / (max(|emin|, |emax|) |B x|).
#define ZEB_FEAST_SEARCH(T)                                                                       \
  const int *parameters, T *epsout, int *loop, const T *emin, const T *emax, const int *m0, T *e, \
      T *x, int *m, T *res, int *info
#define ZEB_FEAST_SCSREV(name, T, R)                                                  \
  void name(const char* uplo, const int* n, const T* a, const int* ia, const int* ja, \
            ZEB_FEAST_SEARCH(T))
#define ZEB_FEAST_SCSRGV(name, T, R)                                                              \
  void name(const char* uplo, const int* n, const T* a, const int* ia, const int* ja, const T* b, \
            const int* ib, const int* jb, ZEB_FEAST_SEARCH(T))
ZEB_DECLARE_REAL(ZEB_FEAST_SCSREV, zeb_feast_, feast_scsrev)
ZEB_DECLARE_REAL(ZEB_FEAST_SCSRGV, zeb_feast_, feast_scsrgv)

/// zeb_feast_?feast_srci_pfilter: with a symmetric operator and a filter p that the caller applies,
/// each time that a call leaves a request. W and x are n x m0 by rows, `w2` is twice as large, and
/// `aq` is m0 x m0; `shift` and `sq` are not used. The state between calls lies in `w2` and in the
/// upper words of the parameters. The vectors end in W.
#define ZEB_FEAST_SRCI_PFILTER(name, T, R)                                                    \
  void name(int* request, const int* n, T* shift, T* w, T* w2, T* aq, T* sq, int* parameters, \
            T* epsout, int* loop, T* emin, T* emax, int* m0, T* e, T* x, int* m, T* res,      \
            int* info, const T* filter_values)
ZEB_DECLARE_REAL(ZEB_FEAST_SRCI_PFILTER, zeb_feast_, feast_srci_pfilter)

namespace zeb::core {

inline constexpr overloads<ZEB_REAL(zeb_feast_, feast_scsrev)> feast_scsrev;
inline constexpr overloads<ZEB_REAL(zeb_feast_, feast_scsrgv)> feast_scsrgv;
inline constexpr overloads<ZEB_REAL(zeb_feast_, feast_srci_pfilter)> feast_srci_pfilter;

}  // namespace zeb::core
