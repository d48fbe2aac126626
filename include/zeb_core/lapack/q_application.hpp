/// The product of a matrix with the Q of a QR, LQ, QL or RQ factorization, taken apart into blocks
/// of reflectors. The core and the layer differ only in who does which block and slice of it.
#pragma once

#include <algorithm>

#include "zeb_core/lapack/qr.hpp"
#include "zeb_core/scalar.hpp"
#include "zeb_core/split.hpp"

namespace zeb {

/// How a factorization stores its reflectors.
struct reflector_storage {
  bool backward;  ///< A vector ends in its 1 instead of beginning with it.
  bool rowwise;   ///< The vectors are conjugated rows of A instead of columns.

  constexpr char direct() const { return backward ? 'B' : 'F'; }
  constexpr char storev() const { return rowwise ? 'R' : 'C'; }
};

/// The four kinds of factorization, each with the routines of the core that apply its Q.
struct qr_kind {
  static constexpr reflector_storage storage{.backward = false, .rowwise = false};
  static constexpr auto& serial = core::unmqr;
  static constexpr auto& unblocked = core::unm2r;
  template <class T>
  static constexpr routine_name<T> name{"ORMQR", "UNMQR"};
  template <class T>
  static constexpr routine_name<T> unblocked_name{"ORM2R", "UNM2R"};
};

struct lq_kind {
  static constexpr reflector_storage storage{.backward = false, .rowwise = true};
  static constexpr auto& serial = core::unmlq;
  static constexpr auto& unblocked = core::unml2;
  template <class T>
  static constexpr routine_name<T> name{"ORMLQ", "UNMLQ"};
  template <class T>
  static constexpr routine_name<T> unblocked_name{"ORML2", "UNML2"};
};

struct ql_kind {
  static constexpr reflector_storage storage{.backward = true, .rowwise = false};
  static constexpr auto& serial = core::unmql;
  static constexpr auto& unblocked = core::unm2l;
  template <class T>
  static constexpr routine_name<T> name{"ORMQL", "UNMQL"};
  template <class T>
  static constexpr routine_name<T> unblocked_name{"ORM2L", "UNM2L"};
};

struct rq_kind {
  static constexpr reflector_storage storage{.backward = true, .rowwise = true};
  static constexpr auto& serial = core::unmrq;
  static constexpr auto& unblocked = core::unmr2;
  template <class T>
  static constexpr routine_name<T> name{"ORMRQ", "UNMRQ"};
  template <class T>
  static constexpr routine_name<T> unblocked_name{"ORMR2", "UNMR2"};
};

/// C := op(Q) C or C op(Q). A block is a range of reflectors. A slice is a range of columns of C
/// when Q comes from the left, else of rows: no reflector couples two slices.
template <class T>
struct q_application {
  reflector_storage storage;
  bool left, notran;
  int m, n, k;
  const T* a;
  int lda;
  const T* tau;
  T* c;
  int ldc;

  /// The order of Q, and the other dimension of C.
  int nq() const { return left ? m : n; }
  int nw() const { return left ? n : m; }

  bool empty() const { return m == 0 || n == 0 || k == 0; }

  /// The block of nb reflectors whose turn is the `step`th.
  share block_in_turn(int step, int nb) const {
    const bool upward = (left != notran) != (storage.backward != storage.rowwise);
    return nth_block(upward ? step : blocks_for(k, nb) - 1 - step, nb, k);
  }

  void form_triangle(share block, T* t, int ldt) const {
    core::larft(storage.direct(), storage.storev(), reach_of(block).count, block.count,
                vectors_of(block), lda, tau + block.first, t, ldt);
  }

  /// Applies a block, whose triangle is T, to a slice. `work` is slice.count x block.count.
  void apply(share block, const T* t, int ldt, share slice, T* work, int ldwork) const {
    const share rows = left ? reach_of(block) : slice;
    const share columns = left ? slice : reach_of(block);
    // Reflectors in rows belong to the adjoint of Q.
    const char trans = notran != storage.rowwise ? 'N' : adjoint<T>;
    core::larfb(left ? 'L' : 'R', trans, storage.direct(), storage.storev(), rows.count,
                columns.count, block.count, vectors_of(block), lda, t, ldt,
                at(c, ldc, rows.first, columns.first), ldc, work, ldwork);
  }

  /// Where among the nq positions the vectors of a block are not zero.
  share reach_of(share block) const {
    return storage.backward ? share{0, nq() - k + block.end()}
                            : share{block.first, nq() - block.first};
  }

  const T* vectors_of(share block) const {
    return at(storage.rowwise ? 'T' : 'N', a, lda, reach_of(block).first, block.first);
  }
};

}  // namespace zeb
