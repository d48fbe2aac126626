/// Reduction of a dense symmetric or Hermitian matrix to real tridiagonal form. The blocked loop is
/// LAPACK's, but its panels are the layer's; they and the updates may run in parallel.

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "core/lapack/tridiagonal_parts.hpp"
#include "core/openblas.hpp"
#include "core/parallel.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/blas/gemm_variants.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/lapack/qr.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

#define ZEB_HETD2(name, T, R) \
  void name(const char* uplo, const int* n, T* a, const int* lda, R* d, R* e, T* tau, int* info)
ZEB_OPENBLAS_REAL_AND_COMPLEX(ZEB_HETD2, sytd2, hetd2)

namespace zeb::core {
namespace {

/// The diagonal block that is still to be reduced, and where its results go.
template <class T>
struct unreduced_block {
  char uplo;
  int n;
  T* a;
  int lda;
  real_t<T>* d;
  real_t<T>* e;
  T* tau;

  unreduced_block rows(share kept) const {
    const int first = kept.first;
    return {uplo, kept.count, at(a, lda, first, first), lda, d + first, e + first, tau + first};
  }
};

template <class T>
bool has_parallel_panel(const unreduced_block<T>& block) {
  const char options[] = {block.uplo, '\0'};
  return block.n <= ilaenv(tuning_query::crossover, routine_name<T>("LATRD"), options, block.n);
}

/// Calls body(part, parts) for every part, if possible on the thread that has it in its cache.
template <class Body>
void run_parts_where_cached(Body body) {
  std::atomic<std::uint64_t> taken = 0;
  run_sections(std::min(zeb_serv_get_max_threads(), 64), [&](int, int parts) {
    for (int part = part_in_cache % parts;; part = (part + 1) % parts) {
      const std::uint64_t bit = std::uint64_t{1} << part;
      if ((taken.fetch_or(bit) & bit) == 0) return body(part, parts);
    }
  });
}

/// Some columns of the block lose X Y', for X and Y of k columns and leading dimension n.
template <class T>
void subtract_product(const unreduced_block<T>& block, share columns, int k, const T* x,
                      const T* y) {
  if (columns.empty()) return;
  const auto [uplo, n, a, lda, d, e, tau] = block;
  const share beside =
      uplo == 'U' ? share{0, columns.first} : share{columns.end(), n - columns.end()};
  gemmt(uplo, 'N', adjoint<T>, columns.count, k, T{-1}, x + columns.first, n, y + columns.first, n,
        T{1}, at(a, lda, columns.first, columns.first), lda);
  gemm('N', adjoint<T>, beside.count, columns.count, k, T{-1}, x + beside.first, n,
       y + columns.first, n, T{1}, at(a, lda, beside.first, columns.first), lda);
}

/// A := A - V W' - W V', for V within the matrix of the block. Threads need room for 3 nb columns
/// in `factors`.
template <class T>
void update(const unreduced_block<T>& block, int nb, const T* v, const T* w, int ldw, T* factors) {
  const int n = block.n;
  // A serial panel would lose more, fetching the block back from the caches of other threads, than
  // they save on the update.
  if (!factors || !has_parallel_panel(block))
    return her2k(block.uplo, 'N', n, nb, T{-1}, v, block.lda, w, ldw, real_t<T>{1}, block.a,
                 block.lda);

  // As the one product (V W) (W V)' it passes over the block once, in little over half the time.
  const auto column = [&](int j) { return at(factors, n, 0, j); };
  for (int j = 0; j < nb; ++j) {
    std::copy_n(at(v, block.lda, 0, j), n, column(j));
    std::copy_n(at(w, ldw, 0, j), n, column(nb + j));
  }
  std::copy(column(0), column(nb), column(2 * nb));
  run_parts_where_cached([&](int part, int parts) {
    subtract_product(block, columns_of_part(part, parts, n, block.uplo == 'U'), 2 * nb, column(0),
                     column(nb));
  });
}

/// Reduces nb columns, fewer than the block has, and returns the updated rest.
template <class T>
unreduced_block<T> reduce_panel(const unreduced_block<T>& block, int nb, T* w, int ldw,
                                T* factors) {
  const auto [uplo, n, a, lda, d, e, tau] = block;
  const bool upper = uplo == 'U';
  const share panel{upper ? n - nb : 0, nb}, rest{upper ? 0 : nb, n - nb};

  layer::latrd(uplo, n, nb, a, lda, e, tau, w, ldw);
  update(block.rows(rest), nb, at(a, lda, rest.first, panel.first), w + rest.first, ldw, factors);

  // The update needed the leading 1 of each reflector where the off-diagonal entry belongs.
  for (int j = panel.first; j < panel.end(); ++j) {
    *at(a, lda, upper ? j - 1 : j + 1, j) = e[upper ? j - 1 : j];
    *at(a, lda, j, j) = d[j] = std::real(*at(a, lda, j, j));
  }
  return block.rows(rest);
}

/// The position of the first wrong argument, or 0.
int wrong_argument(char uplo, int n, int lda, int lwork) {
  if (uplo != 'U' && uplo != 'L') return 1;
  if (n < 0) return 2;
  if (lda < std::max(1, n)) return 4;
  if (lwork < 1 && lwork != -1) return 9;
  return 0;
}

template <class T>
void reduce(char uplo, int n, T* a, int lda, real_t<T>* d, real_t<T>* e, T* tau, T* work, int lwork,
            int& info) {
  const routine_name<T> name("SYTRD", "HETRD");
  const int wrong = wrong_argument(uplo, n, lda, lwork);
  info = wrong == 0 ? 0 : bad_argument(name, wrong);
  if (info != 0) return;

  const char options[] = {uplo, '\0'};
  const int best_nb = ilaenv(tuning_query::block_size, name, options, n);
  if (lwork != -1 && n > 0) {
    unreduced_block<T> block{uplo, n, a, lda, d, e, tau};
    const int nb = std::min(best_nb, lwork / n);
    if (nb >= ilaenv(tuning_query::least_block_size, name, options, n)) {
      const int crossover = std::max(nb, ilaenv(tuning_query::crossover, name, options, n));
      const bool has_threads = zeb_serv_get_max_threads() > 1;
      const auto factors = has_threads ? scratch<T>(elements(n, 3 * nb)) : scratch<T>();
      while (block.n > crossover) {
        const int width = std::min(nb, ilaenv(tuning_query::block_size, name, options, block.n));
        block = reduce_panel(block, width, work, n, factors.data());
      }
    }
    openblas::hetd2(uplo, block.n, block.a, lda, block.d, block.e, block.tau, &info);
  }
  report_lwork(work, std::max<std::int64_t>(1, std::int64_t{n} * best_nb));
}

}  // namespace
}  // namespace zeb::core

#define ZEB_EXPORT_SYTRD(p, T, R) ZEB_DEFINE(zeb_lapack_x##p##sytrd, 10, zeb::core::reduce<T>)
#define ZEB_EXPORT_HETRD(p, T, R) ZEB_DEFINE(zeb_lapack_x##p##hetrd, 10, zeb::core::reduce<T>)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_SYTRD)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_HETRD)
