/// The solves with a factor in the panel store: the usual steps on one supernode after another,
/// with its panels where the store has put them, and all columns at once on the threaded BLAS.

#include "direct_solver/solve/panel_stream.hpp"
#include "zeb/blas.hpp"
#include "zeb/direct_solver/out_of_core_solve.h"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/substitution.hpp"

namespace zeb::direct_solver {
namespace {

// The export macros fill this by position, so the order of the members matters. A Cholesky factor
// gives only the first two and leaves every pointer null.
template <class T>
struct stored_factor {
  factor_form form;
  bool hermitian;
  int* pivots = nullptr;
  int* column_pivots = nullptr;  ///< Null unless the pivoting was complete.
  const offset* u_value_start = nullptr;
  T* u_window = nullptr;
};

template <class T>
struct ooc_solve_arguments {
  int nsuper;
  factor_layout layout;  ///< Without row lists.
  int* index_window;
  T* l_window;
  const int* trans;
  int mode;
  vectors<T> x, work;
  ooc_control& control;
};

/// The real symmetric solves never read `trans`. The others know only the code that conjugates: any
/// other one leaves the factor as it is.
template <class T>
transposition system_of(const stored_factor<T>& factor, const int* trans) {
  if (factor.form == factor_form::lu) return transposition_of(*trans);
  // The code that conjugates is 1 for a Hermitian factor and 2 for a complex symmetric one, so a
  // Hermitian factor with code 2 is solved as it stands. The test for complex values comes first,
  // which keeps the real solves from reading through `trans`.
  const bool conjugates = is_complex<T> && *trans == (factor.hermitian ? 1 : 2);
  return conjugates ? transposition_of(*trans) : transposition::none;
}

/// The steps on one supernode. The conjugate of a symmetric system is had by conjugating the panel,
/// or D, for the length of a step; that of L U by the options of the BLAS.
template <class T>
class threaded_steps {
 public:
  threaded_steps(solve_kind kind, vectors<T> x, vectors<T> work)
      : kind_(kind), conjugates_in_place_(kind.conjugated && !kind.is_lu()), x_(x), work_(work) {
    // From here on the panel itself carries the conjugation. The flag has to go, or the block
    // helpers would ask the BLAS to conjugate once more.
    if (conjugates_in_place_) kind_.conjugated = false;
  }

  void forward(const supernode_view<T>& s) const {
    conjugate_if_due(s.l, s.height, s.width);
    solve_block_forward(s);
    // The transposed solve skips a supernode without rows below, for which fetch() brings no U
    // panel and leaves `s.u` null.
    if (s.below() > 0 || !kind_.transposed) update_rows_below(s);
    conjugate_if_due(s.l, s.height, s.width);
  }

  /// The record holds one value for each column or, for Bunch-Kaufman, the one below it too: it is
  /// a matrix with a leading dimension of 0 or 1.
  void diagonal(supernode_view<T> s, T* diagonal_record) const {
    // A step down the diagonal is the leading dimension plus one: one value for the plain record,
    // two for Bunch-Kaufman. A supernode whose first row is 5 thus starts at entry 5 of the plain
    // record and at entry 10 of the other. `s` is taken by value, so the caller's view keeps its
    // height.
    s.height = kind_.is_bunch_kaufman() ? 1 : 0;
    s.l = diagonal_record + offset{s.first_row} * (s.height + 1);
    if (!kind_.is_bunch_kaufman()) {
      // The diagonal of a Hermitian factor is real, so conjugation is asked for only in the
      // symmetric case.
      return divide_by_diagonal(s, x_, conjugates_in_place_ && !kind_.hermitian);
    }
    // Each column has its diagonal value and the one below it, but the last column has nothing
    // below it inside the supernode. A width of 3 therefore gives 5 values. The second call
    // restores the record after the solve.
    conjugate_if_due(s.l, 2 * s.width - 1, 1);
    run_bunch_kaufman(bkl_scal<T>, kind_.hermitian, s, x_);
    conjugate_if_due(s.l, 2 * s.width - 1, 1);
  }

  // The mirror of forward(): the rows below are already solved, and their share must leave the
  // supernode's own rows before the triangle is solved.
  void backward(const supernode_view<T>& s) const {
    conjugate_if_due(s.l, s.height, s.width);
    if (s.below() > 0 || kind_.transposed) fold_rows_below(s);
    solve_block_backward(s);
    conjugate_if_due(s.l, s.height, s.width);
  }

 private:
  vectors<T> own_rows(const supernode_view<T>& s) const { return x_.from_row(s.first_row); }

  // Each step calls this once before and once after its work, and the two calls cancel out. The
  // panel must leave the step as it came, because the store may find it still in its window later
  // and hand it out without a new read.
  void conjugate_if_due(T* values, int rows, int columns) const {
    if (conjugates_in_place_) conjugate_in_place(rows, columns, values, rows);
  }

  // The conjugate flag counts only for a transposed shape, as the BLAS has no letter for a
  // conjugate that is not transposed.
  void solve_triangle(triangle shape, const supernode_view<T>& s) const {
    const char trans = !shape.transposed ? 'N' : shape.conjugated ? 'C' : 'T';
    layer::trsm('L', shape.upper ? 'U' : 'L', trans, shape.unit ? 'U' : 'N', s.width, x_.count,
                T{1}, s.l, s.height, own_rows(s).data, x_.ld);
  }

  void solve_block_forward(const supernode_view<T>& s) const {
    if (kind_.is_bunch_kaufman()) {
      run_bunch_kaufman(bklfw_noscal<T>, kind_.hermitian, s, x_);
      return;
    }
    // Interchanges come before the triangle on the way forward. A transposed system starts with U
    // and so needs the column pivots, which are null unless the pivoting was complete; null means
    // that there is nothing to exchange.
    if (const int* const pivots = kind_.transposed ? s.column_pivots : s.pivots) {
      apply_interchanges(s.width, pivots, own_rows(s), arithmetic::blas);
    }
    // A triangle of width 1 is a single entry. In a system that is not transposed only Cholesky
    // has to divide by it, and the other forms leave the row alone, so the BLAS call is saved. A
    // transposed system still goes through the general solve.
    if (s.width != 1 || kind_.transposed) {
      solve_triangle(kind_.forward_triangle(), s);
    } else if (kind_.form == factor_form::cholesky) {
      // The diagonal of a Cholesky factor is real, so one real reciprocal serves all columns.
      const real_t<T> reciprocal = std::real(quotient(T{1}, s.diagonal(0)));
      for (int j = 0; j < x_.count; ++j) *own_rows(s).column(j) *= reciprocal;
    }
  }

  void solve_block_backward(const supernode_view<T>& s) const {
    if (kind_.is_bunch_kaufman()) {
      run_bunch_kaufman(bklbw<T>, kind_.hermitian, s, x_);
      return;
    }
    const triangle shape = kind_.backward_triangle();
    solve_triangle(shape, s);
    // Here the interchanges follow the triangle, in the opposite order to the forward step. An
    // upper triangle is U and goes with the column pivots; a lower one goes with the row pivots.
    if (const int* const pivots = shape.upper ? s.column_pivots : s.pivots) {
      undo_interchanges(s.width, pivots, own_rows(s), arithmetic::blas);
    }
  }

  /// The BLAS conjugates only what it transposes, so a conjugate block makes the transposed
  /// product.
  void update_rows_below(const supernode_view<T>& s) const {
    const dense_block<T> block = forward_block(kind_, s);
    const T* const own = own_rows(s).data;
    if (block.conjugated) {
      // This forms the transpose of the wanted product, so each right-hand side is a row of
      // `work`. With 3 columns, the value for row 2 below and column 1, both from 0, lies at 1 + 2
      // * 3 = 7. The leading dimension is at least 1 because the BLAS refuses 0 even when there
      // are no columns.
      layer::gemm('T', 'C', x_.count, block.rows, s.width, T{-1}, own, x_.ld, block.a, block.ld,
                  T{0}, work_.data, std::max(x_.count, 1));
      add_and_clear_work(s, x_.count, 1);
    } else {
      layer::gemm('N', 'N', block.rows, x_.count, s.width, T{-1}, block.a, block.ld, own, x_.ld,
                  T{0}, work_.data, work_.ld);
      add_and_clear_work(s, 1, work_.ld);
    }
  }

  // The two steps let one loop read both layouts of the product: (count, 1) for the transposed one
  // and (1, ld) for the plain one. The product already has its minus sign, so it is added. Each
  // value is set to zero as it is read, which leaves the used part of `work` clear.
  void add_and_clear_work(const supernode_view<T>& s, offset row_step, offset column_step) const {
    for (int j = 0; j < x_.count; ++j) {
      T* const column = x_.column(j);
      T* const product = work_.data + j * column_step;
      for_each_row_below({}, s, [&](int i, int row) {
        column[row] += std::exchange(product[i * row_step], T{0});
      });
    }
  }

  // The rows below are scattered over x, so they are first packed into `work` in the order of the
  // panel's rows. One dense product can then subtract their share from the supernode's own rows;
  // the factor of 1 keeps what those rows already hold.
  void fold_rows_below(const supernode_view<T>& s) const {
    for (int j = 0; j < x_.count; ++j) {
      for_each_row_below({}, s, [&](int i, int row) { work_.column(j)[i] = x_.column(j)[row]; });
    }
    const dense_block<T> block = backward_block(kind_, s);
    layer::gemm(block.conjugated ? 'C' : 'T', 'N', s.width, x_.count, block.rows, T{-1}, block.a,
                block.ld, work_.data, work_.ld, T{1}, own_rows(s).data, x_.ld);
  }

  solve_kind kind_;
  bool conjugates_in_place_;
  vectors<T> x_, work_;
};

// Carries one solve through its passes. The passes fetch panels from the stream and give them to
// the steps, and a failure of the stream ends the current pass and keeps the later ones from
// touching x.
template <class T>
class ooc_solve {
 public:
  ooc_solve(const stored_factor<T>& factor, const ooc_solve_arguments<T>& arguments)
      : factor_(factor), args_(arguments) {}

  void run() {
    // The stream could not get its memory. x stays as it is, and the stream's destructor reports
    // the failure in the control record.
    if (!stream_) return;
    const solve_phases phases = solve_phases::of(args_.mode);
    const int forward = phases.forward;
    // These two are not constant because between_passes() may change them. The second call takes
    // the diagonal flag as the first one left it.
    int diagonal = phases.diagonal, backward = phases.backward;
    if (forward != 0 && !has_been_swept_forward()) forward_pass();
    if (kind_.has_diagonal()) {
      between_passes(forward, diagonal);
      if (diagonal != 0) diagonal_pass();
      between_passes(diagonal, backward);
    }
    if (backward != 0) backward_pass();
  }

 private:
  bool has_been_swept_forward() const {
    const ooc_control& control = args_.control;
    // With more than one column the forward pass always runs, whatever the control record says.
    return (control.phase_word == 13 || control.phase_word == 23) && control.fused_switch == 0 &&
           args_.x.count == 1;
  }

  /// The core may change its mind about the next pass.
  void between_passes(int last, int& next) const {
    // `next` goes in by address, so the routine can switch the coming pass on or off as well as
    // exchange rows of x.
    const int diagonal_pivoting = kind_.is_bunch_kaufman() ? 0 : 1;
    fdb_permutations<T>(&diagonal_pivoting, &last, &next, &args_.nsuper, args_.layout.super_start,
                        factor_.pivots, args_.x.data);
  }

  supernode_view<T> without_panels(int supernode) const {
    const supernode_shape shape = args_.layout.shape_of(supernode);
    // A null pointer must stay null and not be shifted by the first row, since the steps take null
    // to mean that there are no interchanges.
    const auto own = [&](int* pivots) { return pivots ? pivots + shape.first_row : nullptr; };
    return {shape, nullptr, nullptr, nullptr, own(factor_.pivots), own(factor_.column_pivots)};
  }

  /// The view is of no use once the stream has failed.
  supernode_view<T> fetch(int supernode, sweep_direction direction, bool needs_u) {
    // Once one of these fetches fails, the later ones do no work and return the start of their
    // window. A single check after the call is therefore enough, but it must come before the view
    // is used.
    supernode_view<T> s = without_panels(supernode);
    s.rows = stream_.fetch(panel_selector::rows, args_.layout.index_start, args_.index_window,
                           supernode, direction);
    s.l = stream_.fetch(panel_selector::l_panel, args_.layout.value_start, args_.l_window,
                        supernode, direction);
    // U is fetched only where the step multiplies with it or solves with its triangle, and only if
    // there are rows below.
    if (needs_u && s.below() > 0) {
      s.u = stream_.fetch(panel_selector::u_panel, factor_.u_value_start, factor_.u_window,
                          supernode, direction);
    }
    return s;
  }

  void forward_pass() {
    for (int supernode = 1; supernode <= args_.nsuper; ++supernode) {
      const supernode_view<T> s = fetch(supernode, sweep_direction::forward, kind_.transposed);
      if (stream_.has_failed()) return;
      steps_.forward(s);
    }
  }

  void diagonal_pass() {
    // The diagonal record is in memory, so nothing is fetched here. The check stops the pass if
    // the forward one broke off, as x would then be only partly solved.
    for (int supernode = 1; supernode <= args_.nsuper && !stream_.has_failed(); ++supernode) {
      steps_.diagonal(without_panels(supernode), diagonal_record_);
    }
  }

  void backward_pass() {
    for (int supernode = args_.nsuper; supernode >= 1 && !stream_.has_failed(); --supernode) {
      // The window is walked from the last supernode down, and the direction tells the store which
      // neighbours to bring in with a read.
      const supernode_view<T> s =
          fetch(supernode, sweep_direction::backward, kind_.backward_triangle().upper);
      if (!stream_.has_failed()) steps_.backward(s);
    }
  }

  // Both are references, so the arguments must outlive this object. The members below are
  // initialised in the order of their declaration: `kind_` reads these two, and `steps_` and
  // `stream_` read `kind_`, so they cannot change places.
  const stored_factor<T>& factor_;
  const ooc_solve_arguments<T>& args_;
  const solve_kind kind_ =
      solve_kind::of<T>(factor_.form, factor_.hermitian ? -1 : 1, system_of(factor_, args_.trans));
  const threaded_steps<T> steps_{kind_, args_.x, args_.work};
  T* const diagonal_record_ = static_cast<T*>(
      get_from_c_structure<T>(structure_key::diagonal_record, args_.control.structure_id));
  panel_stream stream_{args_.control, args_.nsuper, args_.layout.super_start, kind_.is_lu()};
};

template <class T>
void blkslv_ooc(const stored_factor<T>& factor, const ooc_solve_arguments<T>& arguments) {
  // Without supernodes no stream is built, and the status in the control record is not touched.
  if (arguments.nsuper > 0) ooc_solve<T>(factor, arguments).run();
}

}  // namespace
}  // namespace zeb::direct_solver

// Each of these lists the first members of stored_factor in their order, and the rest keep their
// defaults. The LU forms ignore the parameter, and the one without complete pivoting puts a null
// in the place of the column pivots.
#define ZEB_CHOLESKY_FACTOR(hermitian) factor_form::cholesky, hermitian
#define ZEB_LDL_FACTOR(hermitian) factor_form_of(0, 2, *diagonal_pivoting), hermitian, pivots
#define ZEB_LU_FACTOR(hermitian) factor_form::lu, false, pivots, nullptr, u_value_start, u_window
#define ZEB_COMPLETE_LU_FACTOR(hermitian) \
  factor_form::lu, false, pivots, column_pivots, u_value_start, u_window

// The scalars arrive by address and are read once, here, before the solve starts. The layout gets
// only its three start arrays; the row lists come through the index window.
#define ZEB_EXPORT_OOC_SOLVE(family, name, T, hermitian)                 \
  ZEB_DEFINE_LONG(ZEB_KIV_OOC_##family##_SOLVE(name, T),                 \
                  blkslv_ooc<T>({ZEB_##family##_FACTOR(hermitian)},      \
                                {.nsuper = *nsuper,                      \
                                 .layout = {.super_start = super_start,  \
                                            .index_start = index_start,  \
                                            .value_start = value_start}, \
                                 .index_window = index_window,           \
                                 .l_window = l_window,                   \
                                 .trans = trans,                         \
                                 .mode = *mode,                          \
                                 .x = {b, *nrhs, *ldb},                  \
                                 .work = {work, *nrhs, *ldw},            \
                                 .control = *static_cast<ooc_control*>(control)}))

using namespace zeb::direct_solver;
ZEB_KIV_FOR_OOC_SOLVES(ZEB_EXPORT_OOC_SOLVE, , double, zeb_complex_double)
ZEB_KIV_FOR_OOC_SOLVES(ZEB_EXPORT_OOC_SOLVE, sp_, float, zeb_complex_float)
