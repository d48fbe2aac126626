/*
 * Turns a filtered block of columns into an orthonormal basis and solves the small dense
 * eigenproblem projected onto it, both through LAPACK. Each driver call is a lambda over work and
 * lwork, so that with_queried_work can supply the workspace. zeb_feast_feastinit stands apart and
 * writes the defaults that a search reads from its parameters.
 */
#include "entry/sparse/eigen/subspace.hpp"

#include "core/openblas.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

#define ZEB_SYEVD(name, T, R)                                                                      \
  void name(const char* jobz, const char* uplo, const int* n, T* a, const int* lda, T* w, T* work, \
            const int* lwork, int* iwork, const int* liwork, int* info)
#define ZEB_SYGVD(name, T, R)                                                                  \
  void name(const int* itype, const char* jobz, const char* uplo, const int* n, T* a,          \
            const int* lda, T* b, const int* ldb, T* w, T* work, const int* lwork, int* iwork, \
            const int* liwork, int* info)
ZEB_OPENBLAS_REAL(ZEB_SYEVD, syevd)
ZEB_OPENBLAS_REAL(ZEB_SYGVD, sygvd)

namespace zeb::core::feast {

using sparse::eigen::with_queried_work;

template <class T>
void orthonormalize(int n, int m, T* q) {
  const array<T> tau(m);
  with_queried_work<T>([&](T* work, int lwork, int* info) {
    layer::geqrf(n, m, q, n, tau.data(), work, lwork, info);
  });
  with_queried_work<T>([&](T* work, int lwork, int* info) {
    layer::ungqr(n, m, m, q, n, tau.data(), work, lwork, info);
  });
}

template <class T>
bool solve_reduced(int m, T* aq, T* bq, T* e) {
  if (!std::all_of(aq, aq + elements(m, m), [](T x) { return std::isfinite(x); })) return false;
  // The least integer workspace that LAPACK accepts when syevd or sygvd is to return vectors: 53
  // for m = 10.
  const int liwork = 3 + 5 * m;
  const array<int> iwork(liwork);
  return 0 == with_queried_work<T>([&](T* work, int lwork, int* info) {
           if (bq == nullptr) {
             openblas::syevd('V', 'L', m, aq, m, e, work, lwork, iwork.data(), liwork, info);
           } else {
             // Type 1 is A x = lambda B x. A bq that is not positive definite gives a positive
             // info, and so the result is false.
             openblas::sygvd(1, 'V', 'L', m, aq, m, bq, m, e, work, lwork, iwork.data(), liwork,
                             info);
           }
         });
}

#define ZEB_INSTANTIATE_SUBSPACE(p, T, R)     \
  template void orthonormalize(int, int, T*); \
  template bool solve_reduced(int, T*, T*, T*);
ZEB_FOR_REAL_TYPES(ZEB_INSTANTIATE_SUBSPACE)

}  // namespace zeb::core::feast

void zeb_feast_feastinit(int* parameters) noexcept {
  namespace word = zeb::core::feast_word;
  std::fill_n(parameters, word::count, 0);
  parameters[word::nodes] = 8;
  // search::judge reads this as 10^(1 - p): 12 gives 1e-11, and the 5 for float gives 1e-4.
  parameters[word::double_tolerance] = 12;
  parameters[word::loops] = 20;
  parameters[word::single_tolerance] = 5;
}
