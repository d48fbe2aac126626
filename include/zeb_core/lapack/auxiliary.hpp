/// The tuning query, and the serial LAPACK auxiliaries that several families of drivers share.
#pragma once

#include <algorithm>
#include <cstdint>

#include "zeb/lapack/auxiliary.h"
#include "zeb/overloads.hpp"
#include "zeb_core/scalar.hpp"
#include "zeb_core/serv.hpp"

/// Answers a tuning question about the routine `name`, such as "DGETRF". The queries are those of
/// `tuning_query`; each driver says what it passes as the four sizes.
ZEB_DECLARE(int zeb_lapack_ilaenv(const int* query, const char* name, const char* options,
                                  const int* n1, const int* n2, const int* n3, const int* n4))

ZEB_DECLARE_ALL(ZEB_LACPY, zeb_lapack_x, lacpy)
ZEB_DECLARE_ALL(ZEB_LASET, zeb_lapack_x, laset)
ZEB_DECLARE_ALL(ZEB_LASWP, zeb_lapack_x, laswp)

/// zeb_lapack_?lamch: a machine constant, named by its letter.
#define ZEB_LAMCH(name, T, R) R name(const char* constant)
ZEB_DECLARE_REAL(ZEB_LAMCH, zeb_lapack_, lamch)

/// zeb_lapack_?larfg: the reflector whose adjoint maps (alpha, x) to a real multiple of e1.
#define ZEB_LARFG(name, T, R) void name(const int* n, T* alpha, T* x, const int* incx, T* tau)
ZEB_DECLARE_ALL(ZEB_LARFG, zeb_lapack_, larfg)

namespace zeb::core {

enum class tuning_query {
  block_size = 1,
  least_block_size = 2,
  crossover = 3,
  blocks_in_a_task = 17,
  panels_in_a_task = 18
};

inline int ilaenv(tuning_query query, const char* name, const char* options, int n1, int n2 = -1,
                  int n3 = -1, int n4 = -1) {
  const int number = static_cast<int>(query);
  return zeb_lapack_ilaenv(&number, name, options, &n1, &n2, &n3, &n4);
}

template <class T>
real_t<T> lamch(char constant) {
  if constexpr (std::is_same_v<real_t<T>, float>) {
    return zeb_lapack_slamch(&constant);
  } else {
    return zeb_lapack_dlamch(&constant);
  }
}

/// The length of a workspace as an lwork can say it, cut at the largest int that is a float too.
constexpr int as_lwork(std::int64_t length) {
  return static_cast<int>(std::min<std::int64_t>(length, 0x7fffff80));
}

/// Writes the length of a workspace into work[0].
template <class T>
void report_lwork(T* work, std::int64_t length) {
  work[0] = whole_number<T>(as_lwork(length));
}

inline constexpr overloads<ZEB_ALL(zeb_lapack_x, lacpy)> lacpy;
inline constexpr overloads<ZEB_ALL(zeb_lapack_x, laset)> laset;
inline constexpr overloads<ZEB_ALL(zeb_lapack_x, laswp)> laswp;
inline constexpr overloads<ZEB_ALL(zeb_lapack_, larfg)> larfg;

}  // namespace zeb::core
