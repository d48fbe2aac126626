/// k sequences of plane rotations, applied to slices of A in parallel: one rotation at a time, or
/// window by window as products with a small orthogonal matrix W.
///
/// A rotation mixes two neighbouring lines of A: rows from the left, columns from the right. A
/// slice is a part of every line. Lines, rotations and sequences are counted from 0, and rotation g
/// mixes the lines g and g + 1.

#include <algorithm>

#include "common/region.hpp"
#include "zeb/lapack.hpp"
#include "zeb/serv.h"
#include "zeb_core/blas.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::lapack {
namespace {

/// The lines from block * k on, 2k of them or all that are left. Neighbouring windows share k lines
/// and no rotation.
struct rotation_window {
  int block = 0;
  bool lowest = true, highest = true;
};

/// What every slice of a launch reads.
template <class T>
struct lasr3_context {
  int nthreads;
  char side, direct;
  int m, n, k;
  const T* cs;
  int ldcs;
  T* a;
  int lda;

  // Only for the blocked strategy.
  T* work;  ///< W, and behind it `carry`.
  rotation_window window = {};

  bool left() const { return side == 'L'; }
  bool forward() const { return direct == 'F'; }
  int dim() const { return left() ? m : n; }
  int veclen() const { return left() ? n : m; }

  const T* cosines(int sequence) const { return at(cs, ldcs, 0, 2 * std::ptrdiff_t{sequence}); }
  const T* sines(int sequence) const { return cosines(sequence) + ldcs; }

  /// Element `position` of a line of A, of W or of `carry`.
  T* element(T* matrix, int ld, int line, int position) const {
    return left() ? at(matrix, ld, line, position) : at(matrix, ld, position, line);
  }

  int ldw() const { return 2 * k; }
  int order() const { return window.highest ? dim() - window.block * k : 2 * k; }
  bool in_first_window() const { return forward() ? window.lowest : window.highest; }
  bool in_last_window() const { return forward() ? window.highest : window.lowest; }

  /// k lines that one window hands on to the next.
  T* carry() const { return work + elements(ldw(), ldw()); }
  int carry_ld() const { return left() ? k : m; }
};

/// The rotations of one sequence that belong to a window. Each sequence stays one rotation behind
/// the one before it, which must be done with both lines first.
template <class T>
share rotations_in(const lasr3_context<T>& context, rotation_window window, int sequence) {
  const int k = context.k;
  const int border = window.block * k + (context.forward() ? k - 1 - sequence : sequence);
  const int first = window.lowest ? 0 : border;
  return {first, (window.highest ? context.dim() - 1 : border + k) - first};
}

/// Visits the windows from `lowest_block` up, in the direction of the rotations. Up to 2k lines are
/// a single window.
template <class T, class Visit>
void for_each_window(const lasr3_context<T>& context, int lowest_block, Visit visit) {
  const int highest_block = (context.dim() - 1) / context.k - 1;
  if (highest_block <= 0) return visit(rotation_window{});
  for (int i = 0; i <= highest_block - lowest_block; ++i) {
    const int block = context.forward() ? lowest_block + i : highest_block - i;
    visit(rotation_window{block, block == lowest_block, block == highest_block});
  }
}

/// Slices of an even length; the last one takes the rest.
share even_slice(int slice, int slices, int veclen) {
  const int chunk = veclen / slices / 2 * 2;
  return {slice * chunk, slice == slices - 1 ? veclen - slice * chunk : chunk};
}

/// Applies a window's rotations, sequence by sequence, to a part of its lines.
template <class T>
void rotate(const lasr3_context<T>& context, rotation_window window, share part) {
  if (part.empty()) return;
  for (int sequence = 0; sequence < context.k; ++sequence) {
    const share rotations = rotations_in(context, window, sequence);
    if (rotations.empty()) continue;
    const int lines = rotations.count + 1;
    core::lasr(context.side, 'V', context.direct, context.left() ? lines : part.count,
               context.left() ? part.count : lines, context.cosines(sequence) + rotations.first,
               context.sines(sequence) + rotations.first,
               context.element(context.a, context.lda, rotations.first, part.first), context.lda);
  }
}

/// Unblocked from the left: every panel of the slice gets all sequences before the next one.
template <class T>
void lasr3_left_seq_task(int slice, int slices, const lasr3_context<T>& context) {
  const share columns = even_slice(slice, slices, context.n);
  if (columns.empty()) return;
  const int width = std::max(8, 32768 / columns.count / 8 * 8);
  for (int done = 0; done < columns.count; done += std::min(width, columns.count - done)) {
    rotate(context, {}, {columns.first + done, std::min(width, columns.count - done)});
  }
}

/// Unblocked from the right: a wavefront, so that the columns in use stay in the cache. Block -1 is
/// the triangle of rotations below the lowest full wave. Up to 2k columns take whole sequences.
template <class T>
void lasr3_right_wave_task(int slice, int slices, const lasr3_context<T>& context) {
  const share rows = even_slice(slice, slices, context.m);
  for_each_window(context, -1, [&](rotation_window wave) { rotate(context, wave, rows); });
}

/// Makes W the product of the current window's rotations.
template <class T>
void accumulate_window(const lasr3_context<T>& context) {
  const int order = context.order(), ldw = context.ldw();
  const int origin = context.window.block * context.k;
  const int increment = context.left() ? ldw : 1;
  layer::laset('A', order, order, T{0}, T{1}, context.work, ldw);
  for (int sequence = 0; sequence < context.k; ++sequence) {
    const share rotations = rotations_in(context, context.window, sequence);
    for (int i = 0; i < rotations.count; ++i) {
      const int g = context.forward() ? rotations.first + i : rotations.end() - 1 - i;
      const T c = context.cosines(sequence)[g], s = context.sines(sequence)[g];
      if (context.in_last_window() && c == 1 && s == 0) continue;

      // Outside the positions from `low` to `high` both lines of W are still zero.
      const int line = g - origin;
      const int low = context.forward() ? rotations.first - origin : std::max(line - sequence, 0);
      const int high =
          context.forward() ? std::min(line + sequence + 1, order - 1) : rotations.end() - origin;
      core::rot(high - low + 1, context.element(context.work, ldw, line, low), increment,
                context.element(context.work, ldw, line + 1, low), increment, c, s);
    }
  }
}

/// One slice of the current window, and the products with blocks of W that can be formed on it. It
/// hides side and direction: every task reads as if rows were rotated from the top down.
template <class T>
class window_slice {
 public:
  /// Some lines of the window, old or new, and the place where they are kept just now.
  struct panel {
    share lines;
    T* data;
    int ld;
  };

  window_slice(int slice, int slices, const lasr3_context<T>& context)
      : context_(context), part_(balanced_share(slice, slices, context.veclen())) {}

  share all() const { return {0, context_.order()}; }

  /// Before the product: the k lines that the previous window shares, and the others.
  share inherited() const { return lines_along(0, context_.k); }
  share untouched() const { return lines_along(context_.k, context_.order()); }

  /// After the product: the lines that no later window changes, and the k that the next one shares.
  share finished() const { return lines_along(0, context_.order() - context_.k); }
  share handed_on() const { return lines_along(context_.order() - context_.k, context_.order()); }

  panel in_a(share lines) const {
    const int line = context_.window.block * context_.k + lines.first;
    return {lines, context_.element(context_.a, context_.lda, line, part_.first), context_.lda};
  }

  panel in_carry(share lines) const {
    const int ld = context_.carry_ld();
    return {lines, context_.element(context_.carry(), ld, 0, part_.first), ld};
  }

  /// Copies a panel to where the lines `place` lie in A.
  panel copy_to(share place, panel from) const {
    const panel to = in_a(place);
    layer::lacpy('A', rows(from), columns(from), from.data, from.ld, to.data, to.ld);
    return {from.lines, to.data, to.ld};
  }

  /// Copies a panel to its own place in A.
  void store(panel from) const { copy_to(from.lines, from); }

  /// Sets the new lines `to` to what the old lines `from` contribute to them, or adds it.
  void set_product(panel to, panel from) const { multiply(to, from, T{0}); }
  void add_product(panel to, panel from) const { multiply(to, from, T{1}); }

  /// Turns old lines into their contribution to the new lines `to`, in place. Only for a block of W
  /// in a corner off its diagonal, which is triangular.
  panel triangular_product(share to, panel from) const {
    const bool above_diagonal = (to.first < from.lines.first) == context_.left();
    core::trmm(context_.side, above_diagonal ? 'L' : 'U', 'N', 'N', rows(from), columns(from), T{1},
               block_of_w(to, from.lines), context_.ldw(), from.data, from.ld);
    return {to, from.data, from.ld};
  }

 private:
  /// The lines from `first` to before `end`, counted in the direction of the rotations.
  share lines_along(int first, int end) const {
    return {context_.forward() ? first : context_.order() - end, end - first};
  }

  int rows(panel x) const { return context_.left() ? x.lines.count : part_.count; }
  int columns(panel x) const { return context_.left() ? part_.count : x.lines.count; }

  const T* block_of_w(share to, share from) const {
    return context_.element(context_.work, context_.ldw(), to.first, from.first);
  }

  void multiply(panel to, panel from, T beta) const {
    const T* const w = block_of_w(to.lines, from.lines);
    if (context_.left()) {
      core::gemm('N', 'N', rows(to), columns(to), from.lines.count, T{1}, w, context_.ldw(),
                 from.data, from.ld, beta, to.data, to.ld);
    } else {
      core::gemm('N', 'N', rows(to), columns(to), from.lines.count, T{1}, from.data, from.ld, w,
                 context_.ldw(), beta, to.data, to.ld);
    }
  }

  const lasr3_context<T>& context_;
  share part_;
};

/// A single window of up to k lines.
template <class T>
void lasr3_full_task(const window_slice<T>& slice) {
  const auto product = slice.in_carry(slice.all());
  slice.set_product(product, slice.in_a(slice.all()));
  slice.store(product);
}

/// The first window of a chain: it finds all its lines in A and leaves k of them in `carry`.
template <class T>
void lasr3_first_task(const window_slice<T>& slice) {
  const auto inherited = slice.in_a(slice.inherited()), untouched = slice.in_a(slice.untouched());
  const auto handed_on = slice.in_carry(slice.handed_on());
  slice.set_product(handed_on, inherited);
  slice.add_product(handed_on, untouched);
  const auto finished = slice.triangular_product(slice.finished(), untouched);
  slice.add_product(finished, inherited);
  slice.store(finished);
}

/// A single window of k + 1 to 2k lines.
template <class T>
void lasr3_split_task(const window_slice<T>& slice) {
  lasr3_first_task(slice);
  slice.store(slice.in_carry(slice.handed_on()));
}

/// A window that finds k lines in `carry` and leaves k others there. The place in A of those that
/// it finds is stale, and so is free for the finished lines to be formed in.
template <class T>
void lasr3_middle_task(const window_slice<T>& slice) {
  const auto inherited = slice.in_carry(slice.inherited());
  const auto untouched = slice.in_a(slice.untouched());
  const auto copy = slice.copy_to(slice.finished(), untouched);
  slice.add_product(slice.triangular_product(slice.finished(), copy), inherited);
  slice.add_product(slice.triangular_product(slice.handed_on(), inherited), untouched);
}

/// The last window of a chain: it finds k lines in `carry` and leaves all its lines in A.
template <class T>
void lasr3_last_task(const window_slice<T>& slice) {
  const auto inherited = slice.in_carry(slice.inherited());
  const auto untouched = slice.copy_to(slice.finished(), slice.in_a(slice.untouched()));
  const auto rest = slice.in_a(slice.handed_on());
  slice.set_product(rest, untouched);
  slice.add_product(rest, inherited);
  slice.add_product(slice.triangular_product(slice.finished(), untouched), inherited);
}

/// Multiplies one slice of the current window by W.
template <class T>
void lasr3_window_task(int index, int slices, const lasr3_context<T>& context) {
  const window_slice<T> slice(index, slices, context);
  if (!context.in_first_window()) {
    context.in_last_window() ? lasr3_last_task(slice) : lasr3_middle_task(slice);
  } else if (!context.in_last_window()) {
    lasr3_first_task(slice);
  } else {
    context.order() <= context.k ? lasr3_full_task(slice) : lasr3_split_task(slice);
  }
}

template <class T>
void lasr3_launch(void (*task)(int, int, const lasr3_context<T>&),
                  const lasr3_context<T>& context) {
  run_region(context.nthreads, task, context);
}

template <class T>
void rotate_blocked(lasr3_context<T> context) {
  for_each_window(context, 0, [&](rotation_window window) {
    context.window = window;
    accumulate_window(context);
    lasr3_launch(lasr3_window_task<T>, context);
  });
}

/// What the tuning query is asked for: the longest lines for which a path is still the best.
enum path { serial_path = 1, unblocked_path = 3 };

/// With fewer sequences a window holds too little work for a region of its own.
constexpr int least_sequences_for_windows = 16;

template <class T>
void lasr3(char side, char pivot, char direct, int m, int n, int k, const T* cs, int ldcs, T* a,
           int lda, T* work, void* reserved1, void* reserved2) {
  lasr3_context<T> context{1, side == 'L' ? 'L' : 'R', direct, m, n, k, cs, ldcs, a, lda, work};
  if (context.dim() < 2 || k <= 0) return;

  const routine_name<T> tuned_for(context.left() ? "BDSQR" : "STEQR");
  const auto suits = [&](path which) {
    return context.veclen() <= core::ilaenv(core::tuning_query::crossover, tuned_for, " ", which);
  };
  const bool has_threaded_path = pivot == 'V' && (direct == 'F' || direct == 'B');
  if (has_threaded_path && !suits(serial_path)) context.nthreads = zeb_serv_get_max_threads();

  if (context.nthreads < 2) {
    core::lasr3(side, pivot, direct, m, n, k, cs, ldcs, a, lda, work, reserved1, reserved2);
  } else if (suits(unblocked_path) || k < least_sequences_for_windows) {
    lasr3_launch(context.left() ? lasr3_left_seq_task<T> : lasr3_right_wave_task<T>, context);
  } else {
    rotate_blocked(context);
  }
}

}  // namespace
}  // namespace zeb::lapack

#define ZEB_EXPORT_LASR3(p, T, R)                              \
  ZEB_DEFINE(zeb_lapack_##p##lasr3, 13, zeb::lapack::lasr3<T>) \
  ZEB_DEFINE(zeb_lapack_##p##lasr3_csd, 13, zeb_lapack_x##p##lasr3_csd)
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_LASR3)
