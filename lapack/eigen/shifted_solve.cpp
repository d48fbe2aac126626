/// Many shifted upper triangular systems, side by side and each solved with the scaling of LAPACK's
/// ?latrs: whenever the next operation might overflow, the whole of x is scaled down first.

#include <algorithm>
#include <cmath>

#include "common/region.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/magnitude.hpp"

namespace zeb::lapack {
namespace {

/// Half of cabs1, which is finite for every finite number.
template <class R>
R cabs2(std::complex<R> z) {
  return std::abs(z.real() / 2) + std::abs(z.imag() / 2);
}

/// The range within which a solve keeps its numbers.
template <class R>
struct safe_range {
  R eps, smlnum, bignum;

  safe_range() : eps(core::lamch<R>('p')), smlnum(core::lamch<R>('s')), bignum(1 / smlnum) {
    core::labad(&smlnum, &bignum);
    smlnum /= eps;
    bignum = 1 / smlnum;
  }
};

template <class T>
struct latrsm_task_args {
  using R = real_t<T>;

  int n, m;
  const T* a;
  int lda;
  T* x;
  int ldx;
  R* scale;
  const R* cnorm;
  const T* w;
  R smin_floor, tscal;
  safe_range<R> range = {};
};

/// One system while it is solved, on the diagonal block of A that begins at row `first`.
template <class T>
class shifted_system {
  using R = real_t<T>;

 public:
  shifted_system(const latrsm_task_args<T>& args, int column, int first, int order)
      : args_(args),
        bignum_(args.range.bignum),
        first_(first),
        order_(order),
        x_(at(args.x, args.ldx, first, column)),
        shift_(args.w[column]),
        smin_(std::max(args.smin_floor, args.range.eps * cabs1(shift_))) {
    bring_into_range();
  }

  /// Column by column from the last one. Returns the scale factor.
  R solve() {
    for (int j = order_ - 1; j >= 0; --j) {
      divide_carefully(j, shifted_diagonal(j) * args_.tscal, args_.cnorm[j]);
      make_room_for_column(cabs1(x_[j]), args_.cnorm[j]);
      if (j == 0) break;
      core::axpy(j, -x_[j] * args_.tscal, column(j), 1, x_, 1);
      prefetch_column(j - 1);
      xmax_ = cabs1(x_[layer::iamax(j, x_, 1) - 1]);
    }
    return scale_;
  }

  /// With the conjugate transpose, by one dot product for each component. Returns the scale factor.
  R solve_adjoint() {
    for (int j = 0; j < order_; ++j) {
      const T tjjs = conjugate(shifted_diagonal(j)) * args_.tscal;
      const T uscal = make_room_for_dot_product(j, tjjs);
      const T csumj = scaled_dot_product(j, uscal);
      if (uscal == T{args_.tscal}) {
        x_[j] -= csumj;
        divide_carefully(j, tjjs, 1);
      } else {
        x_[j] = core::ladiv(x_[j], tjjs) - csumj;
      }
      xmax_ = std::max(xmax_, cabs1(x_[j]));
    }
    return scale_ / args_.tscal;
  }

 private:
  const T* column(int j) const { return at(args_.a, args_.lda, first_, first_ + j); }

  /// Lets the pivot and the top of a column arrive from memory while x is searched.
  void prefetch_column(int j) const {
    constexpr int per_cache_line = 64 / sizeof(T), cache_lines = 8;
    __builtin_prefetch(column(j) + j);
    for (int i = 0; i < std::min(j, cache_lines * per_cache_line); i += per_cache_line) {
      __builtin_prefetch(column(j) + i);
    }
  }

  T shifted_diagonal(int j) const {
    const T entry = column(j)[j] - shift_;
    return cabs1(entry) < smin_ ? T{smin_} : entry;
  }

  void scale_x(R factor) {
    layer::scal_by_real(order_, factor, x_, 1);
    scale_ *= factor;
  }

  void scale_x_and_bound(R factor) {
    scale_x(factor);
    xmax_ *= factor;
  }

  void bring_into_range() {
    R half_of_largest = 0;
    for (int j = 0; j < order_; ++j) half_of_largest = std::max(half_of_largest, cabs2(x_[j]));
    if (half_of_largest > bignum_ / 2) {
      scale_x(bignum_ / 2 / half_of_largest);
      xmax_ = bignum_;
    } else {
      xmax_ = 2 * half_of_largest;
    }
  }

  /// x(j) := x(j) / tjjs, leaving room after a tiny pivot for a product with `growth`. A pivot of 0
  /// makes the solve begin anew, for a null vector.
  void divide_carefully(int j, T tjjs, R growth) {
    const R tjj = cabs1(tjjs), xj = cabs1(x_[j]);
    if (tjj > args_.range.smlnum) {
      if (tjj < 1 && xj > tjj * bignum_) scale_x_and_bound(1 / xj);
    } else if (tjj > 0) {
      if (xj > tjj * bignum_) scale_x_and_bound(tjj * bignum_ / xj / std::max(R{1}, growth));
    } else {
      std::fill_n(x_, order_, T{0});
      x_[j] = T{1};
      scale_ = xmax_ = 0;
      return;
    }
    x_[j] = core::ladiv(x_[j], tjjs);
  }

  /// Before xj times a column of that norm is subtracted from x.
  void make_room_for_column(R xj, R norm) {
    if (xj > 1) {
      const R rec = 1 / xj;
      if (norm > (bignum_ - xmax_) * rec) scale_x(rec / 2);
    } else if (xj * norm > bignum_ - xmax_) {
      scale_x(R{0.5});
    }
  }

  /// Returns the factor for the entries of column j. Where the dot product might overflow, it takes
  /// in the division by a large pivot, which spares x some of the scaling.
  T make_room_for_dot_product(int j, T tjjs) {
    // Callers count the bounds from the block's first column or from that of A; both are heeded.
    const R norm = std::max(args_.cnorm[j], args_.cnorm[first_ + j]);
    T uscal = args_.tscal;
    R rec = 1 / std::max(xmax_, R{1});
    if (norm > (bignum_ - cabs1(x_[j])) * rec) {
      rec /= 2;
      if (const R tjj = cabs1(tjjs); tjj > 1) {
        rec = std::min(R{1}, rec * tjj);
        uscal = core::ladiv(uscal, tjjs);
      }
      if (rec < 1) scale_x_and_bound(rec);
    }
    return uscal;
  }

  T scaled_dot_product(int j, T uscal) const {
    const T* const a = column(j);
    if (uscal == T{1}) return core::dotc(j, a, 1, x_, 1);
    T sum{0};
    for (int i = 0; i < j; ++i) sum += conjugate(a[i]) * uscal * x_[i];
    return sum;
  }

  const latrsm_task_args<T>& args_;
  const R bignum_;
  const int first_, order_;
  T* const x_;
  const T shift_;
  const R smin_;
  R scale_ = 1;
  R xmax_ = 0;  ///< A bound on the components that the next update reads or changes.
};

/// The order of the systems falls by one with each index, down to none.
int order_of(int index, int n) { return n > index ? n - index : 0; }

template <class T>
void latrsm_notrans_body(int index, const latrsm_task_args<T>& args) {
  const int column = args.m - 1 - index;
  args.scale[column] = shifted_system(args, column, 0, order_of(index, args.n)).solve();
}

template <class T>
void latrsm_conjtrans_body(int index, const latrsm_task_args<T>& args) {
  args.scale[index] = shifted_system(args, index, index, order_of(index, args.n)).solve_adjoint();
}

template <class T>
void latrsm_uxny(char trans, int n, int m, const T* a, int lda, T* x, int ldx, real_t<T>* scale,
                 const real_t<T>* cnorm, const T* w, real_t<T> smin_floor, real_t<T> tscal) {
  if (n == 0 || m <= 0) return;
  const latrsm_task_args<T> args{n, m, a, lda, x, ldx, scale, cnorm, w, smin_floor, tscal};
  const auto body = trans == 'N' ? latrsm_notrans_body<T> : latrsm_conjtrans_body<T>;
  run_each(m, [&](int index) { body(index, args); });
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_LATRSM(p, T, R) \
  ZEB_DEFINE(zeb_lapack_##p##latrsm_uxny, 12, zeb::lapack::latrsm_uxny<T>)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_LATRSM)
