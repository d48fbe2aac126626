/// The LQ factorization, as the QR factorization of the conjugate transpose. Transposed back, that
/// leaves L and the conjugated vectors where they belong, and tau as it is.

#include <type_traits>

#include "common/region.hpp"
#include "zeb/lapack.hpp"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/qr.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"
#include "zeb_core/trans.hpp"

namespace zeb::lapack {
namespace {

enum class direction { back_into_a, into_scratch };

/// Transposes one part of the rows of A into the columns of S, or back.
template <class T>
struct gelqf_transpose_body {
  static constexpr int block = 32;

  direction way;
  int m, n, lda, ld;
  T* a;
  T* s;

  void operator()(int part, int parts) const {
    const share rows = core::divbythreadsnb(part, parts, m, block);
    T* const in_a = at(a, lda, rows.first, 0);
    T* const in_s = at(s, ld, 0, rows.first);
    if (way == direction::into_scratch) {
      core::omatcopy('C', 'C', rows.count, n, T{1}, in_a, lda, in_s, ld);
    } else {
      core::omatcopy('C', 'C', n, rows.count, T{1}, in_s, ld, in_a, lda);
    }
  }
};

template <class T>
bool worth_transposing(int m, int n) {
  return m > 60 && n > (std::is_same_v<real_t<T>, double> ? 30 : 60);
}

/// Padded, so that the columns do not meet in the same sets of the cache.
int padded_leading_dimension(int n) { return n + (n % 512 == 0 ? 320 : 64); }

template <class T>
void gelqf(int m, int n, T* a, int lda, T* tau, T* work, int lwork, int* info) {
  if (!worth_transposing<T>(m, n)) return core::gelqf(m, n, a, lda, tau, work, lwork, info);
  const int nthr = zeb_serv_get_max_threads();
  const int ld = padded_leading_dimension(n);
  if (lwork == -1) return layer::geqrf(n, m, nullptr, ld, tau, work, lwork, info);

  const scratch<T> s(elements(ld, m));
  if (!s) return core::gelqf(m, n, a, lda, tau, work, lwork, info);
  const auto transpose = [&](direction way) {
    run_region(nthr, gelqf_transpose_body<T>{way, m, n, lda, ld, a, s.data()});
  };
  transpose(direction::into_scratch);
  layer::geqrf(n, m, s.data(), ld, tau, work, lwork, info);
  transpose(direction::back_into_a);
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_GELQF(p, T, R) ZEB_DEFINE(zeb_lapack_##p##gelqf, 8, zeb::lapack::gelqf<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_GELQF)
